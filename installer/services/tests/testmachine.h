// A machine whose files, logs and settings lie below one folder that goes at the end. It writes English texts, and
// answers every question with its escape.
#pragma once

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "installer/services/machine.h"
#include "platform/paths/paths.h"
#include "platform/tests/settingsfolder.h"

namespace installer {

struct SilentUser : UserInterface, Progress {
    int ask(const Question& question) override { return question.escape; }
    std::optional<std::string> nextDisk(const std::string&) override { return {}; }
    bool goOnBeside(const std::vector<Running>&, bool critical) override { return !critical; }
    std::unique_ptr<Waiting> wait(const std::string&, const std::string&) override { return {}; }
    Progress& progress() override { return *this; }
    void setTotal(int) override {}
    void step(const std::string&) override {}
    void item(const std::string&) override {}
    void finish() override {}
    void idle() override { ++idleCalls; }
    int idleCalls = 0;
};

class TestMachine {
  public:
    TestMachine() {
        machine.run.ownFolder = machine.run.setupFolder = folder;
        machine.run.temporaryFolder = "/tmp/";
        EXPECT_TRUE(machine.texts.loadDefault(platform::programDirectory() + "/resource/dw_en_rc.txt"));
        machine.log.openTemporary();
    }
    ~TestMachine() { std::filesystem::remove_all(folder); }

    std::string path(const std::string& name) const { return folder + name; }
    std::string put(const std::string& name, std::string_view content) const {
        std::filesystem::create_directories(std::filesystem::path(path(name)).parent_path());
        std::ofstream(path(name), std::ios::binary) << content;
        return path(name);
    }
    std::string content(const std::string& name) const { return platform::readFile(path(name)).value_or("(missing)"); }
    std::string logged() const { return platform::readFile(machine.log.path()).value_or(""); }

    const std::string folder = makeFolder();
    SilentUser user;
    Machine machine{user};

  private:
    static std::string makeFolder() {
        std::string name = platform::temporaryFolder() + "/installer-XXXXXX";
        return std::string(mkdtemp(name.data())) + "/";
    }
};

}  // namespace installer
