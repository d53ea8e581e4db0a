/*
 * Runs replacements on real files in a settings folder: a refused one, a complete one, and ones
 * that stopped halfway. Each test builds a `Files`, acts on its main file and compares all() with
 * the expected contents, where "none" stands for a file that can't be read.
 */
#include "platform/paths/replacement.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include "platform/paths/paths.h"
#include "platform/tests/settingsfolder.h"

namespace platform {
namespace {

namespace fs = std::filesystem;

// A main file and one beside it, and what shall take their places.
struct Files {
    Files() {
        for (const char* name : {"sales.mdc", "sales1.mdp"}) write(folder.file(name), "old");
        fs::create_directory(replacementFolder(main));
        // sales2.mdp has no old version, so all() starts as "old old none".
        for (const char* name : {"/sales.mdc", "/sales1.mdp", "/sales2.mdp"})
            write(replacementFolder(main) + name, "new");
    }
    static void write(const std::string& path, const char* text) { std::ofstream(path) << text; }
    std::string read(const char* name) const { return readFile(folder.file(name)).value_or("none"); }
    std::string all() const { return read("sales.mdc") + " " + read("sales1.mdp") + " " + read("sales2.mdp"); }

    SettingsFolder folder;
    // Must stay below `folder`, which is initialised first and gives the path.
    std::string main = folder.file("sales.mdc");
};

TEST(Replacement, MovesAllFilesOrNone) {
    Files files;
    EXPECT_FALSE(finishReplacement(files.main)) << "nobody has said that they are whole";
    EXPECT_EQ(files.all(), "old old none");
    const std::string inTheWay = files.folder.file("sales2.mdp");
    // A folder can't be replaced by a file, so reserving the names fails before the mark is set or
    // anything moves.
    fs::create_directory(inTheWay);
    EXPECT_FALSE(replaceFiles(files.main));
    EXPECT_FALSE(isReplacing(files.main));
    EXPECT_EQ(files.all(), "old old none");
    fs::remove(inTheWay);
    EXPECT_TRUE(replaceFiles(files.main));
    EXPECT_EQ(files.all(), "new new new");
}

TEST(Replacement, GoesOnWhereItStopped) {
    for (const char* moved : {"/sales1.mdp", "/sales2.mdp"}) {
        Files files;
        // Builds by hand what a stopped process leaves: the mark is set and one file has already
        // moved.
        Files::write(replacementFolder(files.main) + "/complete", "");
        fs::rename(replacementFolder(files.main) + moved, files.folder.file(moved + 1));
        EXPECT_TRUE(finishReplacement(files.main));
        EXPECT_EQ(files.all(), "new new new");
        // The first call removed the mark, so there is nothing left to finish.
        EXPECT_FALSE(finishReplacement(files.main));
    }
}

}  // namespace
}  // namespace platform
