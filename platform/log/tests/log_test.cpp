/*
 * Tests the log on real files in a settings folder: several processes and threads at once, the
 * removal of old files, indentation and causes, failures to write, and the limits of the settings.
 * Most tests write through a Log with small limits and then read back all files in the order of
 * their names.
 */
#include "platform/log/log.h"

#include <csignal>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/paths/paths.h"
#include "platform/settings/userconfiguration.h"
#include "platform/tests/settingsfolder.h"

namespace platform {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

class Logs : public testing::Test {
  protected:
    // Ten lines are fewer than the settings allow. The limits are kept by read and store only, so
    // a struct filled by hand may go below them and fill files quickly.
    LogSettings settings(unsigned lines = 10, unsigned files = 100) {
        return {folder_.file("logs/Test.log"), lines, files};
    }
    std::vector<std::string> names() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder_.file("logs")))
            names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }
    // Joined in the order of names, which for files of one day is the order of writing while the
    // numbers don't begin anew.
    std::string text() const {
        std::string all;
        for (const std::string& name : names()) all += readFile(folder_.file("logs/") + name).value_or("");
        return all;
    }
    SettingsFolder folder_;
};

// Every line of every thread and process is there, whole and once, and the oldest files go.
TEST_F(Logs, RotateWhileSeveralProcessesWrite) {
    constexpr int Processes = 4, Threads = 3, Lines = 200;
    std::filesystem::create_directories(folder_.file("logs"));
    // Two old files that may go, one of a day to come and one of another name, which must both
    // stay.
    for (const char* old : {"Test_20200101_0001.log", "Test_20200101_0002.log", "Test_99990101_0001.log", "Other.log"})
        std::ofstream(folder_.file("logs/") + old) << "old\n";
    for (int process = 0; process < Processes; ++process) {
        // The parent goes on to the next fork; the child runs the block and leaves by _exit, so it
        // never returns to the test framework.
        if (::fork() != 0) continue;
        {
            // Made after the fork, so each process has its own descriptor and files. With 1000
            // files allowed nothing new is removed before the lines are counted.
            Log log(settings(10, 1000));
            // Declared after the log and so destroyed before it: the threads are joined while the
            // log still exists.
            std::vector<std::jthread> threads;
            for (int thread = 0; thread < Threads; ++thread)
                threads.emplace_back([&, thread] {
                    for (int line = 0; line < Lines; ++line)
                        log.write("line " + std::to_string((process * Threads + thread) * Lines + line) + ".");
                });
        }
        ::_exit(0);
    }
    // Ends when there are no children left to wait for.
    while (::wait(nullptr) > 0) {
    }
    const std::string all = text();
    for (int line = 0; line < Processes * Threads * Lines; ++line)
        ASSERT_THAT(all, HasSubstr("\tline " + std::to_string(line) + ".\n"));
    // The 2400 messages, one line with the process number in each new file, and one line in each
    // of the 4 old ones.
    EXPECT_EQ(std::ranges::count(all, '\n'),
              Processes * Threads * Lines + std::ssize(names()) - 4 + 4);  // and the process at each file's start

    Log log(settings(10, 100));
    log.write("last");
    const std::vector<std::string> left = names();
    EXPECT_EQ(left.size(), 100u + 2);  // files of days to come and other files stay
    EXPECT_EQ(left.front(), "Other.log");
    EXPECT_EQ(left.back(), "Test_99990101_0001.log");
    // In the order of names the new file is next to last, before the day to come.
    EXPECT_THAT(log.files().front(), EndsWith(left[left.size() - 2]));
}

TEST_F(Logs, KeepTheNewestWhenADaysNumbersBeginAnew) {
    std::filesystem::create_directories(folder_.file("logs"));
    const std::time_t now = std::time(nullptr);
    char day[9];
    std::strftime(day, sizeof day, "%Y%m%d", std::localtime(&now));
    int age = 10;
    // In the order of time: written 10, 9, 8 and 7 seconds ago, so 9999 is older than 0001.
    for (const char* number : {"9998", "9999", "0001", "0002"}) {
        const std::string path = folder_.file("logs/Test_") + day + "_" + number + ".log";
        std::ofstream(path) << "x";
        std::filesystem::last_write_time(path,
                                         std::filesystem::file_time_type::clock::now() - std::chrono::seconds(age--));
    }
    // The new file is 0003. Three may stay, so 9998 and 9999 go, although their numbers are the
    // highest.
    Log log(settings(10, 3));
    log.write("new");
    EXPECT_THAT(names(), testing::ElementsAre(EndsWith("0001.log"), EndsWith("0002.log"), EndsWith("0003.log")));
}

TEST_F(Logs, IndentScopesAndTellCauses) {
    // Has to be stored before the logger is made, which reads its level only then.
    ASSERT_TRUE(UserConfiguration(SettingsRoot::User).set("Logging", "Quiet", 1u));
    Log log(settings());
    const Logger logger("Sources", log), quiet("Quiet", log);
    {
        // In a block of its own, so that "end" is written and the indentation taken back before
        // the failures are logged.
        const LoggedScope outer(logger, 1, "begin", "end");
        // The first value looks like a placeholder itself and must come out as it is: "%2 of
        // rows".
        logger.write(3, "%1 of %2", {"%2", "rows"});
        logger.write(4, "too much detail");
        quiet.write(2, "not asked for");
    }
    try {
        try {
            throw NumberedError("SYS", 28, "no space");
        } catch (...) {
            std::throw_with_nested(NumberedError("UT", 800, "can't write"));
        }
    } catch (...) {
        logFailure(std::current_exception(), log);
    }
    std::string all = text();
    for (const char* line :
         {"\tbegin\n", "\t\t%2 of rows\n", "\tend\n", "\t{UT:800} can't write\n", "\t{SYS:28} no space\n"}) {
        const std::size_t at = all.find(line);
        ASSERT_NE(at, all.npos) << line << all;
        // Drops everything up to the start of the line found, so the next one must come after it;
        // this checks the order as well.
        all.erase(0, at + 1);
    }
    EXPECT_EQ(text().find("detail"), std::string::npos);
    EXPECT_EQ(text().find("not asked"), std::string::npos);
}

TEST_F(Logs, ThatCantBeWrittenAreToldOfOnce) {
    std::ofstream(folder_.file("file")) << "no folder";
    // First a folder that can't be made, because a plain file has its name; then a file that can
    // be opened but soon reaches a size limit.
    for (const bool full : {false, true}) {
        testing::internal::CaptureStderr();
        Log log(full ? settings() : LogSettings{folder_.file("file/Test.log"), 10, 100});
        rlimit before{};
        ::getrlimit(RLIMIT_FSIZE, &before);
        if (full) {
            ::signal(SIGXFSZ, SIG_IGN);
            // Ignoring SIGXFSZ turns the limit into a failed write instead of the end of the
            // process. The limit also holds for the file that catches standard error, hence the
            // room. The hard limit stays, so the old one can be set again.
            const rlimit small{400, before.rlim_max};  // room for the message
            ::setrlimit(RLIMIT_FSIZE, &small);
        }
        for (int i = 0; i < 30; ++i) log.write("a line that has no room");
        ::setrlimit(RLIMIT_FSIZE, &before);
        const std::string told = testing::internal::GetCapturedStderr();
        // Thirty lines are tried, but the failure is told once.
        EXPECT_EQ(std::ranges::count(told, '\n'), 1) << told;
        EXPECT_THAT(told, HasSubstr("Test.log"));
    }
}

TEST_F(Logs, SettingsStayWithinTheirLimits) {
    UserConfiguration user(SettingsRoot::User);
    // Three values that can't be used as they are: one too small, one that is no number, and a
    // path below something that is no folder. Reading gives 1000, 100 and the default path.
    ASSERT_TRUE(user.set("Logging", "LineCountPerLogFile", 5u));
    ASSERT_TRUE(user.set("Logging", "LogFileCount", std::string_view("many")));
    ASSERT_TRUE(user.set("Logging", "LogFileName", std::string_view("/dev/null/x.log")));
    const LogSettings read = LogSettings::read();
    EXPECT_EQ(read.lines, 1000u);
    EXPECT_EQ(read.files, 100u);
    EXPECT_EQ(read.path, folder_.file("Framewell.log"));
    // Each has a single fault, so each number belongs to one check. The extra parentheses keep the
    // macro from taking the commas in the braces as its own.
    EXPECT_EQ((LogSettings{read.path, 999, 100}.store().error().number), 702);
    EXPECT_EQ((LogSettings{read.path, 1000, 1001}.store().error().number), 703);
    EXPECT_EQ((LogSettings{"x.log", 1000, 100}.store().error().number), 704);
    // The folder "new" isn't there yet; store makes it while checking the path.
    ASSERT_TRUE((LogSettings{folder_.file("new/a.txt"), 2000, 200}.store()));
    EXPECT_EQ(LogSettings::read().path, folder_.file("new/a.txt"));
    EXPECT_TRUE(user.remove("Logging", "never there"));
    EXPECT_TRUE(user.removeSection("Logging"));
    // Removing what is already gone is a success as well, and the default of 10000 lines is back.
    EXPECT_TRUE(user.removeSection("Logging"));
    EXPECT_EQ(LogSettings::read().lines, 10000u);
}

}  // namespace
}  // namespace platform
