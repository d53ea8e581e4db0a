// Which rows and columns a report must show, and in which order: judged by the figures of all of them.
#pragma once

#include <algorithm>
#include <vector>

#include <gtest/gtest.h>

#include "client/grid/cellreader.h"
#include "client/grid/expressions.h"
#include "client/grid/gridstate.h"
#include "client/grid/ordering.h"
#include "client/grid/valuetext.h"

namespace report {

// Reads the cells of the actual lists once, hidden lines included, and then checks that hiding,
// order and ranks agree with them. The figures are those of the moment it was made, while settings
// and headings are asked later, so a changed report needs a new object.
class PlainLines {
  public:
    explicit PlainLines(grid::Grid& report)
        : report_(report),
          rows_(report.axis(grid::AxisId::Rows).count(grid::List::Actual)),
          columns_(report.axis(grid::AxisId::Columns).count(grid::List::Actual)),
          values_(static_cast<std::size_t>(rows_) * static_cast<std::size_t>(columns_)) {
        // Without rows or columns the last position would be -1, so nothing is read and
        // expectAll() has nothing to check.
        if (!values_.empty()) report.cells().read({0, rows_ - 1}, {0, columns_ - 1}, values_, grid::List::Actual);
    }

    void expectAll() const {
        if (values_.empty()) return;
        for (const grid::AxisId id : {grid::AxisId::Rows, grid::AxisId::Columns}) {
            const grid::Axis& axis = report_.axis(id);
            const bool showsValues = report_.settings().valueMode == grid::ValueMode::Values;  // these decide
            if (grid::covers(report_.settings().suppress, id) && showsValues) expectNoneEmpty(axis);
            expectSorted(axis);
            expectRanked(axis);
        }
    }

  private:
    using Axis = grid::Axis;
    using Position = grid::Position;

    // The figures lie row by row. With 4 columns, row 2 and column 1 is at 2 * 4 + 1 = 9, whether
    // it is asked for along the rows as (2, 1) or along the columns as (1, 2).
    const QmdsValue& value(const Axis& axis, Position along, Position across) const {
        const bool isRow = axis.id() == grid::AxisId::Rows;
        return values_[static_cast<std::size_t>((isRow ? along : across) * columns_ + (isRow ? across : along))];
    }
    const Axis& crossing(const Axis& axis) const { return report_.axis(grid::crossing(axis.id())); }

    bool isEmpty(const QmdsValue& value) const {
        const grid::Settings& settings = report_.settings();
        // A value that is present is settled here: it is empty only if it is 0 and the settings
        // say so. Of the others, the states named below count as empty, and any other state keeps
        // its line visible.
        if (qmds::isPresent(value.state)) return settings.zeroIsEmpty && qmds::unpack(value).toDouble() == 0;
        return value.state == grid::NoCommonValue || qmds::isMissing(value.state) ||
               value.state == qmds::State::DivisionByZero || value.state == qmds::State::Overflow;
    }
    // Totals and ranks decide about nothing.
    static bool counts(const Axis& axis, Position position) {
        return axis.canHaveOrdinal(position) && !axis.isRank(position);
    }
    void expectNoneEmpty(const Axis& axis) const {
        const Axis& other = crossing(axis);
        for (Position along = 0; along < axis.count(grid::List::Actual); ++along) {
            if (!counts(axis, along)) continue;
            // Both are needed: a line without a single cell that counts would otherwise pass for
            // an empty one.
            bool isAllEmpty = true, any = false;
            for (Position across = 0; across < other.count(grid::List::Actual); ++across) {
                if (!counts(other, across)) continue;
                any = true;
                isAllEmpty = isAllEmpty && isEmpty(value(axis, along, across));
            }
            if (!any) continue;
            // Works both ways: a line with a figure must not be hidden as empty, and an empty one
            // must be. Other reasons for hiding don't matter here.
            EXPECT_EQ(axis.hiddenAt(along).has(grid::HideReason::Empty), isAllEmpty)
                << (axis.id() == grid::AxisId::Rows ? "row " : "column ") << along << ":" << figures(axis, along);
        }
    }

    // For the message of a failure; "not" marks the figures that had no say.
    std::string figures(const Axis& axis, Position along) const {
        std::string all;
        for (Position across = 0; across < crossing(axis).count(grid::List::Actual); ++across)
            all += (counts(crossing(axis), across) ? " " : " not ") + grid::valueText(value(axis, along, across));
        return all;
    }

    // The plain members of an axis of one level, by the values of a member that isn't calculated.
    void expectSorted(const Axis& axis) const {
        const grid::SortSettings& sort = axis.content().sort;
        // Only a sort that is repeated must still hold for the figures of now.
        if (sort.by != grid::SortBy::Value || !sort.repeats || !grid::hasOneLevel(axis)) return;
        const Position decider = crossing(axis).findActual(sort.decider);
        if (decider == grid::NoPosition || report_.pool().isExpression(sort.decider)) return;
        const QmdsValue* before = nullptr;
        for (Position along = 0; along < axis.count(grid::List::Actual); ++along) {
            const grid::MemberId member = axis.at(along, 0, grid::List::Actual);
            // Calculated members and summaries have no place in the order, so neighbours are
            // compared across them.
            if (axis.category(member) == 0 || axis.isSummary(member)) continue;
            const QmdsValue& here = value(axis, along, decider);
            if (before != nullptr && qmds::isPresent(here.state)) {
                // Cells without a number go last in both directions. Ascending, 3, 5, empty
                // passes, while 3, empty, 5 fails at the 5. Equal numbers pass in any order.
                EXPECT_TRUE(qmds::isPresent(before->state)) << "a number behind an empty cell at " << along;
                const double first = qmds::unpack(*before).toDouble(), second = qmds::unpack(here).toDouble();
                EXPECT_TRUE(sort.order == grid::SortOrder::Descending ? first >= second : first <= second)
                    << first << " before " << second;
            }
            // An empty cell is remembered too, or a number behind it would be compared with the
            // last number and go unnoticed.
            before = &here;
        }
    }

    // Each ordinal counts those that are better. Where both axes have one level, the decider is found by its category.
    void expectRanked(const Axis& axis) const {
        // The ranks stand on one axis and those who compete on the other: for a rank in a column,
        // the rows are compared by their figures in the decider's column.
        const Axis& other = crossing(axis);
        if (!grid::hasOneLevel(axis) || !grid::hasOneLevel(other)) return;
        for (Position rank = 0; rank < axis.count(grid::List::Actual); ++rank) {
            if (!axis.isRank(rank)) continue;
            const grid::Member& own = axis.own(axis.at(rank, 0, grid::List::Actual));
            const grid::PoolNumber operand = grid::rankedOperand(report_.pool().bytes(own.expression));
            const Position decider = axis.findActual(operand);
            // Ranks that aren't repeated may be out of date, and those within summaries or of
            // calculated operands follow more than this simple count.
            if (decider == grid::NoPosition || !own.rank->repeats || own.rank->ofSummary ||
                report_.pool().isExpression(operand))
                continue;
            for (Position one = 0; one < other.count(grid::List::Actual); ++one) {
                const QmdsValue &ordinal = value(axis, rank, one), &its = value(axis, decider, one);
                if (ordinal.state != qmds::State::Number) continue;
                // Equals share an ordinal and the next one is skipped: with the highest first, 9,
                // 7, 7, 4 get 1, 2, 2, 4, as three are better than the 4.
                int better = 0;
                for (Position each = 0; each < other.count(grid::List::Actual); ++each) {
                    const QmdsValue& theirs = value(axis, decider, each);
                    // Totals and cells without a number don't compete, so they push nobody down.
                    if (!other.canHaveOrdinal(each) || !qmds::isPresent(theirs.state)) continue;
                    const double a = qmds::unpack(theirs).toDouble(), b = qmds::unpack(its).toDouble();
                    better += own.rank->highestGetsOne ? a > b : a < b;
                }
                EXPECT_EQ(qmds::unpack(ordinal).toDouble(), 1 + better) << "the rank at " << rank << " of " << one;
            }
        }
    }

    grid::Grid& report_;
    // These stand before values_ because members are initialised in this order, and the size of
    // values_ is made from both.
    Position rows_, columns_;
    std::vector<QmdsValue> values_;
};

}  // namespace report
