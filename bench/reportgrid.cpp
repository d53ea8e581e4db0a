// How long a user waits for a report's first page, on the rows of all benchmarks, and what an axis of a million
// categories costs compared with one of a hundred thousand. DuckDB answers for the same figures in the same run:
//
//   page="sum(revenue) FROM rows WHERE line = 'L05' AND product <= 'P0440'"
//   by="GROUP BY ALL"
//   bench/compare --query "drill=SELECT product, year(date), $page $by" --query "swap=SELECT year(date), product, $page
//   $by" --query "filter=SELECT product, year(date), $page AND region = 'R03' $by" build/release/bin/bench_reportgrid
//
// Arguments name the two cube files, which are built when they aren't there.
#include <malloc.h>

#include <memory>
#include <random>

#include "bench/longcube.h"
#include "bench/salescube.h"
#include "client/grid/grid.h"

namespace {

using namespace bench;
using grid::AxisId;
using grid::Position;

// Does a change as a window does it.
template <class Edit>
void change(grid::Grid& report, Edit&& edit) {
    // The Change spans the edit and is told that it is done only after the edit has succeeded. Its
    // undo text is the same whatever the edit does, since nothing here shows it.
    grid::Change change(report, grid::UndoText::DrillDown);
    if (edit(report.edit()) != grid::Outcome::Done) must(1, "change");
    change.done();
}

// ---- The first page after a change

class Pages {
  public:
    // Sets up products in the rows, dates in the columns and revenue as the measure. The summaries
    // are hidden so that a page holds single products and years only, and its sum counts no figure
    // twice.
    explicit Pages(cube::Cube& cube) : report_(cube, host_) {
        cube.line().choose(cube.line().firstMeasurePlace(), cube.category(Revenue));
        report_.fillByDefault();
        change(report_, [](grid::Editor& editor) {
            const QmdsId rows = AllProducts, columns = AllDates;
            editor.insert({AxisId::Columns, -1, 0}, {&columns, 1}, grid::Insert::Replace);
            editor.insert({AxisId::Rows, -1, 0}, {&rows, 1}, grid::Insert::Replace);
            editor.showSummary(AxisId::Rows, false);
            return editor.showSummary(AxisId::Columns, false);
        });
    }

    // The sum of the page's figures.
    double page(Position rows, Position columns) {
        // Both ranges include their ends, hence the - 1. The whole page is fetched in one go
        // before its values are taken one by one.
        report_.cells().fetch({0, rows - 1}, {0, columns - 1});
        double total = 0;
        for (Position row = 0; row < rows; ++row)
            for (Position column = 0; column < columns; ++column)
                total += qmds::unpack(report_.cells().value(row, column)).toDouble();
        return total;
    }
    // Lines count from 0, so 4 is L05. A line has 1,000 / 10 = 100 products; those of L05 begin at
    // P0401, and the first 40 end at P0440, which is where the query above stops.
    double drill(unsigned line) {
        change(report_, [&](grid::Editor& editor) { return editor.choose(FirstLine + line); });
        return page(pageRows, years);
    }
    // Rows and columns change places at each call, so the page is turned to match: more than 5
    // rows means that the products are there. Either way it is the same 40 products by 5 years,
    // and the sum stays comparable.
    double swap() {
        change(report_, [&](grid::Editor& editor) { return editor.swapAxes(AxisId::Rows, AxisId::Columns); });
        const bool isUpright = report_.axis(AxisId::Rows).count() > years;
        return isUpright ? page(pageRows, years) : page(years, pageRows);
    }
    // The line chosen before stays in force, so this narrows it further. Regions count from 0 as
    // well: 2 is R03.
    double filter(unsigned region) {
        change(report_, [&](grid::Editor& editor) { return editor.choose(FirstRegion + region); });
        return page(pageRows, years);
    }

  private:
    static constexpr Position pageRows = 40, years = 5;
    // Declared before the grid that is built with it, so that it is made first and destroyed last.
    grid::Host host_;
    grid::Grid report_;
};

// Each run asks for other figures, or they would be known already.
void tellPages(cube::Cube& cube) {
    Pages pages(cube);
    unsigned next = 0;
    // The work returns its own time, so that it can prepare something outside the measured part,
    // as the swap does. Of nine sorted times the one at index 4 is taken.
    const auto median = [&](auto&& work) {
        std::vector<double> times;
        for (int run = 0; run < 9; ++run) times.push_back(work());
        std::sort(times.begin(), times.end());
        return times[times.size() / 2];
    };
    // The figure to compare with the query comes from a call of its own for L05, since the timed
    // runs move on through other lines.
    const double drilled = pages.drill(4);
    tell("drill", median([&] { return seconds([&] { pages.drill(++next % lines); }); }), drilled);
    pages.drill(4);
    const double swapped = pages.swap();
    // The drill to another line isn't timed; it only sees to it that the swap meets new figures.
    tell("swap", median([&] {
             pages.drill(++next % lines);
             return seconds([&] { pages.swap(); });
         }),
         swapped);
    // One swap for the figure and nine timed ones make ten, so the products are in the rows again,
    // as filter() expects. The line goes back to L05 for the query.
    pages.drill(4);
    const double filtered = pages.filter(2);
    tell("filter", median([&] { return seconds([&] { pages.filter(++next % regions); }); }), filtered);
}

// ---- Long axes

double megabytes() {
    // The word struct is needed here, because the function has the same name as the type.
    const struct mallinfo2 info = mallinfo2();
    return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

// The same things done to axes of different length.
class LongAxis {
  public:
    enum Kind { OneLevel, TwoLevels, Chosen };  // in an Explorer report; all lowest categories in a Reporter report

    // Builds the report once in a grid of its own and keeps only its specification and names in
    // file_. There is no report_ until open() has been called, and the other methods need one.
    LongAxis(cube::Cube& cube, QmdsId rows, Kind kind) : cube_(cube) {
        grid::Grid report(cube, host_, kind == Chosen ? grid::Mode::Reporter : grid::Mode::Explorer);
        if (kind != Chosen) report.fillByDefault();
        change(report, [&](grid::Editor& editor) {
            const QmdsId columns = AllKinds;
            const grid::Place everywhere[] = {{AxisId::Rows, -1, 0}, {AxisId::Columns, -1, 0}};
            // Here each lowest category becomes a member of its own in the rows, instead of one
            // category that stands for its whole level.
            if (kind == Chosen) {
                editor.insert(everywhere[1], {&columns, 1}, grid::Insert::After, {grid::AddOptions::Children, {}});
                return editor.insert(everywhere[0], {&rows, 1}, grid::Insert::After,
                                     {grid::AddOptions::LowestDescendants, {}});
            }
            editor.insert(everywhere[1], {&columns, 1}, grid::Insert::Replace);
            const grid::Outcome outcome = editor.insert(everywhere[0], {&rows, 1}, grid::Insert::Replace);
            // For two levels the same category is put in once more, inside the first level of the
            // rows.
            return kind == OneLevel ? outcome
                                    : editor.insert({AxisId::Rows, 0, 0}, {&rows, 1}, grid::Insert::InsideHere);
        });
        report.write(file_.append_child("ReportSpecification"));
        report.writeNames(file_);
    }

    // Starts from the stored report each time, so whatever earlier work did to the old grid is
    // gone.
    void open() {
        report_ = std::make_unique<grid::Grid>(cube_, host_);
        report_->readNames(file_);
        report_->read(file_.child("ReportSpecification"));
    }
    void sort(bool on) {
        change(*report_, [&](grid::Editor& editor) {
            return editor.sort(AxisId::Rows, {on ? grid::SortBy::Label : grid::SortBy::Nothing});
        });
    }
    // Every tenth row, and one more look at all of them.
    void hide() {
        // The members are gathered before the change begins, while no row is hidden yet: rows 0,
        // 10, 20 and so on, which is 100,000 of a million.
        const grid::Axis& rows = report_->axis(AxisId::Rows);
        std::vector<grid::MemberRef> tenth;
        for (Position row = 0; row < rows.count(); row += 10) tenth.push_back({AxisId::Rows, rows.at(row, 0)});
        change(*report_, [&](grid::Editor& editor) { return editor.hide(tenth); });
        change(*report_, [](grid::Editor& editor) { return editor.unhide(AxisId::Rows); });
    }
    void search() {
        const auto pattern = platform::Pattern::compile("no such name", platform::PatternPlainText);
        // Here a result is the failure: the text must match no name, so that the search can't stop
        // early at a hit.
        must(report_->search(*pattern, {}, {AxisId::Rows, 0, 0}).has_value(), "search");
    }
    // The undo is done as reading back the state from before the change. Writing the state after
    // it is part of the measured time, though nothing reads it.
    void formatAll() {
        pugi::xml_document before;
        report_->writeUndo(before);
        grid::Selection selection(*report_);
        selection.selectAll(AxisId::Rows);
        change(*report_, [&](grid::Editor& editor) {
            return editor.setFormat(selection.members(AxisId::Rows), grid::FormatBit | 3);
        });
        pugi::xml_document after;
        report_->writeUndo(after);
        report_->read(before);
    }
    void gather() {
        grid::Settings settings = report_->settings();
        // The order matters: with None last, the setting is off again and the next run has the
        // same work to do. Only the first turn looks at a page.
        for (const grid::Directions shares : {grid::Directions::Rows, grid::Directions::None}) {
            settings.shares = shares;
            change(*report_, [&](grid::Editor&) { return report_->set(settings), grid::Outcome::Done; });
            if (shares != grid::Directions::None) page(0);
        }
    }
    // Headings and values of 40 rows.
    void page(Position first) {
        const grid::Axis& rows = report_->axis(AxisId::Rows);
        // Moves a start near the end back so that 40 rows remain: of a million rows, 999,990
        // becomes 999,960. The axis must have at least 40 rows.
        first = std::min(first, rows.count() - 40);
        labels_ = rows.labels({first, first + 39}, 0);
        report_->cells().fetch({first, first + 39}, {0, kindCount});
        // The last row of the page must have a value, or the time would be that of a fetch that
        // brought nothing.
        must(report_->cells().value(first + 39, 0).state == qmds::State::Unset, "page");
    }

  private:
    cube::Cube& cube_;
    grid::Host host_;
    pugi::xml_document file_;
    std::unique_ptr<grid::Grid> report_;
    std::vector<std::string> labels_;
};

void tellLongAxes(const cube::DataServer& server, const std::string& path) {
    if (!std::filesystem::exists(path)) buildLongCube(server.client(), path);
    // Taken before the cube is opened, so that `whole` holds the cube's share and the first
    // report's.
    const double atFirst = megabytes();
    cube::Cube cube(server, {.source = path});
    {
        LongAxis axis(cube, AllMany, LongAxis::TwoLevels);
        axis.open();
        const double whole = megabytes() - atFirst;
        LongAxis again(cube, AllMany, LongAxis::TwoLevels);
        again.open();
        // Megabytes for a million categories are bytes for each: 250 MB would be 250 bytes. The
        // second report shares the cube already in memory, so what it adds is the part of the
        // grid.
        std::printf("in memory: %.0f bytes a category in the client, %.0f of them in the grid\n", whole,
                    megabytes() - atFirst - whole);
        // The fixed seed gives the same 20 pages in every run of the program.
        std::mt19937 random(3);
        double slowest = 0;
        for (int page = 0; page < 20; ++page)
            slowest = std::max(slowest, seconds([&] { axis.page(static_cast<Position>(random() % manyCount)); }));
        std::printf("a page of a million rows: %.2f ms at most\n", 1e3 * slowest);
    }

    struct Work {
        const char* name;
        void (*work)(LongAxis&);
    };
    // "open" must be first, since the others work on the report it makes. "gather as Other" must
    // be last, since the loop below leaves out the last entry and the one-level axes take it from
    // there.
    const Work works[] = {
        {"open", [](LongAxis& axis) { axis.open(); }},
        {"sort by label and back", [](LongAxis& axis) { axis.sort(true), axis.sort(false); }},
        {"hide a tenth and show it", [](LongAxis& axis) { axis.hide(); }},
        {"search in vain", [](LongAxis& axis) { axis.search(); }},
        {"format all and undo", [](LongAxis& axis) { axis.formatAll(); }},
        {"gather as Other", [](LongAxis& axis) { axis.gather(); }},
    };
    const auto compare = [&](const char* title, const Work& work, LongAxis& many, LongAxis& few) {
        const auto [large, small] = medianSecondsOfBoth([&] { work.work(many); }, [&] { work.work(few); }, 5);
        // The longer axis has ten times the categories, so the ratio is divided by 10: 2 s against
        // 0.2 s gives 1.00, a cost that grows in step with the length.
        std::printf("%s: %s %.3g s, with a tenth of the categories %.3g s: %.2f times as much for each\n", title,
                    work.name, large, small, large / small / 10);
    };
    const std::pair<const char*, LongAxis::Kind> kinds[] = {{"a million in two levels", LongAxis::TwoLevels},
                                                            {"a million chosen ones", LongAxis::Chosen}};
    for (const auto& [title, kind] : kinds) {
        LongAxis many(cube, AllMany, kind), few(cube, AllFew, kind);
        for (std::size_t i = 0; i + 1 < std::size(works); ++i) compare(title, works[i], many, few);
    }
    // These two are opened by hand, as "open" isn't among the work done on them.
    LongAxis wide(cube, AllWide, LongAxis::OneLevel), narrow(cube, AllNarrow, LongAxis::OneLevel);
    wide.open();
    narrow.open();
    compare("60,000 in one level", works[std::size(works) - 1], wide, narrow);
}

}  // namespace

int main(int count, char** arguments) {
    const CubePath sales(count, arguments, "bench_reportgrid.mdc");
    // Shifted by one, so that the second argument stands where CubePath looks for the first.
    const CubePath large(count - 1, arguments + 1, "bench_reportgrid_long.mdc");
    if (!std::filesystem::exists(sales.path)) buildSalesCube(sales.path);
    const cube::DataServer server;
    {
        // This cube is closed at the end of the block, before tellLongAxes takes its first look at
        // the memory.
        cube::Cube cube(server, {.source = sales.path});
        tellPages(cube);
    }
    tellLongAxes(server, large.path);
}
