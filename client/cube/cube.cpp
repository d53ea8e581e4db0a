#include "client/cube/cube.h"

#include <algorithm>

#include "client/cube/state.h"
#include "client/support/setquery.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace cube {

namespace {

constexpr char Program[] = "Quellmark Client";

// The record with this id; all zeros when there is none.
template <class Record>
const Record& recordOf(const std::vector<Record>& records, QmdsId id) {
    static constexpr Record None{};
    const auto found = std::ranges::find_if(records, [id](const Record& each) { return each.id == id; });
    return found == records.end() ? None : *found;
}

template <class T>
T named(const std::vector<T>& all, std::string_view name) {
    const auto found = std::ranges::find_if(all, [&](const T& each) { return each.code() == name; });
    return found == all.end() ? T() : *found;
}

// Numbers that a build of a cube gives it, and what it holds: a copy shows the same cube, a new build another one.
std::string fingerprintOf(const Opened& opened, std::string_view title) {
    const QmdsCubeStatus& status = opened.status;
    std::string text;
    for (const std::uint32_t number :
         {status.creationStamp, status.clientStamp, status.cycle, std::uint32_t{opened.info.dimensions},
          std::uint32_t{opened.info.levels}, std::uint32_t{opened.info.measures}, opened.info.categories})
        text += std::to_string(number) + ' ';
    return text + platform::toLower(title);
}

CubeHost& withoutUser() {
    static CubeHost host;
    return host;
}

}  // namespace

// ---- The data server

DataServer::DataServer() {
    if (qmdsProcessInitialize(Program) != qmds::StatusOk) {
        const ServerError error = ServerError::last(0);
        throw CubeError(Cause::ServerFailed, error.number, error.text);
    }
    constexpr std::size_t blockSize = 256;
    std::uint8_t block[blockSize] = {};
    client_ = qmdsInitialEx(0, block);
    constexpr std::uint8_t grammar = 6;
    constexpr unsigned defaultDriver = 2;
    auto stream = platform::StreamReader::fromPointer(block);
    std::uint32_t kind = 0;
    if (client_ != 0 && stream.checkHeader(grammar, 1) == platform::StreamStatus::Ok &&
        stream.getToken() == defaultDriver && stream.getUnsigned(kind) == platform::StreamStatus::Ok)
        remoteOnly_ = kind > 1;
}

DataServer::~DataServer() {
    qmdsFinal(client_);
    qmdsProcessTerminate(Program);
}

// ---- What a cube consists of

Cube::State::State(Opened given, CubeHost& host)
    : opened(std::move(given)),
      connection(opened.connection, opened.source.shown(), opened.source.isRemote(), host),
      cache(connection) {}

std::string_view Cube::State::text(QmdsId id, Text kind) {
    using qmds::TextKind;
    switch (kind) {
        case Text::Label:
            if (!shortNames.empty() && showsShortNames(cache.record(id).dimension))
                if (const auto name = text(id, Text::ShortName); !name.empty()) return name;
            if (const auto name = cache.text(id, TextKind::Label); !name.empty()) return name;
            return cache.text(id, TextKind::Code);
        case Text::ShortName:  // our builder's categories have it as their alias, all else as the tag
            if (const auto name = cache.text(id, TextKind::Alias); !name.empty()) return name;
            return cache.text(id, TextKind::Tag);
        case Text::Code:
            return cache.text(id, TextKind::Code);
        case Text::LongName:
            return cache.text(id, TextKind::Label);
        case Text::Description:
            return cache.text(id, TextKind::Description);
        case Text::Format:
            return cache.text(id, TextKind::Format);
        case Text::Calculation:
            return cache.text(id, TextKind::Calculation);
    }
    return {};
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

// ---- The cube

Cube::Cube(const DataServer& server, const OpenRequest& request) {
    CubeHost& host = request.host != nullptr ? *request.host : withoutUser();
    state_ = std::make_unique<State>(open(server, request, host), host);
    State& state = *state_;
    for (const QmdsDimension& each : state.opened.dimensions) state.dimensions.emplace_back(*this, each.id);
    for (const QmdsLevel& each : state.opened.levels) state.levels.emplace_back(*this, each.id);
    for (const QmdsMeasure& each : state.opened.measures) state.measures.emplace_back(*this, each.id);
    constexpr QmdsId cubeItself = 1;
    state.title = state.cache.text(cubeItself, qmds::TextKind::Label);
    if (state.title.empty()) state.title = state.opened.source.key();
    state.fingerprint = fingerprintOf(state.opened, state.title);
    state.line.emplace(*this);
}

Cube::~Cube() = default;

const std::string& Cube::title() const {
    return state_->title;
}
const Source& Cube::source() const {
    return state_->opened.source;
}
const std::string& Cube::fingerprint() const {
    return state_->fingerprint;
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

Dimension Cube::dimension(std::string_view name) const {
    return named(state_->dimensions, name);
}

Dimension Cube::measureDimension() const {
    const auto found = std::ranges::find_if(state_->dimensions, &Dimension::isMeasures);
    return found == state_->dimensions.end() ? Dimension() : *found;
}

Level Cube::level(const Dimension& dimension, std::string_view code) const {
    const auto found = std::ranges::find_if(
        state_->levels, [&](const Level& each) { return each.dimension() == dimension && each.code() == code; });
    return found == state_->levels.end() ? Level() : *found;
}

void Cube::showNames(const Dimension& dimension, Text names) {
    std::erase(state_->shortNames, dimension.id());
    if (names == Text::ShortName && dimension) state_->shortNames.push_back(dimension.id());
}

// ---- Categories

Category Cube::find(const Dimension& dimension, std::string_view code) const {
    QmdsCategory record{};
    const std::string ended(code);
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
    CategoryRows rows;
    if (wanted.records) {
        rows.records.reserve(ids.size());
        for (const QmdsId id : ids) rows.records.push_back(state_->cache.record(id));
    }
    for (const Text kind : wanted.texts) {
        TextBlock& texts = rows.texts.emplace_back();
        texts.reserve(ids.size());
        for (const QmdsId id : ids) texts.add(state_->text(id, kind));
    }
    return rows;
}

void Cube::forgetCategories() {
    state_->cache.clear();
}

Found Cube::run(const support::SetQuery& query, Parents parents) const {
    Found found;
    if (query.empty()) return found;
    const bool withParents = parents == Parents::Wanted;
    const std::uint32_t options = qmds::SetReturnAllTies | (withParents ? qmds::SetReturnParents : 0u);
    constexpr QmdsId noContext[] = {0};
    QmdsQueryExResult result{};
    const auto program = query.program();
    state_->connection.query(qmdsQueryEx, noContext, program.data(), options, nullptr, &result);
    found.ids.assign(result.members, result.members + result.count);
    if (withParents) {
        const auto* given = static_cast<const QmdsId*>(result.extras[0]);
        found.parents.assign(given, given + result.count);
    }
    constexpr std::uint16_t queryResult = 2;
    qmdsDestroyAllocatedObject(state_->connection.number(), queryResult, &result);
    return found;
}

// ---- Cells

const std::vector<QmdsId>& Cube::State::context() {
    context_ = line->context();
    context_.push_back(0);
    return context_;
}

std::vector<QmdsValue> Cube::values(const Lists& lists) const {
    std::size_t count = 1;
    std::vector<std::vector<QmdsId>> ended;
    std::vector<const QmdsId*> pointers;
    for (const auto& list : lists) {
        count *= list.size();
        ended.emplace_back(list.begin(), list.end()).push_back(0);
    }
    for (const auto& list : ended) pointers.push_back(list.data());
    pointers.push_back(nullptr);
    std::vector<QmdsValue> values(count);
    if (count == 0) return values;
    state_->connection.call(qmdsSetQueryContext, state_->context().data());
    state_->connection.query(qmdsVQuery, pointers.data(), values.data());
    return values;
}

std::vector<QmdsValue> Cube::values(std::span<const std::uint8_t> programs, std::uint32_t count) const {
    std::vector<QmdsValue> values(count);
    if (count == 0) return values;
    constexpr std::uint16_t asTheyAre = 0;
    state_->connection.query(qmdsXQuery, state_->context().data(), programs.data(), count, asTheyAre, values.data(),
                             nullptr, nullptr, QmdsCancelCallback{nullptr});
    return values;
}

}  // namespace cube
