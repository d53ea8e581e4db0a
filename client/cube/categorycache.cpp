#include "client/cube/categorycache.h"

#include <cstring>
#include <limits>

#include "client/support/setquery.h"

namespace cube {

namespace {

// In records and lists this many means "at least": then a set query gives them all.
constexpr std::uint16_t Many = std::numeric_limits<std::uint16_t>::max();

std::uint16_t countOf(const QmdsCategory& record, Direction direction, Link link) {
    if (direction == Direction::Down) return link == Link::Main ? record.children : record.alternateChildren;
    return link == Link::Main ? record.parents : record.alternateParents;
}

}  // namespace

void CategoryCache::take(Place& place, QmdsId id) {
    place.id = id;
    place.hasRecord = false;
    if (place.hasRelatives != 0) place.relatives = {};
    place.hasRelatives = 0;
    if (place.texts.capacity() > RoomKept) place.texts = {};
    place.texts.clear();
}

void CategoryCache::clear() {
    for (Place& place : places_) place = {};
}

const QmdsCategory& CategoryCache::record(QmdsId id) {
    Place& found = place(id);
    if (!found.hasRecord) {
        if (!connection_.ask(qmdsGetCategory, id, &found.record)) found.record = {};
        found.hasRecord = true;
    }
    return found.record;
}

Categories::Ids CategoryCache::relatives(QmdsId id, Direction direction, Link link) {
    const std::uint16_t count = countOf(record(id), direction, link);
    if (count == 0) return {};
    const unsigned list = 2 * static_cast<unsigned>(direction) + static_cast<unsigned>(link);
    Place& found = place(id);
    if ((found.hasRelatives >> list & 1) == 0) {
        found.relatives[list] = std::make_shared<const std::vector<QmdsId>>(readRelatives(id, direction, link, count));
        found.hasRelatives |= 1 << list;
    }
    return found.relatives[list];
}

std::vector<QmdsId> CategoryCache::readRelatives(QmdsId id, Direction direction, Link link, std::uint16_t count) const {
    const auto read = direction == Direction::Down ? qmdsGetChildren : qmdsGetParents;
    const std::uint8_t mainLinks = link == Link::Main;
    std::vector<QmdsId> ids(count);
    connection_.call(read, id, ids.data(), count, mainLinks, &count);
    if (count > ids.size() && count < Many) {
        ids.resize(count);
        connection_.call(read, id, ids.data(), count, mainLinks, &count);
    }
    if (count < Many) {
        ids.resize(std::min<std::size_t>(count, ids.size()));
        return ids;
    }
    const auto query =
        direction == Direction::Down ? support::SetQuery::children(id, link) : support::SetQuery::parents(id, link);
    Allocated<QmdsCategorySet> set(connection_);
    connection_.query(qmdsGetCategorySet, query.program().data(), std::uint32_t{0}, QmdsCancelCallback{nullptr},
                      &set.value);
    ids.assign(set.value.members, set.value.members + set.value.count);
    return ids;
}

// Leaves the text in the buffer and gives its length.
std::uint16_t CategoryCache::readText(QmdsId id, std::uint16_t kind) {
    constexpr std::uint16_t usual = 256;
    buffer_.resize(usual);
    if (!connection_.ask(qmdsGetText, id, kind, buffer_.data(), usual)) return 0;
    auto length = static_cast<std::uint16_t>(strnlen(buffer_.data(), usual));
    if (length < usual) return length;
    // It fills the buffer, so it may be longer.
    connection_.call(qmdsGetTextLength, id, kind, &length);
    buffer_.resize(length);
    connection_.call(qmdsGetText, id, kind, buffer_.data(), length);
    return length;
}

std::string_view CategoryCache::text(QmdsId id, qmds::TextKind kind) {
    std::string& texts = place(id).texts;
    const auto wanted = static_cast<char>(kind);
    constexpr std::size_t head = 1 + sizeof(std::uint16_t);
    for (std::size_t at = 0; at < texts.size();) {
        std::uint16_t length = 0;
        std::memcpy(&length, &texts[at + 1], sizeof length);
        if (texts[at] == wanted) return std::string_view(texts).substr(at + head, length);
        at += head + length;
    }
    const std::uint16_t length = readText(id, static_cast<std::uint16_t>(kind));
    texts += wanted;
    texts.append(reinterpret_cast<const char*>(&length), sizeof length);
    texts.append(buffer_, 0, length);
    return std::string_view(texts).substr(texts.size() - length);
}

}  // namespace cube
