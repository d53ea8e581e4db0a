// A machine below one folder: whatever an install does, and whatever the programs that it starts do, happens there.
//
//     ScratchMachine scratch;
//     scratch.user.answers = {0};                          // presses the first button of the first question
//     scratch.machine.files.makeFolder(scratch.path("opt"));
//     const Contents before = scratch.contents();
//     ...
//     EXPECT_EQ(scratch.contents(), before);
//
// One at a time, as it sets the environment. The folder vanishes with it.
#pragma once

#include <deque>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "installer/services/machine.h"

namespace installer {

// Somebody who answers as he was told, and notes what he was asked.
class TestUser : public UserInterface, public Progress {
  public:
    std::deque<int> answers;  // buttons; the standard one when there are none left
    std::deque<std::string> disks;
    bool goesOn = true;  // beside running programs

    std::vector<Question> questions;
    std::vector<Running> running;
    std::vector<std::string> steps, items;

    int ask(const Question& question) override;
    std::optional<std::string> nextDisk(const std::string& text) override;
    bool goOnBeside(const std::vector<Running>& programs, bool critical) override;
    std::unique_ptr<Waiting> wait(const std::string&, const std::string&) override;
    Progress& progress() override { return *this; }

    void setTotal(int) override {}
    void step(const std::string& component) override { steps.push_back(component); }
    void item(const std::string& text) override { items.push_back(text); }
    void finish() override {}
};

// Paths below a folder with what the files hold; folders end in "/", links name their target behind "-> ".
using Contents = std::map<std::string, std::string>;
Contents contentsOf(const std::string& folder);

class ScratchMachine {
    struct Surroundings {
        Surroundings();
        ~Surroundings();
        std::string root;  // without "/" at the end
        std::map<std::string, std::optional<std::string>> variables;
    };
    Surroundings surroundings_;

  public:
    ScratchMachine();
    ScratchMachine(const ScratchMachine&) = delete;

    TestUser user;
    Machine machine{user};

    const std::string& root() const { return surroundings_.root; }
    std::string path(const std::string& name) const { return root() + "/" + name; }
    void write(const std::string& name, std::string_view text) const;  // with its folders
    std::string read(const std::string& name) const;                   // "" when it doesn't exist
    // Without the installer's own temporary files.
    Contents contents() const;
};

}  // namespace installer
