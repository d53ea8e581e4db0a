#include "client/windows/dialogs/reportdialogs.h"
#include "client/windows/report/reportcommands.h"

namespace windows {

Registry allParts() {
    Registry registry;
    addReportCommands(registry);
    addReportDialogs(registry);
    return registry;
}

}  // namespace windows
