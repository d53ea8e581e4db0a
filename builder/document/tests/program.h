// The builder's program in a folder of its own, as scripts start it.
//
//     Program program("shop");
//     EXPECT_EQ(program.run("-n shop.mdl"), 0) << program.said;
#pragma once

#include <sys/wait.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "platform/paths/paths.h"
#include "platform/tests/settingsfolder.h"

namespace document {

struct Program {
    explicit Program(const char* name) : name_(name) { std::filesystem::create_directory(folder.file(name)); }

    std::string file(const std::string& name) const { return folder.file((name_ + "/" + name).c_str()); }
    bool has(const std::string& name) const { return std::filesystem::exists(file(name)); }
    std::string read(const std::string& path) const { return platform::readFile(path).value_or(""); }
    void write(const std::string& name, const std::string& text) const { std::ofstream(file(name)) << text; }

    // Without display; `before` is set in the shell that starts it, `after` stands behind the arguments.
    int run(const std::string& arguments, const std::string& before = "true", const std::string& after = "") {
        const std::string command = "cd '" + file("") + "' && " + before +
                                    " && { env -u DISPLAY -u WAYLAND_DISPLAY -u QT_QPA_PLATFORM '" +
                                    platform::programDirectory() + "/loomwright' " + arguments + " > '" +
                                    folder.file("said") + "' 2>&1 " + after + "; }";
        const int status = std::system(command.c_str());
        said = read(folder.file("said"));
        return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    }

    platform::SettingsFolder folder;
    std::string said;

  private:
    std::string name_;
};

}  // namespace document
