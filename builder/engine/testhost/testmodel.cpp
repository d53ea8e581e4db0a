#include "builder/engine/testhost/testmodel.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "builder/engine/session/engine.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

// Tests save and commit a lot, and need no disk for it: in memory nobody waits for one.
[[maybe_unused]] const bool filesInMemory = [] {
    return std::filesystem::is_directory("/dev/shm") && ::setenv("TMPDIR", "/dev/shm", 0) == 0;
}();

}  // namespace

TestModel::TestModel(bool empty) {
    language::GetMainPreferences().LoadPreferences();
    const Outcome error = empty ? CreateWorkRP() : qmdInitialize();
    if (error == MessageId::None) return;
    std::fprintf(stderr, "No test model: %s\n", error.text().c_str());
    std::abort();
}

TestModel::~TestModel() {
    CloseModelIL();
}

}  // namespace engine
