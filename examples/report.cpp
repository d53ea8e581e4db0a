// Prints the crosstab of a cube or a report. Before that it does what the options say, one after the other:
//
//   report SOURCE [--rows DIMENSION] [--columns DIMENSION] [--layers DIMENSION] [--filter DIMENSION/CODE]
//                 [--mode explorer|reporter] [--undo STEPS] [--save FILE]
//
// A dimension on an axis takes the place of what was there; each further one for that axis is nested inside. With
// "/CODE" behind it the report shows what lies below that category.
#include <cstdio>
#include <exception>
#include <iostream>
#include <map>
#include <span>
#include <stdexcept>
#include <string>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/report/report.h"

namespace {

using grid::AxisId;

// Opens a cube or a report, changes it step by step and writes its crosstab as text. main hands
// each option with its value to Steps, which uses find to turn names into categories and sends
// changes of the grid through change. The steps share one report, so each builds on those before
// it. A step that fails throws, which skips the rest and the printout; what an earlier --save
// wrote stays.
cube::Category find(const cube::Cube& cube, const std::string& name) {
    // "Products" has no slash and means the root of that dimension. "Products/12" is cut at the
    // first slash and looks for the code 12 in it.
    const std::size_t slash = name.find('/');
    const cube::Dimension dimension = cube.dimension(name.substr(0, slash));
    const cube::Category found = slash == name.npos ? dimension.root() : cube.find(dimension, name.substr(slash + 1));
    if (!found) throw std::runtime_error("The cube has no \"" + name + "\".");
    return found;
}

class Steps {
  public:
    explicit Steps(report::Report& report) : report_(report) {}

    // An --undo of 0 or less does nothing, and one that is no number throws from std::stoi. A
    // --mode with any other value ends up in the last branch, as an unknown option.
    void run(const std::string& option, const std::string& value) {
        const std::map<std::string, AxisId> axes = {
            {"--rows", AxisId::Rows}, {"--columns", AxisId::Columns}, {"--layers", AxisId::Layers}};
        if (const auto axis = axes.find(option); axis != axes.end())
            place(axis->second, find(report_.cube(), value).id());
        else if (option == "--filter")
            change(grid::UndoText::Filter, [&](auto& edit) { return edit.choose(find(report_.cube(), value).id()); });
        else if (option == "--mode" && (value == "reporter" || value == "explorer"))
            check(report_.setMode(value == "explorer" ? grid::Mode::Explorer : grid::Mode::Reporter));
        else if (option == "--undo")
            for (int steps = std::stoi(value); steps > 0; --steps) report_.go(report::UndoHistory::Way::Undo);
        else if (option == "--save")
            report_.save(value);
        else
            throw std::runtime_error("There is no option " + option + " " + value + ".");
    }

  private:
    void place(AxisId axis, QmdsId category) {
        // A new map entry is false, so exchange gives false just once for each axis. The first
        // dimension replaces what stands there, later ones go inside all of it.
        const bool isFirst = !std::exchange(isPlaced_[axis], true);
        const bool isExplorer = report_.grid().mode() == grid::Mode::Explorer;
        // An Explorer report takes the category itself, a Reporter report its children.
        change(grid::UndoText::InsertCategories, [&](grid::Editor& edit) {
            return edit.insert({axis, isFirst ? grid::NoPosition : 0, 0}, {&category, 1},
                               isFirst ? grid::Insert::Replace : grid::Insert::InsideAll,
                               {isExplorer ? grid::AddOptions::These : grid::AddOptions::Children, {}});
        });
    }

    template <class Edit>
    void change(grid::UndoText text, Edit&& edit) {
        grid::Change change(report_.grid(), text);
        // When the edit fails, check throws, so done() is reached only after a success.
        check(edit(report_.grid().edit()) == grid::Outcome::Done);
        change.done();
    }
    static void check(bool isDone) {
        if (!isDone) throw std::runtime_error("The report can't be changed like this.");
    }

    report::Report& report_;
    std::map<AxisId, bool> isPlaced_;
};

}  // namespace

int main(int count, char** arguments) {
    const std::span all(arguments, static_cast<std::size_t>(count));
    // Program and source make two, and each option brings a value, so a valid count is even. That
    // also keeps all[i + 1] below within range.
    if (count < 2 || count % 2 != 0) {
        std::fprintf(stderr, "usage: report SOURCE [OPTION VALUE]...\n");
        return 2;
    }
    try {
        // Server, user and reports are declared before the report that is given them, so they
        // outlive it.
        const cube::DataServer server;
        report::ReportUser user;
        report::OpenReports reports;
        report::Report report({server, user, reports}, all[1]);
        Steps steps(report);
        for (std::size_t i = 2; i < all.size(); i += 2) steps.run(all[i], all[i + 1]);
        report.grid().writeText(std::cout);
        // Messages go to the error stream, so the text of the crosstab can be redirected without
        // them.
        for (const std::string& message : user.messages()) std::fprintf(stderr, "%s\n", message.c_str());
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
