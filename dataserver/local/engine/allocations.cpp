// Values that a measure doesn't have at a category itself: below some level they are missing, those of a category
// above, or its share of them.
#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/util/arithmetic.h"

namespace local {
namespace {

using qmds::Number;
using qmds::State;

enum AllocationKind : std::uint16_t { AlwaysMissing = 1, SameValue = 2, SharedValue = 3 };

}  // namespace

// The coordinates whose value is a share of another's.
struct Dispatcher::Shares {
    struct Share {
        std::size_t coordinate;
        Coordinate own;
        std::uint32_t measure;  // by whose values it is shared
    };
    std::vector<Share> all;
};

Result<std::vector<std::uint32_t>> Dispatcher::membersOf(const Coordinate& special) {
    if (special.isGroup) return cube_.state<RollupGroups>().find(special.id())->members;
    return cube_.links.children(special.category, Link::Main);
}

Result<bool> Dispatcher::hasAllocatedMembers(std::uint32_t measure, const Coordinate& special) {
    std::vector<std::uint32_t> open{special.id()}, seen;
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (std::ranges::find(seen, id) != seen.end()) continue;
        seen.push_back(id);
        auto one = coordinateOf(cube_, id);
        if (!one) return failed(one);
        if (one->isSpecial()) {
            auto members = membersOf(*one);
            if (!members) return failed(members);
            open.insert(open.end(), members->begin(), members->end());
            continue;
        }
        auto allocation = cube_.rights.allocation(measure, id);
        if (!allocation && !allocation.error().notFound()) return failed(allocation);
        if (allocation && (allocation->source != 0 || allocation->kind == AlwaysMissing)) return true;
    }
    return false;
}

Result<Dispatcher::Parts> Dispatcher::memberByMember(const CellRequest& request, std::size_t special) {
    auto members = membersOf(request.coordinates[special]);
    if (!members) return failed(members);
    Parts total;
    total.fill(Number::absent(State::Missing));
    const std::uint32_t id = request.coordinates[special].id();
    if (std::ranges::find(path_, id) != path_.end()) return total;
    path_.push_back(id);
    for (const std::uint32_t member : *members) {
        CellRequest cell = request;
        auto one = coordinateOf(cube_, member);
        if (!one) return failed(one);
        cell.coordinates[special] = *one;
        auto parts = allocated(cell);
        if (!parts) return parts;
        addParts(measureOf(request), total, *parts);
    }
    path_.pop_back();
    return total;
}

Result<Dispatcher::Parts> Dispatcher::allocated(const CellRequest& request) {
    if (cube_.main.storedAllocations == 0) return fromRows(request);
    const MeasureEntry& measure = measureOf(request);
    CellRequest sources = request;
    Shares shares;
    for (std::size_t i = 0; i < request.coordinates.size(); ++i) {
        const Coordinate& own = request.coordinates[i];
        if (own.isSpecial()) {
            auto allocated = hasAllocatedMembers(measure.id, own);
            if (!allocated) return failed(allocated);
            if (*allocated) return memberByMember(request, i);
            continue;
        }
        auto allocation = cube_.rights.allocation(measure.id, own.id());
        if (!allocation && !allocation.error().notFound()) return failed(allocation);
        if (!allocation) continue;
        if (allocation->kind == AlwaysMissing) {
            Parts missing;
            missing.fill(Number::absent(State::Missing));
            return missing;
        }
        if (allocation->source == 0 || allocation->source == own.id()) continue;
        auto source = coordinateOf(cube_, allocation->source);
        if (!source) return failed(source);
        sources.coordinates[i] = *source;
        if (allocation->kind == SharedValue) shares.all.push_back({i, own, allocation->allocationMeasure});
    }
    return shares.all.empty() ? fromRows(sources) : shared(sources, shares);
}

// The value at the sources, times what the cell has of each measure by which it is shared, through what the sources
// have.
Result<Dispatcher::Parts> Dispatcher::shared(const CellRequest& sources, const Shares& shares) {
    auto parts = fromRows(sources);
    if (!parts) return parts;
    Number& value = (*parts)[0];
    if (!value.present() && !wanted_) return parts;

    // A share of 0 makes the value 0, unless a later measure may tell that it is missing.
    const bool mayBeMissing = (measureOf(sources).flags & qmds::FlagMissing) != 0;
    std::size_t watched = 0;
    for (std::size_t i = 0; i < shares.all.size(); ++i) {
        const MeasureEntry* by = cube_.measures.find(shares.all[i].measure);
        if (!by) return fail(Error::NotFound, Location::Allocation, shares.all[i].measure);
        if (mayBeMissing && (by->flags & qmds::FlagMissing)) watched = i + 1;
    }
    const auto settle = [&](const Number& settled) {
        value = settled;
        return parts;
    };
    if (watched == 0 && value.present() && qmds::isZero(value)) return settle(Number::ofInteger(0));

    double ratio = 1;
    std::vector<std::uint32_t> done;
    for (std::size_t i = 0; i < shares.all.size(); ++i) {
        const std::uint32_t measure = shares.all[i].measure;
        if (std::ranges::find(done, measure) != done.end()) continue;
        done.push_back(measure);
        CellRequest whole = sources;
        whole.measure = cube_.measures.indexOf(measure);
        CellRequest part = whole;
        for (const Shares::Share& share : shares.all)
            if (share.measure == measure) part.coordinates[share.coordinate] = share.own;
        auto all = compute(whole, true);
        if (!all) return failed(all);
        auto some = compute(part, true);
        if (!some) return failed(some);
        if (wanted_) continue;
        if (!all->present()) return settle(Number::absent(all->state));
        if (qmds::isZero(*all)) return settle(Number::absent(State::Missing));
        if (!some->present()) return settle(Number::absent(some->state));
        ratio *= some->toDouble() / all->toDouble();
        if (ratio == 0 && i + 1 >= watched) return settle(Number::ofInteger(0));
    }
    if (wanted_ || ratio == 1) return parts;
    return settle(ratio == 0 || qmds::isZero(value) ? Number::ofInteger(0)
                                                    : qmds::realResult(value.toDouble() * ratio));
}

}  // namespace local
