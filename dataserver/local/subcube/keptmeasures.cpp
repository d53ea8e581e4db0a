// Which measures a subcube keeps: those that were chosen, and, hidden, what their figures are worked out from.
#include <algorithm>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/records/calculationcheck.h"
#include "dataserver/local/subcube/subcubeplan.h"
#include "dataserver/util/summary.h"

namespace local {

Result<> SubcubePlan::chooseMeasures() {
    TRY(addChosenMeasures());
    TRY(addNeededMeasures());
    std::ranges::sort(measures_, {}, &Measure::place);
    TRY(findStored());
    TRY(placeMeasures());
    return takeFromAbove();
}

Result<> SubcubePlan::addChosenMeasures() {
    const auto choose = [&](std::uint32_t id) {
        const std::size_t place = cube_->measures.indexOf(id);
        if (place == cube_->measures.size() || !cube_->measures[place].visible || leftOut_.contains(id)) return;
        if (std::ranges::find(measures_, place, &Measure::place) == measures_.end())
            measures_.push_back({place, false, false});
    };
    if (measureDimension_.isWhole)
        for (const MeasureEntry& measure : cube_->measures) choose(measure.id);
    else if (topMeasure_ != 0)
        TRY(walkTree(*cube_, topMeasure_, Direction::Down, {Link::Main, Link::Alternate},
                     [&](const CategoryRecord& category, std::uint32_t) {
                         choose(category.id);
                         return Result<Next>(Next::Further);
                     }));
    return measures_.empty() ? fail(Error::SubcubeCategories, Location::Subcube, topMeasure_) : Result<>();
}

// Measures that were calculated for each row keep their values when they lose what these were calculated from.
Result<> SubcubePlan::findStored() {
    for (Measure& kept : measures_) {
        const MeasureEntry& measure = cube_->measures[kept.place];
        if (!(measure.flags & qmds::FlagCalculated) || isCalculatedFromTotals(measure)) continue;
        auto operands = TRY(operandsOf(*cube_, measure.id));
        kept.asStored = std::ranges::any_of(operands, [&](std::uint32_t operand) {
            const std::size_t place = cube_->measures.indexOf(operand);
            return std::ranges::find(measures_, place, &Measure::place) == measures_.end();
        });
    }
    return {};
}

Result<> SubcubePlan::addNeededMeasures() {
    const auto need = [&](const std::vector<std::uint32_t>& ids) {
        for (const std::uint32_t id : ids) {
            const std::size_t place = cube_->measures.indexOf(id);
            if (place != cube_->measures.size() &&
                std::ranges::find(measures_, place, &Measure::place) == measures_.end())
                measures_.push_back({place, true, false});
            if (place != cube_->measures.size() && !cube_->measures[place].visible) keepClasses();
        }
    };
    need(neededByCategories_);
    for (std::size_t i = 0; i < measures_.size(); ++i) {  // the list grows
        const MeasureEntry& measure = cube_->measures[measures_[i].place];
        auto needed = TRY(neededBy(measure));
        need(needed);
        auto hidden = TRY(takesHiddenPeriod(measure));
        auto undated = TRY(takesUndated(measure));
        const auto isLeftOut = [this](std::uint32_t id) { return leftOut_.contains(id); };
        if (hidden || undated || std::ranges::any_of(needed, isLeftOut)) leftOut_.insert(measure.id);
    }
    return {};
}

// Whether the measure looks at a period that filters hide, which the subcube lacks: at the current one, or, where
// hidden rows deny a total, at any.
Result<bool> SubcubePlan::takesHiddenPeriod(const MeasureEntry& measure) {
    const auto time = qmds::timeRollup(measure.timeRollup, measure.rollup);
    const auto dimension = std::ranges::find_if(dimensions_, [this](const Dimension& one) {
        return (cube_->dimensions[one.place].flags & qmds::FlagTimeDimension) != 0;
    });
    if (!hasHiddenRows_ || !time || dimension == dimensions_.end()) return false;
    if (cube_->main.format & Format::CheckSelectedRows) return dimension->hasFiltered && !isAlikeInTime(measure);
    if (time->kind != qmds::RollupKind::CurrentPeriod) return false;
    for (const std::uint32_t id : dimension->categories) {
        auto category = TRY(cube_->categories.get(id));
        if (category.currentPeriod == 0 || category.children == 0) continue;
        auto period = TRY(cube_->categories.get(category.currentPeriod));
        if (auto hides = hiddenRows(*cube_).hides(period); !hides || *hides) return hides;
    }
    return false;
}

// Whether the measure is calculated for each period at which any rows are filed. Those above the lowest count even
// where only cells outside the subcube have rows there.
Result<bool> SubcubePlan::takesUndated(const MeasureEntry& measure) {
    const auto time = qmds::timeRollup(measure.timeRollup, measure.rollup);
    if (!isCalculatedFromTotals(measure) || !time || time->same || time->kind >= qmds::RollupKind::FirstPeriod)
        return false;
    for (const Dimension& dimension : dimensions_) {
        const DimensionEntry& entry = cube_->dimensions[dimension.place];
        if (!(entry.flags & qmds::FlagTimeDimension)) continue;
        auto periods = TRY(cellsOf(*cube_).stored().categoriesWithRows(entry.id));
        for (const std::uint32_t id : periods) {
            auto period = TRY(cube_->categories.get(id));
            if (period.children > 0) return true;
        }
    }
    return false;
}

Result<std::vector<std::uint32_t>> SubcubePlan::neededBy(const MeasureEntry& measure) {
    std::vector<std::uint32_t> needed;
    if (isCalculatedFromTotals(measure)) needed = TRY(operandsOf(*cube_, measure.id));
    constexpr auto Weighted = static_cast<std::uint16_t>(qmds::RollupKind::WeightedAverage);
    if (measure.rollup == Weighted || measure.timeRollup == Weighted) needed.push_back(measure.weight());
    const std::size_t before = leaves_.size();
    TRY(findLeaves(measure));
    for (std::size_t i = before; i < leaves_.size(); ++i)
        if (leaves_[i].allocationMeasure != 0) needed.push_back(leaves_[i].allocationMeasure);
    return needed;
}

// A new root below a category where the measure ends becomes such a category itself.
Result<> SubcubePlan::findLeaves(const MeasureEntry& measure) {
    auto allocated = TRY(isAllocated(measure.id));
    if (!allocated) return {};
    for (const Dimension& dimension : dimensions_)
        for (const std::uint32_t id : dimension.categories) {
            if (!dimension.regular.contains(id)) continue;
            auto allocation = TRY(ifPresent(cube_->rights.allocation(measure.id, id)));
            if (!allocation) continue;
            Leaf leaf{measure.id, id, allocation->kind, allocation->allocationMeasure};
            if (allocation->source == 0) {
                // Its allocation measure says what the records below the category are like.
                leaf.kind = leaf.allocationMeasure == 0 ? SameValue : SharedValue;
                if (leaf.allocationMeasure == measure.id) leaf = {measure.id, id, AlwaysMissing, 0};
            } else if (id != dimension.root) {
                // The members of a special root may have their values from several categories above.
                if (!dimension.kept.contains(allocation->source)) leftOut_.insert(measure.id);
                continue;
            }
            leaves_.push_back(leaf);
        }
    return {};
}

// The measure dimension keeps its own root, and of its folders those with something in them.
Result<> SubcubePlan::placeMeasures() {
    Dimension& dimension = measureDimension_;
    const std::uint32_t root = dimension.root;
    dimension.clear();
    Ids needed{root};
    for (const Measure& measure : measures_)
        TRY(walkTree(*cube_, cube_->measures[measure.place].id, Direction::Up, {Link::Main},
                     [&](const CategoryRecord& category, std::uint32_t) {
                         needed.insert(category.id);
                         return Result<Next>(Next::Further);
                     }));
    if (root != 0)
        TRY(walkTree(*cube_, root, Direction::Down, {Link::Main, Link::Alternate},
                     [&](const CategoryRecord& category, std::uint32_t) {
                         if (!needed.contains(category.id)) return Result<Next>(Next::Beside);
                         dimension.add(category.id);
                         return Result<Next>(Next::Further);
                     }));
    for (const Measure& measure : measures_) dimension.add(cube_->measures[measure.place].id);
    return {};
}

}  // namespace local
