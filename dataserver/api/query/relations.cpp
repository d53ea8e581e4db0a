/*
 * Finds out how two categories lie to each other by looking for a path between them, first one way
 * and then the other, and remembers the answer in a table of fixed size. A pair is stored with the
 * lower id first, and the answer is turned round for a caller who asks the other way. Failures
 * aren't remembered.
 */
#include "dataserver/api/query/relations.h"

#include <algorithm>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/queryrun.h"

namespace qmds::api {

namespace {

Relation reversed(Relation relation) {
    if (relation == Relation::Above) return Relation::Below;
    return relation == Relation::Below ? Relation::Above : relation;
}

}  // namespace

// The pair's slot, or a free one for it.
Relations::Slot& Relations::slotFor(QmdsId lower, QmdsId higher) {
    // Ids 100 and 200 give 20000 % 2047 = 1577 and a step of 8 - 1 = 7, so the probes go to 1577,
    // 1584 and on to 1612. The step is never 0, and probing stops at the table's end.
    const std::uint32_t home = (lower & 0xFFFF) * (higher & 0xFFFF) % SlotCount;
    const std::uint32_t step = 8 - home % 8;
    std::uint32_t at = home;
    for (int probe = 0; probe <= MostProbes && at < SlotCount; ++probe, at += step) {
        Slot& slot = slots_[at];
        if (slot.relation == Relation::None || (slot.lower == lower && slot.higher == higher)) return slot;
    }
    // No room: the pair takes its home slot, and answers lost here are simply asked for again.
    slots_[home] = {};
    if (home + 1 < SlotCount) slots_[home + 1] = {};
    return slots_[home];
}

Result<Relation> Relations::find(QmdsId first, QmdsId second) const {
    const auto isBelow = [&](QmdsId lower, QmdsId upper) {
        std::uint32_t count = 0;
        return qmdsGetAncestorsInPath(connection_.number, lower, upper, 0, nullptr, &count);
    };
    for (const auto& [lower, upper, relation] :
         {std::tuple(second, first, Relation::Above), std::tuple(first, second, Relation::Below)}) {
        const auto status = isBelow(lower, upper);
        if (status == StatusOk) return relation;
        // NotFound only means that no path leads this way; another status ends the search.
        if (status != StatusNotFound) return fail(connection_.error);
    }
    return Relation::Unrelated;
}

Result<Relation> Relations::of(QmdsId first, QmdsId second) {
    if (first == second) return Relation::Same;
    const auto [lower, higher] = std::minmax(first, second);
    Slot& slot = slotFor(lower, higher);
    if (slot.relation == Relation::None) {
        const auto found = TRY(find(lower, higher));
        slot = {lower, higher, found};
    }
    return first == lower ? slot.relation : reversed(slot.relation);
}

}  // namespace qmds::api

extern "C" QmdsStatus qmdsRelationOf(QmdsConnection number, QmdsId first, QmdsId second, std::uint16_t* relation) {
    using namespace qmds::api;
    return call(
        Operation::RelationOf, number,
        [&](Connection& connection) -> QmdsStatus {
            if (relation == nullptr) return connection.fail(qmds::Error::InvalidArgument);
            const QueryRun run(connection);
            const auto found = connection.state<Relations>().of(first, second);
            if (!found) return connection.fail(found.error());
            *relation = static_cast<std::uint16_t>(*found);
            return qmds::StatusOk;
        },
        first, second);
}
