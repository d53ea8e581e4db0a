#include "client/windows/dialogs/preferencepages.h"
#include "client/windows/dialogs/reportdialogs.h"
#include "client/windows/report/reportcommands.h"

namespace windows {

Registry allParts() {
    Registry registry;
    addReportCommands(registry);
    addReportDialogs(registry);
    addPreferencePages(registry);
    return registry;
}

}  // namespace windows
