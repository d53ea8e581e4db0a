/*
 * Finds the ids under which the cells of a group of categories are asked. convert() reduces the
 * members to a sorted key and looks it up. For a new key the driver is asked to make a category,
 * then, if it has no such operation, for the members that count; at last the tree serves to drop
 * members below others. Errors end the conversion and aren't stored, while a refusal is kept like
 * other answers.
 */
#include "dataserver/api/query/rollupgroups.h"

#include <algorithm>
#include <limits>
#include <memory>

#include "dataserver/api/query/categorytree.h"
#include "dataserver/util/uppermost.h"
#include "platform/result.h"

namespace qmds::api {

namespace {

// What a driver tells beside a converted group.
enum ConversionState : std::uint8_t { Converted = 1, NotConvertible = 2 };

struct Free {
    void operator()(QmdsId* ids) const { std::free(ids); }
};
using DriverList = std::unique_ptr<QmdsId, Free>;

}  // namespace

// Drivers take so many members at a time. More go as a group of groups, which count as their members.
Result<> RollupGroups::ask(std::span<const QmdsId> members, Group& group) {
    // The driver's count has 16 bits. 100000 members go as 65535 and 34465, and the ids of both
    // parts are then converted as one group.
    constexpr std::size_t most = std::numeric_limits<std::uint16_t>::max();
    const auto all = [&] { return std::vector(members.begin(), members.end()); };
    if (members.size() <= most) return askDriver(all(), group);
    std::vector<QmdsId> parts;
    for (std::size_t first = 0; first < members.size(); first += most) {
        Group part;
        const auto some = members.subspan(first, std::min(most, members.size() - first));
        TRY(askDriver({some.begin(), some.end()}, part));
        // A driver that makes no groups can't join the parts, so their lists are dropped and all
        // members are compared with each other.
        if (part.form == Form::Members) return keepUpper(all(), group);
        if (part.form == Form::Refused) return {};
        parts.insert(parts.end(), part.ids.begin(), part.ids.end());
    }
    return ask(parts, group);
}

Result<> RollupGroups::askDriver(std::vector<QmdsId> members, Group& group) {
    QmdsId *ids = nullptr, *dimensions = nullptr, *hierarchies = nullptr;
    std::uint8_t state = 0;
    const auto count = static_cast<std::uint16_t>(members.size());
    auto answer = connection_.offer(&QmdsDriverOps::ConvertRollupGroupIntoDynCategoryEx, members.data(), count, &state,
                                    &ids, &dimensions, &hierarchies, nullptr, nullptr);
    if (!answer)
        answer = connection_.offer(&QmdsDriverOps::ConvertRollupGroupIntoDynCategory, members.data(), count, &state,
                                   &ids, &dimensions, &hierarchies);
    // Owned before the first return, so that the lists are freed whatever the answer is.
    const DriverList owners[] = {DriverList(ids), DriverList(dimensions), DriverList(hierarchies)};
    if (!answer) return askForMembers(members, group) ? Result<>() : keepUpper(members, group);
    if (*answer != StatusOk || (state != Converted && state != NotConvertible)) return fail(Error::DriverFailed);
    if (state == NotConvertible) return {};
    group.form = Form::Category;
    for (const QmdsId* id = ids; id != nullptr && *id != 0; ++id) group.ids.push_back(*id);
    return {};
}

// Some drivers tell which of the members count: a list for each dimension.
bool RollupGroups::askForMembers(std::vector<QmdsId> members, Group& group) {
    QmdsId** lists = nullptr;
    std::uint8_t state = 0;
    const auto answer = connection_.offer(&QmdsDriverOps::ConvertRollupGroup, members.data(),
                                          static_cast<std::uint16_t>(members.size()), &state, &lists);
    // Holds the start of the outer list, as the loop moves the pointer on.
    const std::unique_ptr<QmdsId*, decltype(&std::free)> owner(lists, std::free);
    for (; lists != nullptr && *lists != nullptr; ++lists) {
        const DriverList list(*lists);
        for (const QmdsId* id = *lists; *id != 0; ++id) group.ids.push_back(*id);
    }
    // Checked after the loop, since each inner list has to be freed even when the answer is no.
    if (answer == StatusOk && state == Converted) {
        group.form = Form::Members;
        return true;
    }
    group.ids.clear();
    return false;
}

Result<> RollupGroups::keepUpper(const std::vector<QmdsId>& members, Group& group) {
    auto& tree = connection_.state<CategoryTree>();
    group.form = Form::Members;
    group.ids = members;
    // Links of both kinds count, so a member also goes when it is below another over an alternate
    // link only.
    const auto parentsOf = [&tree](QmdsId id) -> Result<std::vector<QmdsId>> {
        const auto main = TRY(tree.parents(id, Link::Main));
        std::vector<QmdsId> parents(main.begin(), main.end());
        const auto alternate = TRY(tree.parents(id, Link::Alternate));
        parents.insert(parents.end(), alternate.begin(), alternate.end());
        return parents;
    };
    return keepUppermost(group.ids, parentsOf);
}

Result<const RollupGroups::Group*> RollupGroups::convert(std::span<const QmdsId> members) {
    std::vector<QmdsId> key(members.begin(), members.end());
    // Order and repeats don't matter: 7, 3, 7 finds the entry of 3, 7.
    std::sort(key.begin(), key.end());
    key.erase(std::unique(key.begin(), key.end()), key.end());
    if (const auto found = known_.find(key); found != known_.end()) return &found->second;
    Group group;
    TRY(ask(key, group));
    // Entries of a map stay where they are, so pointers given out earlier remain valid when more
    // groups come.
    return &known_.emplace(std::move(key), std::move(group)).first->second;
}

}  // namespace qmds::api
