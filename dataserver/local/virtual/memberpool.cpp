/*
 * Holds open connections in a list ordered by last use: get() moves a hit to the front or opens a
 * missing member through the callback, and closeLast() takes from the back when room is needed.
 */
#include "dataserver/local/virtual/memberpool.h"

#include <algorithm>

#include "dataserver/local/session/cubes.h"

namespace local {

Result<> MemberPool::closeLast() {
    CubeConnection* const cube = entries_.back().cube;
    // Taken off before closing, so a failed close leaves no entry behind and closeAll() can't meet
    // it again.
    entries_.pop_back();
    return closeCube(*cube);
}

Result<> MemberPool::closeAll() {
    while (!entries_.empty()) TRY(closeLast());
    return {};
}

std::vector<std::size_t> MemberPool::inOrderOfUse(std::size_t members) const {
    std::vector<std::size_t> order;
    for (const Entry& entry : entries_) order.push_back(entry.member);
    // `members` must exceed each open number. With 2 and 0 open out of 4 the result is 2, 0, 1, 3.
    std::vector<bool> isOpen(members);
    for (const std::size_t member : order) isOpen[member] = true;
    for (std::size_t member = 0; member < members; ++member)
        if (!isOpen[member]) order.push_back(member);
    return order;
}

Result<CubeConnection*> MemberPool::get(std::size_t member) {
    const auto found = std::ranges::find(entries_, member, &Entry::member);
    if (found != entries_.end()) {
        // Moves the node itself; nothing is copied or reopened.
        entries_.splice(entries_.begin(), entries_, found);
        return entries_.front().cube;
    }
    while (most_ != 0 && entries_.size() >= most_) TRY(closeLast());
    // A failed open adds no entry, so the next call tries again.
    auto cube = open_(member);
    if (cube) entries_.push_front({member, *cube});
    return cube;
}

}  // namespace local
