// Which categories of a dimension a subcube keeps: those below its root, then special and calculated ones whose figures
// are still right there.
#include <algorithm>

#include "dataserver/local/access/rowmask.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/records/calculationcheck.h"
#include "dataserver/local/subcube/subcubeplan.h"

namespace local {

Result<> SubcubePlan::keepCategories(Dimension& dimension, const Ids* filled) {
    dimension.clear();
    if (dimension.root == 0) return {};
    TRY(walkTree(*cube_, dimension.root, Direction::Down, {Link::Main},
                 [&](const CategoryRecord& category, std::uint32_t depth) -> Result<Next> {
                     if (depth > 0) {
                         auto stays = TRY(staysBelowRoot(dimension, category, filled));
                         if (!stays) return Next::Beside;
                     }
                     dimension.add(category.id);
                     if (!(category.flags & qmds::FlagCalculated)) dimension.regular.insert(category.id);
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

// Whether a category stays, be it only hidden, since the figures of others need it.
Result<bool> SubcubePlan::staysBelowRoot(Dimension& dimension, const CategoryRecord& category, const Ids* filled) {
    const bool hasAllocations = cube_->main.storedAllocations > 0;
    auto shutOut = TRY(hiddenRows(*cube_).hides(category));
    if (shutOut) {
        dimension.hasFiltered = true;
        // Its share of a special category may come from above it, where no filter is.
        if (hasAllocations) dimension.closed.push_back(category.id);
        return false;
    }
    auto visible = TRY(isVisible(*cube_, category));
    const bool calculated = (category.flags & qmds::FlagCalculated) != 0;
    const bool empty = filled && !calculated && !filled->contains(category.id);
    if (visible && !empty) return true;
    const bool needed = dimension.needs == Needs::All || (dimension.needs == Needs::AllWithRows && !empty);
    if (calculated || !needed) {
        if (!visible || hasAllocations) dimension.closed.push_back(category.id);
        return false;
    }
    if (!visible) keepClasses();
    dimension.hidden.insert(category.id);
    return true;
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
    auto visible = TRY(isVisible(*cube_, category));
    if (!visible) return false;
    const bool calculated = (category.flags & qmds::FlagCalculated) != 0;
    if (!calculated && (!isSpecial(category) || dimension.withoutSpecials)) return false;
    auto lacksRows = TRY(hasClosedMembers(dimension, id));
    if (lacksRows) return false;
    bool holdsAny = calculated;
    for (const Link link : {Link::Main, Link::Alternate}) {
        auto members = TRY(cube_->links.children(category, link));
        for (const std::uint32_t member : members) {
            auto kept = TRY(keepSpecial(dimension, member, seen));
            holdsAny |= kept;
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

}  // namespace local
