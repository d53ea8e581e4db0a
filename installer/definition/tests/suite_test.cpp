// The suite of this build as its users get it: from the media, below any folder, and away again.
#include <gtest/gtest.h>

#include <filesystem>

#include "installer/services/process.h"
#include "installer/testing/scratchmachine.h"
#include "platform/paths/paths.h"
#include "testfiles/sourcefolder.h"

namespace installer {
namespace {

namespace fs = std::filesystem;

struct Suite : testing::Test {
    Suite() {
        // Without these variables the programs that the test starts find no screen, so it runs the
        // same on a desktop and on a server.
        for (const char* name : {"DISPLAY", "WAYLAND_DISPLAY"}) ::unsetenv(name);
    }
    int run(std::vector<std::string> arguments) const {
        Result<Process> process = Process::start(arguments);
        // A program that can't be started or waited for gives -1, so a comparison with 0 fails for
        // it, too.
        return process ? process->wait([] {}).value_or(-1) : -1;
    }
    // The answers take the place of the dialogs. The examples go with Loomwright, since the test
    // builds its cube from them.
    int install(const std::string& quellmark, const std::string& loomwright) {
        scratch.write("site.ans", "[Dialog2]\nOWNER=Ann\nCOMPANY=Ann & Co.\n[Dialog3]\nAPPPATH=" + location +
                                      "\n[Component List]\nQUELLMARK=" + quellmark + "\nLOOMWRIGHT=" + loomwright +
                                      "\nEXAMPLES=" + loomwright + "\n");
        return run({scratch.path("disk/suitesetup"), "-nogui", "-s", scratch.path("site.ans")});
    }
    // Only names are collected, with empty contents, so changed files go unnoticed but added or
    // lost ones don't. "tmp/" is left out with its slash, so the folder tmp itself still counts.
    Contents besideMedia() const {
        Contents contents;
        for (const fs::directory_entry& entry : fs::recursive_directory_iterator(scratch.root()))
            if (const std::string name = entry.path().lexically_relative(scratch.root()).string();
                !name.starts_with("disk") && !name.starts_with("tmp/") && name != "site.ans")
                contents[name];
        return contents;
    }

    ScratchMachine scratch;
    // Must stay behind scratch, which it is made from. The blanks and the umlaut try out the
    // quoting of paths.
    const std::string location = scratch.path("Prögramme der Suite/mirvane");
};

TEST_F(Suite, InstallsWorksAndGoes) {
    ASSERT_EQ(run({MIRVANE_SOURCE_DIR "/scripts/media", scratch.path("disk"), platform::programDirectory()}), 0);
    // Taken after the media are made and before the first installation, as the state to return to.
    const Contents before = besideMedia();
    ASSERT_EQ(install("1", "0"), 0);
    EXPECT_TRUE(fs::exists(location + "/bin/quellmark"));
    EXPECT_FALSE(fs::exists(location + "/bin/loomwright"));
    // The second run adds to an installation that is already there.
    ASSERT_EQ(install("1", "1"), 0);

    fs::create_directory(scratch.path("tmp/work"));
    fs::copy(location + "/samples/shop", scratch.path("tmp/work"));
    EXPECT_EQ(run({location + "/bin/loomwright", "-n", scratch.path("tmp/work/shop.mdl")}), 0);
    EXPECT_TRUE(fs::exists(scratch.path("tmp/work/shop.mdc")));
    // Running the program may leave settings behind, which would spoil the comparison at the end,
    // so the folder is emptied.
    fs::remove_all(scratch.path("settings"));
    fs::create_directory(scratch.path("settings"));

    scratch.write("tmp/note", "");
    // A file that the installer didn't bring must outlast the removal. It and the folders that
    // hold it are then deleted by hand.
    fs::copy(scratch.path("tmp/note"), location + "/bin/mine.txt");
    ASSERT_EQ(run({location + "/uninstall/uninst", "-nogui", "-s", "-u"}), 0);
    EXPECT_TRUE(fs::exists(location + "/bin/mine.txt"));
    fs::remove_all(scratch.path("Prögramme der Suite"));
    EXPECT_EQ(besideMedia(), before);
}

}  // namespace
}  // namespace installer
