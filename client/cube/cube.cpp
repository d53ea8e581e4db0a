/*
 * Opens a cube, reads its structure once, and answers questions about it and its categories. What
 * is known of the cube lies in one State: open() fills it with dimensions, levels, measures,
 * currencies, title and fingerprint, and the short getters read from there. Categories are fetched
 * later, through the State's cache, until forgetCategories() empties it. Set queries go straight
 * to the server, and their results are copied out. Because the State is held by a shared pointer,
 * reopen() can put a new one in its place and goBack() can restore the earlier one.
 */
#include "client/cube/cube.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "client/cube/state.h"
#include "dataserver/util/idset.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace cube {

namespace {

// Compares with code(), takes the first match and gives a default-made, empty object when there is
// none.
template <class T>
T named(const std::vector<T>& all, std::string_view name) {
    const auto found = std::ranges::find_if(all, [&](const T& each) { return each.code() == name; });
    return found == all.end() ? T() : *found;
}

// Numbers that a build of a cube gives it, and what it holds: a copy shows the same cube, a new build another one.
std::string fingerprintOf(const Opened& opened, std::string_view title) {
    const QmdsCubeStatus& status = opened.status;
    std::string text;
    // Seven numbers, a space after each, then the title in lower case. The path and the time of
    // writing stay out; idsMark() adds the time where the very same file matters.
    for (const std::uint32_t number :
         {status.creationStamp, status.clientStamp, status.cycle, std::uint32_t{opened.info.dimensions},
          std::uint32_t{opened.info.levels}, std::uint32_t{opened.info.measures}, opened.info.categories})
        text += std::to_string(number) + ' ';
    return text + platform::toLower(title);
}

constexpr QmdsId CubeItself = 1;

// 0 means unknown, as when the path is no file that can be looked at; written() and idsMark() test
// for it. Else it is a count of the file clock's ticks, which has to be turned back by that same
// clock.
std::int64_t whenWritten(const Source& source) {
    std::error_code error;
    const auto time = std::filesystem::last_write_time(source.path(), error);
    return error ? 0 : std::int64_t{time.time_since_epoch().count()};
}

// With no buffer the server is asked for the count alone. This bypasses Connection, so a refusal
// counts as no classes and throws nothing.
bool hasClasses(QmdsConnection number) {
    std::uint16_t count = 0;
    return qmdsGetClassList(number, nullptr, 0, &count) == qmds::StatusOk && count > 0;
}

// Static, because the connection keeps a reference to its host and uses it long after open() has
// returned.
CubeHost& withoutUser() {
    static CubeHost host;
    return host;
}

}  // namespace

Cube::Cube(const DataServer& server, const OpenRequest& request) {
    open(server, request);
}

// The order matters. state_ is set first, since the objects made below point to this cube and
// reach their data through it. The title comes before the fingerprint that contains it, and the
// dimension line last, when the lists are filled. A throw after the first step leaves a
// half-filled State, which reopen() undoes.
void Cube::open(const DataServer& server, const OpenRequest& request) {
    CubeHost& host = request.host != nullptr ? *request.host : withoutUser();
    state_ = std::make_shared<State>(cube::open(server, request, host));
    State& state = *state_;
    state.hasClasses = hasClasses(state.opened.connection->number());
    state.written = whenWritten(state.opened.source);
    for (const QmdsDimension& each : state.opened.dimensions) state.dimensions.emplace_back(*this, each.id);
    for (const QmdsLevel& each : state.opened.levels) state.levels.emplace_back(*this, each.id);
    for (const QmdsMeasure& each : state.opened.measures) state.measures.emplace_back(*this, each.id);
    // Countries that share a currency have a record each.
    for (const QmdsCurrency& each : state.opened.currencies)
        if (const Currency currency(*this, each.id);
            std::ranges::find(state.currencies, currency) == state.currencies.end())
            state.currencies.push_back(currency);
    state.title = state.cache.text(CubeItself, qmds::TextKind::Label);
    if (state.title.empty()) state.title = state.opened.source.key();
    state.fingerprint = fingerprintOf(state.opened, state.title);
    state.line.emplace(*this);
}

Cube::~Cube() = default;

// The old State, with its connection, lives on while the new one is opened, and afterwards for as
// long as the caller holds the result. Letting go of that result gives up the way back.
Cube::Earlier Cube::reopen(const DataServer& server, const OpenRequest& request) {
    std::shared_ptr<State> earlier = state_;
    try {
        open(server, request);
    } catch (...) {
        state_ = std::move(earlier);
        throw;
    }
    return earlier;
}

// The cast isn't checked: `earlier` has to be what reopen() gave.
void Cube::goBack(const Earlier& earlier) {
    state_ = std::static_pointer_cast<State>(earlier);
}

const std::string& Cube::title() const {
    return state_->title;
}
std::string Cube::description() const {
    return std::string(state_->cache.text(CubeItself, qmds::TextKind::Description));
}
std::optional<std::time_t> Cube::written() const {
    if (state_->written == 0) return std::nullopt;
    using Clock = std::chrono::file_clock;
    return std::chrono::system_clock::to_time_t(Clock::to_sys(Clock::time_point(Clock::duration(state_->written))));
}
Category Cube::currentPeriod() const {
    return {*this, state_->opened.info.currentPeriod};
}
const Source& Cube::source() const {
    return state_->opened.source;
}
QmdsConnection Cube::connection() const {
    return state_->connection.number();
}
// The connection's destructor reads this flag and then leaves the connection open.
void Cube::keepConnection() {
    state_->opened.connection->staysOpen = true;
}
const Abilities& Cube::abilities() const {
    return state_->opened.abilities;
}
const std::string& Cube::fingerprint() const {
    return state_->fingerprint;
}
std::string Cube::idsMark() const {
    // Each condition rules out one doubt: no known time of writing, user classes, or categories
    // added by this client.
    const bool isKnown = state_->written != 0 && !state_->hasClasses && !state_->hasAdded;
    return isKnown ? state_->fingerprint + ' ' + std::to_string(state_->written) : std::string();
}
DimensionLine& Cube::line() {
    return *state_->line;
}
const DimensionLine& Cube::line() const {
    return *state_->line;
}

const std::vector<Dimension>& Cube::dimensions() const {
    return state_->dimensions;
}
const std::vector<Level>& Cube::levels() const {
    return state_->levels;
}
const std::vector<Measure>& Cube::measures() const {
    return state_->measures;
}
const std::vector<Currency>& Cube::currencies() const {
    return state_->currencies;
}

Dimension Cube::dimension(std::string_view name) const {
    return named(state_->dimensions, name);
}

Dimension Cube::measureDimension() const {
    const auto found = std::ranges::find_if(state_->dimensions, &Dimension::isMeasures);
    return found == state_->dimensions.end() ? Dimension() : *found;
}

// Both are compared, so a level of another dimension with the same code isn't taken.
Level Cube::level(const Dimension& dimension, std::string_view code) const {
    const auto found = std::ranges::find_if(
        state_->levels, [&](const Level& each) { return each.dimension() == dimension && each.code() == code; });
    return found == state_->levels.end() ? Level() : *found;
}

void Cube::showNames(const Dimension& dimension, Text names) {
    // Erased first, so that asking twice for short names leaves one entry. Long names are simply
    // the absence of one.
    std::erase(state_->shortNames, dimension.id());
    if (names == Text::ShortName && dimension) state_->shortNames.push_back(dimension.id());
}

// ---- Categories

Category Cube::find(const Dimension& dimension, std::string_view code) const {
    QmdsCategory record{};
    // A view needn't end with a zero byte, which the server's text argument needs.
    const std::string ended(code);
    // An empty dimension is answered without a call. A refusal gives an empty category, but a lost
    // connection throws from ask().
    const bool isThere = dimension && state_->connection.ask(qmdsFindCategory, dimension.id(), ended.c_str(), &record);
    return isThere ? category(record.id) : Category();
}

Resolved Cube::resolve(const Names& names) const {
    constexpr std::uint8_t grammar = 6;
    constexpr unsigned dimensionFollows = 1, categoryFollows = 2;
    platform::StreamWriter message(grammar, 1);
    for (const std::string& name : names.dimensions) {
        message.putToken(dimensionFollows);
        message.putString(name);
    }
    // `dimension` is an index into the names written above, not an id: 1 means the second of them.
    // The results come back by place as well.
    for (const auto& [dimension, code] : names.codes) {
        message.putToken(categoryFollows);
        message.putUnsigned(dimension);
        message.putString(code);
    }
    message.close();
    std::vector<QmdsDimension> dimensions(names.dimensions.size());
    std::vector<QmdsCategory> categories(names.codes.size());
    state_->connection.call(qmdsResolveNames, message.bytes().data(), static_cast<std::uint32_t>(dimensions.size()),
                            dimensions.data(), static_cast<std::uint32_t>(categories.size()), categories.data());
    Resolved resolved;
    for (const QmdsDimension& each : dimensions) resolved.dimensions.push_back(each.id);
    for (const QmdsCategory& each : categories) resolved.codes.push_back(each.id);
    return resolved;
}

Categories Cube::children(QmdsId category, Link link) const {
    return {*this, state_->cache.relatives(category, Direction::Down, link)};
}
Categories Cube::parents(QmdsId category, Link link) const {
    return {*this, state_->cache.relatives(category, Direction::Up, link)};
}

CategoryRows Cube::read(std::span<const QmdsId> ids, const Wanted& wanted) const {
    // A call to a local cube costs next to nothing, one to a server a journey.
    constexpr std::size_t inOneQuery = CategoryCache::PlaceCount / 4;
    using Keep = CategoryCache::Keep;
    const bool isRemote = state_->connection.isRemote();
    // Remote rows are kept whatever their number, as each costs a journey. A long list from a
    // local cube passes through without being kept.
    const Keep keep = isRemote || ids.size() <= inOneQuery ? Keep::Yes : Keep::No;
    CategoryRows rows;
    rows.texts.resize(wanted.texts.size());
    rows.records.reserve(wanted.records ? ids.size() : 0);
    for (TextBlock& texts : rows.texts) texts.reserve(ids.size());
    while (!ids.empty()) {
        // Takes the list in pieces: one of two and a half times inOneQuery needs three rounds, the
        // last of them half full.
        const auto some = ids.first(std::min(ids.size(), inOneQuery));
        ids = ids.subspan(some.size());
        // Has to come before the loops, which ask for one record or text at a time.
        if (isRemote) state_->fetch(some, wanted);
        if (wanted.records)
            for (const QmdsId id : some) rows.records.push_back(state_->cache.record(id));
        // Pieces and ids keep their order, so entry k of each block belongs to the k-th id that
        // was asked for.
        for (std::size_t i = 0; i < wanted.texts.size(); ++i)
            for (const QmdsId id : some) rows.texts[i].add(state_->text(id, wanted.texts[i], keep));
    }
    return rows;
}

// setAdded() and remove() call this after the server has changed the categories. The lists read at
// the open stay.
void Cube::forgetCategories() {
    state_->cache.clear();
    state_->levelsBelow.clear();
}

Found Cube::run(const support::SetQuery& query, Parents parents) const {
    using Repeated = support::SetQuery::Repeated;
    Found found;
    if (query.empty()) return found;
    const bool withParents = parents == Parents::Wanted;
    // With parents, repeats have to stay in the result, since a category reached twice comes once
    // for each way. Without them the program itself drops repeats.
    const auto program = query.program(withParents ? Repeated::Kept : Repeated::Dropped);
    const std::uint32_t options = qmds::SetReturnAllTies | (withParents ? qmds::SetReturnParents : 0u);
    constexpr QmdsId noContext[] = {0};
    // Made before the query, so that the server's blocks are given back on a throw too. They go
    // when this function returns, hence the copies below.
    Allocated<QmdsQueryExResult> owner(state_->connection);
    const QmdsQueryExResult& result = owner.value;
    state_->connection.query(qmdsQueryEx, noContext, program.data(), options, nullptr, &owner.value);
    if (!withParents) {
        found.ids.assign(result.members, result.members + result.count);
        return found;
    }
    const auto* reachedFrom = static_cast<const QmdsId*>(result.extras[0]);
    found.ids.reserve(result.count);
    found.parents.reserve(result.count);
    qmds::IdSet seen;
    for (std::uint32_t i = 0; i < result.count; ++i) {
        const QmdsId id = result.members[i];
        // Members 7, 8, 7 reached from 3, 3, 4 give ids 7, 8 with parents 3, 3, and 7 from 4 as
        // another way. So ids and parents stay equally long.
        if (!seen.insert(id)) {
            found.otherWays.push_back({id, reachedFrom[i]});
            continue;
        }
        found.ids.push_back(id);
        found.parents.push_back(reachedFrom[i]);
    }
    return found;
}

}  // namespace cube
