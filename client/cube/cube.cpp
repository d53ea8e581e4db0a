#include "client/cube/cube.h"

#include <algorithm>
#include <sstream>

#include "client/cube/state.h"
#include "client/support/setquery.h"
#include "client/support/texts/texts.h"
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
    std::uint32_t version[4] = {};
    qmdsGetVersionInfo(version);
    const auto [major, minor] = Abilities().apiVersion;
    if (version[0] != major || version[1] < minor)
        throw CubeError(Cause::ServerFailed, 0,
                        support::text(support::TextId::DataServerTooOld,
                                      {std::to_string(major), std::to_string(minor), std::to_string(major + 1)}));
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

std::optional<std::vector<std::string>> DataServer::cubes(const Source& source) const {
    constexpr std::uint16_t size = 2048;
    char names[size] = "";
    if (qmdsGetDBMSList(nullptr, source.type().c_str(), source.server().c_str(), names, size - 1) != qmds::StatusOk)
        return std::nullopt;
    std::vector<std::string> cubes;
    std::istringstream list(names);
    for (std::string name; std::getline(list, name, '\t');)
        if (!name.empty()) cubes.push_back(name);
    return cubes;
}

DataServer::~DataServer() {
    qmdsFinal(client_);
    qmdsProcessTerminate(Program);
}

// ---- What a cube consists of

Cube::State::State(Opened given) : opened(std::move(given)), connection(*opened.connection), cache(connection) {}

std::span<const qmds::TextKind> Cube::State::kindsOf(Text kind, bool showsShortNames) {
    using qmds::TextKind;
    // Short names are aliases in categories of our builder, tags in all else.
    static constexpr TextKind kinds[] = {TextKind::Alias,       TextKind::Tag,    TextKind::Label,      TextKind::Code,
                                         TextKind::Description, TextKind::Format, TextKind::Calculation};
    constexpr struct {
        std::size_t first, count;
    } ranges[TextCount] = {{2, 2}, {3, 1}, {0, 2}, {2, 1}, {4, 1}, {5, 1}, {6, 1}};
    if (kind == Text::Label && showsShortNames) return std::span(kinds).first(4);
    const auto [first, count] = ranges[static_cast<std::size_t>(kind)];
    return std::span(kinds).subspan(first, count);
}

std::string_view Cube::State::text(QmdsId id, Text kind, CategoryCache::Keep keep) {
    const bool isShort = kind == Text::Label && !shortNames.empty() && showsShortNames(cache.record(id).dimension);
    std::string_view text;
    for (const qmds::TextKind each : kindsOf(kind, isShort))
        if (text = cache.text(id, each, keep); !text.empty()) break;
    return text;
}

void Cube::State::fetch(std::span<const QmdsId> ids, const Wanted& wanted) {
    std::uint32_t options = 0;
    for (const Text text : wanted.texts)
        for (const qmds::TextKind kind : kindsOf(text, !shortNames.empty()))
            if (kind <= qmds::TextKind::Description)
                options |= qmds::QueryReturnTextCode << static_cast<unsigned>(kind);
    try {
        cache.fetch(ids, options);
    } catch (const CubeError& error) {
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

// ---- The cube

Cube::Cube(const DataServer& server, const OpenRequest& request) {
    CubeHost& host = request.host != nullptr ? *request.host : withoutUser();
    state_ = std::make_unique<State>(open(server, request, host));
    State& state = *state_;
    for (const QmdsDimension& each : state.opened.dimensions) state.dimensions.emplace_back(*this, each.id);
    for (const QmdsLevel& each : state.opened.levels) state.levels.emplace_back(*this, each.id);
    for (const QmdsMeasure& each : state.opened.measures) state.measures.emplace_back(*this, each.id);
    // Countries that share a currency have a record each.
    for (const QmdsCurrency& each : state.opened.currencies)
        if (const Currency currency(*this, each.id);
            std::ranges::find(state.currencies, currency) == state.currencies.end())
            state.currencies.push_back(currency);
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
const Abilities& Cube::abilities() const {
    return state_->opened.abilities;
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
    // A call to a local cube costs next to nothing, one to a server a journey.
    constexpr std::size_t inOneQuery = CategoryCache::PlaceCount / 4;
    using Keep = CategoryCache::Keep;
    const bool isRemote = state_->connection.isRemote();
    const Keep keep = isRemote || ids.size() <= inOneQuery ? Keep::Yes : Keep::No;
    CategoryRows rows;
    rows.texts.resize(wanted.texts.size());
    rows.records.reserve(wanted.records ? ids.size() : 0);
    for (TextBlock& texts : rows.texts) texts.reserve(ids.size());
    while (!ids.empty()) {
        const auto some = ids.first(std::min(ids.size(), inOneQuery));
        ids = ids.subspan(some.size());
        if (isRemote) state_->fetch(some, wanted);
        if (wanted.records)
            for (const QmdsId id : some) rows.records.push_back(state_->cache.record(id));
        for (std::size_t i = 0; i < wanted.texts.size(); ++i)
            for (const QmdsId id : some) rows.texts[i].add(state_->text(id, wanted.texts[i], keep));
    }
    return rows;
}

void Cube::forgetCategories() {
    state_->cache.clear();
    state_->levelsBelow.clear();
}

Found Cube::run(const support::SetQuery& query, Parents parents) const {
    Found found;
    if (query.empty()) return found;
    const bool withParents = parents == Parents::Wanted;
    const std::uint32_t options = qmds::SetReturnAllTies | (withParents ? qmds::SetReturnParents : 0u);
    constexpr QmdsId noContext[] = {0};
    Allocated<QmdsQueryExResult> owner(state_->connection);
    const QmdsQueryExResult& result = owner.value;
    state_->connection.query(qmdsQueryEx, noContext, query.program().data(), options, nullptr, &owner.value);
    found.ids.assign(result.members, result.members + result.count);
    if (withParents) {
        const auto* parents_ = static_cast<const QmdsId*>(result.extras[0]);
        found.parents.assign(parents_, parents_ + result.count);
    }
    return found;
}

// ---- Categories that a client adds

namespace {

// The members as the data server takes them. The query's program must outlive it.
struct Members {
    explicit Members(const std::variant<std::vector<QmdsId>, support::SetQuery>& members) {
        if (const auto* query = std::get_if<support::SetQuery>(&members); query != nullptr && !query->empty()) {
            program = query->program();
            set = {program.data(), 1};
            return;
        }
        if (const auto* list = std::get_if<std::vector<QmdsId>>(&members)) ids = *list;
        ids.push_back(0);
        set = {ids.data(), 0};
    }
    std::vector<std::uint8_t> program;
    std::vector<QmdsId> ids;
    QmdsMemberSet set;
};

}  // namespace

bool Cube::takesCategories() const {
    std::uint8_t answer = 0;
    return state_->connection.ask(qmdsIsCustomSubsetSupported, &answer) && answer != 0;
}

void Cube::setAdded(QmdsId& id, QmdsId dimension, const AddedCategory& category) {
    constexpr std::uint32_t noFlags = 0;
    constexpr std::uint16_t endOfTexts = 14;
    const QmdsKindText texts[] = {{category.name.c_str(), static_cast<std::uint16_t>(qmds::TextKind::Label)},
                                  {category.name.c_str(), static_cast<std::uint16_t>(qmds::TextKind::Tag)},
                                  {category.code.c_str(), static_cast<std::uint16_t>(qmds::TextKind::Code)},
                                  {nullptr, endOfTexts}};
    const bool isNew = id == 0;
    std::optional<Members> members;
    if (category.members) members.emplace(*category.members);
    state_->connection.query(qmdsSetDynamicAlternateHierarchy, &id, dimension, isNew ? &noFlags : nullptr,
                             isNew || !category.name.empty() ? texts : nullptr, members ? &members->set : nullptr);
    forgetCategories();
}

Category Cube::add(const Dimension& dimension, const AddedCategory& category) {
    QmdsId id = 0;
    setAdded(id, dimension.id(), category);
    return this->category(id);
}

void Cube::change(QmdsId added, const AddedCategory& category) {
    setAdded(added, this->category(added).dimension().id(), category);
}

void Cube::remove(QmdsId added) {
    state_->connection.call(qmdsSetDynamicAlternateHierarchy, &added, QmdsId{0}, nullptr, nullptr, nullptr);
    forgetCategories();
}

// ---- Currencies

DisplayCurrency Cube::displayCurrency(QmdsId measure) const {
    DisplayCurrency shown;
    state_->connection.call(qmdsGetDisplayCurrency2, measure, &shown.currency, &shown.decimals);
    return shown;
}

void Cube::setDisplayCurrency(QmdsId measure, DisplayCurrency shown) {
    constexpr std::uint8_t grammar = 19;
    constexpr unsigned measureFollows = 11, decimalsFollow = 12;
    platform::StreamWriter message(grammar, 1);
    message.putToken(measureFollows);
    message.putUnsigned(measure);
    message.putUnsigned(shown.currency);
    message.putToken(decimalsFollow);
    message.putUnsigned(shown.decimals);
    message.close();
    state_->connection.call(qmdsSetDisplayCurrencyEx, message.bytes().data(), nullptr);
}

}  // namespace cube
