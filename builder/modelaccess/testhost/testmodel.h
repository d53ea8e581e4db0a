// A model that is open for one test, with settings and files of its own.
#pragma once

#include "builder/modelaccess/application.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/testhost/scriptedhost.h"
#include "platform/tests/settingsfolder.h"

namespace modelaccess {

class TestModel {
  public:
    // The model that has something of every kind of object. Its text is builder/engine/text/tests/everything.mdl.
    TestModel();
    // One that a test writes down.
    explicit TestModel(std::string_view text);
    static constexpr std::string_view Empty{};

    std::string file(std::string_view name) const { return folder.file(std::string(name).c_str()); }
    // The model as text, to compare before and after. Leaves the model as it is.
    std::string text() const;

    platform::SettingsFolder folder;
    ScriptedHost host;
    LwApplication application{host};
    LwModel model;
};

}  // namespace modelaccess
