/*
 * Puts together the texts that explain a cell or a category, and the short text for the current
 * place. Positions are checked against the axes first, and one that isn't there gives no
 * explanation. For a cell the grid is asked once per measure on the dimension line, which means
 * switching the report's own line for a while; a guard object puts it back before the value and
 * its looks are asked for. A category is described from what the axis, the cube and the report
 * know of it, and most parts are left out when they are empty.
 */
#include "client/report/explanations.h"

#include "client/cube/cube.h"
#include "client/formats/calculations/calculator.h"
#include "client/formats/celllooks.h"
#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/queries/queries.h"
#include "client/report/report.h"

namespace report {

namespace {

using grid::AxisId;
using grid::Position;
using support::text;
using support::TextId;

// Also turns down negative positions, by which explainCurrent knows that an axis has no current
// place.
bool isThere(const grid::Axis& axis, Position position) {
    return position >= 0 && position < axis.count();
}

// Takes the value that the grid holds. Only an unset one is read, as a range of one row and one
// column that goes straight into `value`, and only with automaticData on; otherwise it stays
// unset.
QmdsValue valueAt(const grid::Grid& grid, Position row, Position column) {
    QmdsValue value = grid.cells().value(row, column);
    if (value.state == qmds::State::Unset && grid.settings().automaticData)
        grid.cells().read({row, row}, {column, column}, {&value, 1});
    return value;
}

// A line only for what there is to tell.
std::string line(TextId id, const std::string& told) {
    return told.empty() ? std::string() : text(id, {told});
}

std::string gathered(const grid::Axis& axis, const cube::Cube& cube) {
    std::string list = std::string(text(TextId::RolledUpCategories)) + '\n';
    for (const QmdsId category : axis.gatheredCategories())
        list += text(TextId::ExplainedMore, {cube.category(category).label()});
    return list;
}

// Puts the dimension line back as it was. Ranks and running totals are those of one measure, and go with it.
class KeptLine {
  public:
    // The line is copied, while the ranks are held by a shared pointer, which keeps the old
    // results alive when others replace them.
    explicit KeptLine(const Report& report)
        : report_(report), before_(report.cube().line()), ranks_(report.grid().state().ranking.results()) {}
    // Runs after an exception too, so that a failed explanation doesn't leave the report on
    // another measure. Calculations are forgotten because what they hold may belong to a measure
    // activated in between.
    ~KeptLine() {
        report_.cube().line() = std::move(before_);
        report_.grid().setRanks(std::move(ranks_));
        report_.calculations().forget();
    }
    // A copy would put the line and the ranks back a second time.
    KeptLine(const KeptLine&) = delete;
    KeptLine& operator=(const KeptLine&) = delete;

    void activateMeasure(std::size_t place) {
        // The line has to change first, since the ranking goes by it.
        report_.cube().line().activateMeasure(place);
        report_.grid().rankByLine();
    }

  private:
    const Report& report_;
    cube::DimensionLine before_;
    std::shared_ptr<const grid::Ranking::Results> ranks_;
};

// For the report's measure, then for the others that the dimension line shows beside it.
std::string explained(const Report& report, Position row, Position column, Position layer) {
    const cube::DimensionLine& line = report.cube().line();
    KeptLine kept(report);
    // Taken before any switch: `line` refers to the live line, whose measure changes in the loop,
    // and the comparison there needs the original one.
    const cube::Category measure = line.measure();
    std::string told = report.grid().cells().explain(row, column, layer);
    // With measures at places 2, 3 and 4, and the one at 3 active, 3 is told first, then 2 and 4.
    for (std::size_t place = line.firstMeasurePlace(); place < line.size(); ++place) {
        if (line.shown(place) == measure) continue;
        kept.activateMeasure(place);
        told += '\n' + report.grid().cells().explain(row, column, layer);
    }
    return told;
}

// Looks first for a set with this number, on any axis, whose query is found, then for a custom
// subset that belongs to the category. Empty when there is neither, and then the caller's line is
// dropped as well.
std::string subsetOf(const Report& report, const cube::Category& category, int set) {
    for (const AxisId axis : grid::allAxes)
        for (const grid::CategorySet* each : report.grid().sets().on(axis))
            if (const auto* query = report.queries().find(each->query); each->number == set && query != nullptr)
                return query->label();
    for (const cube::CustomSubset& subset : report.grid().customSubsets())
        if (category && subset.category == category.id()) return category.label();
    return {};
}

}  // namespace

std::optional<Explanation> explainCell(const Report& report, Position row, Position column, Position layer) {
    grid::Grid& grid = report.grid();
    const grid::Axis &rows = grid.axis(AxisId::Rows), &columns = grid.axis(AxisId::Columns),
                     &layers = grid.axis(AxisId::Layers);
    if (!isThere(rows, row) || !isThere(columns, column)) return std::nullopt;
    // NoPosition is allowed and means that no layer was named; any other position must exist.
    if (layer != grid::NoPosition && !isThere(layers, layer)) return std::nullopt;
    Explanation explanation;
    explanation.title =
        std::string(text(TextId::ExplainedCell)) + rows.fullLabel(row) + " , " + columns.fullLabel(column);
    if (layer != grid::NoPosition) explanation.title += " , " + layers.fullLabel(layer);
    // Without a layer the current one is explained, though the title names none.
    explanation.text = explained(report, row, column, layer == grid::NoPosition ? grid::Cells::CurrentLayer : layer);
    // The dimension line is back by now, so the value and its looks are those of the report's own
    // measure.
    if (const std::string more = report.looks().explain(row, column, valueAt(grid, row, column)); !more.empty())
        explanation.text += '\n' + more;
    return explanation;
}

std::optional<Explanation> explainCategory(const Report& report, grid::Place place) {
    const grid::Axis& axis = report.grid().axis(place.axis);
    // How many levels there are depends on the position, so the position must be checked first.
    if (!isThere(axis, place.position) || place.level >= axis.levels(place.position)) return std::nullopt;
    const grid::MemberId member = axis.at(place.position, place.level);
    const std::string label = axis.label(member), original = axis.label(member, grid::LabelKind::Cube);
    Explanation explanation{text(TextId::ExplainedCategory, {label}), {}};
    std::string& told = explanation.text;
    // This member stands for a group of categories, so the steps below, which describe a single
    // one, are skipped.
    if (axis.kind(member) == grid::MemberKind::Other) {
        told = gathered(axis, report.cube());
        return explanation;
    }
    if (label != original) told += text(TextId::ExplainedOriginalName, {original});
    const cube::Category category = report.cube().category(axis.category(member));
    // A member that isn't plain is told by its label of the kind Cube, a calculated category of
    // the cube by the text of its calculation. Other categories get no such part.
    if (axis.kind(member) != grid::MemberKind::Plain)
        told += std::string(text(TextId::ExplainedCalculation)) + original + "\n\n";
    else if (category.isCalculated())
        told += std::string(text(TextId::ExplainedCalculation)) + category.text(cube::Text::Calculation) + "\n\n";
    told += line(TextId::ExplainedDescription, category.text(cube::Text::Description));
    if (const std::string exception = report.looks().explain(place); !exception.empty()) told += exception + '\n';
    // Where the report doesn't show what lies above it.
    if (category && place.level == axis.outermost(place.position))
        told += line(TextId::ExplainedPath, axis.label(member, grid::LabelKind::Path));
    told += line(TextId::ExplainedLevel, category.level().label());
    // The number of the set comes from the member, not from the category.
    told += line(TextId::ExplainedSubset, subsetOf(report, category, axis.own(member).set));
    return explanation;
}

// A row and a column together make a cell, one of them alone a category, and with neither there is
// nothing to explain. The layer's position is passed on as it is, and explainCell copes with
// NoPosition.
std::optional<Explanation> explainCurrent(const Report& report) {
    const grid::Grid& grid = report.grid();
    const grid::Place row = grid.current(AxisId::Rows), column = grid.current(AxisId::Columns);
    const bool hasRow = row.position >= 0, hasColumn = column.position >= 0;
    if (hasRow && hasColumn)
        return explainCell(report, row.position, column.position, grid.current(AxisId::Layers).position);
    if (hasRow) return explainCategory(report, row);
    return hasColumn ? explainCategory(report, column) : std::nullopt;
}

std::string currentPlaceText(const Report& report) {
    const grid::Grid& grid = report.grid();
    const auto labelOf = [&](AxisId id) {
        const grid::Axis& axis = grid.axis(id);
        const Position position = grid.current(id).position;
        return isThere(axis, position) ? std::optional(axis.fullLabel(position)) : std::nullopt;
    };
    const auto row = labelOf(AxisId::Rows), column = labelOf(AxisId::Columns);
    // With only a row or only a column, its label is the whole text; with neither, the text is
    // empty.
    if (!row || !column) return row.value_or(column.value_or(""));
    const Position rowPlace = grid.current(AxisId::Rows).position, columnPlace = grid.current(AxisId::Columns).position;
    // Comes after the check because valueAt needs both positions and may have to read the value.
    const std::string value = report.looks().text(rowPlace, columnPlace, valueAt(grid, rowPlace, columnPlace));
    return text(TextId::PositionOfCell, {*row, *column, value});
}

}  // namespace report
