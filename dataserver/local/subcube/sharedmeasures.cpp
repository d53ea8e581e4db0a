// Measures whose values lie above the subcube's root, and those by which they are shared out below.
//
// Where all below have the same value, rows from above are filed at the root. A share is another matter: each cell has
// its own, and those of several cells don't add up to that of all, so no rows can hold them. Such a measure becomes a
// calculation over hidden copies,
//
//     value above the root x other measure here / other measure above the root
//
// Where no calculation can tell the shares, the subcube goes without the measure.
#include <algorithm>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/records/calculationcheck.h"
#include "dataserver/local/subcube/subcubeplan.h"
#include "dataserver/local/virtual/virtualcube.h"

namespace local {
namespace {

using qmds::RollupKind;

constexpr std::uint32_t FirstCopy = 0x70000000;

std::string quoted(std::uint32_t id) {
    return '"' + std::to_string(id) + '"';
}

// Whether a share of the total is the total of the shares.
bool isProportional(const MeasureRecord& measure) {
    const auto rollup = static_cast<RollupKind>(measure.rollup);
    return !isCalculatedFromTotals(measure) && ((rollup >= RollupKind::Sum && rollup <= RollupKind::Maximum) ||
                                                rollup == RollupKind::Average || rollup == RollupKind::WeightedAverage);
}

}  // namespace

// Down to where a measure has values of its own in a dimension.
struct SubcubePlan::End {
    std::uint32_t above = 0;            // a category above the subcube's root,
    std::vector<std::uint32_t> within;  // or categories of the subcube; none: everywhere
    std::uint16_t kind = 0;             // what becomes of them below
    std::uint32_t sharedBy = 0;         // for shares

    bool isAbove() const { return above != 0; }
    bool isShareOfAbove() const { return isAbove() && kind == SharedValue; }
    bool exists() const { return isAbove() || !within.empty(); }
    bool operator==(const End&) const = default;
};

std::vector<bool> SubcubePlan::areAbove(const std::vector<End>& ends) {
    std::vector<bool> above;
    for (const End& end : ends) above.push_back(end.isAbove());
    return above;
}

Result<bool> SubcubePlan::isAllocated(std::uint32_t measure) {
    if (cube_->main.storedAllocations == 0) return false;
    auto record = TRY(cube_->categories.get(measure));
    if (!cube_->virtualCube || (record.linkFlags & LinkFlag::Allocated))
        return (record.linkFlags & LinkFlag::Allocated) != 0;
    Members& members = cube_->virtualCube->members;
    for (std::size_t number = 0; number < members.size(); ++number) {
        auto member = TRY(members.open(number));
        auto its = (*member).categories.get(measure);
        if (its && (its->linkFlags & LinkFlag::Allocated)) return true;
    }
    return false;
}

Result<std::vector<SubcubePlan::End>> SubcubePlan::endsOf(const MeasureEntry& measure) {
    std::vector<End> ends(dimensions_.size());
    for (const Leaf& leaf : leaves_) {
        if (leaf.measure != measure.id) continue;
        auto allocation = TRY(cube_->rights.allocation(leaf.measure, leaf.category));
        for (std::size_t i = 0; i < ends.size(); ++i) {
            if (!dimensions_[i].kept.contains(leaf.category)) continue;
            const bool isFirst = !ends[i].exists();
            if (allocation.source != 0)
                ends[i].above = allocation.source;
            else
                ends[i].within.push_back(leaf.category);
            const bool isAlike = ends[i].kind == leaf.kind && ends[i].sharedBy == leaf.allocationMeasure;
            ends[i].kind = isFirst || isAlike ? leaf.kind : 0;
            ends[i].sharedBy = leaf.allocationMeasure;
        }
    }
    return ends;
}

// Whether copies can tell what the measure has: it comes from above, and in the same way everywhere in a dimension.
Result<bool> SubcubePlan::canBeCopied(const std::vector<End>& ends) {
    if (std::ranges::none_of(ends, &End::isAbove)) return false;
    for (const End& end : ends) {
        if (!end.exists()) continue;
        if (end.kind == 0 || (end.isAbove() && (end.kind == AlwaysMissing || !end.within.empty()))) return false;
        if (end.kind != SharedValue) continue;
        const MeasureEntry* by = cube_->measures.find(end.sharedBy);
        auto allocated = TRY(isAllocated(end.sharedBy));
        if (!by || !isProportional(*by) || !isAlikeInTime(*by) || allocated) return false;
    }
    return true;
}

// Whether its shares in the periods where it ends, and not below, make up those of longer ones: a calculation is worked
// out in the shortest periods there are.
bool SubcubePlan::isAddedUpInTime(const MeasureEntry& measure, const std::vector<End>& ends) const {
    for (std::size_t i = 0; i < ends.size(); ++i) {
        const bool isTime = cube_->dimensions[dimensions_[i].place].flags & qmds::FlagTimeDimension;
        if (isTime && !ends[i].within.empty() && ends[i].kind != AlwaysMissing) return !isAlikeInTime(measure);
    }
    return false;
}

// A hidden copy of a measure that has, in the dimensions of `atEnd`, its values only where another measure ends.
std::uint32_t SubcubePlan::copyOf(std::uint32_t measure, const std::vector<End>& ends, const std::vector<bool>& atEnd) {
    Measure copy{cube_->measures.indexOf(measure), true, true};
    copy.isMoney = false;
    std::vector<std::uint32_t> leaves;
    for (std::size_t i = 0; i < ends.size(); ++i) {
        copy.from.push_back(atEnd[i] ? ends[i].above : 0);
        if (copy.from[i] != 0) leaves.push_back(dimensions_[i].root);
        if (atEnd[i]) leaves.insert(leaves.end(), ends[i].within.begin(), ends[i].within.end());
    }
    std::uint32_t id = FirstCopy;
    for (const Measure& one : measures_) {
        if (one.copy == 0) continue;
        std::vector<std::uint32_t> its;
        for (const Leaf& leaf : leaves_)
            if (leaf.measure == one.copy) its.push_back(leaf.category);
        if (one.place == copy.place && one.from == copy.from && its == leaves) return one.copy;
        id = one.copy + 1;
    }
    while (cube_->categories.get(id)) ++id;
    copy.copy = id;
    measures_.push_back(std::move(copy));
    for (const std::uint32_t category : leaves) leaves_.push_back({id, category, SameValue, 0});
    return id;
}

// Each member of a virtual cube is taken apart by itself, and all must come to the same copies.
Result<bool> SubcubePlan::isAlikeInMembers(std::uint32_t measure, const std::vector<End>& ends, bool hasShares) {
    if (!cube_->virtualCube) return true;
    Members& members = cube_->virtualCube->members;
    for (std::size_t i = 0; i < ends.size(); ++i) {
        if (hasShares && !ends[i].within.empty()) return false;
        if (!ends[i].isAbove()) continue;
        if (members.isTime(cube_->dimensions[dimensions_[i].place].id)) return false;
        for (std::size_t number = 0; number < members.size(); ++number) {
            auto member = TRY(members.open(number));
            if (!(*member).categories.get(dimensions_[i].root)) continue;
            auto allocation = TRY(ifPresent((*member).rights.allocation(measure, dimensions_[i].root)));
            if (!allocation || allocation->source != ends[i].above) return false;
        }
    }
    return true;
}

// Whether the subcube can't show the measure's values from above as the source does.
Result<bool> SubcubePlan::isLost(const MeasureEntry& measure, const std::vector<End>& ends, bool canBeCopied) {
    if (std::ranges::none_of(ends, &End::isAbove)) return false;
    const bool hasShares = std::ranges::any_of(
        leaves_, [&](const Leaf& leaf) { return leaf.measure == measure.id && leaf.kind == SharedValue; });
    auto alike = TRY(isAlikeInMembers(measure.id, ends, hasShares));
    if (!alike || !hasShares) return !alike;
    const bool isShared = std::ranges::any_of(ends, &End::isShareOfAbove);
    return !canBeCopied || (isShared && (!isProportional(measure) || isAddedUpInTime(measure, ends)));
}

Result<> SubcubePlan::takeFromAbove() {
    for (std::size_t i = 0, all = measures_.size(); i < all; ++i) {  // copies come behind these
        const MeasureEntry& measure = cube_->measures[measures_[i].place];
        auto ends = TRY(endsOf(measure));
        auto can = TRY(canBeCopied(ends));
        auto lost = TRY(isLost(measure, ends, can));
        if (lost) leftOut_.insert(measure.id);
        if (can && !leftOut_.contains(measure.id)) takeFromAbove(i, ends);
    }
    return keepCurrency();
}

// Lets a measure end in the subcube as it did above, and below it as before.
void SubcubePlan::takeFromAbove(std::size_t number, const std::vector<End>& ends) {
    const std::uint32_t measure = cube_->measures[measures_[number].place].id;
    const bool isShared = std::ranges::any_of(ends, &End::isShareOfAbove);
    const std::vector<bool> above = areAbove(ends);
    std::erase_if(leaves_, [&](const Leaf& leaf) { return leaf.measure == measure; });
    const std::uint32_t value = isShared ? copyOf(measure, ends, above) : measure;
    for (std::size_t i = 0; i < ends.size(); ++i) {
        const End& end = ends[i];
        // There the source adds up the shares of single members, which a calculation can't.
        dimensions_[i].withoutSpecials |= isShared && !end.within.empty() && end.kind != AlwaysMissing;
        if (end.isAbove() && !isShared) leaves_.push_back({value, dimensions_[i].root, SameValue, 0});
        for (const std::uint32_t category : end.within) {
            // A calculation over periods looks at none below, either.
            if (isShared && end.kind == AlwaysMissing) leaves_.push_back({measure, category, AlwaysMissing, 0});
            leaves_.push_back(
                {value, category, end.kind, end.kind == SharedValue ? copyOf(end.sharedBy, ends, above) : 0});
        }
    }
    if (isShared) calculate(number, value, ends);
}

// The source converts the share of each single period, which neither such a calculation nor one over it can.
Result<> SubcubePlan::keepCurrency() {
    for (bool changed = true; changed;) {
        changed = false;
        for (Measure& kept : measures_) {
            const MeasureEntry& measure = cube_->measures[kept.place];
            if (!kept.isMoney || !isCalculatedFromTotals(measure)) continue;
            auto operands = TRY(operandsOf(*cube_, measure.id));
            for (const Measure& one : measures_) {
                const MeasureEntry& operand = cube_->measures[one.place];
                if (one.isMoney || one.copy != 0 || std::ranges::find(operands, operand.id) == operands.end()) continue;
                kept.isMoney = false;
                // Of a stored one that is never missing 0 is taken, of a calculation what it leaves missing.
                if (!one.calculation.empty() && !(operand.flags & qmds::FlagMissing)) leftOut_.insert(measure.id);
            }
            changed |= !kept.isMoney;
        }
    }
    return {};
}

void SubcubePlan::calculate(std::size_t number, std::uint32_t copy, const std::vector<End>& ends) {
    const MeasureEntry& measure = cube_->measures[measures_[number].place];
    const std::vector<bool> above = areAbove(ends);
    const std::string value = quoted(copy);
    std::string text = value, conditions, brackets;
    bool watched = false;
    std::vector<std::uint32_t> done;
    for (std::size_t i = 0; i < ends.size(); ++i) {
        const std::uint32_t by = ends[i].sharedBy;
        if (!above[i] || by == 0 || std::ranges::find(done, by) != done.end()) continue;
        std::vector<bool> here, whole;
        for (const End& end : ends) {
            here.push_back(end.exists() && end.kind != AlwaysMissing && end.sharedBy != by);
            whole.push_back(here.back() || end.isAbove());
        }
        const std::string part = quoted(copyOf(by, ends, here)), all = quoted(copyOf(by, ends, whole));
        text += " * " + part + " / " + all;
        conditions += "IFF(" + all + " = 0, NULL, ";
        brackets += ')';
        watched |= (measure.flags & cube_->measures.find(by)->flags & qmds::FlagMissing) != 0;
        done.push_back(by);
    }
    // Nothing is left of 0, whether there are shares or not.
    if (!watched) {
        conditions = "IFF(" + value + " = 0, 0, " + conditions;
        brackets += ')';
    }
    measures_[number].calculation = conditions + text + brackets;
    measures_[number].isMoney = false;
}

}  // namespace local
