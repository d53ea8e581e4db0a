/*
 * Checks settings files and the settings tree through their public classes, with real files in the
 * fixture's folder. The first tests write a text, change it and compare what is stored. The later
 * ones fork children that write at the same time, are killed halfway or run into a size limit, and
 * the parent then looks at what is left on disk. Children report through their exit status, since
 * a failed expectation in a child wouldn't reach the parent.
 */
#include "platform/settings/settings.h"

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/paths/paths.h"
#include "platform/tests/settingsfolder.h"

namespace platform {

using testing::ElementsAre;

class Settings : public testing::Test {
  protected:
    // The stream is a temporary and closes at the end of the statement, so the text is on file
    // before the test goes on.
    void store(const char* name, std::string_view text) { std::ofstream(folder_.file(name)) << text; }
    std::string stored(const char* name) { return readFile(folder_.file(name)).value_or("no file"); }

    SettingsFolder folder_;
};

// The text has a byte order mark, CRLF ends and blanks around names. The quotes keep the last
// blank of "a b ", the semicolon hides the second Name, 12K counts as 12, and a word that is no
// number gives the fallback 7.
TEST_F(Settings, IniFileReadsAsProgramsAlwaysHave) {
    store("mirvane.ini", "\xEF\xBB\xBF[Reader] \r\n Name = 'a b ' \r\n;Name=other\r\nSize=12K\r\nOff=-3\r\nword=x\r\n");
    IniFile file("MIRVANE.INI");
    EXPECT_EQ(file.get("reader", "NAME"), "a b ");
    EXPECT_EQ(file.get("reader", "none"), std::nullopt);
    EXPECT_EQ(file.number("Reader", "Size"), 12);
    EXPECT_EQ(file.number("Reader", "Off"), -3);
    EXPECT_EQ(file.number("Reader", "word", 7), 7);
    EXPECT_THAT(file.keys("Reader"), ElementsAre("Name", "Size", "Off", "word"));
}

// The new spelling "A" replaces "a", and quotes keep the outer blanks of " x ". The new key c goes
// below the last line of its section, before the blank line, and the last line gets the end it
// lacked.
TEST_F(Settings, IniFileChangesOneLineAndKeepsTheRest) {
    store("mirvane.ini", "; ours\n[One]\na=1\nb=2\n\n[Two]\na=3");
    IniFile file("mirvane.ini");
    ASSERT_TRUE(file.set("one", "A", " x "));
    ASSERT_TRUE(file.set("One", "c", "4"));
    ASSERT_TRUE(file.set("Two", "d", ""));
    ASSERT_TRUE(file.remove("One", "b"));
    EXPECT_EQ(stored("mirvane.ini"), "; ours\n[One]\nA=\" x \"\nc=4\n\n[Two]\na=3\nd=\n");
    EXPECT_EQ(file.get("One", "a"), " x ");
    // What would add lines of its own is refused.
    EXPECT_FALSE(file.set("One", "a", "1\n[Two]\na=9"));
    // The line "a=b=1" couldn't be told from a key "a" with the value "b=1".
    EXPECT_FALSE(file.set("One", "a=b", "1"));
    EXPECT_EQ(file.get("Two", "a"), "3");
}

TEST_F(Settings, TreeKeepsEveryKindOfValue) {
    SettingsTree tree(SettingsRoot::User);
    // Has the characters that mean something in a settings file or its escapes, a line break and a
    // letter beyond ASCII. It serves as name and as value.
    const std::string odd = " [x]=\"%41\n;é ";
    ASSERT_TRUE(tree.write("Software\\Mirvane/Reader]", odd, odd));
    // Both slashes part keys, one at the end adds no key, and case doesn't count. The number is
    // beyond the signed 32-bit range.
    ASSERT_TRUE(tree.write("software/mirvane\\", "", std::uint32_t(4'000'000'000)));
    ASSERT_TRUE(tree.write("Software\\Mirvane", "bytes", std::vector<std::uint8_t>{0, 10, 255}));
    EXPECT_EQ(tree.text("SOFTWARE\\Mirvane\\reader]", odd), odd);
    EXPECT_EQ(tree.number("Software\\Mirvane", ""), 4'000'000'000);
    EXPECT_EQ(tree.text("Software\\Mirvane", ""), std::nullopt);
    EXPECT_EQ(tree.read("Software\\Mirvane", "bytes"), SettingsValue(std::vector<std::uint8_t>{0, 10, 255}));
    EXPECT_THAT(tree.keys(""), ElementsAre("Software"));
    EXPECT_THAT(tree.keys("software\\mirvane"), ElementsAre("Reader]"));
    EXPECT_THAT(tree.values("software\\mirvane"), ElementsAre("", "bytes"));

    // Reader] holds a value and can be removed, so it's the key below that makes this call fail.
    EXPECT_FALSE(tree.removeKey("Software\\Mirvane"));
    EXPECT_TRUE(tree.removeKey("Software\\Mirvane\\Reader]"));
    EXPECT_TRUE(tree.exists("Software\\Mirvane"));
    EXPECT_TRUE(tree.removeTree("Software"));
    EXPECT_FALSE(tree.exists("Software\\Mirvane"));
    // UserConfiguration relies on this number to let the removal of a missing section succeed.
    EXPECT_EQ(tree.removeTree("Software").error().number, ENOENT);
}

// A child process that changes settings until it's killed or done.
template <class Work>
pid_t start(Work work) {
    pid_t child = ::fork();
    if (child == 0) {
        // The child leaves by _exit, so it neither runs the remaining tests nor flushes buffers
        // copied from the parent.
        work();
        ::_exit(0);
    }
    return child;
}

TEST_F(Settings, ProcessesThatWriteAtOnceLoseNothing) {
    constexpr int writers = 4, changes = 15;
    std::vector<pid_t> children;
    // The lambda refers to the loop's variable, but fork gives each child its own copy, so the
    // parent's next step doesn't change it.
    for (int writer = 0; writer < writers; ++writer)
        children.push_back(start([&] {
            for (int change = 0; change < changes; ++change)
                if (!IniFile("mirvane.ini").set("S", std::to_string(writer) + "." + std::to_string(change), "x"))
                    ::_exit(1);
        }));
    for (pid_t child : children) {
        int status = -1;
        ::waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
    }
    // The keys run from "0.0" to "3.14", 60 in all. A writer that saved over another's change
    // would leave fewer.
    EXPECT_EQ(IniFile("mirvane.ini").keys("S").size(), writers * changes);
}

TEST_F(Settings, WriterKilledAtAnyTimeLeavesTheOldOrTheNewFile) {
    const std::string content(100'000, 'x');  // large enough to be caught halfway
    IniFile file("mirvane.ini");
    ASSERT_TRUE(file.set("S", "count", "0"));
    ASSERT_TRUE(file.set("S", "text", content));
    std::int64_t count = 0;
    // Waits until the child has made one change, then 0 to 703 microseconds more before killing
    // it. The next round's child must still be able to write.
    for (int round = 0; round < 20; ++round) {
        pid_t child = start([&] {
            for (std::int64_t next = count + 1;; ++next)
                (void)IniFile("mirvane.ini").set("S", "count", std::to_string(next));
        });
        // Rounds end at different moments of a write.
        for (std::int64_t begun = count; file.number("S", "count") <= begun;) ::usleep(100);
        ::usleep(static_cast<useconds_t>(round * 37));
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        EXPECT_GT(file.number("S", "count"), count);
        EXPECT_EQ(file.get("S", "text"), content);
        // The child may have got further than the parent saw while waiting, so the next round
        // starts from what is stored.
        count = file.number("S", "count");
    }
}

TEST_F(Settings, FullDiskKeepsTheOldFileAndIsTold) {
    ASSERT_TRUE(IniFile("mirvane.ini").set("S", "a", "1"));
    pid_t child = start([] {
        // A limit on the size of files fails writes as a full disk does.
        ::signal(SIGXFSZ, SIG_IGN);
        // The file takes 8 bytes, "[S]" and "a=1" with their line ends, so a limit of 4 stops the
        // write halfway. With the signal ignored, the write fails with EFBIG instead of ending the
        // child.
        rlimit limit = {4, 4};
        ::setrlimit(RLIMIT_FSIZE, &limit);
        Result<void> written = IniFile("mirvane.ini").set("S", "a", "2");
        ::_exit(!written && written.error().number == EFBIG ? 0 : 1);
    });
    // Not 0, so a waitpid that fails doesn't pass for success.
    int status = -1;
    ::waitpid(child, &status, 0);
    EXPECT_EQ(status, 0);
    EXPECT_EQ(stored("mirvane.ini"), "[S]\na=1\n");
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_.path()), {}), 1) << "a half-written file stays";
}

}  // namespace platform
