// What an able driver does itself: sets of categories, rows of expressions, groups that stand for one category. Written
// as plainly as can be, so that the API's own work can be compared with it.
#include <cstdlib>
#include <functional>

#include "dataserver/api/tests/driver/state.h"
#include "dataserver/util/program.h"

using namespace qmds;
using namespace testdriver;

namespace {

// Walks the links between a cube's categories recursively and hands what it finds back as arrays
// of ids, with a second array telling from where each id was reached. The exported set operations
// differ in the walk they choose and its flags: they run inside with(), let a walk fill a Found,
// and give() copies that out. The walks keep no record of visited categories, so one reached by
// two paths is found twice, and they rely on links without cycles. Expressions are evaluated
// against the cube's totals and then ranked together, and a group of categories can be stored
// under a new id of its own.
struct Found {
    std::vector<QmdsId> ids, parents;
    // Keeps both vectors equally long: parents[i] belongs to ids[i].
    void add(QmdsId id, QmdsId parent) {
        ids.push_back(id);
        parents.push_back(parent);
    }
};

// The copy is one longer than the vector and zeroed, so it ends with a 0; an empty vector gives
// just that 0. It comes from calloc, so it has to be released with free.
QmdsId* copyOf(const std::vector<QmdsId>& ids) {
    auto* copy = static_cast<QmdsId*>(std::calloc(ids.size() + 1, sizeof(QmdsId)));
    std::copy(ids.begin(), ids.end(), copy);
    return copy;
}

// The count leaves out the closing 0: three ids give a count and capacity of 3 and an array of
// four.
QmdsStatus give(const Found& found, QmdsId** ids, QmdsId** parents, std::uint32_t* capacity, std::uint32_t* count) {
    *ids = copyOf(found.ids);
    // Callers without use for parents pass null, as CSGetChildren does.
    if (parents != nullptr) *parents = copyOf(found.parents);
    *capacity = *count = static_cast<std::uint32_t>(found.ids.size());
    return StatusOk;
}

// Main children come before alternate ones, and that order carries through to the results of the
// walks. With neither flag the list is empty.
std::vector<QmdsId> childrenOf(const Cube& cube, QmdsId id, bool main, bool alternate) {
    std::vector<QmdsId> ids;
    if (main) ids = cube.children(id, Link::Main);
    const auto more = cube.children(id, Link::Alternate);
    if (alternate) ids.insert(ids.end(), more.begin(), more.end());
    return ids;
}

// An unknown category counts as level 0. As the walks compare levels just when another level than
// 0 is asked for, such a category does not match.
QmdsId levelOf(const Cube& cube, QmdsId id) {
    const auto found = cube.categories.find(id);
    return found == cube.categories.end() ? 0 : found->second.level;
}

// Goes down depth first, a category before its children. Level 0 asks for the leaves, another
// level for the categories on it. If 1 has the children 2 and 3, and 2 has 4, level 0 finds 4
// (from 2) and 3 (from 1); with `all` it finds 1, 2, 4, 3.
void collectDown(const Cube& cube, QmdsId id, QmdsId parent, QmdsId level, bool all, bool alternate, Found& found) {
    const auto children = childrenOf(cube, id, true, alternate);
    // What a leaf is depends on the links followed: without `alternate`, a category that has just
    // alternate children is one.
    const bool ends = level == 0 ? children.empty() : levelOf(cube, id) == level;
    if (ends || all) found.add(id, parent);
    // Nothing below a category that ends the walk is visited, not even with `all`. A leaf above
    // the wanted level is left out unless `all` is set.
    if (ends) return;
    for (const QmdsId child : children) collectDown(cube, child, id, level, all, alternate, found);
}

// Climbs by main links; alternate parents matter only for deciding where to end. What is stored
// beside an id here is the child it was reached from, 0 for the start.
void collectUp(const Cube& cube, QmdsId id, QmdsId child, QmdsId level, bool all, Found& found) {
    const auto main = cube.parents(id, Link::Main), alternate = cube.parents(id, Link::Alternate);
    // Level 0 ends at a category without parents of either kind. 0xFFFFFFFE ends earlier, at the
    // first one that has an alternate parent or no main one: if 4 is under 2, and 2 under 1 and
    // alternately under 9, the walk stops at 2.
    const bool ends = level == 0            ? main.empty() && alternate.empty()
                      : level == 0xFFFFFFFE ? main.empty() || !alternate.empty()
                                            : levelOf(cube, id) == level;
    if (ends || all) found.add(id, child);
    if (ends) return;
    for (const QmdsId parent : main) collectUp(cube, parent, id, level, all, found);
}

// Which categories count on the way down: those at the exact depth, these and the leaves met
// before it, or whatever is passed.
enum class Progeny { Exactly, WithLeaves, All };
// `main` chooses the kind of link for the first step alone; from the children on, main links are
// followed.
void collectProgeny(const Cube& cube, QmdsId id, QmdsId parent, bool main, unsigned levels, Progeny what,
                    Found& found) {
    const auto children = childrenOf(cube, id, main, !main);
    // Take 1 with the children 2 and 3, and 4 under 2. Two levels down, Exactly finds 4,
    // WithLeaves finds 4 and 3, and All finds 1, 2, 4, 3.
    if (what == Progeny::All || levels == 0 || (what == Progeny::WithLeaves && children.empty())) found.add(id, parent);
    if (levels == 0) return;
    for (const QmdsId child : children) collectProgeny(cube, child, id, true, levels - 1, what, found);
}

}  // namespace

extern "C" {

// One step, without a walk: linkOfRead turns the byte into the kind of link, and no parents are
// handed out.
QmdsStatus DRIVER_EXPORT(CSGetChildren)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                        std::uint32_t, std::uint32_t, std::uint8_t mainLinks, QmdsId** ids,
                                        std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        return give({c.cube.children(category, linkOfRead(mainLinks)), {}}, ids, nullptr, capacity, count);
    });
}
// The start takes part in the walk: if it is a leaf itself, or already on the level, it is the
// sole result, with parent 0.
QmdsStatus DRIVER_EXPORT(CSGetDescendants)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                           std::uint32_t, QmdsId level, std::uint32_t, QmdsId** ids, QmdsId** parents,
                                           std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectDown(c.cube, category, 0, level, false, false, found);
        return give(found, ids, parents, capacity, count);
    });
}
// As CSGetDescendants, but the categories passed on the way are kept too, the start first.
QmdsStatus DRIVER_EXPORT(CSGetAllDescendants)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                              std::uint32_t, QmdsId level, std::uint32_t, QmdsId** ids,
                                              QmdsId** parents, std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectDown(c.cube, category, 0, level, true, false, found);
        return give(found, ids, parents, capacity, count);
    });
}
// The one operation here that goes down alternate links as well as main ones.
QmdsStatus DRIVER_EXPORT(CSGetSubTree)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                       std::uint32_t, QmdsId level, std::uint32_t, QmdsId** ids, QmdsId** parents,
                                       std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectDown(c.cube, category, 0, level, true, true, found);
        return give(found, ids, parents, capacity, count);
    });
}
// In `parents` the caller receives the child from which each ancestor was reached, as collectUp
// stores it.
QmdsStatus DRIVER_EXPORT(CSGetAncestors)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                         std::uint32_t, QmdsId level, std::uint8_t all, QmdsId** ids, QmdsId** parents,
                                         std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectUp(c.cube, category, 0, level, all != 0, found);
        return give(found, ids, parents, capacity, count);
    });
}
// With 0 levels the start itself is the result.
QmdsStatus DRIVER_EXPORT(CSGetProgeny)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                       std::uint32_t, std::uint8_t mainLinks, std::uint16_t levels, QmdsId** ids,
                                       QmdsId** parents, std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectProgeny(c.cube, category, 0, mainLinks != 0, levels, Progeny::Exactly, found);
        return give(found, ids, parents, capacity, count);
    });
}
QmdsStatus DRIVER_EXPORT(CSGetAllProgeny)(void* driver, QmdsConnection number, QmdsId category, QmdsCancelCallback,
                                          std::uint32_t, std::uint8_t mainLinks, std::uint16_t levels, QmdsId** ids,
                                          QmdsId** parents, std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectProgeny(c.cube, category, 0, mainLinks != 0, levels, Progeny::All, found);
        return give(found, ids, parents, capacity, count);
    });
}
QmdsStatus DRIVER_EXPORT(CSGetProgenyPlusLeaves)(void* driver, QmdsConnection number, QmdsId category,
                                                 QmdsCancelCallback, std::uint32_t, std::uint8_t mainLinks,
                                                 std::uint16_t levels, QmdsId** ids, QmdsId** parents,
                                                 std::uint32_t* capacity, std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found found;
        collectProgeny(c.cube, category, 0, mainLinks != 0, levels, Progeny::WithLeaves, found);
        return give(found, ids, parents, capacity, count);
    });
}
// Ancestors shared by several members of the set are given once, in the order they were first
// found. The one they were reached from would be ambiguous then, so it is 0.
QmdsStatus DRIVER_EXPORT(CSGetAncestorsOfSet)(void* driver, QmdsConnection number, const QmdsId* set,
                                              std::uint32_t setCount, QmdsCancelCallback, std::uint32_t, QmdsId level,
                                              QmdsId** ids, QmdsId** parents, std::uint32_t* capacity,
                                              std::uint32_t* count) {
    return with(driver, number, [&](Connection& c) {
        Found all, distinct;
        for (std::uint32_t i = 0; i < setCount; ++i) collectUp(c.cube, set[i], 0, level, false, all);
        for (const QmdsId id : all.ids)
            if (std::find(distinct.ids.begin(), distinct.ids.end(), id) == distinct.ids.end()) distinct.add(id, 0);
        return give(distinct, ids, parents, capacity, count);
    });
}

// Cells one by one; categories that only the API knows are the API's.
QmdsStatus DRIVER_EXPORT(XQuery)(void* driver, QmdsConnection number, const QmdsId* context,
                                 const std::uint8_t* program, std::uint32_t count, std::uint16_t order,
                                 QmdsValue* results, std::uint32_t* positions, std::uint8_t* ties, QmdsCancelCallback) {
    // This range takes in the ids from 0xE0000000 on that ConvertRollupGroupIntoDynCategory hands
    // out.
    const auto isForeign = [](QmdsId id) { return id >= 0xD0000000; };
    return with(driver, number, [&](Connection& c) -> QmdsStatus {
        // A context given with the call replaces the connection's own rather than adding to it;
        // one that is not null but starts with 0 leaves nothing fixed.
        auto fixed = c.context;
        if (context != nullptr) fixed.clear();
        for (; context != nullptr && *context != 0; ++context) fixed.push_back(*context);
        if (std::any_of(fixed.begin(), fixed.end(), isForeign)) return StatusNotSupported;
        for (std::uint32_t i = 0; i < count; ++i) {
            const auto expression = Program::decode({program, 1 << 16}, Kind::CalculatedQuery);
            // The decoder's error becomes the driver's. Results of earlier expressions have been
            // written by then.
            if (!expression) return fail(driver, static_cast<std::uint16_t>(expression.error()));
            // The expressions lie one behind the other, so the length of the one just decoded
            // leads to the next.
            program += expression->length();
            std::vector<QmdsValue> operands;
            // Each operand becomes a cell, the fixed categories followed by its own, and the
            // totals keep the order of the operands for the evaluator.
            for (const auto& operand : expression->operands()) {
                auto cell = fixed;
                for (const auto& part : operand.domain) {
                    // One part of another kind, or one foreign id, turns down the whole query, not
                    // just its expression.
                    if (part.opcode != Opcode::Domain || isForeign(part.id)) return StatusNotSupported;
                    cell.push_back(part.id);
                }
                operands.push_back(c.cube.total(cell));
            }
            results[i] = Evaluator().run(*expression, {{}, operands, nullptr, {}}).value;
        }
        // Ranking needs the complete results, hence after the loop. Null positions or ties become
        // empty spans.
        rank({results, count}, static_cast<Order>(order), {positions, positions == nullptr ? 0 : count},
             {ties, ties == nullptr ? 0 : count});
        return StatusOk;
    });
}

QmdsStatus DRIVER_EXPORT(ConvertRollupGroupIntoDynCategory)(void* driver, QmdsConnection number, const QmdsId* group,
                                                            std::uint16_t groupCount, std::uint8_t* state, QmdsId** ids,
                                                            QmdsId** dimensions, QmdsId** hierarchies) {
    return with(driver, number, [&](Connection& c) {
        // Taken before the group is stored, as storing it changes the size: the first group gets
        // 0xE0000000, the next 0xE0000001. Ids stay distinct as long as no group is removed.
        const auto id = static_cast<QmdsId>(0xE0000000 + c.cube.groups.size());
        // Needs at least one member, since the first one lends the new category its dimension and
        // is given as its hierarchy.
        c.cube.groups[id].assign(group, group + groupCount);
        *ids = copyOf({id});
        *dimensions = copyOf({c.cube.categories[*group].dimension});
        *hierarchies = copyOf({*group});
        *state = 1;
        return StatusOk;
    });
}

}  // extern "C"
