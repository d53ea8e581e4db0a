/*
 * Gives a test its own folder tree, points the environment variables of the process at it, and
 * scripts the user, so that an install can run for real and be judged by a map of paths to
 * contents. The surroundings are the first member of the machine's class, so the variables are set
 * before the machine is built and put back after it is gone. A test scripts the answers, runs the
 * install, and compares contents() from before and after.
 */
#include "installer/testing/scratchmachine.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "platform/paths/paths.h"

namespace installer {

namespace fs = std::filesystem;

// The question is noted even when no answer is left. With answers {0, 2} the third question gets
// its own standard button.
int TestUser::ask(const Question& question) {
    questions.push_back(question);
    if (answers.empty()) return question.standard;
    const int answer = answers.front();
    answers.pop_front();
    return answer;
}

// An empty queue means no disk at all, not a disk without a name.
std::optional<std::string> TestUser::nextDisk(const std::string&) {
    if (disks.empty()) return std::nullopt;
    std::string disk = std::move(disks.front());
    disks.pop_front();
    return disk;
}

// Assignment, not appending: the list holds the programs of the latest call. A critical program
// stops the install whatever goesOn says.
bool TestUser::goOnBeside(const std::vector<Running>& programs, bool critical) {
    running = programs;
    return goesOn && !critical;
}

std::unique_ptr<Waiting> TestUser::wait(const std::string&, const std::string&) {
    return std::make_unique<Waiting>();
}

// Names are relative, so "/t/m/opt/a" below "/t/m" becomes "opt/a", and trees in different places
// can be compared.
Contents contentsOf(const std::string& folder) {
    Contents contents;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(folder)) {
        const std::string name = entry.path().lexically_relative(folder).string();
        // Links come first, because is_directory() follows them and would list a link to a folder
        // as a folder.
        if (entry.is_symlink())
            contents[name] = "-> " + fs::read_symlink(entry.path()).string();
        else if (entry.is_directory())
            contents[name + "/"];
        else
            contents[name] = platform::readFile(entry.path().string()).value_or("(can't be read)");
    }
    return contents;
}

ScratchMachine::Surroundings::Surroundings() : root(platform::joinPath(platform::temporaryFolder(), "machine.XXXXXX")) {
    // mkdtemp() replaces the X's within root itself, so root holds the real name from here on.
    if (!::mkdtemp(root.data())) std::abort();
    const std::pair<const char*, const char*> folders[] = {
        {"HOME", "home"},
        {"TMPDIR", "tmp"},
        {"MIRVANE_SETTINGS", "settings"},
        {"XDG_DATA_HOME", "home/.local/share"},
        {"XDG_CONFIG_HOME", "home/.config"},
        {"XDG_DATA_DIRS", "usr/share"},
    };
    for (const auto& [name, folder] : folders) {
        const char* before = std::getenv(name);
        // Nothing stands for a variable that wasn't set, so that the destructor removes it again
        // instead of leaving it empty.
        variables[name] = before ? std::optional<std::string>(before) : std::nullopt;
        const std::string path = root + "/" + folder;
        fs::create_directories(path);
        ::setenv(name, path.c_str(), 1);
    }
}

ScratchMachine::Surroundings::~Surroundings() {
    for (const auto& [name, value] : variables)
        value ? ::setenv(name.c_str(), value->c_str(), 1) : ::unsetenv(name.c_str());
    // With an error code remove_all() reports a failure without throwing, which in a destructor
    // would end the program.
    std::error_code ignored;
    fs::remove_all(root, ignored);
}

ScratchMachine::ScratchMachine() {
    for (const char* folder : {"media", "tmp/own"}) fs::create_directories(path(folder));
    machine.run.setupFolder = path("media/");
    machine.run.temporaryFolder = path("tmp/");
    machine.run.ownFolder = path("tmp/own/");
    // A fixed stamp keeps names that are made from it the same in each run.
    machine.run.timeStamp = "20270101_1200";
    machine.log.openTemporary();
    machine.texts.loadDefault(platform::joinPath(platform::programDirectory(), "resource/dw_en_rc.txt"));
}

void ScratchMachine::write(const std::string& name, std::string_view text) const {
    fs::create_directories(fs::path(path(name)).parent_path());
    std::ofstream(path(name), std::ios::binary) << text;
}

std::string ScratchMachine::read(const std::string& name) const {
    return platform::readFile(path(name)).value_or("");
}

Contents ScratchMachine::contents() const {
    Contents contents = contentsOf(root());
    // Folders have empty values, so "settings/a/" goes while "settings/a/b.ini" with text stays.
    // "tmp/" itself goes, too.
    std::erase_if(contents, [](const auto& entry) {
        // Settings without any key are a file without content, or none.
        const bool isEmptyTree =
            entry.first.starts_with("settings/") && entry.first != "settings/" && entry.second.empty();
        return entry.first.starts_with("tmp/") || isEmptyTree;
    });
    return contents;
}

}  // namespace installer
