// A report with everything that a report can hold, in both kinds of files and on cubes that were built anew.
#include <cstdlib>
#include <random>

#include "client/formats/celllooks.h"
#include "client/formats/formateditor.h"
#include "client/grid/gridstate.h"
#include "client/grid/valuetext.h"
#include "client/queries/queries.h"
#include "client/report/compoundfile.h"
#include "client/report/currencychoices.h"
#include "client/report/tests/reportfixture.h"
#include "testfiles/sourcefolder.h"

namespace report {
namespace {

using grid::AxisId;
using grid::Insert;
using grid::MemberRef;
using testing::HasSubstr;
using Way = UndoHistory::Way;

class WholeReportTest : public ReportTest {
  protected:
    // Each call writes the same path, so a later call replaces the cube under reports that were
    // saved before. Crowns are added to the cube after it is built.
    std::string buildShop(const std::vector<std::string>& without = {}) {
        build(without);
        addCrowns();
        return file("shop.mdc");
    }

    // Rows: what a saved query finds below All, with their sum, a renamed Ale in red where it sells much, and years
    // nested inside. Columns: the measure, and its rank. In crowns, for one year.
    std::unique_ptr<Report> makeReport() {
        auto report = open(buildShop(), {.mode = grid::Mode::Reporter});
        grid::Grid& grid = report->grid();
        const auto edit = [&](auto&& work) { EXPECT_TRUE(change(*report, grid::UndoText::AddCategory, work)); };
        // Looks a member up by its label at the moment of use, since earlier edits may have moved
        // it. It takes the outermost level at that position.
        const auto member = [&](AxisId axis, const char* label) {
            const grid::Position at = grid.axis(axis).find(label);
            return MemberRef{axis, grid.axis(axis).at(at, grid.axis(axis).outermost(at))};
        };
        const cube::Category all = report->cube().dimension("Products").root();
        const int query = *report->queries().add(queries::ParentageQuery{all.id(), queries::Reach::Lowest});
        edit([&](grid::Editor&) { return grid.sets().insert({AxisId::Rows, -1, 0}, query, Insert::After); });
        const QmdsId revenue = report->cube().measures()[0].id();
        edit([&](grid::Editor& editor) {
            return editor.insert({AxisId::Columns, -1, 0}, {&revenue, 1}, Insert::After);
        });
        // Quotes must be escaped in an XML attribute, so this name also tries how labels are
        // written and read.
        edit([&](grid::Editor& editor) { return editor.rename(member(AxisId::Rows, "Ale"), "Pale \"ale\", 5 %1"); });
        edit([&](grid::Editor&) { return grid.sets().addCalculation(*grid.sets().of(query)[0], {}); });
        // The rank takes the sum as well: 140 comes first, then Bread with 80, Ale with 40 and Tea
        // with 20.
        edit([&](grid::Editor& editor) { return editor.rank({AxisId::Columns, 0, 0}, {}); });
        const QmdsId year = report->cube().find(report->cube().dimension("Years"), "Y2").id();
        edit([&](grid::Editor& editor) { return editor.choose(year); });

        // The style comes first because the exception refers to it by name, and the exception must
        // exist before it is applied.
        formats::FormatEditor looks(grid, report->formats());
        looks.setStyle("Much", {.font = formats::Font{.color = Red}});
        // The range starts at 40 and has no upper end. Ale with 40 is just inside it and turns
        // red, as do 80 and 140, while Tea with 20 and the ranks from 1 to 4 stay as they are.
        looks.setException({.name = "Sells well", .ranges = {{"Much", false, 40, formats::ExceptionRange::Open}}});
        looks.applyException("Sells well");
        looks.toggleBold({member(AxisId::Rows, "Tea")});
        // The currency is chosen outside the editor, so the work itself tells the grid that its
        // values have changed, and answers Done to make it a step.
        edit([&](grid::Editor&) {
            EXPECT_TRUE(report->currencies().choose(revenue, "NOR"));
            grid.touch(grid::Grid::Touched::Values);
            return grid::Outcome::Done;
        });
        return report;
    }

    // Each cell's text, with a mark for its look.
    static std::string looks(const Report& report) {
        const grid::Grid& grid = report.grid();
        std::string all;
        for (grid::Position row = 0; row < grid.axis(AxisId::Rows).count(); ++row) {
            all += grid.axis(AxisId::Rows).fullLabel(row);
            for (grid::Position column = 0; column < grid.axis(AxisId::Columns).count(); ++column) {
                QmdsValue value;
                grid.cells().read({row, row}, {column, column}, {&value, 1});
                // The look is asked for with the value, as an exception decides by it. The value
                // must therefore be read first.
                const formats::CellLook& look = report.looks().cell(row, column, value);
                // Tea's 20 in bold gives " 20b" and Bread's 80 in red gives " 80r". A cell with
                // both would end in "br".
                all += ' ' + look.text(value) + (look.font.isBold() ? "b" : "") + (look.font.color == Red ? "r" : "");
            }
            all += '|';
        }
        return all;
    }
    // Counts the steps it undoes and redoes just as many. A report that already had steps to redo
    // thus ends where it started, not at its last step.
    static void goThroughAllSteps(Report& report) {
        int steps = 0;
        for (; report.history().can(Way::Undo); ++steps) report.go(Way::Undo);
        for (; steps > 0; --steps) report.go(Way::Redo);
    }

    // What windows show, part of which was fetched before the last change.
    static void expectFresh(const Report& report) {
        // Compares two ways to the same cells: value, after a fetch of the whole grid, and read,
        // which fills a list of its own. A difference means that something was kept past a change.
        grid::Cells& cells = report.grid().cells();
        const grid::Position rows = report.grid().axis(AxisId::Rows).count(),
                             columns = report.grid().axis(AxisId::Columns).count();
        // Without this, an empty axis would give a span from 0 to -1.
        if (rows == 0 || columns == 0) return;
        const grid::Span allRows{0, rows - 1}, allColumns{0, columns - 1};
        std::vector<QmdsValue> values(static_cast<std::size_t>(rows) * static_cast<std::size_t>(columns));
        cells.fetch(allRows, allColumns);
        cells.read(allRows, allColumns, values);
        // The list goes row by row: with 3 columns, row 2 and column 1 are at 2 * 3 + 1 = 7. A
        // failed check leaves this function but not its caller, which has to look for the failure
        // itself.
        for (grid::Position row = 0; row < rows; ++row)
            for (grid::Position column = 0; column < columns; ++column)
                ASSERT_EQ(grid::valueText(cells.value(row, column)),
                          grid::valueText(values[static_cast<std::size_t>(row * columns + column)]))
                    << row << ", " << column << " of\n"
                    << text(report);
    }
    static constexpr formats::Color Red = formats::rgb(255, 0, 0);
};

TEST_F(WholeReportTest, IsTheSameFromBothKindsOfFilesAndOnNewCubes) {
    auto report = makeReport();
    const std::string shown = looks(*report);
    // The sum is 80 + 40 + 20 = 140. Its label uses Ale's new name, so renaming has to reach
    // calculations too.
    EXPECT_EQ(shown, "Bread 80r 2|Pale \"ale\", 5 %1 40r 3|Tea 20b 4b|Tea + Pale \"ale\", 5 %1 + Bread 140r 1|");
    report->save(file("shop.qmx"));
    report->save(file("shop.qmr"));
    EXPECT_EQ(report->title(), "shop of shop (Reporter)");
    // Both files are kept as bytes before anything opens them again, to be compared after the next
    // save.
    const std::string text = *platform::readFile(file("shop.qmx")), archive = *platform::readFile(file("shop.qmr"));
    // The summary is read from the archive's bytes alone, without opening a report.
    EXPECT_EQ(readSummary(archive), (Summary{file("shop.mdc"), false}));
    report.reset();

    for (const char* name : {"shop.qmx", "shop.qmr"}) {
        const auto again = open(file(name));
        EXPECT_EQ(looks(*again), shown) << name;
        again->save();
        // Opening and saving must give the same bytes, so nothing in a file may depend on the time
        // or on the order in which things were loaded. Comparing inside EXPECT_TRUE keeps a
        // failure from printing whole files.
        EXPECT_TRUE(*platform::readFile(file(name)) == (name == std::string("shop.qmx") ? text : archive)) << name;
    }
    EXPECT_THAT(user.messages(), testing::IsEmpty());

    buildShop({"Ale"});  // with other ids
    for (const char* name : {"shop.qmx", "shop.qmr"}) {
        const auto smaller = open(file(name));
        // Without Ale the sum is 80 + 20 = 100 and Tea moves up from rank 4 to 3. Bold and red
        // still find their members although the ids are others.
        EXPECT_EQ(looks(*smaller), "Bread 80r 2|Tea 20b 3b|Tea + Bread 100r 1|") << name;
        EXPECT_THAT(user.messages().back(), HasSubstr("Products/Ale"));
    }
    // The smaller reports weren't saved, so the file still has Ale with its name and look, and
    // shows them once the cube has it again.
    buildShop();
    EXPECT_EQ(looks(*open(file("shop.qmr"))), shown);
}

// Files of each finished version open for ever. They lie beside their cube, which isn't where it was.
TEST_F(WholeReportTest, OpensWhatEarlierVersionsWrote) {
    buildShop();
    buildShop();  // with other ids than theirs
    for (const char* name : {"version1.qmx", "version1.qmr"}) {
        // The copy puts the file beside the cube just built and leaves the one in the source
        // folder untouched.
        std::filesystem::copy(MIRVANE_SOURCE_DIR "/client/report/tests/files/" + std::string(name), file(name));
        // This text is written out because the stored files stay as they are: a change to
        // makeReport must not change what is expected here.
        EXPECT_EQ(looks(*open(file(name))),
                  "Bread 80r 2|Pale \"ale\", 5 %1 40r 3|Tea 20b 4b|Tea + Pale \"ale\", 5 %1 + Bread 140r 1|")
            << name;
    }
    EXPECT_THAT(user.messages(), testing::IsEmpty());
}

// Whatever a user did to it. REPORT_ROUNDS asks for more than a few reports.
TEST_F(WholeReportTest, ComesBackFromBothKindsOfFilesAfterAnyChanges) {
    // Unset gives 25 rounds. Text that isn't a number gives 0, and then nothing is tried.
    const char* rounds = std::getenv("REPORT_ROUNDS");
    // The seed is fixed, so the round and step named by a failure come up again in the next run,
    // and a longer run begins with the same rounds. Adding or removing a random choice changes all
    // that follow it.
    std::mt19937 random(5);
    // Gives a number from 0 to count - 1. The count must be above 0, since it divides.
    const auto below = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    const std::string cube = buildShop();
    for (int round = 0; round < (rounds == nullptr ? 25 : std::atoi(rounds)); ++round) {
        const auto report = open(cube, {.mode = grid::Mode(below(2))});
        grid::Grid& grid = report->grid();
        // Positions run from -1, the place before the first, to the last one: with 3 rows, from -1
        // to 2. An empty axis gives -1. There may be no level at such a place, so the number of
        // levels is taken as at least 1 to keep below from dividing by 0.
        const auto place = [&] {
            const AxisId axis = AxisId(below(3));
            const grid::Position at = below(grid.axis(axis).count() + 1) - 1;
            return grid::Place{axis, at, below(std::max(1, grid.axis(axis).levels(at)))};
        };
        // Half of the time the top of one of three dimensions, otherwise one of its first two
        // children. Emptiness is checked before the division, and with a single child both draws
        // lead to it.
        const auto category = [&] {
            const cube::Category root = report->cube().dimensions()[static_cast<std::size_t>(below(3))].root();
            const cube::Categories children = root.children();
            return below(2) == 0 || children.empty()
                       ? root.id()
                       : children[static_cast<std::size_t>(below(2)) % children.size()].id();
        };
        formats::FormatEditor looks(grid, report->formats());
        for (int step = 0; step < 12; ++step) {
            const grid::Place at = place();
            const MemberRef member{at.axis, grid.axis(at.axis).at(at.position, at.level)};
            const QmdsId chosen = category();
            // Unlike in makeReport, the result isn't checked: random edits may well be refused.
            // What counts is that the report is in order afterwards.
            const auto edit = [&](auto&& work) { change(*report, grid::UndoText::AddCategory, work); };
            // Of 19 draws, three insert, so that the grid fills up, and 17 and 18 go to the
            // calculations under default. The others have one each. A new case needs a higher
            // number here, or it takes one from default.
            switch (below(19)) {
                case 0:
                case 1:
                case 2:
                    // Shifting 1 by 0 to 6 picks one of seven ways to insert, each a single bit.
                    edit([&](grid::Editor& editor) {
                        return editor.insert(at, {&chosen, 1}, Insert(1 << below(7)),
                                             {grid::AddOptions::Which(below(2)), {}});
                    });
                    break;
                case 3:
                    // The angle brackets and the ampersand must be escaped in XML. An XML reader
                    // turns a bare tab in an attribute into a space, so it must be escaped as well
                    // to come back.
                    edit([&](grid::Editor& editor) {
                        return editor.rename(member, "<" + std::to_string(step) + ">\t&");
                    });
                    break;
                case 4:
                    edit([&](grid::Editor& editor) { return editor.hide({&member, 1}); });
                    break;
                case 5:
                    edit([&](grid::Editor& editor) {
                        return editor.sort(at.axis,
                                           {grid::SortBy::Label, grid::SortOrder(1 + below(2)), 0, below(2) == 0});
                    });
                    break;
                case 6:
                    edit([&](grid::Editor& editor) { return editor.rank(at, {}); });
                    break;
                case 7:
                    edit([&](grid::Editor& editor) { return editor.drillDown(at); });
                    break;
                case 8:
                    // A place may have no member, which shows as 0, and then there is nothing to
                    // make bold.
                    if (member.member != 0) looks.toggleBold({member});
                    break;
                case 9:
                    edit([&](grid::Editor& editor) { return editor.choose(chosen); });
                    break;
                case 10:
                    edit([&](grid::Editor& editor) { return editor.drillUp(at); });
                    break;
                case 11:
                    edit([&](grid::Editor& editor) { return editor.swapAxes(at.axis, AxisId(below(3))); });
                    break;
                case 12:
                    edit([&](grid::Editor& editor) { return editor.insertBlanks({&member, 1}); });
                    break;
                case 13:
                    edit([&](grid::Editor& editor) {
                        // Axis 0 and axis 2 are sorted by a member of axis 1, and axis 1 by one of
                        // axis 0, so the decider lies on another axis than the one sorted.
                        const grid::Axis& other = grid.axis(AxisId(1 - static_cast<int>(at.axis) % 2));
                        return editor.sort(at.axis,
                                           {grid::SortBy::Value, grid::SortOrder(1 + below(2)),
                                            other.expression(other.at(below(other.count() + 1), 0)), below(2) == 0});
                    });
                    break;
                case 14:
                    edit([&](grid::Editor&) {
                        // The settings are copied, changed and set as a whole, so what isn't named
                        // here stays as it was.
                        grid::Settings settings = grid.settings();
                        constexpr int modes[] = {0, 1, 2, 4, 8, 16, 32};
                        settings.valueMode = grid::ValueMode(modes[below(7)]);
                        settings.suppress = grid::Directions(below(4));
                        // Shares are off in 5 of 8 draws: half of the time at once, and in a
                        // quarter of the other half because below(4) gives 0.
                        settings.shares = grid::Directions(below(8) < 4 ? 0 : below(4));
                        grid.set(settings);
                        return grid::Outcome::Done;
                    });
                    break;
                case 15:
                    edit([&](grid::Editor&) {
                        const grid::Position layers = grid.axis(AxisId::Layers).count();
                        // The check must come first, as below can't take 0.
                        if (layers > 0) grid.setCurrent({AxisId::Layers, below(layers), 0});
                        return grid::Outcome::Done;
                    });
                    break;
                case 16:
                    edit([&](grid::Editor& editor) { return editor.forecast(grid::ForecastMethod::Trend, below(3)); });
                    break;
                default: {
                    using Operation = grid::CalculationRequest::Operation;
                    // The number drawn below must match the length of this list, or the last
                    // operations are never tried or the index runs past its end.
                    constexpr Operation operations[] = {Operation::Add,     Operation::Divide,     Operation::Maximum,
                                                        Operation::Average, Operation::Accumulate, Operation::Growth,
                                                        Operation::Percent, Operation::Rollup};
                    edit([&](grid::Editor& editor) {
                        return editor.addCalculated(
                            at, grid::CalculationRequest{.operation = operations[below(8)],
                                                         .members = {member, {at.axis, grid.axis(at.axis).at(0, 0)}}});
                    });
                }
            }
            // Checked after each step, so a failure names the edit that caused it. The macro is
            // needed to stop the test, because the check inside returns only from expectFresh.
            ASSERT_NO_FATAL_FAILURE(expectFresh(*report)) << "step " << step << " of round " << round;
        }
        // The class is named because the local format editor hides the function looks. Text and
        // looks together are the measure for all that follows.
        const std::string shown = text(*report) + WholeReportTest::looks(*report);
        goThroughAllSteps(*report);
        ASSERT_EQ(text(*report) + WholeReportTest::looks(*report), shown) << "after undo and redo in round " << round;
        // The duplicate is taken after undo and redo, and compared by its text alone.
        ASSERT_EQ(text(*report->duplicate(grid.mode())), text(*report)) << "a duplicate in round " << round;
        // The cube hasn't changed, so reading it again must change nothing, whatever was hidden,
        // sorted or renamed.
        report->refreshFromCube();
        ASSERT_EQ(text(*report) + WholeReportTest::looks(*report), shown) << "on the same cube in round " << round;
        for (const char* name : {"any.qmx", "any.qmr"}) {
            report->save(file(name));
            const auto again = open(file(name));
            ASSERT_EQ(text(*again) + WholeReportTest::looks(*again), shown) << name << " of round " << round;
        }
    }
}

TEST_F(WholeReportTest, ShowsItsCubeAnewAndKeepsItsSteps) {
    const auto report = makeReport();
    const std::string shown = looks(*report);
    report->refreshFromCube();
    EXPECT_EQ(looks(*report), shown);
    // With the cube moved away, reading it again has to fail. The report must go on showing what
    // it did, and its steps must still work once the cube is back.
    std::filesystem::rename(file("shop.mdc"), file("away.mdc"));
    EXPECT_ANY_THROW(report->refreshFromCube());
    EXPECT_EQ(looks(*report), shown);
    std::filesystem::rename(file("away.mdc"), file("shop.mdc"));
    goThroughAllSteps(*report);
    EXPECT_EQ(looks(*report), shown);
}

TEST_F(WholeReportTest, DamagedFilesEndWithAMessage) {
    auto report = makeReport();
    report->save(file("shop.qmx"));
    report->save(file("shop.qmr"));
    const std::string shown = looks(*report);
    std::mt19937 random(11);
    int opened = 0;
    for (const char* name : {"shop.qmx", "shop.qmr"}) {
        const std::string good = *platform::readFile(file(name));
        const auto contents = readContents(good);
        // Of an archive, the 50 rounds where i divides by 3 damage the file itself and the other
        // 100 what lies in it. Every fourth round also cuts the text short, perhaps to nothing,
        // which is why the loop below checks for emptiness before it divides by the size.
        for (int i = 0; i < 150; ++i) {
            // Of archives also what lies in them, as most damage to the file itself is found at once.
            std::string bad = contents && i % 3 != 0 ? std::string(contents->begin(), contents->end()) : good;
            if (i % 4 == 0) bad.resize(random() % bad.size());
            for (unsigned changes = random() % 4 + 1; changes > 0 && !bad.empty(); --changes)
                bad[random() % bad.size()] = static_cast<char>(random());
            // Skipping the 4 letters of "shop" leaves the ending, so "shop.qmx" becomes "bad.qmx".
            const std::string bare = std::string("bad") + (name + 4);
            write(bare.c_str(), bad);
            try {
                // The report is also read cell by cell, as damage may show only then. Any other
                // exception than a ReportError fails the test.
                looks(*open(file(bare.c_str())));
                ++opened;
            } catch (const ReportError& error) {
                EXPECT_STRNE(error.what(), "");
            }
        }
    }
    // Some damage must be harmless enough to open, otherwise the loop would prove no more than
    // that everything is refused.
    EXPECT_GT(opened, 0);
    // The first report was open all the while and must not have been touched by the damaged ones.
    EXPECT_EQ(looks(*report), shown);
}

// What refers to something is never lost without a word, since the next save would make that final.
TEST_F(WholeReportTest, TellsWhatADamagedFileHasLost) {
    makeReport()->save(file("reporter.qmx"));
    {
        const auto explorer = open(file("shop.mdc"));
        place(*explorer, AxisId::Rows, "Years");
        explorer->save(file("explorer.qmx"));
    }
    // By attributes and elements. Without the others something else is meant.
    const char* parts[] = {"//@RefId",
                           "//@Id",
                           "//@QueryKey",
                           "//@Set",
                           "//Set/@Number",
                           "//Set",
                           "//DataPool/Category",
                           "//DataPool",
                           "//Filter/@Dimension",
                           "//@Index",
                           "//DataPool/Dimension",
                           "//ParentageQuery"};
    for (const char* name : {"explorer.qmx", "reporter.qmx"}) {
        const std::string shown = text(*open(file(name)));
        for (const char* part : parts) {
            // Each pass loads the good file again and takes out just one match, the first, then
            // the second, until there are no more. Losses thus never add up, and each one must be
            // noticed by itself.
            for (std::size_t place = 0;; ++place) {
                pugi::xml_document damaged;
                ASSERT_TRUE(damaged.load_file(file(name).c_str()));
                const pugi::xpath_node_set found = damaged.select_nodes(part);
                if (place >= found.size()) break;
                const pugi::xpath_node lost = found[place];
                // A path may find attributes or elements. For an attribute, parent is the element
                // that has it, so both can be removed through parent.
                if (lost.attribute())
                    lost.parent().remove_attribute(lost.attribute());
                else
                    lost.parent().remove_child(lost.node());
                damaged.save_file(file("damaged.qmx").c_str());
                // Three ends are allowed: a ReportError, a new message, or no message and the same
                // text as from the undamaged file. A changed report without a message is what
                // fails.
                const std::size_t told = user.messages().size();
                try {
                    const auto report = open(file("damaged.qmx"));
                    if (user.messages().size() == told) {
                        EXPECT_EQ(text(*report), shown) << name << " without " << part << " " << place;
                    }
                } catch (const ReportError&) {
                }
            }
        }
    }
}

// ---- Parts

class NotePart : public ReportPart {
  public:
    explicit NotePart(Item item = Item::Deployment) : item_(item) {}
    std::vector<std::string> elements() const override { return {"Deployment"}; }
    void write(pugi::xml_node report) const override {
        report.append_child("Deployment").append_attribute("Note") = note.c_str();
    }
    // A missing element or attribute reads as an empty text in pugixml, so a report without this
    // part clears the note.
    void read(pugi::xml_node report) override { note = report.child("Deployment").attribute("Note").value(); }
    Item item() const override { return item_; }

    std::string note;

  private:
    Item item_;
};

TEST_F(ReportTest, KeepsPartsThatItCannotShow) {
    const std::string cube = build();
    {
        const auto report = open(cube);
        NotePart part;
        report->add(part);
        // The note is set before the rename, so each step takes the note along: "first" belongs to
        // One and "second" to Two. Undoing Two must bring "first" back through read.
        part.note = "first";
        rename(*report, {AxisId::Rows, 0, 0}, "One");
        part.note = "second";
        rename(*report, {AxisId::Rows, 0, 0}, "Two");
        report->go(Way::Undo);
        EXPECT_EQ(part.note, "first");
        report->save(file("parts.qmx"));
        report->save(file("parts.qmr"));
    }
    for (const char* name : {"parts.qmx", "parts.qmr"}) {
        const auto report = open(file(name));
        // No part for the element has been added to this report, yet the element must get through
        // an edit and a save.
        rename(*report, {AxisId::Rows, 0, 0}, "Three");
        report->save();
        // Takes the other kind of file. The two passes use different names, so the check that no
        // file was left behind can't meet the one saved by the pass before.
        const char* other = name == std::string("parts.qmx") ? "other.qmr" : "other.qmx";
        // A part that isn't there can't be turned into the other kind of file, so saving has to
        // refuse. Once the part is added further down, the same save works.
        EXPECT_THAT([&] { report->save(file(other)); }, testing::ThrowsMessage<ReportError>(HasSubstr("can't show")));
        EXPECT_FALSE(std::filesystem::exists(file(other)));
        const auto copy = report->duplicate(report->grid().mode());
        NotePart copied;
        copy->add(copied);
        // The duplicate took the unread element along, and adding a part hands it over.
        EXPECT_EQ(copied.note, "first") << name;
        copy->remove(copied);
        NotePart part;
        report->add(part);
        EXPECT_EQ(part.note, "first") << name;
        report->save(file(other));
        report->remove(part);
    }
}

TEST_F(ReportTest, IsSavedInOtherForms) {
    const Exporter pdf{{".pdf", support::TextId::PdfFiles},
                       [](Report&, const std::string& path) { std::ofstream(path) << "a page"; }};
    const std::string cube = build();
    const ReportOptions options{.mode = grid::Mode::Reporter, .region = *support::Region::find("en-US")};
    Report report({server, user, reports, options, {pdf}}, cube);
    // The top category is named but its children are inserted: the text below counts three layers,
    // from Tea to Bread.
    for (const auto& [axis, name] : {std::pair{AxisId::Rows, "Years"}, {AxisId::Layers, "Products"}}) {
        const QmdsId top = report.cube().dimension(name).root().id();
        change(report, grid::UndoText::AddCategory, [&](grid::Editor& editor) {
            return editor.insert({axis, -1, 0}, {&top, 1}, Insert::After, {grid::AddOptions::Children, {}});
        });
    }
    report.save(file("text.asc"));
    const std::string text = *platform::readFile(file("text.asc"));
    EXPECT_THAT(text, HasSubstr("\"Products,Years,Measures\"\n\n\"Tea, Layer 1/3\"\n"));
    EXPECT_THAT(text, HasSubstr("\"Bread, Layer 3/3\"\n"));
    report.save(file("page.pdf"));
    EXPECT_EQ(*platform::readFile(file("page.pdf")), "a page");
    // There is no exporter for this ending, only the one for PDF given above.
    EXPECT_THROW(report.save(file("sheet.xlsx")), ReportError);
    // Text and pages can't be opened as reports, so saving them must not make them the report's
    // own file.
    EXPECT_TRUE(report.file().empty());
    // The exclamation mark is dropped from the name, so the cube is found as part.mdc. Opened
    // afresh, it shows the same as the cube that the report was made from.
    report.save(file("par!t.mdc"));
    EXPECT_EQ(ReportTest::text(*open(file("part.mdc"))), ReportTest::text(*open(cube)));
}

}  // namespace
}  // namespace report
