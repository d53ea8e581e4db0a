// Runs the examiner over a cube file and gives what it writes.
#pragma once

#include <fstream>
#include <sstream>
#include <string>

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/util/configuration.h"
#include "platform/tests/settingsfolder.h"

extern "C" QmdsStatus qmdsmvExamineDimvault(void* driver, const char* title);

namespace local::testing {

// Settings with a log of their own.
class ExaminerLog {
  public:
    ExaminerLog() { EXPECT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "qmeLogFile", path_)); }

    std::string text() const {
        std::stringstream text;
        text << std::ifstream(path_).rdbuf();
        return text.str();
    }
    void clear() { std::ofstream(path_, std::ios::trunc); }

    // The lines about an open cube, without the title.
    std::string examine(CubeConnection& cube) {
        clear();
        EXPECT_EQ(qmdsmvExamineDimvault(&cube.context, "Cube"), qmds::StatusOk);
        const std::string title = "\nCube\n";
        EXPECT_TRUE(text().starts_with(title));
        return text().substr(title.size());
    }

  private:
    platform::SettingsFolder settings_;
    std::string path_ = settings_.file("examined.log");
};

inline void expectSound(const std::string& path) {
    ExaminerLog log;
    ReadCube cube(path);
    EXPECT_EQ(log.examine(*cube), "");
}

}  // namespace local::testing
