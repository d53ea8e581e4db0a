#include <gtest/gtest.h>

#include <sys/stat.h>
#include <unistd.h>

#include "installer/services/tests/testmachine.h"

namespace installer {
namespace {

namespace fs = std::filesystem;

TEST(Files, ResolvePathsStepByStep) {
    const TestMachine test;
    const Files& files = test.machine.files;
    struct Case {
        const char *path, *full;
    } const cases[] = {
        {"x", "/a/b/x"},      {".", "/a/b/"},          {".\\x", "/a/b/x"},        {"..\\x", "/a/x"},
        {"../../../x", "/x"}, {"/a/./b", "/a/b"},      {"\\a\\b\\..\\c", "/a/c"}, {"/a/b/..", "/a"},
        {"/..", "/"},         {"a.\\b", "/a/b/a./b"},  {".abc", "/a/b/.abc"},     {"/a//b/", "/a/b/"},
        {"x..", "/a/b/x.."},  {" /a b/ c", "/a b/ c"},
    };
    for (const Case& c : cases) EXPECT_EQ(files.fullPath(c.path, "/a/b").value_or("failed"), c.full) << c.path;
    for (const char* foreign : {"", "C:\\x", "c:/x", "C:", "\\\\server\\share"}) EXPECT_FALSE(files.fullPath(foreign));
    EXPECT_EQ(files.stripTrailingSlash("/") + files.stripTrailingSlash("a\\b\\"), "/a/b");
    EXPECT_EQ(files.pathPart("/a/f.txt") + files.fileNamePart("/a/f.txt") + files.pathPart("f.txt"), "/a/f.txtf.txt");
}

TEST(Files, CopyWithModeAndTime) {
    TestMachine test;
    const Files& files = test.machine.files;
    const std::string source = test.put("a.txt", "new");
    ASSERT_TRUE(files.changeMode(source, 0750));
    ASSERT_TRUE(files.changeTimestamp(source, 1000, 2000));
    ASSERT_TRUE(files.copy(source, test.path("deep/er/b.txt")));
    EXPECT_EQ(test.content("deep/er/b.txt"), "new");
    EXPECT_EQ(*files.mode(test.path("deep/er/b.txt")) & 0777, 0750u);
    EXPECT_EQ(*files.fileModTime(test.path("deep/er/b.txt")), 2000);

    ASSERT_TRUE(files.changeMode(test.path("deep/er/b.txt"), 0444));
    ASSERT_TRUE(files.copy(source, test.path("deep/er/b.txt"), true));
    EXPECT_EQ(test.content("deep/er/b.txt"), "newnew");
    EXPECT_EQ(*files.mode(test.path("deep/er/b.txt")) & 0777, 0444u);
    EXPECT_EQ(std::distance(fs::directory_iterator(test.path("deep/er")), {}), 1);
    EXPECT_NE(test.logged().find("Copied \"" + source), std::string::npos);
}

TEST(Files, RefuseToCopyAFileOntoItself) {
    TestMachine test;
    const std::string file = test.put("a.txt", "content");
    fs::create_symlink(file, test.path("link"));
    fs::create_hard_link(file, test.path("hard"));
    for (const char* other : {"a.txt", "hard"})
        for (const bool appends : {false, true}) EXPECT_FALSE(test.machine.files.copy(file, test.path(other), appends));
    EXPECT_FALSE(test.machine.files.copy(test.path("link"), file));
    EXPECT_EQ(test.content("a.txt"), "content");
    // A link gives way to the copy.
    EXPECT_TRUE(test.machine.files.copy(file, test.path("link")));
    EXPECT_FALSE(fs::is_symlink(test.path("link")));
}

}  // namespace
}  // namespace installer
