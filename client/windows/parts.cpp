/*
 * Fills one registry by handing it to each group of the client in turn, then returns it by value.
 * ClientWindow keeps only a reference to the registry that it is given, so the result must be
 * stored where it outlives the window.
 */
#include "client/windows/calculate/calculationcommands.h"
#include "client/windows/charts/chartcommands.h"
#include "client/windows/dialogs/fillings.h"
#include "client/windows/dialogs/preferencepages.h"
#include "client/windows/dialogs/reportdialogs.h"
#include "client/windows/dimensions/dimensionbar.h"
#include "client/windows/format/formatcommands.h"
#include "client/windows/report/printing.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/texts/textcommands.h"
#include "client/windows/viewer/viewer.h"

namespace windows {

Registry allParts() {
    Registry registry;
    addReportCommands(registry);
    addCharts(registry);
    addCalculations(registry);
    addReportDialogs(registry);
    addFormats(registry);
    addPrinting(registry);
    addFillings(registry);
    addPreferencePages(registry);
    addTexts(registry);
    addDimensions(registry);
    addViewer(registry);
    return registry;
}

}  // namespace windows
