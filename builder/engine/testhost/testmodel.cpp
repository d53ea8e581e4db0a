#include "builder/engine/testhost/testmodel.h"

#include <cstdio>
#include <cstdlib>

#include "builder/engine/session/engine.h"
#include "builder/language/preferences.h"

namespace engine {

TestModel::TestModel(bool empty) {
    language::GetMainPreferences().LoadPreferences();
    const MessageId error = empty ? CreateWorkRP() : qmdInitialize();
    if (error == MessageId::None) return;
    std::fprintf(stderr, "No test model: %s\n", language::Message_SubstituteParameters(error).text.c_str());
    std::abort();
}

TestModel::~TestModel() {
    CloseModelIL();
}

}  // namespace engine
