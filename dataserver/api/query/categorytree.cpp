/*
 * Reads category records and direct relatives through the connection and keeps them by id, so a
 * question once answered isn't asked again. The driver's relatives are completed with dynamic
 * ones, and those of a dynamic category come from DynamicCategories alone. What is handed out
 * points into nodes_ and lists_, whose contents don't move as they grow.
 */
#include "dataserver/api/query/categorytree.h"

#include <algorithm>
#include <cstdlib>

#include "dataserver/api/qmds.h"
#include "dataserver/api/query/dynamiccategories.h"
#include "dataserver/api/query/relations.h"

namespace qmds::api {

namespace {

std::uint16_t linkCount(const QmdsCategory& record, Direction direction, Link link) {
    if (direction == Direction::Down) return link == Link::Main ? record.children : record.alternateChildren;
    return link == Link::Main ? record.parents : record.alternateParents;
}

// The driver's list of children without the limit of 65,535 that the plain read has. Nothing when it has no such list.
std::optional<Result<>> readAllChildren(Connection& connection, QmdsId id, Link link, std::vector<QmdsId>& ids) {
    QmdsId* found = nullptr;
    std::uint32_t capacity = 0, count = 0;
    const auto mainLinks = static_cast<std::uint8_t>(link == Link::Main);
    const auto answer =
        connection.offer(&QmdsDriverOps::CSGetChildren, id, nullptr, 0u, 0u, mainLinks, &found, &capacity, &count);
    // Owns the driver's list from here on, so it is freed on each return below, also after a
    // failed answer.
    const std::unique_ptr<QmdsId, decltype(&std::free)> owner(found, std::free);
    if (!answer) return std::nullopt;
    if (*answer != StatusOk) return fail(Error::DriverFailed);
    if (found != nullptr) ids.assign(found, found + count);
    return Result<>();
}

}  // namespace

Result<const QmdsCategory*> CategoryTree::record(QmdsId id) {
    Node& found = node(id);
    if (!found.record_) {
        QmdsCategory record{};
        if (qmdsGetCategory(connection_.number, id, &record) != StatusOk) return fail(connection_.error);
        // Stored only after success, so a failed read is tried again by the next call.
        found.record_ = record;
    }
    return &*found.record_;
}

Result<> CategoryTree::readRelatives(QmdsId id, Direction direction, Link link, std::vector<QmdsId>& ids) {
    ids.clear();
    const auto* dynamic = DynamicCategories::of(connection_);
    if (dynamic != nullptr && DynamicCategories::isDynamic(id)) return dynamic->relatives(id, direction, link, ids);
    if (direction == Direction::Down)
        if (const auto answer = readAllChildren(connection_, id, link, ids)) {
            if (*answer && dynamic != nullptr) dynamic->addRelatives(id, direction, link, ids);
            return *answer;
        }
    const auto operation = direction == Direction::Down ? &QmdsDriverOps::GetChildren : &QmdsDriverOps::GetParents;
    const auto mainLinks = static_cast<std::uint8_t>(link == Link::Main);
    std::uint16_t count = 64;  // one call will do for most
    // With 200 relatives the first round has room for 64 and learns the count, and the second
    // fits. The driver must therefore report the full number even when there is too little room.
    do {
        ids.resize(count);
        if (connection_.ask(operation, id, ids.data(), static_cast<std::uint16_t>(ids.size()), mainLinks, &count) !=
            StatusOk)
            return fail(Error::DriverFailed);
    } while (count > ids.size());
    ids.resize(count);
    if (dynamic != nullptr) dynamic->addRelatives(id, direction, link, ids);
    return {};
}

Result<CategoryTree::Ids> CategoryTree::relatives(QmdsId id, Direction direction, Link link) {
    Node& found = node(id);
    auto& known = found.relatives_[static_cast<std::size_t>(direction) * 2 + static_cast<std::size_t>(link)];
    if (known) return *known;
    // A record that happens to be there can save the call. Its 0 is final: dynamic relatives
    // aren't asked for either.
    if (found.record_ && linkCount(*found.record_, direction, link) == 0) return *(known = Ids());
    TRY(readRelatives(id, direction, link, buffer_));
    // The next read overwrites buffer_, so the ids are copied to memory that stays put. The extra
    // byte keeps the request above zero for an empty list.
    auto* const ids = static_cast<QmdsId*>(lists_.allocate(buffer_.size() * sizeof(QmdsId) + 1, alignof(QmdsId)));
    std::copy(buffer_.begin(), buffer_.end(), ids);
    return *(known = Ids(ids, buffer_.size()));
}

Result<bool> CategoryTree::isAbove(QmdsId upper, QmdsId lower) {
    if (upper == lower) return true;
    const auto top = TRY(record(upper));
    // Both ids are of one dimension, so its root needs no lookup in Relations.
    if (top->isRoot()) return true;
    const auto relation = TRY(connection_.state<Relations>().of(upper, lower));
    return relation == Relation::Above;
}

void CategoryTree::clear() {
    // The nodes must go together with the lists, because their spans point into that memory.
    nodes_.clear();
    lists_.release();
}

}  // namespace qmds::api
