// What a step back costs, against printing the same members, each as an element; and opening a report, against opening
// its cube and placing the same members. The rows are a hundred thousand categories, then a million, in no order, so
// that each is written. An argument names the cube file, which is built when it isn't there.
#include <numeric>

#include "bench/longcube.h"
#include "client/report/report.h"

namespace {

using namespace bench;
using grid::AxisId;

struct Setting {
    const cube::DataServer& server;
    const std::string& cube;
    std::vector<QmdsId> rows;
    report::ReportUser user = {};
    report::OpenReports reports = {};

    std::unique_ptr<report::Report> open(const std::string& source) {
        const report::ReportOptions options{.mode = grid::Mode::Reporter, .undoSteps = 2};
        return std::make_unique<report::Report>(report::Program{server, user, reports, options}, source);
    }
    std::unique_ptr<report::Report> place() {
        auto report = open(cube);
        grid::Change change(report->grid(), grid::UndoText::AddCategory);
        const auto done = report->grid().edit().insert({AxisId::Rows, -1, 0}, rows, grid::Insert::After);
        must(done != grid::Outcome::Done, "rows");
        change.done();
        return report;
    }
    static void sort(report::Report& report) {
        grid::Change change(report.grid(), grid::UndoText::Sort);
        must(report.grid().edit().sort(AxisId::Rows, {grid::SortBy::Label}) != grid::Outcome::Done, "sort");
        change.done();
    }
};

double tellReport(Setting setting) {
    const auto report = setting.place();
    const std::string file = setting.cube + ".qmx";
    report->save(file);
    const auto [opened, placed] =
        medianSecondsOfBoth([&] { setting.open(file); }, [&] { setting.place(); }, 3, threadClock);
    printRatio("opening", opened, "placing", placed);

    Setting::sort(*report);
    report->save(file);
    pugi::xml_document whole, tree;
    must(!whole.load_file(file.c_str()), "load");
    must(!tree.append_copy(whole.first_element_by_path("Document/QuellmarkReport/ReportSpecification")), "copy");
    std::filesystem::remove(file);
    const auto snapshot = [&] {
        grid::Change change(report->grid(), grid::UndoText::DrillDown);
        change.done();
    };
    std::size_t size = 0;  // keeps the work from being left out
    const auto print = [&] { size += report::printDensely(tree).size(); };
    const auto [step, printed] = medianSecondsOfBoth(snapshot, print, 5, threadClock);
    printRatio("step back", step, "printing its members", printed);

    must(size == 0, "print");
    return step;
}

std::vector<QmdsId> rows(QmdsId first, unsigned count) {
    std::vector<QmdsId> ids(count);
    std::iota(ids.begin(), ids.end(), first);
    return ids;
}

}  // namespace

int main(int argc, char** argv) {
    const CubePath file(argc, argv, "bench_reportfile.mdc");
    const cube::DataServer server;
    if (!std::filesystem::exists(file.path)) buildLongCube(server.client(), file.path);
    const double few = tellReport({server, file.path, rows(FirstFew, fewCount)});
    const double many = tellReport({server, file.path, rows(FirstMany, manyCount)});
    printRatio("step back with a million rows", many, "with a hundred thousand", few);
}
