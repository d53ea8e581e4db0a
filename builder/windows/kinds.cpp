#include "builder/windows/kinds.h"

namespace windows {

Registry allKinds() {
    Registry registry;
    addPlainKinds(registry);
    addPlainViews(registry);
    return registry;
}

}  // namespace windows
