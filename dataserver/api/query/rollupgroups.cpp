#include "dataserver/api/query/rollupgroups.h"

#include <algorithm>
#include <limits>
#include <memory>

#include "dataserver/api/query/categorytree.h"

namespace qmds::api {

namespace {

// What a driver tells beside a converted group.
enum ConversionState : std::uint8_t { Converted = 1, NotConvertible = 2 };

struct Free {
    void operator()(QmdsId* ids) const { std::free(ids); }
};
using DriverList = std::unique_ptr<QmdsId, Free>;

}  // namespace

Error RollupGroups::askDriver(const std::vector<QmdsId>& members, Group& group) {
    QmdsId *ids = nullptr, *dimensions = nullptr, *hierarchies = nullptr;
    std::uint8_t state = 0;
    const auto count = static_cast<std::uint16_t>(members.size());
    auto answer = connection_.offer(&QmdsDriverOps::ConvertRollupGroupIntoDynCategoryEx, members.data(), count, &state,
                                    &ids, &dimensions, &hierarchies, nullptr, nullptr);
    if (!answer)
        answer = connection_.offer(&QmdsDriverOps::ConvertRollupGroupIntoDynCategory, members.data(), count, &state,
                                   &ids, &dimensions, &hierarchies);
    const DriverList owners[] = {DriverList(ids), DriverList(dimensions), DriverList(hierarchies)};
    if (!answer) return askForMembers(members, group) ? Error::None : keepUpper(members, group);
    if (*answer != StatusOk || (state != Converted && state != NotConvertible)) return Error::DriverFailed;
    if (state == NotConvertible) return Error::None;
    group.form = Form::Category;
    for (const QmdsId* id = ids; id != nullptr && *id != 0; ++id) group.ids.push_back(*id);
    return Error::None;
}

// Some drivers tell which of the members count: a list for each dimension.
bool RollupGroups::askForMembers(std::vector<QmdsId> members, Group& group) {
    QmdsId** lists = nullptr;
    std::uint8_t state = 0;
    const auto answer = connection_.offer(&QmdsDriverOps::ConvertRollupGroup, members.data(),
                                          static_cast<std::uint16_t>(members.size()), &state, &lists);
    const std::unique_ptr<QmdsId*, decltype(&std::free)> owner(lists, std::free);
    for (; lists != nullptr && *lists != nullptr; ++lists) {
        const DriverList list(*lists);
        for (const QmdsId* id = *lists; *id != 0; ++id) group.ids.push_back(*id);
    }
    if (answer == StatusOk && state == Converted) {
        group.form = Form::Members;
        return true;
    }
    group.ids.clear();
    return false;
}

Error RollupGroups::keepUpper(const std::vector<QmdsId>& members, Group& group) {
    auto& tree = connection_.state<CategoryTree>();
    group.form = Form::Members;
    for (const QmdsId member : members) {
        bool counted = false;
        for (const QmdsId other : members) {
            const auto record = tree.record(member), otherRecord = tree.record(other);
            if (!record || !otherRecord) return !record ? record.error() : otherRecord.error();
            if (other == member || (*record)->dimension != (*otherRecord)->dimension) continue;
            const auto above = tree.isAbove(other, member);
            if (!above) return above.error();
            counted = *above;
            if (counted) break;
        }
        if (!counted) group.ids.push_back(member);
    }
    return Error::None;
}

platform::Result<const RollupGroups::Group*, Error> RollupGroups::convert(std::span<const QmdsId> members) {
    std::vector<QmdsId> key(members.begin(), members.end());
    std::sort(key.begin(), key.end());
    key.erase(std::unique(key.begin(), key.end()), key.end());
    if (key.size() > std::numeric_limits<std::uint16_t>::max()) return platform::fail(Error::TooManyMembers);
    if (const auto found = known_.find(key); found != known_.end()) return &found->second;
    Group group;
    if (const Error error = askDriver(key, group); error != Error::None) return platform::fail(error);
    return &known_.emplace(std::move(key), std::move(group)).first->second;
}

}  // namespace qmds::api
