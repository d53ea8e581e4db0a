// An engine for one test: settings, preferences and models in a folder of their own, and a scripted host.
#pragma once

#include "builder/engine/model/application.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/testhost/testhost.h"
#include "platform/tests/settingsfolder.h"

namespace engine {

class TestModel {
  public:
    // With a new, empty model, unless the test opens one itself.
    explicit TestModel(bool empty = true);
    ~TestModel();

    std::string file(const char* name) const { return folder.file(name); }

    platform::SettingsFolder folder;
    TestHost host;
};

}  // namespace engine
