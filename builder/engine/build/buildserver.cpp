/*
 * Expands the header's list of operations into function bodies, so a name added there is declared
 * and defined together; each returns noBuildServer()'s error.
 */
#include "builder/engine/build/buildserver.h"

#include "builder/engine/session/session.h"

namespace engine {

Outcome noBuildServer() {
    return fail(MessageId::ServerConnectionFailed, std::string());
}

#define BUILD_SERVER_OPERATION(Name) \
    Outcome Name() {                 \
        return noBuildServer();      \
    }
BUILD_SERVER_OPERATIONS(BUILD_SERVER_OPERATION)
#undef BUILD_SERVER_OPERATION

}  // namespace engine
