// Values that a measure doesn't have at a category itself: below some level they are missing, those of a category
// above, or its share of them.
#include "dataserver/local/engine/allocations.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/dispatcher.h"
#include "dataserver/local/engine/rollupgroups.h"
#include "dataserver/util/arithmetic.h"

namespace local {

using qmds::Number;
using qmds::State;

// The coordinates whose value is a share of another's.
struct Dispatcher::Shares {
    struct Share {
        std::size_t coordinate;
        Coordinate own;
        std::uint32_t measure;  // by whose values it is shared
    };
    std::vector<Share> all;
};

Result<std::vector<std::uint32_t>> membersOf(CubeConnection& cube, const Coordinate& special) {
    std::vector<std::uint32_t> open{special.id()}, seen, found;
    while (!open.empty()) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (std::ranges::find(seen, id) != seen.end()) continue;
        seen.push_back(id);
        auto one = TRY(coordinateOf(cube, id));
        if (!one.isSpecial()) {
            found.push_back(id);
            continue;
        }
        if (const RollupGroup* group = cube.state<RollupGroups>().find(id)) {
            open.insert(open.end(), group->members.rbegin(), group->members.rend());
            continue;
        }
        auto below = TRY(cube.links.children(one.category, Link::Main));
        open.insert(open.end(), below.rbegin(), below.rend());
    }
    TRY(keepUpper(cube, found));
    return found;
}

// What can't be rolled up has no value at a special category, unless that stands for a single other one. False: none
// does.
Result<bool> Dispatcher::replaceByOnlyMembers(CellRequest& request) {
    bool replaced = false;
    for (Coordinate& one : request.coordinates) {
        if (!one.isSpecial() || one.isGroup) continue;
        auto members = TRY(membersOf(cube_, one));
        if (members.size() != 1) continue;
        one = TRY(coordinateOf(cube_, members.front()));
        replaced = true;
    }
    return replaced;
}

Result<Below> valuesBelow(CubeConnection& cube, std::uint32_t measure, std::uint32_t category) {
    if (cube.main.storedAllocations == 0) return Below::Own;
    auto allocation = TRY(ifPresent(cube.rights.allocation(measure, category)));
    if (!allocation) return Below::Own;
    if (allocation->source != 0) {
        if (allocation->kind == SharedValue) return Below::Shared;
        return allocation->kind == AlwaysMissing ? Below::Missing : Below::Same;
    }
    // The category down to which the measure is known: its allocation measure tells what is below.
    if (allocation->allocationMeasure == 0) return Below::Same;
    return allocation->allocationMeasure == measure ? Below::Missing : Below::Shared;
}

Result<bool> Dispatcher::hasAllocatedMembers(std::uint32_t measure, const std::vector<std::uint32_t>& members) {
    for (const std::uint32_t id : members) {
        auto allocation = TRY(ifPresent(cube_.rights.allocation(measure, id)));
        if (allocation && allocation->source != 0) return true;
    }
    return false;
}

Result<ValueParts> Dispatcher::memberByMember(const CellRequest& request, std::size_t special,
                                              const std::vector<std::uint32_t>& members) {
    ValueParts total = missingParts();
    for (const std::uint32_t member : members) {
        CellRequest cell = request;
        cell.coordinates[special] = TRY(coordinateOf(cube_, member));
        auto parts = TRY(allocated(cell));
        measures_.add(measureOf(request), total, parts);
    }
    return total;
}

Result<ValueParts> Dispatcher::allocated(const CellRequest& request) {
    if (cube_.main.storedAllocations == 0) return measures_.read(request, *rows_);
    const MeasureEntry& measure = measureOf(request);
    CellRequest sources = request;
    Shares shares;
    for (std::size_t i = 0; i < request.coordinates.size(); ++i) {
        const Coordinate& own = request.coordinates[i];
        if (own.isSpecial()) {
            auto members = TRY(membersOf(cube_, own));
            auto allocated = TRY(hasAllocatedMembers(measure.id, members));
            if (allocated) return memberByMember(request, i, members);
            continue;
        }
        auto allocation = TRY(ifPresent(cube_.rights.allocation(measure.id, own.id())));
        if (!allocation) continue;
        if (allocation->kind == AlwaysMissing) return missingParts();
        if (allocation->source == 0 || allocation->source == own.id()) continue;
        sources.coordinates[i] = TRY(coordinateOf(cube_, allocation->source));
        if (allocation->kind == SharedValue) shares.all.push_back({i, own, allocation->allocationMeasure});
    }
    return shares.all.empty() ? measures_.read(sources, *rows_) : shared(sources, shares);
}

// The value at the sources, times what the cell has of each measure by which it is shared, through what the sources
// have.
Result<ValueParts> Dispatcher::shared(const CellRequest& sources, const Shares& shares) {
    auto parts = measures_.read(sources, *rows_);
    if (!parts) return parts;
    Number& value = (*parts)[0];
    if (!value.present() && value.state != NotRead) return parts;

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

    // Measures that are shared by one another have no value.
    const std::uint32_t id = measureOf(sources).id;
    if (std::ranges::find(path_, id) != path_.end()) return settle(Number::absent(State::Error));
    path_.push_back(id);
    auto ratio = ratioOf(sources, shares, watched);
    path_.pop_back();
    if (!ratio) return failed(ratio);
    if (!ratio->present()) return settle(*ratio);
    if (ratio->real == 1) return parts;
    return settle(ratio->real == 0 || qmds::isZero(value) ? Number::ofInteger(0)
                                                          : qmds::realResult(value.toDouble() * ratio->real));
}

// Ends early with 0, or with the state of the first total that is no number. A total of 0 can't be shared.
Result<Number> Dispatcher::ratioOf(const CellRequest& sources, const Shares& shares, std::size_t watched) {
    double ratio = 1;
    bool isRead = true;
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
        auto all = TRY(compute(whole, true));
        auto some = TRY(compute(part, true));
        if (all.state == NotRead || some.state == NotRead) {
            isRead = false;
            continue;
        }
        if (!all.present()) return Number::absent(all.state);
        if (qmds::isZero(all)) return Number::absent(State::Missing);
        if (!some.present()) return Number::absent(some.state);
        ratio *= some.toDouble() / all.toDouble();
        if (ratio == 0 && i + 1 >= watched) break;
    }
    return isRead ? Number::ofReal(ratio) : Number::absent(NotRead);
}

}  // namespace local
