// What is left when a program is killed at any moment: a whole file, and a copy of what wasn't saved.
#include <signal.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <latch>
#include <thread>

#include "client/report/tests/reportfixture.h"
#include "platform/threads/tests/quietfork.h"

namespace report {
namespace {

using grid::AxisId;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

// The crashing tests share one plan: killed() forks a child that works on a report, and once the
// child is dead the parent judges by the files it left. Nothing in memory comes back, so the step
// number travels in two ways: as the label of the first row, read from a file by stepOf(), and
// through a pipe as the last number told.
class CrashTest : public ReportTest {
  protected:
    // Runs a program that works until it is killed. Gives the last number that it told.
    template <class Work>
    static int killed(std::chrono::milliseconds after, Work&& work) {
        // A number written to the pipe stays there when its writer dies, so what the child told
        // just before the kill can still be read.
        int ends[2];
        EXPECT_EQ(::pipe(ends), 0);
        const pid_t child = ::testing::quietFork();
        if (child == 0) {
            // An int is far below the size up to which a pipe takes a write as a whole, so the
            // kill can't leave half a number.
            work([&](int number) { EXPECT_EQ(::write(ends[1], &number, sizeof number), sizeof number); });
            ::_exit(0);
        }
        ::close(ends[1]);
        // The parent has closed its own writing end by now; otherwise the loop below would wait
        // forever after the child's death instead of meeting the end of the pipe. The loop reads
        // into next, so number keeps the last complete one.
        int number = 0, next = 0;
        // It has begun when it tells its first number.
        EXPECT_EQ(::read(ends[0], &number, sizeof number), sizeof number);
        // The time counts from the first number, not from the fork, so a slow start of the child
        // takes nothing from it.
        std::this_thread::sleep_for(after);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        while (::read(ends[0], &next, sizeof next) == sizeof next) number = next;
        ::close(ends[0]);
        return number;
    }
    static void name(Report& report, int step) { rename(report, {AxisId::Rows, 0, 0}, "Name" + std::to_string(step)); }
    // "Name12" without its first four letters gives 12. A label without a number behind them makes
    // stoi throw, which fails the test.
    static int stepOf(const Report& report) {
        return std::stoi(report.grid().axis(AxisId::Rows).fullLabel(0).substr(4));
    }
};

TEST_F(CrashTest, LeavesTheOldOrTheNewFile) {
    const std::string cube = build(), path = file("shop.qmx");
    // Several delays let the kill hit different moments of a save. The path stays the same, so
    // later rounds save over the file that the previous child left.
    for (const int milliseconds : {3, 11, 17, 24}) {
        const int last = killed(std::chrono::milliseconds(milliseconds), [&](auto&& tell) {
            const auto report = open(cube);
            for (int step = 1;; ++step) {
                name(*report, step);
                // Saving comes before telling, so a number that was told stands for a finished
                // save.
                report->save(path);
                tell(step);
            }
        });
        const auto left = open(path);
        // The child never closed its report, and that must not stop the next one from writing the
        // file.
        EXPECT_FALSE(left->file().isReadOnly());
        // If 7 was told last, the kill came while 8 was being named or saved, or just before 8 was
        // told: the file holds 7 or 8. Half a file would already fail to open.
        EXPECT_THAT(stepOf(*left), testing::AnyOf(last, last + 1));
    }
}

TEST_F(CrashTest, LeavesACopyOfWhatWasNotSaved) {
    const std::string cube = build();
    const ReportOptions options{.recovers = true};
    for (const int milliseconds : {5, 13, 22}) {
        const int last = killed(std::chrono::milliseconds(milliseconds), [&](auto&& tell) {
            const auto report = open(cube, options);
            for (int step = 1;; ++step) {
                name(*report, step);
                // Step 1 tells nothing, so the clock of killed() starts after the second change.
                if (step > 1) tell(step - 1);  // its copy may still be on its way
            }
        });
        // Another copy that runs keeps its own.
        const auto running = open(cube, options);
        // With a change of its own the running report has unsaved work as well, and still just the
        // dead child's copy may be listed below.
        name(*running, 1);

        const auto abandoned = abandonedReports();
        ASSERT_THAT(abandoned, SizeIs(1));
        auto report = open(abandoned[0], options);
        // Copies may lag behind the changes: if 40 was told last, 35 is the oldest step accepted.
        // There is no upper bound, as the copy may hold a step that was not told yet.
        EXPECT_GE(stepOf(*report), last - 5);
        EXPECT_TRUE(report->isModified());
        // A recovered report has no file of its own, so it needs a path when it is saved below.
        EXPECT_TRUE(report->file().empty());
        EXPECT_THAT(abandonedReports(), IsEmpty());
        // Opening takes the copy off the list but not off the disk. It may go only after the save,
        // or a second crash in between would lose the work.
        EXPECT_TRUE(std::filesystem::exists(abandoned[0]));
        report->save(file("saved.qmx"));
        EXPECT_FALSE(std::filesystem::exists(abandoned[0]));
    }
    EXPECT_THAT(user.messages(), IsEmpty());
}

// So many names are written while the user does nothing. What he does in between is in the copy, too. A refresh ends
// the copy, and the next change begins another one.
TEST_F(CrashTest, CopiesLargeReportsInPortions) {
    constexpr int items = 21'000;
    queries::TreeCube shop{{{"Items", {}, {{.code = "All"}}}, {"Years", {}, {{.code = "Ever"}}}}};
    for (int i = 0; i < items; ++i) shop.trees[0].members.push_back({"<" + std::to_string(i) + ">", "", {"All"}});
    const std::string cube = file("items.mdc");
    shop.build(server.client(), cube);
    // Keeps the idle work instead of running it, so the test decides when a portion is written and
    // what happens between two portions. The work returns true while more is left.
    struct PatientUser : ReportUser {
        void whenIdle(std::function<bool()> work) override { waiting = std::move(work); }
        std::function<bool()> waiting;
    };
    killed(std::chrono::milliseconds(1), [&](auto&& tell) {
        PatientUser patient;
        Report report({server, patient, reports, {.mode = grid::Mode::Reporter, .recovers = true}}, cube);
        const cube::Categories all = report.cube().dimension("Items").root().children();
        change(report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            return edit.insert({AxisId::Rows, -1, 0}, all.ids(), grid::Insert::After);
        });
        EXPECT_TRUE(patient.waiting());
        report.refreshFromCube();
        // The work handed over before the refresh is still held here, and must find that its copy
        // was given up.
        EXPECT_FALSE(patient.waiting());
        name(report, 1);
        EXPECT_TRUE(patient.waiting());
        // This change falls between two portions of the copy begun by step 1, and the copy must
        // end up with 2, not 1.
        name(report, 2);
        while (patient.waiting()) {
        }
        // The idle work isn't called again after this, so the copy that the parent finds is
        // expected to stay at step 2.
        name(report, 3);  // the copy has arrived
        tell(1);
        ::pause();
    });
    const auto abandoned = abandonedReports();
    ASSERT_THAT(abandoned, SizeIs(1));
    const auto report = open(abandoned[0]);
    const grid::Axis& rows = report->grid().axis(AxisId::Rows);
    EXPECT_EQ(stepOf(*report), 2);
    // The count and the last label, 20999 when counting from 0, show that no portion is lacking at
    // the end.
    EXPECT_EQ(rows.count(), items);
    EXPECT_EQ(rows.fullLabel(items - 1), "<20999>");
}

// Steps back hold an order by its place in a list, so its categories get their numbers with the text of the copy.
TEST_F(CrashTest, CopiesTheOrderThatAReportWasBroughtInto) {
    const std::string cube = build();
    killed(std::chrono::milliseconds(1), [&](auto&& tell) {
        const auto report = open(cube, {.recovers = true});
        change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            return edit.sort(AxisId::Rows, {.by = grid::SortBy::Label, .order = grid::SortOrder::Descending});
        });
        change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {  // the copy has arrived
            return edit.choose(report->cube().find(report->cube().dimension("Years"), "Y1").id());
        });
        tell(1);
        ::pause();
    });
    const auto abandoned = abandonedReports();
    ASSERT_THAT(abandoned, SizeIs(1));
    // Labels in descending order: Tea, Bread, Ale. The third figure of a row is the sum of the
    // first two, as 4 + 40 = 44.
    EXPECT_THAT(text(*open(abandoned[0])), testing::StartsWith(" Y1 Y2 Ever|Tea 1 10 11|Bread 4 40 44|Ale 2 20 22|"));
}

// The last change, too, once he has looked at it for a while; and nobody else reads it.
TEST_F(CrashTest, CopiesTheLastChangeWhenTheUserRests) {
    struct RestingUser : ReportUser {
        void whenResting(std::function<void()> work) override { waiting.push_back(std::move(work)); }
        std::vector<std::function<void()>> waiting;
    };
    const std::string cube = build();
    killed(std::chrono::milliseconds(1), [&](auto&& tell) {
        RestingUser resting;
        Report report({server, resting, reports, {.recovers = true}}, cube);
        for (int step = 1; step <= 3; ++step) name(report, step);
        for (const auto& rest : resting.waiting) rest();
        // Renames a column, so the step number in the first row stays 3.
        rename(report, {AxisId::Columns, 0, 0}, "First");  // the copy has arrived
        tell(1);
        ::pause();
    });
    const auto abandoned = abandonedReports();
    ASSERT_THAT(abandoned, SizeIs(1));
    namespace fs = std::filesystem;
    // Exactly these two bits: reading and writing for the owner, nothing for group and others.
    EXPECT_EQ(fs::status(abandoned[0]).permissions(), fs::perms::owner_read | fs::perms::owner_write);
    EXPECT_EQ(stepOf(*open(abandoned[0])), 3);
}

// As those of reports that share a dimension line.
TEST_F(CrashTest, KeepsCopiesApartThatBeginAtOneMoment) {
    // A clash of names depends on timing, so one round would prove little.
    for (int round = 0; round < 20; ++round) {
        std::latch both(2);
        RecoveryFile copies[2];
        for (RecoveryFile& copy : copies)
            copy.write("shop", [&] {
                // Neither text is handed over until both writers have arrived here. This needs
                // write() to return while its work runs on another thread; otherwise the first
                // copy would wait forever for the second.
                both.arrive_and_wait();
                return std::string("text");
            });
        for (RecoveryFile& copy : copies) copy.finish();
        const auto folder = std::filesystem::directory_iterator(file("recovery"));
        // Exactly two in later rounds also means that the copies of the round before are gone with
        // their objects.
        ASSERT_EQ(std::distance(folder, {}), 2) << round;
        for (RecoveryFile& copy : copies) EXPECT_NO_THROW(copy.write("shop", [] { return "again"; }); copy.finish());
    }
}

TEST_F(CrashTest, LeavesFilesAsTheyWereWhenSavingFails) {
    const std::string cube = build(), path = file("shop.qmx"), locked = file("locked.qmx");
    const auto report = open(cube);
    report->save(path);
    write("locked.qmx", "mine");
    ::chmod(locked.c_str(), 0444);
    const std::string before = *platform::readFile(path);
    name(*report, 1);

    // A limit on the file size plays the full drive: writes beyond 100 bytes fail. The signal that
    // comes with it would end the process by default, so it is ignored first. Only the soft limit
    // is lowered, since an ordinary process can't raise the hard one again.
    rlimit usual{};
    ::getrlimit(RLIMIT_FSIZE, &usual);
    const auto handler = ::signal(SIGXFSZ, SIG_IGN);
    const rlimit small{100, usual.rlim_max};
    ::setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_THAT([&] { report->save(path); }, testing::ThrowsMessage<ReportError>(HasSubstr("drive is full")));
    ::setrlimit(RLIMIT_FSIZE, &usual);
    ::signal(SIGXFSZ, handler);
    // The usual limit is back, so the next two saves fail for reasons of their own.
    EXPECT_THAT([&] { report->save(locked); }, testing::ThrowsMessage<ReportError>(HasSubstr("Access was denied")));
    EXPECT_THAT([&] { report->save(file("no/such.qmx")); },
                testing::ThrowsMessage<ReportError>(HasSubstr("path is not valid")));

    EXPECT_EQ(*platform::readFile(path), before);
    EXPECT_EQ(*platform::readFile(locked), "mine");
    EXPECT_TRUE(report->isModified());
    // After three failures the report must still be able to save to its own file.
    EXPECT_TRUE(report->save());
}

}  // namespace
}  // namespace report
