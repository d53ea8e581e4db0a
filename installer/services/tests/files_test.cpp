#include <gtest/gtest.h>

#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <random>
#include <set>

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

TEST(Files, RemoveLinksButNotWhatTheyName) {
    TestMachine test;
    const Files& files = test.machine.files;
    test.put("outside/kept", "x");
    test.put("gone/sub/file", "x");
    fs::create_directory_symlink(test.path("outside"), test.path("gone/sub/way"));
    fs::create_directory_symlink(test.path("outside"), test.path("folder"));
    EXPECT_FALSE(files.deleteFolder(test.path("folder/"), true, true));
    EXPECT_FALSE(files.deleteFolder(test.path("gone")));
    EXPECT_FALSE(files.deleteFile(test.path("gone")));
    EXPECT_FALSE(files.deleteSymlink(test.path("gone/sub/file")));
    EXPECT_TRUE(files.deleteFolder(test.path("gone"), true, true));
    EXPECT_TRUE(files.deleteSymlink(test.path("folder")));
    EXPECT_FALSE(files.deleteFile(test.path("folder")));
    EXPECT_EQ(test.content("outside/kept"), "x");
}

TEST(Files, ListFoldersBehindWhatTheyHold) {
    TestMachine test;
    for (const char* name : {"l/b/c/2", "l/b/1", "l/a", "l/x\\y"}) test.put(name, "");
    fs::create_directory_symlink("/", test.path("l/link"));
    ASSERT_TRUE(test.machine.files.setCurrentFolder(test.folder));
    const Listing relative{.fullPaths = false, .recursive = true, .sorted = true};
    EXPECT_EQ(*test.machine.files.folderListing("l", relative),
              (std::vector<std::string>{"a", "b/", "b/1", "b/c/", "b/c/2", "link"}));
    const auto listed = *test.machine.files.folderListing(test.path("l"), {.recursive = true});
    const auto place = [&](const char* name) { return std::ranges::find(listed, test.path(name)); };
    EXPECT_LT(place("l/b/c/2"), place("l/b/c/"));
    EXPECT_LT(place("l/b/c/"), place("l/b/"));
    EXPECT_FALSE(test.machine.files.fileList(test.path("none")));
    ASSERT_TRUE(test.machine.files.setCurrentFolder("/"));
}

TEST(Files, KeepBackupsAndOtherNames) {
    TestMachine test;
    const Files& files = test.machine.files;
    const std::string file = test.put("f.txt", "x");
    test.put("f.txt1", "old");
    EXPECT_EQ(files.backUp(file).value_or(""), file + "2");
    EXPECT_EQ(files.backUp(file, test.path("b/wanted")).value_or(""), test.path("b/wanted"));
    EXPECT_EQ(files.backUp(file, test.path("b/wanted")).value_or(""), file + "3");
    EXPECT_FALSE(files.renameFile(file, file + "1"));
    EXPECT_EQ(test.content("f.txt1"), "old");
    EXPECT_FALSE(files.renameFile(test.path("b"), test.path("c")));
    EXPECT_TRUE(files.renameFolder(test.path("b/"), test.path("c")));
    EXPECT_TRUE(files.renameFile(file, test.path("c/../f.txt")));
    EXPECT_EQ(test.content("c/wanted"), "x");
    EXPECT_FALSE(files.copy("/dev/null", test.path("null")));
    EXPECT_FALSE(files.write("/dev/null", "x"));
}

TEST(Files, ReplaceProgramsWhileTheyRun) {
    TestMachine test;
    const std::string program = test.path("program");
    fs::copy_file("/bin/sleep", program);
    EXPECT_EQ(test.machine.programs.run(program + " 2"), 0);
    EXPECT_TRUE(test.machine.files.copy(test.put("new", "new version"), program));
    EXPECT_EQ(test.content("program"), "new version");
}

TEST(Files, CompareTheVersionsOfPrograms) {
    TestMachine test;
    const Files& files = test.machine.files;
    const auto versioned = [&](const std::string& name, const std::string& bytes) {
        const std::string section = test.put("section", bytes), program = test.path(name);
        EXPECT_EQ(test.machine.programs.run(
                      "objcopy --add-section .mirvane.version=" + section + " /bin/true " + program, {.waits = true}),
                  0);
        return program;
    };
    const std::string older = versioned("older", std::string("\7\0\5\0\xD8\7\1\0", 8));
    const std::string newer = versioned("newer", std::string("\7\0\5\0\xD8\7\0\1", 8));
    EXPECT_EQ(files.fileVersion(older), "7.5.2008.1");
    EXPECT_EQ(files.compareVersion(older, newer).value_or(9), -1);
    EXPECT_EQ(files.compareVersion(newer, older).value_or(9), 1);
    EXPECT_EQ(files.compareVersion(older, test.path("missing")).value_or(9), 1);
    EXPECT_FALSE(files.compareVersion(older, "/bin/true"));
    std::minstd_rand random(1);
    const std::string sound = test.content("older");
    for (int round = 0; round < 500; ++round) {
        std::string damaged = sound.substr(0, random() % 4 ? sound.size() : random() % sound.size());
        for (int change = 0; change < 8 && !damaged.empty(); ++change)
            damaged[random() % std::min<std::size_t>(damaged.size(), 64)] = static_cast<char>(random());
        (void)files.fileVersion(test.put("damaged", damaged));
    }
}

TEST(Files, KnowTheirMounts) {
    TestMachine test;
    const Files& files = test.machine.files;
    const std::string mount = files.mountPoint(test.path("not/yet/there"));
    EXPECT_TRUE(files.freeSpace(test.path("not/yet/there")).value_or(0) > 0);
    EXPECT_EQ(files.mountPoint("/proc/self/fd"), "/proc");
    EXPECT_EQ(files.mountKind("/proc"), MountKind::Other);
    EXPECT_TRUE(files.isMountPoint("/"));
    const std::vector<std::string> points = files.mountPoints();
    EXPECT_EQ(std::ranges::count(points, "/proc"), 0);
    std::set<dev_t> devices;
    for (const std::string& point : points) {
        struct stat found;
        ASSERT_EQ(stat(point.c_str(), &found), 0);
        EXPECT_TRUE(devices.insert(found.st_dev).second) << point;
    }
}

// As another user than root, who may do everything.
TEST(Files, TellWhatTheUserMayNotDo) {
    TestMachine test;
    test.put("locked/file", "old");
    test.put("locked/a.ini", "[A]\nkey=old\n");
    test.put("new", "new");
    ASSERT_TRUE(test.machine.files.grantFullControl(test.path("shared"), true));
    chmod(test.folder.c_str(), 0755);
    const pid_t child = fork();
    if (child == 0) {
        constexpr uid_t Nobody = 65534;
        const Files& files = test.machine.files;
        if (geteuid() == 0 && setresuid(Nobody, Nobody, Nobody)) _exit(100);
        if (geteuid() != Nobody) _exit(0);  // the owner may do all of this
        const bool succeeded[] = {files.copy(test.path("new"), test.path("locked/file")).has_value(),
                                  files.copy(test.path("new"), test.path("locked/other/file")).has_value(),
                                  files.deleteFile(test.path("locked/file")).has_value(),
                                  files.deleteFolder(test.path("locked"), true, true).has_value(),
                                  test.machine.ini.write(test.path("locked/a.ini"), "A", "key", "new").has_value(),
                                  files.isWriteable(test.path("locked/file")),
                                  files.changeMode(test.path("locked/file"), 0777).has_value(),
                                  !files.write(test.path("shared/file"), "x").has_value()};
        _exit(static_cast<int>(std::ranges::count(succeeded, true)));
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(test.content("locked/file") + test.content("locked/a.ini"), "old[A]\nkey=old\n");
    if (geteuid() == 0) {
        EXPECT_EQ(*test.machine.files.mode(test.path("shared/file")) & 0777, 0666u);
    }
}

}  // namespace
}  // namespace installer
