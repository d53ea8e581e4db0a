// A report's way through the hands of its user: opened, changed, undone, saved, opened again on a cube built anew.
#include "client/report/report.h"

#include <algorithm>
#include <random>

#include "client/formats/sharedlooks.h"
#include "client/report/tests/reportfixture.h"
#include "platform/cipher/cipher.h"
#include "platform/directory/directory.h"
#include "platform/directory/directoryfile.h"
#include "platform/loader/loader.h"
#include "platform/settings/settings.h"

namespace report {
namespace {

using grid::AxisId;
using testing::ElementsAre;
using testing::HasSubstr;
using Way = UndoHistory::Way;

// The first cube's ids are useless in the second, so the file must lead back to the categories in
// some other way.
TEST_F(ReportTest, ShowsTheSameOnACubeThatWasBuiltAnew) {
    auto first = open(build());
    place(*first, AxisId::Rows, "Products");
    place(*first, AxisId::Columns, "Years");
    rename(*first, {AxisId::Rows, 0, 0}, "Green tea");
    const std::string shown = text(*first);
    // Cells are sums over the shop's rows: All is 1 + 2 + 4 = 7 in Y1, 70 in Y2 and 77 for Ever.
    EXPECT_EQ(shown, " Y1 Y2 Ever|Green tea 1 10 11|Ale 2 20 22|Bread 4 40 44|All 7 70 77|");
    first->save(file("shop.qmx"));
    EXPECT_EQ(first->title(), "shop of shop (Explorer)");
    // Closed before the next build deletes the cube file.
    first.reset();

    build();  // other ids
    EXPECT_EQ(text(*open(file("shop.qmx"))), shown);
    // A silent opening is part of the promise: nothing was missing, so there is nothing to tell.
    EXPECT_THAT(user.messages(), testing::IsEmpty());

    build({"Ale"});
    // Ale is simply left out, the new label stays on Tea, and All shrinks to 1 + 4 = 5 in Y1.
    EXPECT_EQ(text(*open(file("shop.qmx"))), " Y1 Y2 Ever|Green tea 1 10 11|Bread 4 40 44|All 5 50 55|");
}

TEST_F(ReportTest, KnowsTheStylesThatItsUserShares) {
    // Shared before the report opens, as the report takes in the shared styles while opening.
    ASSERT_TRUE(formats::shareStyle("Loud", {.font = formats::Font{.weight = formats::Font::Bold}}));
    EXPECT_NE(open(build())->formats().findStyle("Loud"), 0);
}

TEST_F(ReportTest, GoesThroughItsStatesBackAndForth) {
    const auto report = open(build());
    // A model of the history: the texts of the states in order, with at as the index of the
    // present one.
    std::vector<std::string> states = {text(*report)};
    std::size_t at = 0;
    // A fixed seed, so each run takes the same 200 steps.
    std::mt19937 random(7);
    const char* dimensions[] = {"Products", "Years", "Products/Tea", "Years/Y2"};
    for (int step = 0; step < 200; ++step) {
        const auto choice = random() % 6;
        // Where nothing can be undone or redone, the choice falls through to placing a dimension,
        // so the step is still used.
        if (choice == 0 && report->history().can(Way::Undo)) {
            report->go(Way::Undo);
            --at;
        } else if (choice == 1 && report->history().can(Way::Redo)) {
            report->go(Way::Redo);
            ++at;
        } else if (choice == 2) {
            // The number of the step makes each name new, so a rename always changes the text.
            rename(*report, {AxisId::Rows, 0, 0}, "Name " + std::to_string(step));
            // A new change drops what could be redone. With five states and at on 2, at becomes 3,
            // the texts 0 to 2 stay, and the new one goes to index 3.
            states.resize(++at);
            states.push_back(text(*report));
        } else if (place(*report, AxisId(random() % 3), dimensions[random() % 4])) {
            states.resize(++at);
            states.push_back(text(*report));
        }
        ASSERT_EQ(text(*report), states[at]) << "after step " << step;
    }
}

TEST_F(ReportTest, GoesOnWhenItsServerIsBack) {
    const std::string driver = platform::joinPath(platform::programDirectory(), "libtestdriver_rm.so");
    // Must come before the report opens, as this setting decides which library serves the remote
    // connection.
    ASSERT_TRUE(platform::IniFile("mirvane.ini").set("Quellmark Server - QMDSRemote", "Library", driver));
    // The same library that the report will use, so the switch acts on the report's own
    // connection.
    const auto breakWith = platform::Library::open(driver)->symbol<void(std::uint16_t)>("qmdsrmTestBreak");
    constexpr std::uint16_t sessionEnded = 2053;

    const auto report = open("QMDSRemote;demo");
    // Compares labels and not values, which is enough to see whether the rows and the rename
    // survived.
    const auto rows = [&] {
        const grid::Axis& axis = report->grid().axis(AxisId::Rows);
        std::vector<std::string> labels;
        for (grid::Position row = 0; row < axis.count(); ++row) labels.push_back(axis.fullLabel(row));
        return labels;
    };
    const auto before = rows();
    // A change made before the break, which the recovered report must still have.
    ASSERT_TRUE(rename(*report, {AxisId::Rows, 0, 0}, "Green tea"));
    const auto changed = rows();
    EXPECT_EQ(changed.front(), "Green tea");

    breakWith(sessionEnded);
    // Both an edit and a refresh must throw while the session is gone, and neither may spoil the
    // report.
    EXPECT_ANY_THROW(place(*report, AxisId::Columns, "Products"));
    EXPECT_ANY_THROW(report->refreshFromCube());
    breakWith(0);
    // The same report recovers by a refresh once the server answers again; it is not opened anew.
    report->refreshFromCube();
    EXPECT_EQ(rows(), changed);
    // One step back undoes the rename, which shows that the failed placement left no step behind.
    report->go(Way::Undo);
    EXPECT_EQ(rows(), before);
}

TEST_F(ReportTest, ShowsAllWhereTheCategoryThatFilteredIsGone) {
    // Both cubes are built before the report opens. The later one lacks Tea and has other ids.
    const std::string later = build({"Tea"}, "later.mdc"), cube = build();
    const auto report = open(cube, {.mode = grid::Mode::Reporter});
    const auto choose = [&](const char* code) {
        const QmdsId category = report->cube().find(report->cube().dimension("Products"), code).id();
        // An assertion in a lambda leaves only the lambda, so the test itself goes on after a
        // failure here.
        ASSERT_TRUE(
            change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) { return edit.choose(category); }));
    };
    choose("Tea");
    choose("Ale");
    // Takes the place of the cube under the name that the report knows.
    std::filesystem::rename(later, cube);
    report->refreshFromCube();
    EXPECT_EQ(report->cube().line().shown(0).label(), "Ale");
    // This state filtered by Tea, which the new cube lacks, so the line falls back to the whole
    // dimension.
    report->go(Way::Undo);
    EXPECT_EQ(report->cube().line().shown(0).label(), "All");
}

TEST_F(ReportTest, OpensForUsersWhoSeeLess) {
    constexpr QmdsId everybody = 7000, buyers = 7001, drivers = 7002;
    const std::string cube = build(), path = file("tea.qmx");
    // A lambda called at once, so that the report which looks up the id is closed before the cube
    // is altered.
    const QmdsId tea = [&] {
        const auto report = open(cube);
        return report->cube().find(report->cube().dimension("Products"), "Tea").id();
    }();
    const QmdsConnection altered = qmdsAlter(server.client(), cube.c_str(), nullptr, qmds::CreateSubcube, nullptr,
                                             nullptr, nullptr, nullptr, nullptr, nullptr);
    const std::uint32_t rights = qmds::RightOpen;
    // The classes must be in the cube before access can be revoked for one of them. Drivers lose
    // Tea, buyers keep it.
    for (const QmdsId each : {buyers, drivers}) ASSERT_EQ(qmdsInsertClass(altered, each, &rights), qmds::StatusOk);
    ASSERT_EQ(qmdsRevokeAccess(altered, drivers, tea, static_cast<std::uint16_t>(qmds::ObjectKind::Category)),
              qmds::StatusOk);
    ASSERT_EQ(qmdsCommit(altered), qmds::StatusOk);
    ASSERT_EQ(qmdsClose(altered), qmds::StatusOk);
    // The directory uses the same class ids as the cube. They tie a user who signs on to the
    // rights granted there.
    platform::DirectoryNamespace space;
    space.name = "Shop";
    space.classes = {
        {everybody, "Everybody", "", 0}, {buyers, "Buyers", "", everybody}, {drivers, "Drivers", "", everybody}};
    const std::string hash = platform::hashPassword("secret").value();
    space.users = {{1, "ann", hash, "", false, {buyers}}, {2, "bob", hash, "", false, {drivers}}};
    ASSERT_TRUE(platform::changeDirectory([&](platform::DirectoryContent& content) {
        content = {"Shop", {}, {space}};
    }));

    // One user object for both reports. Changing its name between them changes who signs on.
    struct : ReportUser {
        cube::SignOn signOn(const std::string&) override {
            cube::SignOn signOn;
            signOn.directoryUser = name;
            signOn.directoryPassword = "secret";
            return signOn;
        }
        const char* name = "ann";
    } person;
    {
        // The block ends ann's report, so that the file is free when bob opens it.
        Report report({server, person, reports}, cube);
        ASSERT_TRUE(place(report, AxisId::Rows, "Products/Tea"));
        report.save(path);
    }
    person.name = "bob";
    const Report report({server, person, reports}, path);
    EXPECT_THAT(text(report), testing::Not(testing::HasSubstr("Tea")));
    // The object collects messages from both reports, so this also means that ann was told
    // nothing.
    EXPECT_THAT(person.messages(), testing::SizeIs(1));
}

// As shares of subtotals, which lie where the outer categories meet.
TEST_F(ReportTest, OpensWhereACategoryIsGoneThatMetAnother) {
    auto report = open(build(), {.mode = grid::Mode::Reporter});
    const auto find = [&](const char* dimension, const char* code) {
        return report->cube().find(report->cube().dimension(dimension), code).id();
    };
    // Inserted in this order, as the second row's place is the line that the first one put there.
    // Position -1 stands for the axis itself and not for a line on it.
    const struct {
        grid::Place place;
        std::vector<QmdsId> categories;
        grid::Insert how;
    } members[] = {
        {{AxisId::Rows, -1, 0}, {find("Products", "Ale")}, grid::Insert::After},
        {{AxisId::Rows, 0, 0}, {find("Products", "Tea"), find("Years", "Y1")}, grid::Insert::OutsideAll},
        {{AxisId::Columns, -1, 0}, {find("Years", "Y2")}, grid::Insert::After},
    };
    for (const auto& [place, categories, how] : members)
        EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            // Intersection makes one member of Tea and Y1 together, so the loss of Tea alone
            // breaks it.
            return edit.insert(place, categories, how, {.how = grid::AddOptions::How::Intersection});
        }));
    EXPECT_TRUE(change(*report, grid::UndoText::ShowValuesAs, [&](grid::Editor&) {
        grid::Settings settings = report->grid().settings();
        // Shares of subtotals make other cells depend on that member, so its loss shows beyond its
        // own line.
        settings.valueMode = grid::ValueMode::ColumnSubtotal;
        report->grid().set(settings);
        return grid::Outcome::Done;
    }));
    report->save(file("met.qmx"));
    report.reset();
    // Built without Tea, after the report was closed.
    build({"Tea"});
    // The report opens, and cells that lost their base show "na".
    EXPECT_THAT(text(*open(file("met.qmx"))), HasSubstr("na"));
}

TEST_F(ReportTest, IsOnlyReadWhereAnotherProgramHasItsFile) {
    const std::string path = file("shop.qmx");
    const std::string cube = build();
    auto first = open(cube);
    first->save(path);
    first->save();  // the lock stays through each new version

    // Opened while the first report still holds the file.
    const auto second = open(path);
    EXPECT_TRUE(second->file().isReadOnly());
    EXPECT_THAT(second->title(), HasSubstr("(Read Only)"));
    // Saving without a path just reports false, while naming the locked file throws, even from a
    // report that never opened it.
    EXPECT_FALSE(second->save());
    EXPECT_THROW(second->save(path), ReportError);
    EXPECT_THROW(open(cube)->save(path), ReportError);

    // Closing the first report releases the lock, so the next one can write.
    first.reset();
    EXPECT_FALSE(open(path)->file().isReadOnly());
}

TEST_F(ReportTest, TakesNamesThatAreFree) {
    const std::string cube = build();
    // Both are registered with the same OpenReports, which is how the second learns of the name
    // the first one took.
    const auto first = open(cube), second = open(cube);
    first->save(file("first.qmx"));
    write("old.qmx", "");
    // The two long paths mark the limit: with the slash, 175 characters are accepted and 176 are
    // too many.
    const struct {
        std::string path, message;
        bool isAccepted;
    } cases[] = {
        {file("new.qmx"), "", true},
        {"/" + std::string(174, 'x'), "", true},
        {"/" + std::string(175, 'x'), "too long", false},
        {file("first.qmx"), "same name as this open report", false},
        {file("old.qmx"), "", false},  // nobody is there to say that it may go
    };
    for (const auto& [path, message, isAccepted] : cases) {
        // Messages pile up over the cases, so only those that come after this count belong to the
        // present one.
        const std::size_t told = user.messages().size();
        EXPECT_EQ(second->accepts(path), isAccepted) << path;
        EXPECT_EQ(user.messages().size() - told, message.empty() ? 0 : 1) << path;
        if (!message.empty()) {
            EXPECT_THAT(user.messages().back(), HasSubstr(message));
        }
    }
}

TEST_F(ReportTest, KeepsAsManyStepsAsItsUserWants) {
    const std::string cube = build();
    const auto stepsBack = [&](ReportOptions options) {
        const auto report = open(cube, options);
        // Five changes, each with a name of its own, so each makes a step.
        for (int i = 0; i < 5; ++i) rename(*report, {AxisId::Rows, 0, 0}, "Name " + std::to_string(i));
        int steps = 0;
        for (; report->history().can(Way::Undo); ++steps) report->go(Way::Undo);
        return steps;
    };
    EXPECT_EQ(stepsBack({}), 5);
    EXPECT_EQ(stepsBack({.undoSteps = 3}), 3);
    EXPECT_EQ(stepsBack({.undoSteps = 0}), 0);
    // The fourth rename finds three steps, forgets them and becomes the first of a new history.
    // The fifth follows, which leaves two.
    EXPECT_EQ(stepsBack({.undoSteps = 3, .whenFull = WhenFull::ForgetAll}), 2);
}

TEST_F(ReportTest, EndsWithAMessageForWhatItCannotRead) {
    auto report = open(build());
    report->save(file("good.qmx"));
    // Serves as material for a truncated file, and at the end as proof that failed openings did
    // not touch the original.
    const std::string good = *platform::readFile(file("good.qmx"));
    // Well formed, so that it is refused for its depth of 300 elements and not for its syntax.
    std::string deep = "<Document><QuellmarkReport>";
    for (int i = 0; i < 300; ++i) deep += "<a>";
    for (int i = 0; i < 300; ++i) deep += "</a>";
    // Each text fails at a different check, and the message must say which, as it is what the user
    // gets to see.
    const struct {
        std::string text, message;
    } cases[] = {
        {"", "not a valid qmx report"},
        {good.substr(0, good.size() / 2), "not a valid qmx report"},
        {"<QuellmarkReport/>", "section Document"},
        {"<Document/>", "section QuellmarkReport"},
        {deep + "</QuellmarkReport></Document>", "nested too deeply"},
        {"<Document><QuellmarkReport><QMDSConnection><DataPool><Category Id=\"1\"/></DataPool></QMDSConnection>"
         "</QuellmarkReport></Document>",
         "Another program"},
    };
    for (const auto& [text, message] : cases) {
        // Overwrites the same file for each case, which works because a report that fails to open
        // leaves no lock on it.
        write("bad.qmx", text);
        EXPECT_THAT([&] { open(file("bad.qmx")); }, testing::ThrowsMessage<ReportError>(HasSubstr(message)));
    }
    EXPECT_THAT([&] { open(file("none.qmx")); }, testing::ThrowsMessage<ReportError>(HasSubstr("could not be found")));
    // The report must be closed before its cube is removed.
    report.reset();
    std::filesystem::remove(file("shop.mdc"));
    // The message names the missing cube and not the report file, which is in order.
    EXPECT_THAT([&] { open(file("good.qmx")); }, testing::ThrowsMessage<ReportError>(HasSubstr("shop.mdc")));
    EXPECT_EQ(*platform::readFile(file("good.qmx")), good);
}

// Tea has one parent, but that one stands below All and below Line.
TEST_F(ReportTest, HidesACategoryWhereverItStands) {
    // Group has two parents, so Tea is reached by more than one path although its own parent is
    // the same on each.
    queries::TreeCube shop{{{"Products",
                             {},
                             {{.code = "All"},
                              {.code = "Line", .parents = {"All"}},
                              {.code = "Group", .parents = {"All", "Line"}},
                              {.code = "Tea", .parents = {"Group"}},
                              {.code = "Ale", .parents = {"Group"}}}},
                            {"Years", {}, {{.code = "Ever"}}}}};
    shop.rows = {{{"Tea", "Ever"}, {1}}, {{"Ale", "Ever"}, {2}}};
    shop.build(server.client(), file("shop.mdc"));
    const auto report = open(file("shop.mdc"));
    const grid::Axis& rows = report->grid().axis(AxisId::Rows);
    const QmdsId line = report->cube().find(report->cube().dimension("Products"), "Line").id();
    // Twice, so that the tree is opened on two levels and Tea stands in more than one place.
    for (int level = 0; level < 2; ++level)
        ASSERT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            return edit.insert({AxisId::Rows, 0, 0}, {&line, 1}, grid::Insert::InsideHere);
        }));
    // Goes down the innermost level until Tea is found. The assertion moves on and also ends the
    // test if the axis has no such line.
    grid::Position tea = 0;
    while (rows.label(rows.at(tea, 0)) != "Tea") ASSERT_LT(++tea, rows.count());
    EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
        // A single one of the places where Tea stands is named; the others must vanish with it.
        const grid::MemberRef member{AxisId::Rows, rows.at(tea, 0)};
        return edit.hide({&member, 1});
    }));
    EXPECT_THAT(text(*report), testing::Not(HasSubstr("Tea")));
    report->save(file("shop.qmx"));
    // The hidden places must survive the file as well, although they are written for a category
    // with several paths.
    EXPECT_EQ(text(*open(file("shop.qmx"))), text(*report));
}

}  // namespace
}  // namespace report
