#include "dataserver/local/subcube/subcubeplan.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/records/calculationcheck.h"
#include "dataserver/local/subcube/lanes.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/configuration.h"
#include "dataserver/util/summary.h"

namespace local {
namespace {

constexpr std::uint16_t SpecialFolder = 65535;

bool isCategoryCount(const MeasureRecord& measure) {
    return measure.rollup == static_cast<std::uint16_t>(qmds::RollupKind::CategoryCount);
}

bool dropsEmptyCategories() {
    constexpr std::int64_t Counted = 0xFFFF;
    return (qmds::iniFile().number(qmds::DataServerSection, "DropEmptyCategoriesFromSubcube", 0) & Counted) != 0;
}

}  // namespace

Result<SubcubePlan> SubcubePlan::make(CubeConnection& cube, std::span<const std::uint32_t> chosen, bool mayBeWhole) {
    SubcubePlan plan(cube);
    TRY(plan.checkClasses());
    TRY(plan.choose(chosen, mayBeWhole));
    TRY(plan.keepAll());
    if (!dropsEmptyCategories()) return plan;
    TRY(plan.findFilled());
    TRY(plan.keepAll());
    return plan;
}

// Which categories are needed depends on the measures, and these on the categories.
Result<> SubcubePlan::keepAll() {
    const auto findings = [this] {
        std::vector<std::size_t> all{leftOut_.size()};
        for (const Dimension& one : dimensions_)
            all.insert(all.end(), {static_cast<std::size_t>(one.needs), one.withoutSpecials});
        return all;
    };
    for (std::vector<std::size_t> before; before != findings();) {
        before = findings();
        TRY(keepOnce());
        findNeeds();
    }
    return {};
}

Result<> SubcubePlan::keepOnce() {
    measures_.clear();
    leaves_.clear();
    neededByCategories_.clear();
    for (std::size_t i = 0; i < dimensions_.size(); ++i)
        TRY(keepCategories(dimensions_[i], filled_.empty() ? nullptr : &filled_[i]));
    return chooseMeasures();
}

// The subcube has no filters, so nothing may depend on which of several classes is in force.
Result<> SubcubePlan::checkClasses() {
    const auto classes = classesInForce(*cube_);
    const auto filtered =
        std::ranges::count_if(classes, [](const ClassRecord& one) { return (one.rights & qmds::RightFilter) != 0; });
    if (filtered != 0 && static_cast<std::size_t>(filtered) != classes.size())
        return fail(Error::FiltersMixed, Location::UserClass);
    hasHiddenRows_ = hiddenRows(*cube_).any();
    if (hasHiddenRows_ || classes.size() > 1) keepClasses();
    return {};
}

// What its maker may not see stays closed to the same classes.
void SubcubePlan::keepClasses() {
    const auto classes = classesInForce(*cube_);
    classes_.assign(classes.begin(), classes.end());
}

Result<> SubcubePlan::choose(std::span<const std::uint32_t> chosen, bool mayBeWhole) {
    std::vector<std::uint32_t> roots(cube_->dimensions.size());
    for (const std::uint32_t id : chosen) {
        auto category = cube_->categories.get(id);
        if (!category && !category.error().notFound()) return failed(category);
        const std::size_t place = category ? cube_->dimensions.indexOf(category->dimension) : roots.size();
        if (place == roots.size() || roots[place] != 0 || !cube_->dimensions[place].visible)
            return fail(Error::SubcubeCategories, Location::Subcube, id);
        // What hangs nowhere has no values.
        if (category->parents + category->alternateParents == 0 && id != cube_->dimensions[place].root)
            return fail(Error::SubcubeCategories, Location::Subcube, id);
        auto visible = TRY(isShown(*cube_, *category));
        auto shutOut = TRY(hiddenRows(*cube_).hides(*category));
        if (!visible || shutOut) return fail(Error::NotVisible, Location::Subcube, id);
        auto root = TRY(rootFor(id));
        roots[place] = root;
    }
    bool isWhole = true;
    for (std::size_t place = 0; place < roots.size(); ++place) {
        const DimensionEntry& entry = cube_->dimensions[place];
        isWhole &= entry.visible && (roots[place] == 0 || roots[place] == entry.effectiveRoot);
        if (!entry.visible) continue;
        const std::uint32_t root = roots[place] != 0 ? roots[place] : entry.effectiveRoot;
        Dimension dimension;
        dimension.place = place;
        dimension.root = root;
        dimension.isWhole = root == entry.root;
        if (entry.flags & qmds::FlagMeasure) {
            topMeasure_ = std::exchange(dimension.root, entry.root);
            measureDimension_ = std::move(dimension);
        } else {
            dimensions_.push_back(std::move(dimension));
        }
    }
    return isWhole && !mayBeWhole ? fail(Error::WholeCube, Location::Subcube) : Result<>();
}

// A special category whose members lie in several partitions can't be a root; what it hangs on takes its place.
Result<std::uint32_t> SubcubePlan::rootFor(std::uint32_t chosen) {
    for (std::uint32_t id = chosen;;) {
        auto category = TRY(existing(cube_->categories.get(id)));
        if (category.flags & qmds::FlagCalculated && !cube_->measures.find(id))
            return fail(Error::SubcubeCategories, Location::Subcube, id);
        auto partitions = TRY(cube_->links.partitions(category));
        const std::size_t count = partitions.size() + (category.partition != SpecialFolder);
        if (!isSpecial(category) || count == 1) return id;
        replacedSpecial_ = true;
        std::uint32_t above = 0;
        for (const Link link : {Link::Alternate, Link::Main}) {
            auto parents = TRY(cube_->links.parents(category, link));
            if (above == 0 && !parents.empty()) above = parents.front();
        }
        if (above == 0) return fail(Error::SubcubeCategories, Location::Subcube, chosen);
        id = above;
    }
}

// ---- Categories

Result<> SubcubePlan::keepCategories(Dimension& dimension, const Ids* filled) {
    dimension.categories.clear();
    dimension.kept.clear();
    dimension.regular.clear();
    dimension.closed.clear();
    dimension.hidden.clear();
    dimension.hasFiltered = false;
    if (dimension.root == 0) return {};
    TRY(walkTree(*cube_, dimension.root, Direction::Down, {Link::Main},
                 [&](const CategoryRecord& category, std::uint32_t depth) -> Result<Next> {
                     auto visible = TRY(isVisible(*cube_, category));
                     auto shutOut = TRY(hiddenRows(*cube_).hides(category));
                     if (depth > 0 && shutOut) {
                         dimension.hasFiltered = true;
                         // Its share of a special category may come from above it, where no filter is.
                         if (cube_->main.storedAllocations > 0) dimension.closed.push_back(category.id);
                         return Next::Beside;
                     }
                     const bool calculated = (category.flags & qmds::FlagCalculated) != 0;
                     const bool closed = depth > 0 && !visible;
                     const bool empty = depth > 0 && filled && !calculated && !filled->contains(category.id);
                     const bool needed =
                         dimension.needs == Needs::All || (dimension.needs == Needs::AllWithRows && !empty);
                     if ((closed || empty) && (calculated || !needed)) {
                         if (closed || cube_->main.storedAllocations > 0) dimension.closed.push_back(category.id);
                         return Next::Beside;
                     }
                     if (closed) keepClasses();
                     if (closed || empty) dimension.hidden.insert(category.id);
                     dimension.add(category.id);
                     if (!calculated) dimension.regular.insert(category.id);
                     return Next::Further;
                 }));
    TRY(findShared(dimension));
    Ids seen;
    for (std::size_t i = 0; i < dimension.categories.size(); ++i) {  // the list grows
        auto category = TRY(cube_->categories.get(dimension.categories[i]));
        if (category.alternateChildren == 0) continue;
        auto children = TRY(cube_->links.children(category, Link::Alternate));
        for (const std::uint32_t child : children) TRY(keepSpecial(dimension, child, seen));
    }
    return dropUncalculable(dimension);
}

// Rows of what isn't kept count at one category above it. When several have a share in them, it must be kept.
Result<> SubcubePlan::findShared(Dimension& dimension) {
    for (const std::uint32_t closed : dimension.closed) {
        if (dimension.needs != Needs::Visible) return {};
        TRY(walkTree(*cube_, closed, Direction::Down, {Link::Main},
                     [&](const CategoryRecord& category, std::uint32_t) -> Result<Next> {
                         if (category.parents < 2) return Next::Further;
                         auto parents = TRY(cube_->links.parents(category, Link::Main));
                         std::size_t regular = 0;
                         for (const std::uint32_t id : parents) {
                             auto parent = TRY(cube_->categories.get(id));
                             regular += !isSpecial(parent);
                         }
                         if (regular < 2) return Next::Further;
                         dimension.needs = Needs::AllWithRows;
                         return Next::Stop;
                     }));
    }
    return {};
}

// A special category is kept with those of its members that are kept; without any it would be an empty name.
Result<bool> SubcubePlan::keepSpecial(Dimension& dimension, std::uint32_t id, Ids& seen) {
    if (dimension.kept.contains(id)) return true;
    if (!seen.insert(id).second) return false;
    auto category = TRY(existing(cube_->categories.get(id)));
    auto visible = isVisible(*cube_, category);
    if (!visible || !*visible) return visible;
    const bool calculated = (category.flags & qmds::FlagCalculated) != 0;
    if (!calculated && (!isSpecial(category) || dimension.withoutSpecials)) return false;
    if (auto lacksRows = hasClosedMembers(dimension, id); !lacksRows || *lacksRows)
        return lacksRows ? Result<bool>(false) : lacksRows;
    bool holdsAny = calculated;
    for (const Link link : {Link::Main, Link::Alternate}) {
        auto members = TRY(cube_->links.children(category, link));
        for (const std::uint32_t member : members) {
            auto kept = keepSpecial(dimension, member, seen);
            if (!kept) return kept;
            holdsAny |= *kept;
        }
    }
    if (holdsAny) dimension.add(id);
    return holdsAny;
}

// Rows of what isn't kept count at the category above it, no longer in a special category: its totals would be wrong.
Result<bool> SubcubePlan::hasClosedMembers(const Dimension& dimension, std::uint32_t special) {
    bool found = false;
    if (dimension.closed.empty()) return found;
    TRY(walkTree(*cube_, special, Direction::Down, {Link::Main},
                 [&](const CategoryRecord& member, std::uint32_t) -> Result<Next> {
                     if (dimension.regular.contains(member.id)) return Next::Beside;
                     for (const std::uint32_t closed : dimension.closed) {
                         auto below = TRY(cube_->links.isBelow(closed, member.id));
                         found |= below || closed == member.id;
                     }
                     return found ? Next::Stop : Next::Further;
                 }));
    return found;
}

// Calculated categories stay only with all that they are calculated from.
Result<> SubcubePlan::dropUncalculable(Dimension& dimension) {
    std::vector<std::uint32_t> calculated;
    for (const std::uint32_t id : dimension.categories)
        if (!dimension.regular.contains(id)) {
            auto category = TRY(cube_->categories.get(id));
            if (category.flags & qmds::FlagCalculated) calculated.push_back(id);
        }
    for (bool changed = true; changed;) {
        changed = false;
        for (const std::uint32_t id : calculated) {
            if (!dimension.kept.contains(id)) continue;
            auto operands = TRY(operandsOf(*cube_, id));
            const bool complete = std::ranges::all_of(operands, [&](std::uint32_t operand) {
                return dimension.kept.contains(operand) ||
                       (cube_->measures.find(operand) && !leftOut_.contains(operand));
            });
            if (complete) continue;
            dimension.kept.erase(id);
            changed = true;
        }
    }
    std::erase_if(dimension.categories, [&](std::uint32_t id) { return !dimension.kept.contains(id); });
    for (const std::uint32_t id : calculated) {
        if (!dimension.kept.contains(id)) continue;
        auto operands = TRY(operandsOf(*cube_, id));
        for (const std::uint32_t operand : operands)
            if (cube_->measures.find(operand)) neededByCategories_.push_back(operand);
    }
    return {};
}

Result<> SubcubePlan::keepControl(std::span<const std::size_t> members) {
    VirtualCube& whole = *cube_->virtualCube;
    for (Dimension& dimension : dimensions_) {
        const bool isTime = whole.members.isTime(cube_->dimensions[dimension.place].id);
        const auto takesPart = [&](std::uint16_t member) {
            return std::ranges::find(members, member) != members.end();
        };
        std::vector<std::uint32_t> own;
        for (const std::uint32_t id : dimension.categories) {
            auto known = TRY(whole.categories.find(id));
            const bool isLost = known && isTime && std::ranges::none_of(known->members, takesPart);
            if ((known && known->isOwn) || isLost || id == dimension.root) own.push_back(id);
        }
        dimension.categories = std::move(own);
        dimension.kept = Ids(dimension.categories.begin(), dimension.categories.end());
        std::erase_if(leaves_, [&](const Leaf& leaf) {
            return dimension.regular.contains(leaf.category) && !dimension.kept.contains(leaf.category);
        });
    }
    return {};
}

// Averages over time count periods without values, and other time states and rates look at each single period.
// Categories are counted by their rows, unless the rows name them.
void SubcubePlan::findNeeds() {
    for (Dimension& dimension : dimensions_) {
        const DimensionEntry& entry = cube_->dimensions[dimension.place];
        const bool isTime = (entry.flags & qmds::FlagTimeDimension) != 0;
        if (isTime && cube_->main.storedExchangeRates > 0) dimension.needs = Needs::All;
        for (const Measure& kept : measures_) {
            const MeasureEntry& measure = cube_->measures[kept.place];
            const LevelEntry* counted = isCategoryCount(measure) ? cube_->levels.find(measure.countedLevel()) : nullptr;
            if (isTime && !isAlikeInTime(measure))
                dimension.needs = Needs::All;
            else if (counted && counted->dimension == entry.id && !(cube_->main.content & Content::CategoryCountIds))
                dimension.needs = std::max(dimension.needs, Needs::AllWithRows);
        }
    }
}

Result<> SubcubePlan::findFilled() {
    auto lanes = TRY(lanesOf(*cube_, *this));
    filled_.resize(dimensions_.size());
    std::uint32_t steps = 0;
    TRY(forEachPiece(*cube_, *this, lanes, [&](const DetailPiece& piece) -> Result<> {
        std::vector<std::vector<bool>> met;
        for (const auto& owners : piece.owners) met.emplace_back(owners->owners());
        std::vector<DetailReader> readers(piece.streams.begin(), piece.streams.end());
        for (unsigned block = 0; block < piece.piece.blocks(); ++block) {
            if (!cube_->goesOn(++steps)) return fail(Error::Interrupted, Location::Subcube);
            TRY(forEachRow(readers, block, [&](unsigned word, unsigned bit) -> Result<> {
                for (std::size_t i = 0; i < met.size(); ++i) met[i][piece.ownerOf(i, block, word, bit)] = true;
                return {};
            }));
        }
        for (std::size_t i = 0; i < met.size(); ++i)
            for (std::size_t owner = 1; owner < met[i].size(); ++owner)
                if (met[i][owner]) {
                    const auto above = piece.owners[i]->above(owner);
                    filled_[i].insert(above.begin(), above.end());
                }
        return {};
    }));
    return {};
}

// ---- Measures

Result<> SubcubePlan::chooseMeasures() {
    const std::uint32_t top = topMeasure_;
    const auto choose = [&](std::uint32_t id) {
        const std::size_t place = cube_->measures.indexOf(id);
        const auto isThere = [&](const Measure& one) { return one.place == place; };
        if (place == cube_->measures.size() || !cube_->measures[place].visible || leftOut_.contains(id)) return;
        if (std::ranges::none_of(measures_, isThere)) measures_.push_back({place, false, false});
    };
    if (measureDimension_.isWhole)
        for (const MeasureEntry& measure : cube_->measures) choose(measure.id);
    else if (top != 0)
        TRY(walkTree(*cube_, top, Direction::Down, {Link::Main, Link::Alternate},
                     [&](const CategoryRecord& category, std::uint32_t) {
                         choose(category.id);
                         return Result<Next>(Next::Further);
                     }));
    if (measures_.empty()) return fail(Error::SubcubeCategories, Location::Subcube, top);
    TRY(addNeededMeasures());
    std::ranges::sort(measures_, {}, &Measure::place);
    for (Measure& kept : measures_) {
        const MeasureEntry& measure = cube_->measures[kept.place];
        if (!(measure.flags & qmds::FlagCalculated) || isCalculatedFromTotals(measure)) continue;
        auto operands = TRY(operandsOf(*cube_, measure.id));
        kept.asStored = std::ranges::any_of(operands, [&](std::uint32_t operand) {
            const std::size_t place = cube_->measures.indexOf(operand);
            return std::ranges::find(measures_, place, &Measure::place) == measures_.end();
        });
    }
    TRY(placeMeasures());
    return takeFromAbove();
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
    if (isCalculatedFromTotals(measure)) {
        needed = TRY(operandsOf(*cube_, measure.id));
    }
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
    if (auto allocated = isAllocated(measure.id); !allocated || !*allocated)
        return allocated ? Result<>() : failed(allocated);
    for (const Dimension& dimension : dimensions_)
        for (const std::uint32_t id : dimension.categories) {
            if (!dimension.regular.contains(id)) continue;
            auto allocation = cube_->rights.allocation(measure.id, id);
            if (!allocation && !allocation.error().notFound()) return failed(allocation);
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
    dimension.categories.clear();
    dimension.kept.clear();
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
