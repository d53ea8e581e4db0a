/*
 * Plans what a subcube keeps of its source: a root for each visible dimension, the categories
 * below it and the measures. make() checks the user classes first, then settles the roots, then
 * lets keepAll() rebuild categories and measures until they agree. If empty categories are to be
 * dropped, findFilled() reads the source's rows by that first plan, and keepAll() runs again with
 * what it found. The steps share the plan's members, so their order matters.
 */
#include "dataserver/local/subcube/subcubeplan.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/subcube/lanes.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/configuration.h"

namespace local {
namespace {

// Only the lowest 16 bits of the setting count: 1 turns it on, 65536 leaves it off. Without an
// entry it is off.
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
    // The second round needs the finished first one, as findFilled() takes its lanes from the
    // measures and roots planned so far.
    if (!dropsEmptyCategories()) return plan;
    TRY(plan.findFilled());
    TRY(plan.keepAll());
    return plan;
}

// Which categories are needed depends on the measures, and these on the categories.
Result<> SubcubePlan::keepAll() {
    // What one round leaves behind for the next: the number of measures left out, and the demands
    // on each dimension. Anything else that a round may change and the next depends on must be
    // added here, or the loop could stop too early.
    const auto findings = [this] {
        std::vector<std::size_t> all{leftOut_.size()};
        for (const Dimension& one : dimensions_)
            all.insert(all.end(), {static_cast<std::size_t>(one.needs), one.withoutSpecials});
        return all;
    };
    // `before` starts empty while the findings have at least one entry, so there is at least one
    // round. The last round is the one that changes none of them.
    for (std::vector<std::size_t> before; before != findings();) {
        before = findings();
        TRY(keepOnce());
        findNeeds();
    }
    return {};
}

Result<> SubcubePlan::keepOnce() {
    // Each round builds these lists afresh; without clearing, the entries of the round before
    // would remain. leftOut_ isn't cleared here, since it carries findings over.
    measures_.clear();
    leaves_.clear();
    neededByCategories_.clear();
    // Until findFilled() has run, filled_ is empty and a null pointer is passed instead of a set
    // of filled categories.
    for (std::size_t i = 0; i < dimensions_.size(); ++i)
        TRY(keepCategories(dimensions_[i], filled_.empty() ? nullptr : &filled_[i]));
    return chooseMeasures();
}

// The subcube has no filters, so nothing may depend on which of several classes is in force.
Result<> SubcubePlan::checkClasses() {
    const auto classes = classesInForce(*cube_);
    // Filters in none of the classes or in all of them are accepted. With one filtered class out
    // of three the subcube is refused.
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
    // One root for each dimension of the cube; 0 means that none has been chosen.
    std::vector<std::uint32_t> roots(cube_->dimensions.size());
    for (const std::uint32_t id : chosen) {
        auto category = TRY(ifPresent(cube_->categories.get(id)));
        const std::size_t place = category ? cube_->dimensions.indexOf(category->dimension) : roots.size();
        // An unknown category gets the place behind the last one, and this must be tested first,
        // as the other tests use it as an index. A second category of the same dimension is
        // refused.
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
        // The cube counts as whole if each dimension is visible and keeps its effective root. One
        // hidden dimension is enough to make it a part.
        isWhole &= entry.visible && (roots[place] == 0 || roots[place] == entry.effectiveRoot);
        if (!entry.visible) continue;
        const std::uint32_t root = roots[place] != 0 ? roots[place] : entry.effectiveRoot;
        Dimension dimension;
        dimension.place = place;
        dimension.root = root;
        // Measured against the dimension's real root, unlike the test above: where the effective
        // root lies lower, the dimension isn't whole even if nothing was chosen.
        dimension.isWhole = root == entry.root;
        if (entry.flags & qmds::FlagMeasure) {
            // The measure dimension keeps its real root, and the chosen one is remembered as
            // topMeasure_. isWhole was set before and still speaks of the chosen one.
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
    // Climbs until a category can serve as root. Each one on the way must pass the same tests, so
    // a calculated category that is no measure ends the climb with an error.
    for (std::uint32_t id = chosen;;) {
        auto category = TRY(existing(cube_->categories.get(id)));
        if (category.flags & qmds::FlagCalculated && !cube_->measures.find(id))
            return fail(Error::SubcubeCategories, Location::Subcube, id);
        auto partitions = TRY(cube_->links.partitions(category));
        // The category's own partition counts too, unless it is SpecialFolder. A special category
        // there with links into two partitions gives 2 and is replaced; with links into one it
        // gives 1 and stays.
        const std::size_t count = partitions.size() + (category.partition != SpecialFolder);
        if (!isSpecial(category) || count == 1) return id;
        replacedSpecial_ = true;
        std::uint32_t above = 0;
        // An alternate parent goes before a main one, and of several the first is taken.
        for (const Link link : {Link::Alternate, Link::Main}) {
            auto parents = TRY(cube_->links.parents(category, link));
            if (above == 0 && !parents.empty()) above = parents.front();
        }
        if (above == 0) return fail(Error::SubcubeCategories, Location::Subcube, chosen);
        id = above;
    }
}

// Cuts the categories down to those the virtual cube must hold itself. It may be called for a
// virtual cube only, as the pointer isn't tested.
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
            // A period that none of the given members has would be lost with them, so it is kept
            // here.
            const bool isLost = known && isTime && std::ranges::none_of(known->members, takesPart);
            if ((known && known->isOwn) || isLost || id == dimension.root) own.push_back(id);
        }
        dimension.categories = std::move(own);
        // `kept` must be rebuilt from the new list before the leaves are sifted, since the test
        // below relies on it.
        dimension.kept = Ids(dimension.categories.begin(), dimension.categories.end());
        // Leaves are dropped if their category is a regular one of this dimension and is no longer
        // kept. Those of other dimensions aren't in `regular` and stay.
        std::erase_if(leaves_, [&](const Leaf& leaf) {
            return dimension.regular.contains(leaf.category) && !dimension.kept.contains(leaf.category);
        });
    }
    return {};
}

// Averages over time count periods without values, and other time states and rates look at each single period.
void SubcubePlan::findNeeds() {
    const auto isAlike = [this](const Measure& kept) { return isAlikeInTime(cube_->measures[kept.place]); };
    for (Dimension& dimension : dimensions_) {
        if (!(cube_->dimensions[dimension.place].flags & qmds::FlagTimeDimension)) continue;
        // One stored exchange rate or one measure that isn't alike in time is enough. The need is
        // raised here and not lowered again, which helps keepAll() come to an end.
        if (cube_->main.storedExchangeRates > 0 || !std::ranges::all_of(measures_, isAlike))
            dimension.needs = Needs::All;
    }
}

Result<> SubcubePlan::findFilled() {
    auto lanes = TRY(lanesOf(*cube_, *this));
    filled_.resize(dimensions_.size());
    std::uint32_t steps = 0;
    TRY(forEachPiece(*cube_, *this, lanes, [&](const DetailPiece& piece) -> Result<> {
        // For each dimension a flag per owner. Many rows share an owner, so rows set flags only,
        // and the categories are looked up once for each owner afterwards.
        std::vector<std::vector<bool>> met;
        for (const auto& owners : piece.owners) met.emplace_back(owners->owners());
        std::vector<DetailReader> readers(piece.streams.begin(), piece.streams.end());
        for (unsigned block = 0; block < piece.piece.blocks(); ++block) {
            // The count runs on across pieces, and asking at each block lets a long search be
            // interrupted within a piece.
            if (!cube_->goesOn(++steps)) return fail(Error::Interrupted, Location::Subcube);
            TRY(forEachRow(readers, block, [&](unsigned word, unsigned bit) -> Result<> {
                for (std::size_t i = 0; i < met.size(); ++i) met[i][piece.ownerOf(i, block, word, bit)] = true;
                return {};
            }));
        }
        // Owner 0 is passed over. For the others all that above() gives is added, and the set
        // takes repeated categories only once.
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

}  // namespace local
