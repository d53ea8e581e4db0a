/*
 * Keeps what an open cube has read and answers from it: records come from the lists got at the
 * open, texts from the category cache. A text of the client can stand for several kinds of the
 * data server, tried in order until one isn't empty. Fetching many categories at once fills the
 * same cache that single questions read afterwards.
 */
#include "client/cube/state.h"

#include <algorithm>

namespace cube {

namespace {

// The record with this id; all zeros when there is none.
template <class Record>
const Record& recordOf(const std::vector<Record>& records, QmdsId id) {
    // Static, because a reference to it is returned.
    static constexpr Record None{};
    const auto found = std::ranges::find_if(records, [id](const Record& each) { return each.id == id; });
    return found == records.end() ? None : *found;
}

}  // namespace

// `connection` refers into `opened`, and `cache` uses `connection`, so the three must stay
// declared in this order.
Cube::State::State(Opened given) : opened(std::move(given)), connection(*opened.connection), cache(connection) {}

std::span<const qmds::TextKind> Cube::State::kindsOf(Text kind, bool showsShortNames) {
    using qmds::TextKind;
    // Short names are aliases in categories of our builder, tags in all else.
    static constexpr TextKind kinds[] = {TextKind::Alias,       TextKind::Tag,    TextKind::Label,      TextKind::Code,
                                         TextKind::Description, TextKind::Format, TextKind::Calculation};
    // The rows must follow the order of Text. Label is {2, 2}: Label, then Code. With short names
    // the span starts at 0 and has 2 + 2 = 4 kinds: Alias, Tag, Label, Code.
    constexpr struct {
        std::size_t first, count;  // in `kinds`, for each Text
    } ranges[TextCount] = {{2, 2}, {3, 1}, {0, 2}, {2, 1}, {4, 1}, {5, 1}, {6, 1}};
    if (kind == Text::Label && showsShortNames) return std::span(kinds).first(ranges[0].first + ranges[0].count);
    const auto [first, count] = ranges[static_cast<std::size_t>(kind)];
    return std::span(kinds).subspan(first, count);
}

std::string_view Cube::State::text(QmdsId id, Text kind, CategoryCache::Keep keep) {
    // The record is needed only to learn the dimension, so it isn't read while no dimension shows
    // short names.
    const bool isShort = kind == Text::Label && !shortNames.empty() && showsShortNames(cache.record(id).dimension);
    std::string_view text;
    for (const qmds::TextKind each : kindsOf(kind, isShort))
        if (text = cache.text(id, each, keep); !text.empty()) break;
    return text;
}

void Cube::State::fetch(std::span<const QmdsId> ids, const Wanted& wanted) {
    std::uint32_t options = 0;
    // The ids may belong to several dimensions. If one of these shows short names, their kinds are
    // asked for with all the ids.
    for (const Text text : wanted.texts)
        for (const qmds::TextKind kind : kindsOf(text, !shortNames.empty()))
            if (kind <= qmds::TextKind::Description)
                options |= qmds::QueryReturnTextCode << static_cast<unsigned>(kind);
    try {
        cache.fetch(ids, options);
    } catch (const CubeError& error) {
        // A cancelled query must end the whole request and not turn into many single ones.
        if (error.cause == Cause::Cancelled) throw;
        // One of them can't be had. They are asked for one by one, and the others come.
    }
}

const QmdsDimension& Cube::State::record(const Dimension& dimension) const {
    return recordOf(opened.dimensions, dimension.id());
}
const QmdsLevel& Cube::State::record(const Level& level) const {
    return recordOf(opened.levels, level.id());
}
const QmdsMeasure& Cube::State::record(const Measure& measure) const {
    return recordOf(opened.measures, measure.id());
}

bool Cube::State::showsShortNames(QmdsId dimension) const {
    return std::ranges::find(shortNames, dimension) != shortNames.end();
}

}  // namespace cube
