// The open member cubes of a virtual cube. A member is opened when it is asked for; when more would be open than
// allowed (MaxOpenVCmembers of the ini file; 0: any number), the one that was asked for longest ago is closed first.
#pragma once

#include <cstddef>
#include <functional>
#include <list>
#include <utility>
#include <vector>

#include "dataserver/local/errors.h"

namespace local {

class CubeConnection;

class MemberPool {
  public:
    using Open = std::function<Result<CubeConnection*>(std::size_t member)>;

    MemberPool(std::size_t most, Open open) : most_(most), open_(std::move(open)) {}

    // The member's connection, good until another member is asked for.
    Result<CubeConnection*> get(std::size_t member);
    Result<> closeAll();
    // The numbers from 0 to `members`, those that are open first.
    std::vector<std::size_t> inOrderOfUse(std::size_t members) const;

    // Calls use(member, connection) for those that are open, the one used last first.
    template <class Use>
    void forEachOpen(Use use) {
        for (const Entry& entry : entries_) use(entry.member, *entry.cube);
    }

  private:
    struct Entry {
        std::size_t member;
        CubeConnection* cube;
    };
    Result<> closeLast();

    std::size_t most_;
    Open open_;
    std::list<Entry> entries_;  // the one used last comes first
};

}  // namespace local
