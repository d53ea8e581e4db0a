#include "builder/engine/model/services.h"

namespace engine {

SourceServices& sourceServices() {
    static SourceServices services;
    return services;
}
CubeServices& cubeServices() {
    static CubeServices services;
    return services;
}

}  // namespace engine
