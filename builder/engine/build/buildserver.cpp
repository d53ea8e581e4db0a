#include "builder/engine/build/buildserver.h"

#include "builder/engine/session/session.h"

namespace engine {

using language::MessageId;

MessageId noBuildServer() {
    language::Message_SetSubstitutionParameters(std::string());
    return fail(MessageId::ServerConnectionFailed);
}

#define BUILD_SERVER_OPERATION(Name) \
    MessageId Name() {               \
        return noBuildServer();      \
    }
BUILD_SERVER_OPERATIONS(BUILD_SERVER_OPERATION)
#undef BUILD_SERVER_OPERATION

}  // namespace engine
