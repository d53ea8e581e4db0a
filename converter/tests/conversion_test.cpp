// Conversions as programs ask for them, held against the same change of mode in an open report.
#include "converter/converter.h"

#include <sys/wait.h>

#include "client/formats/celllooks.h"
#include "client/grid/tests/randomedits.h"
#include "client/grid/tests/randomshop.h"
#include "client/report/tests/randomwork.h"
#include "client/report/tests/reportfixture.h"
#include "platform/directory/directory.h"
#include "platform/directory/directoryfile.h"
#include "platform/loader/loader.h"

namespace {

using grid::AxisId;
using grid::Mode;

// Written out again because converter.h has these numbers only in a comment; a changed number in
// the converter fails here.
enum Answer : unsigned long { Converted = 0, NoSource = 2, NoTarget = 3, Failed = 6, ServerFailed = 7 };

class ConverterTest : public report::ReportTest {
  protected:
    // An Explorer report of products by years.
    void makeReport(const char* name, const char* cube = "shop.mdc") {
        const auto report = open(file(cube));
        // Inside a helper ASSERT_TRUE leaves only the helper; the test that called it goes on.
        ASSERT_TRUE(place(*report, AxisId::Rows, "Products"));
        ASSERT_TRUE(place(*report, AxisId::Columns, "Years"));
        report->save(file(name));
    }
    unsigned long convert(const char* source, const char* target, const char* mode = "",
                          const Credentials* credentials = nullptr) {
        // Back to 0, so that each call opens the report's own cube and doesn't go on with the
        // number left by the call before.
        connection = 0;
        // The paths are temporaries that last until the end of this statement, and so through the
        // conversion that uses their pointers.
        return CReportConverter().ConvertReport(file(source).c_str(), file(target).c_str(), {}, mode, connection,
                                                credentials);
    }
    // Cells with their looks, and where the user is.
    static std::string shown(const report::Report& report) {
        std::string all = text(report);
        for (grid::Position row = 0; row < report.grid().axis(AxisId::Rows).count(); ++row)
            for (grid::Position column = 0; column < report.grid().axis(AxisId::Columns).count(); ++column) {
                QmdsValue value;
                // Reads a single cell, since the ranges include both ends; its looks are asked for
                // with its value.
                report.grid().cells().read({row, row}, {column, column}, {&value, 1});
                const formats::Font& font = report.looks().cell(row, column, value).font;
                // One sign for each cell. A cell both bold and italic counts as bold.
                all += font.isBold() ? 'b' : font.italic ? 'i' : '.';
            }
        return all;
    }
    static grid::Position size(const report::Report& report, AxisId axis) { return report.grid().axis(axis).count(); }
    bool exists(const char* name) const { return std::filesystem::exists(file(name)); }
    std::string content(const char* name) const { return platform::readFile(file(name)).value_or(""); }

    std::uint16_t connection = 0;
};

// Random reports are changed twice, by the converter and by setMode in an open report, and must
// then show the same cells and looks.
TEST_F(ConverterTest, ShowsWhatTheReportShowsAfterTheSameChange) {
    int converted = 0;
    // Stops at the first seed that fails; the trace names it.
    for (unsigned seed = 0; seed < 12 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        grid::RandomShop shop(seed);
        std::filesystem::remove(file("random.mdc"));
        shop.build(server.client(), file("random.mdc"), 137 * (seed + 1));
        // Even seeds begin as Reporter and odd ones as Explorer, so both directions are tried six
        // times.
        const auto report = open(file("random.mdc"), {.mode = seed % 2 == 0 ? Mode::Reporter : Mode::Explorer});
        grid::RandomEdits edits(report->grid(), seed);
        report::RandomWork work(*report, edits);
        for (int step = 0; step < 15; ++step) {
            grid::Change change(report->grid(), grid::UndoText::AddCategory);
            const bool isDone = edits.make() == grid::Outcome::Done;
            // An edit counts only if it succeeded and left at most 2000 cells: 40 by 50 still
            // passes, 41 by 50 doesn't. This bounds the cells that shown reads one by one.
            if (isDone && size(*report, AxisId::Rows) * size(*report, AxisId::Columns) <= 2000) change.done();
            if (step % 3 == 0) work.make();
        }
        report->save(file("random.qmx"));
        const auto changed = open(file("random.qmx"));
        // The same calls in the same order as in Engine::run, on the same file that the converter
        // gets.
        changed->findCurrentPlaces();
        const Mode other = changed->grid().mode() == Mode::Reporter ? Mode::Explorer : Mode::Reporter;
        const bool isPossible = changed->setMode(other);
        // A report that can't change its mode here must fail in the converter too, and then leaves
        // nothing to compare.
        ASSERT_EQ(convert("random.qmx", "changed.qmx"), isPossible ? Converted : Failed);
        if (!isPossible) continue;
        const auto written = open(file("changed.qmx"));
        EXPECT_EQ(written->grid().mode(), other);
        EXPECT_EQ(shown(*written), shown(*changed));
        ++converted;
    }
    // Without this the test would pass even if no report could be changed. At least 7 of the 12
    // have to be compared.
    EXPECT_GT(converted, 6);
}

TEST_F(ConverterTest, GoesOnWithAnOpenCubeAndOpensAnotherOneForItself) {
    build();
    build({"Ale"}, "other.mdc");
    makeReport("one.qmx");
    makeReport("two.qmx");
    makeReport("other.qmx", "other.mdc");
    CReportConverter converter;
    converter.SetDestinationReportMode(Reporter);
    // The converter keeps only the pointer, so this string has to live as long as conversions use
    // it.
    const std::string target = file("target.qmx");
    converter.SetDestFileName(target.c_str());
    std::vector<std::uint16_t> connections;
    // The first two share a cube, the third needs another, and the fourth goes back to the first
    // cube, which has been closed by then.
    for (const char* name : {"one.qmx", "two.qmx", "other.qmx", "one.qmx"}) {
        const std::string source = file(name);
        converter.SetSourceFileName(source.c_str());
        ASSERT_EQ(converter.ConvertReport(), Converted) << name;
        connections.push_back(converter.GetConnection());
        EXPECT_EQ(text(*open(target)), text(*open(source)));
    }
    // 0 would mean that no open cube was left for the next conversion.
    EXPECT_NE(connections[0], 0);
    EXPECT_EQ(connections[0], connections[1]);

    // One that the program has opened stays its own.
    const std::uint16_t own =
        qmdsOpen(server.client(), file("shop.mdc").c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    // The source set in the loop ended with its pass, so a new one is needed before the next
    // conversion.
    const std::string source = file("two.qmx");
    converter.SetSourceFileName(source.c_str());
    converter.SetConnection(own);
    EXPECT_EQ(converter.ConvertReport(), Converted);
    EXPECT_EQ(converter.GetConnection(), own);
    // Succeeds only if the converter has left the connection open.
    EXPECT_EQ(qmdsClose(own), qmds::StatusOk);
}

TEST_F(ConverterTest, KeepsWhatItDoesNotShowAndWritesNothingWithoutNeed) {
    build();
    makeReport("report.qmx");
    std::string text = content("report.qmx");
    // A part of the report that the converter has no view for. Its escaped sign shows whether the
    // part comes through unharmed.
    const std::string chart = "<ChartLayout><Frame Type=\"Pie\"><Title>A &amp; B</Title></Frame></ChartLayout>";
    const std::size_t end = text.find("</QuellmarkReport>");
    ASSERT_NE(end, text.npos);
    write("report.qmx", text.insert(end, chart));
    // makeReport saves an Explorer report, so run returns before it writes, and the answer is
    // still 0.
    EXPECT_EQ(convert("report.qmx", "target.txt", "explorer"), Converted);
    EXPECT_FALSE(exists("target.txt")) << "it has this mode already";
    EXPECT_EQ(convert("report.qmx", "target.txt", "reporter"), Converted);
    EXPECT_THAT(content("target.txt"), testing::HasSubstr("A &amp; B"));
    std::filesystem::rename(file("target.txt"), file("target.qmx"));
    // Works because the whole text is made before the file is replaced.
    EXPECT_EQ(convert("target.qmx", "target.qmx", "explorer"), Converted) << "a report may take its own place";
    EXPECT_THAT(content("target.qmx"), testing::HasSubstr("A &amp; B"));
}

// Each conversion fails at another point, from reading the source to writing the target, and the
// earlier content must outlast them all.
TEST_F(ConverterTest, FailsWithTheTargetAsItWas) {
    build();
    makeReport("report.qmx");
    write("damaged.qmx", content("report.qmx").substr(0, 900));
    write("target.qmx", "before");
    EXPECT_EQ(convert("damaged.qmx", "target.qmx"), Failed);
    EXPECT_EQ(convert("missing.qmx", "target.qmx"), Failed);
    // Gets as far as writing: the report opens and changes, but the directory of the target
    // doesn't exist.
    EXPECT_EQ(convert("report.qmx", "nowhere/target.qmx"), Failed);
    std::filesystem::remove(file("shop.mdc"));
    // Either kind of failure will do here; only success would be wrong.
    EXPECT_NE(convert("report.qmx", "target.qmx"), Converted);
    // One look at the end is enough, since nothing else writes to this file after "before".
    EXPECT_EQ(content("target.qmx"), "before");
    CReportConverter converter;
    // Neither name is set, and the source is checked first.
    EXPECT_EQ(converter.ConvertReport(), NoSource);
    // This file is never opened, as the missing target ends the call before the engine is asked.
    converter.SetSourceFileName("report.qmx");
    EXPECT_EQ(converter.ConvertReport(), NoTarget);
}

TEST_F(ConverterTest, SignsOn) {
    build();
    makeReport("report.qmx");
    platform::DirectoryNamespace space;
    space.name = "Sales";
    // The class number comes back three times: in the user's list of classes, in the cube's rights
    // and as the certificate's class.
    space.classes = {{8002, "Clerks", "", 0}};
    space.users = {{1, "bob", platform::hashPassword("bobs").value(), "", false, {8002}}};
    const std::string certificate = platform::drawCertificate(space.users[0]).value();
    ASSERT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
        content = {"Sales", {}, {space}};
    }));
    const auto protect = [&](const char* password) {
        // Signs on with the password that the cube has at that time: none when "secret" is about
        // to be set, "secret" when it is about to be removed.
        const QmdsConnection cube = qmdsAlter(server.client(), file("shop.mdc").c_str(), nullptr, qmds::CreateSubcube,
                                              nullptr, "", password ? nullptr : "secret", "bob", "bobs", nullptr);
        ASSERT_NE(cube, 0);
        const std::uint32_t rights = qmds::RightOpen;
        // The class is inserted by the first call alone; the second changes nothing but the
        // password.
        if (password != nullptr) {
            ASSERT_EQ(qmdsInsertClass(cube, 8002, &rights), qmds::StatusOk);
        }
        ASSERT_EQ(qmdsSetPassword(cube, server.client(), password), qmds::StatusOk);
        ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);
    };
    protect("secret");

    using enum Credentials::Field;
    using Texts = std::map<Credentials::Field, std::string>;
    const auto expect = [&](const Texts& texts, Answer answer) {
        Credentials credentials;
        for (const auto& [field, text] : texts) credentials[field] = text;
        testing::internal::CaptureStderr();
        EXPECT_EQ(convert("report.qmx", "target.qmx", "", &credentials), answer) << texts.size();
        const std::string told = testing::internal::GetCapturedStderr();
        for (const auto& [field, text] : texts) {
            // Names of users and classes may appear in what is told. Every other text that was
            // given, passwords and tickets among them, must not.
            if (field == UserClass || field == DirectoryUser) continue;
            EXPECT_THAT(told, testing::Not(testing::HasSubstr(text)));
        }
    };
    const Texts bob = {{CubePassword, "secret"}, {DirectoryUser, "bob"}, {DirectoryPassword, "bobs"}};
    const auto with = [&](Texts texts, const Texts& others) {
        // Replaces single fields: with a wrong DirectoryPassword the cube's password and the user
        // stay right, so only that one can be the reason for the refusal.
        for (const auto& [field, text] : others) texts[field] = text;
        return texts;
    };
    expect({}, ServerFailed);
    // The right password of the cube is not enough without a user, since the cube now has a class
    // with rights.
    expect({{CubePassword, "secret"}}, ServerFailed);
    expect(with(bob, {{DirectoryPassword, "wrong"}}), ServerFailed);
    expect(with(bob, {{CubePassword, "wrong"}}), ServerFailed);
    expect(bob, Converted);
    expect(with(bob, {{Namespace, "Sales"}, {UserClass, "Clerks"}}), Converted);

    // Programs have no password of the user.
    platform::SecurityDirectory directory;
    ASSERT_TRUE(directory.signOn("bob", "bobs"));
    // The ticket stands in for the user and his password; the cube's password is still given.
    expect({{CubePassword, "secret"}, {Ticket, directory.ticket().value()}}, Converted);
    expect({{CubePassword, "secret"}, {Ticket, "forged"}}, ServerFailed);
    // Takes the cube's password away, so that the certificate is all that the next conversions
    // give.
    protect(nullptr);
    expect({{Certificate, certificate}}, Converted);
    // The number passes through signOnOf as text and has to arrive as the class that the cube
    // knows.
    expect({{Certificate, certificate}, {CertificateClass, "8002"}}, Converted);
    expect({{Certificate, "forged"}}, ServerFailed);
}

// As a script calls it.
TEST_F(ConverterTest, IsAProgram) {
    build();
    makeReport("report.qmx");
    const auto run = [&](const std::string& arguments) {
        const std::string program = platform::programDirectory() + "/qmrc ";
        // Runs in the directory of the test, so plain file names do. Each run writes errors.txt
        // anew, and the checks see the messages of the last one only.
        return WEXITSTATUS(std::system(("cd " + file("") + " && " + program + arguments + " 2>errors.txt").c_str()));
    };
    // One file name is too few, and 0 is the program's sign for failure.
    EXPECT_EQ(run("report.qmx"), 0);
    EXPECT_EQ(run("report.qmx target.qmx colour=red"), 0);
    EXPECT_THAT(content("errors.txt"), testing::HasSubstr("Unknown keyword colour encountered\n"));
    EXPECT_FALSE(exists("target.qmx"));
    // The shell takes the double quotes off and the program the single ones. The name is in
    // capitals, and the last argument has no sign and is skipped.
    EXPECT_EQ(run("report.qmx target.qmx MODE=\"'reporter'\" ignored"), 1);
    EXPECT_EQ(open(file("target.qmx"))->grid().mode(), Mode::Reporter);
    EXPECT_EQ(run("missing.qmx target.qmx"), 0);
    EXPECT_THAT(content("errors.txt"), testing::HasSubstr("missing.qmx"));
}

TEST(Messages, HaveTheirTextInBothLanguages) {
    const struct {
        const char* library;
        const char* cancel;
        const char* overflow;
    } languages[] = {{"QMRPMsg.dll", "Cancel", "overflow"}, {"QMRPMsg_de.dll", "Abbrechen", "Überlauf"}};
    for (const auto& [name, cancel, overflow] : languages) {
        const auto library = platform::Library::open(name);
        ASSERT_TRUE(library) << name;
        auto* const get = library->symbol<char*(int, char*, int)>("qmrpGetMessage");
        ASSERT_NE(get, nullptr);
        char buffer[512];
        EXPECT_STREQ(get(30035, buffer, sizeof buffer), cancel);
        EXPECT_STREQ(get(14151, buffer, sizeof buffer), overflow);
        EXPECT_STREQ(get(30117, buffer, sizeof buffer), "") << "there is none";
        // Size 4 leaves room for three letters and the ending zero: "Can" and "Abb".
        EXPECT_STREQ(get(30035, buffer, 4), std::string(cancel, 3).c_str());
        buffer[0] = 'x';
        get(30035, buffer, 0);
        // With size 0 there is no room even for the ending zero, so the buffer must stay
        // untouched.
        EXPECT_EQ(buffer[0], 'x');
        int count = 0;
        // Counts the numbers that have a text. Both libraries must come to the same count, which
        // has to be raised here when a text is added.
        for (int number = 0; number < 40000; ++number) count += *get(number, buffer, sizeof buffer) != 0;
        EXPECT_EQ(count, 399);
    }
}

}  // namespace
