// Categories that together stand for one coordinate of a cell. Most drivers can make such a group into a category of
// their own, under whose ids its cells are then asked: what members have in common counts once, and averages are right.
#pragma once

#include <map>
#include <span>
#include <vector>

#include "dataserver/api/process.h"
#include "dataserver/api/query/result.h"

namespace qmds::api {

class RollupGroups : public ConnectionState {
  public:
    static constexpr Feature feature = Feature::RollupGroups;
    explicit RollupGroups(Connection& connection) : connection_(connection) {}

    enum class Form {
        Category,  // `ids` are the driver's, one for each dimension of the group
        Members,   // the driver makes no groups: `ids` are the members, without repeated ones and those below others
        Refused,   // a member can't be part of a group
    };
    struct Group {
        Form form = Form::Refused;
        std::vector<QmdsId> ids;
    };

    // Equal groups are converted once. The time grows with the members, of which there can be any number.
    Result<const Group*> convert(std::span<const QmdsId> members);

  private:
    Result<> ask(std::span<const QmdsId> members, Group& group);
    Result<> askDriver(std::vector<QmdsId> members, Group& group);
    bool askForMembers(std::vector<QmdsId> members, Group& group);
    Result<> keepUpper(const std::vector<QmdsId>& members, Group& group);

    Connection& connection_;
    std::map<std::vector<QmdsId>, Group> known_;
};

}  // namespace qmds::api
