/*
 * Gives out member ids and stores what members have of their own, each distinct Member once.
 * known_ finds the number of equal settings, settings_ leads from that number back to them, and
 * numbers_ holds the number for each member. Tables may share numbers_, so it is copied before a
 * change.
 */
#include "client/grid/membertable.h"

#include <functional>

namespace grid {

// Ranks are equal when they point to the same object or when their contents agree.
bool Member::operator==(const Member& other) const {
    const auto sameRank = [](const std::shared_ptr<const RankInfo>& a, const std::shared_ptr<const RankInfo>& b) {
        return a == b || (a && b && *a == *b);
    };
    return label == other.label && name == other.name && format == other.format && rowExtent == other.rowExtent &&
           columnExtent == other.columnExtent && hidden == other.hidden && removed == other.removed &&
           precedence == other.precedence && summary == other.summary && blanks == other.blanks &&
           expression == other.expression && set == other.set && sameRank(rank, other.rank);
}

// What tells members apart most of the time is enough.
std::size_t MemberTable::Hash::operator()(const Member& own) const {
    // Fields left out here, such as name and blanks, only cost collisions. A field that is hashed
    // must also be compared by operator==, or equal members could be stored twice.
    std::size_t hash = std::hash<std::string>()(own.label);
    for (const std::uint32_t part :
         {own.format, static_cast<std::uint32_t>(own.rowExtent), static_cast<std::uint32_t>(own.columnExtent),
          own.expression, static_cast<std::uint32_t>(own.set), std::uint32_t{own.hidden} | own.removed << 1u})
        hash = (hash ^ part) * 0x9E3779B97F4A7C15u;
    return hash ^ hash >> 32;
}

MemberTable::MemberTable() {
    add();  // number 0, which nobody gets
    // The empty settings must be the first that are kept, so that they get number 0.
    keep({});
}

MemberId MemberTable::add() {
    nodes_.push_back(0);
    return static_cast<MemberId>(nodes_.size() - 1);
}

MemberId MemberTable::add(const Member& own) {
    const MemberId member = add();
    put(member, keep(own));
    return member;
}

// Shares the settings of the other member without hashing them again.
MemberId MemberTable::addLike(MemberId other) {
    const MemberId member = add();
    put(member, numberOf(other));
    return member;
}

MemberTable::Number MemberTable::keep(const Member& own) {
    // The next number is the size of settings_, so both containers must grow together. settings_
    // points to the keys in the map, which therefore have to stay in place when it grows.
    const auto [place, isNew] = known_.try_emplace(own, static_cast<Number>(settings_.size()));
    if (isNew) settings_.push_back(&place->first);
    return place->second;
}

void MemberTable::put(MemberId member, Number number) {
    // Returning here spares a copy of a shared list when nothing changes.
    if (numberOf(member) == number) return;
    if (numbers_.use_count() > 1) numbers_ = std::make_shared<std::vector<Number>>(*numbers_);
    if (member >= numbers_->size()) numbers_->resize(member + 1, Nothing);
    (*numbers_)[member] = number;
}

}  // namespace grid
