/*
 * Reads records, relatives and texts of categories from the data server and keeps them in the
 * place that follows from the id. A question goes to the place first, which is emptied if another
 * category held it, and to the connection only for what is lacking there. fetch() fills many
 * places with one query, so that later questions needn't ask one by one. Single reads go through
 * two buffers shared by all calls, ids_ and buffer_, whose contents last until the next read.
 */
#include "client/cube/categorycache.h"

#include <cstring>
#include <limits>
#include <optional>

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

// The old record stays where it is: its id isn't the new one, so relatives() won't trust its
// counts. Lists are let go only if there were any; who still shares one keeps it.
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

// A failed question is remembered too, as zeros with hasRecord set, and isn't asked again. The
// reference is good until another category takes the place: ids 5 and 16389 share one, being 16384
// apart.
const QmdsCategory& CategoryCache::record(QmdsId id) {
    Place& found = place(id);
    if (!found.hasRecord) {
        if (!connection_.ask(qmdsGetCategory, id, &found.record)) found.record = {};
        found.hasRecord = true;
    }
    return found.record;
}

Categories::Ids CategoryCache::relatives(QmdsId id, Direction direction, Link link) {
    Place& found = place(id);
    // A record that happens to be here and counts none saves the call. It isn't fetched for this
    // purpose.
    if (found.record.id == id && countOf(found.record, direction, link) == 0) return {};
    // Direction gives the upper bit and link the lower: Up with a link of 1 is list 3, marked by
    // the bit of value 8.
    const unsigned list = 2 * static_cast<unsigned>(direction) + static_cast<unsigned>(link);
    if ((found.hasRelatives >> list & 1) == 0) {
        found.relatives[list] = readRelatives(id, direction, link);
        // Set for an empty list as well, so that having none is remembered. If reading throws, the
        // bit stays unset and the next call tries again.
        found.hasRelatives |= 1 << list;
    }
    return found.relatives[list];
}

// Up to three steps. 300 children don't fit the usual 128 places, so ids_ grows to 300 and the
// call is repeated. A count of Many tells no exact number, and a set query brings the list.
Categories::Ids CategoryCache::readRelatives(QmdsId id, Direction direction, Link link) {
    const auto read = direction == Direction::Down ? qmdsGetChildren : qmdsGetParents;
    const std::uint8_t mainLinks = link == Link::Main;
    const auto ask = [&] {
        std::uint16_t count = 0;
        connection_.call(read, id, ids_.data(), static_cast<std::uint16_t>(ids_.size()), mainLinks, &count);
        return count;
    };
    std::uint16_t count = ask();
    if (count == 0) return {};
    if (count > ids_.size() && count < Many) {
        ids_.resize(count);
        count = ask();
    }
    // The smaller of count and room is taken, so that nothing is read beyond ids_ even if the
    // second answer is larger than the first.
    if (count < Many)
        return std::make_shared<const std::vector<QmdsId>>(
            ids_.begin(), ids_.begin() + static_cast<std::ptrdiff_t>(std::min<std::size_t>(count, ids_.size())));
    const auto query =
        direction == Direction::Down ? support::SetQuery::children(id, link) : support::SetQuery::parents(id, link);
    Allocated<QmdsCategorySet> set(connection_);
    connection_.query(qmdsGetCategorySet, query.program().data(), std::uint32_t{0}, QmdsCancelCallback{nullptr},
                      &set.value);
    return std::make_shared<const std::vector<QmdsId>>(set.value.members, set.value.members + set.value.count);
}

// Leaves the text in the buffer and gives its length.
std::uint16_t CategoryCache::readText(QmdsId id, std::uint16_t kind) {
    constexpr std::uint16_t usual = 256;
    buffer_.resize(usual);
    if (!connection_.ask(qmdsGetText, id, kind, buffer_.data(), usual)) return 0;
    // strnlen stops at 256 bytes, so a text without a closing zero does no harm. One of 300 bytes
    // fills the buffer and is read again with room for 300.
    auto length = static_cast<std::uint16_t>(strnlen(buffer_.data(), usual));
    if (length < usual) return length;
    // It fills the buffer, so it may be longer.
    connection_.call(qmdsGetTextLength, id, kind, &length);
    buffer_.resize(length);
    connection_.call(qmdsGetText, id, kind, buffer_.data(), length);
    return length;
}

namespace {

constexpr std::size_t TextHead = 1 + sizeof(std::uint16_t);

// A text of 5 bytes takes 8 with its head, so the next entry starts 8 further on. The length is
// copied out because it may lie at an odd address. An empty text is found as such; nullopt means
// not yet read.
std::optional<std::string_view> findText(std::string_view texts, qmds::TextKind kind) {
    while (!texts.empty()) {
        std::uint16_t length = 0;
        std::memcpy(&length, &texts[1], sizeof length);
        if (texts[0] == static_cast<char>(kind)) return texts.substr(TextHead, length);
        texts.remove_prefix(TextHead + length);
    }
    return std::nullopt;
}

// Appending may move the whole string, so views given out earlier for this place are no longer
// good.
std::string_view addText(std::string& texts, qmds::TextKind kind, std::string_view text) {
    const auto length = static_cast<std::uint16_t>(text.size());
    texts += static_cast<char>(kind);
    texts.append(reinterpret_cast<const char*>(&length), sizeof length);
    texts.append(text);
    return std::string_view(texts).substr(texts.size() - length);
}

}  // namespace

// Kept texts are views into the place, others into buffer_, which the next read overwrites. An
// empty answer is kept too.
std::string_view CategoryCache::text(QmdsId id, qmds::TextKind kind, Keep keep) {
    if (keep == Keep::Yes)
        if (const auto found = findText(place(id).texts, kind)) return *found;
    const std::uint16_t length = readText(id, static_cast<std::uint16_t>(kind));
    const std::string_view read(buffer_.data(), length);
    return keep == Keep::Yes ? addText(place(id).texts, kind, read) : read;
}

void CategoryCache::fetch(std::span<const QmdsId> ids, std::uint32_t textOptions) {
    constexpr QmdsId noContext[] = {0};
    Allocated<QmdsQueryExResult> owner(connection_);
    const QmdsQueryExResult& result = owner.value;
    connection_.query(qmdsQueryEx, noContext, support::SetQuery::of(ids).program().data(),
                      qmds::QueryReturnCategories | textOptions, nullptr, &owner.value);
    const auto* records = static_cast<const QmdsCategory*>(result.extras[0]);
    // Records stand in the order of the members. If two of them share a place, the later one has
    // it.
    for (std::uint32_t i = 0; i < result.count; ++i) {
        Place& found = place(result.members[i]);
        found.record = records[i];
        found.hasRecord = true;
    }
    // The list ends at id 0. Texts that are already in the place are passed over, or they would
    // stand there twice.
    for (const QmdsTextEntry* entry = result.texts; entry != nullptr && entry->id != 0; ++entry) {
        const auto kind = static_cast<qmds::TextKind>(entry->kind);
        if (std::string& texts = place(entry->id).texts; !findText(texts, kind))
            addText(texts, kind, {entry->text, entry->length});
    }
}

}  // namespace cube
