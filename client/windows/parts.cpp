#include "client/windows/report/reportcommands.h"

namespace windows {

Registry allParts() {
    Registry registry;
    addReportCommands(registry);
    return registry;
}

}  // namespace windows
