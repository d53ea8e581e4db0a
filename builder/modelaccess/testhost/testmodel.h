// A model that is open for one test, with settings and files of its own.
#pragma once

#include "builder/modelaccess/application.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/testhost/scriptedhost.h"
#include "dataserver/api/qmds.h"
#include "platform/tests/settingsfolder.h"

namespace modelaccess {

// A model that has something of every kind of object, as text. It is builder/engine/text/tests/everything.mdl.
std::string everything();

class TestModel {
  public:
    // The model of everything.
    TestModel();
    // One that a test writes down.
    explicit TestModel(std::string_view text, PackageService* packages = nullptr);
    static constexpr std::string_view Empty{};

    std::string file(std::string_view name) const { return folder.file(std::string(name).c_str()); }
    // The model as text, to compare before and after. Leaves the model as it is.
    std::string text() const;

    platform::SettingsFolder folder;
    ScriptedHost host;
    LwApplication application;
    LwModel model;
};

// A connection of the data server to a cube that was built, with the rights of the user who is logged on. 0: none.
QmdsConnection openCube(const std::string& path);

}  // namespace modelaccess
