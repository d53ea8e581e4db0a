// Gives members their numbers and keeps what they have of their own. Equal settings are kept once, so a million rows
// made bold together cost a number each.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

#include "client/grid/member.h"

namespace grid {

class MemberTable {
  public:
    MemberTable();

    MemberId add();
    MemberId add(const Member& own);
    MemberId addLike(MemberId other);  // with the same
    const Member& operator[](MemberId member) const { return *settings_[numberOf(member)]; }
    bool hasOwn(MemberId member) const { return numberOf(member) != Nothing; }

    // change(Member&) is called once for all members that have the same.
    template <class Change>
    void edit(std::span<const MemberId> members, Change&& change) {
        std::unordered_map<Number, Number> changed;
        auto last = changed.end();  // neighbours mostly have the same
        for (const MemberId member : members) {
            const Number before = numberOf(member);
            if (last == changed.end() || last->first != before) {
                bool isNew = false;
                std::tie(last, isNew) = changed.try_emplace(before);
                if (isNew) {
                    Member own = *settings_[before];
                    change(own);
                    last->second = keep(own);
                }
            }
            put(member, last->second);
        }
    }
    template <class Change>
    void edit(MemberId member, Change&& change) {
        edit(std::span(&member, 1), change);
    }

    // What all members have now. Costs nothing until something is edited; numbers that were given stay given.
    using Snapshot = std::shared_ptr<std::vector<std::uint32_t>>;
    Snapshot snapshot() const { return numbers_; }
    void restore(Snapshot snapshot) { numbers_ = std::move(snapshot); }

    // Where a tree found the member last; only a hint.
    std::uint32_t& node(MemberId member) const { return nodes_[member]; }

  private:
    using Number = std::uint32_t;
    static constexpr Number Nothing = 0;

    Number numberOf(MemberId member) const { return member < numbers_->size() ? (*numbers_)[member] : Nothing; }
    Number keep(const Member& own);
    void put(MemberId member, Number number);

    Snapshot numbers_ = std::make_shared<std::vector<Number>>();  // by member, up to the last one that has something
    mutable std::vector<std::uint32_t> nodes_;
    std::vector<const Member*> settings_;
    struct Hash {
        std::size_t operator()(const Member& own) const;
    };
    std::unordered_map<Member, Number, Hash> known_;
};

}  // namespace grid
