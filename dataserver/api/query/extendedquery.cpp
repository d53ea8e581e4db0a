/*
 * Turns one set program into a C result whose arrays belong to its receiver. The program is
 * measured and then run; the set's own arrays go out first, then the members' records and flags on
 * their relatives, then texts, then the cell values for each measure. Arrays hang in the result or
 * in an owner as soon as they exist, so run can release a half-built answer in one place. With
 * measures, the set itself finally moves into the connection's named sets. keepResult reads the
 * same layout to feed the object cache.
 */
#include "dataserver/api/query/extendedquery.h"

#include <algorithm>
#include <bit>

#include "dataserver/api/allocated.h"
#include "dataserver/api/cached.h"
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/cellbatch.h"
#include "dataserver/api/query/textsearch.h"

namespace qmds::api {

namespace {

struct TextOption {
    std::uint32_t option;
    TextKind kind;
};
constexpr TextOption textOptions[] = {
    {QueryReturnTextCode, TextKind::Code},
    {QueryReturnTextTag, TextKind::Tag},
    {QueryReturnTextLabel, TextKind::Label},
    {QueryReturnTextAlias, TextKind::Alias},
    {QueryReturnTextDescription, TextKind::Description},
    {QueryReturnTextCalculation, TextKind::Calculation},
    {QueryReturnTextQuery, TextKind::Query},
    {QueryReturnTextByteCode, TextKind::ByteCode},
};

// One byte for each member: whether it has relatives of a kind.
struct RelativesOption {
    std::uint32_t option;
    bool (*has)(const QmdsCategory&);
};
// Arrays go into extras in the order of these rows, and a row that isn't asked for takes no slot.
constexpr RelativesOption relativesOptions[] = {
    {QueryHasChildren, [](const QmdsCategory& each) { return each.children != 0; }},
    {QueryHasStepChildren, [](const QmdsCategory& each) { return each.alternateChildren != 0; }},
    {QueryHasOffspring, [](const QmdsCategory& each) { return each.children != 0 || each.alternateChildren != 0; }},
    {QueryHasParents, [](const QmdsCategory& each) { return each.parents != 0; }},
    {QueryHasStepParents, [](const QmdsCategory& each) { return each.alternateParents != 0; }},
    {QueryHasForebears, [](const QmdsCategory& each) { return !each.isRoot(); }},
};

constexpr std::uint32_t SetExtras = SetReturnValues | SetReturnRankPositions | SetReturnParents;
// fill counts the slots of extras from this mask and SetExtras. A row added to relativesOptions
// with a bit outside both would be written without a slot counted for it.
constexpr std::uint32_t RecordExtras = 0x3F000000 | QueryReturnCategories;

}  // namespace

ExtendedQuery::ExtendedQuery(QueryRun& run, std::uint32_t options, const QmdsId* measures)
    : run_(run), options_(options), hasMeasures_(measures != nullptr) {
    // An empty list differs from null: measures_ stays empty but hasMeasures_ is true, so the set
    // is still kept under LastQuerySet and a lone value is still refused.
    for (; measures != nullptr && *measures != 0; ++measures) measures_.push_back(*measures);
}

Result<> ExtendedQuery::run(const std::uint8_t* program, QmdsQueryExResult& result) {
    const auto length = programLength(program, Kind::CategorySet);
    if (!length) {
        const bool refused = hasMeasures_ && length.error() == Error::InvalidInstruction;
        return fail(refused ? Error::SetInstructionRefused : length.error());
    }
    // fill leaves its partial result behind on an error and on an exception alike, so both ways
    // out release it here.
    try {
        const auto filled = fill({program, *length}, result);
        if (!filled) releaseContents(result);
        return filled;
    } catch (const std::bad_alloc&) {
        releaseContents(result);
        throw;
    }
}

Result<> ExtendedQuery::fill(std::span<const std::uint8_t> program, QmdsQueryExResult& result) {
    auto set = TRY(SetProgram(run_, options_ & QuerySetOptions).run(program));
    // A plain value comes back as a single member with id 0. There is no category behind it, so
    // records and texts are skipped.
    const bool isValue = set.size() == 1 && set.members[0] == 0;
    if (hasMeasures_ && isValue) return fail(Error::TooFewOperands);  // a value can't be kept as a set

    QmdsCategorySet given = give(set, options_ & SetExtras);
    result.count = given.count;
    result.arity = given.arity;
    result.members = given.members;
    result.extras = nullptr;
    // These hold the three arrays until a slot takes them over, so that a throwing allocation
    // below doesn't lose them.
    std::unique_ptr<void, decltype(&std::free)> owners[] = {
        {given.values, std::free}, {given.rankPositions, std::free}, {given.parents, std::free}};
    // Counted from the option bits and not from what gets filled. SetReturnValues with
    // QueryReturnCategories makes two bits and three slots: values in extras[0], records in
    // extras[1] and one more at the end.
    const auto slots = static_cast<std::size_t>(std::popcount(options_ & (SetExtras | RecordExtras)));
    result.extras = allocate<void*>(slots + 1);
    void** extra = result.extras;
    constexpr std::uint32_t parts[] = {SetReturnValues, SetReturnRankPositions, SetReturnParents};
    for (std::size_t i = 0; i < std::size(parts); ++i)
        if (wants(parts[i])) *extra++ = owners[i].release();
    if (set.arity == 1 && !isValue) {
        TRY(addRecords(set, extra));
        TRY(addTexts(set, result));
    }
    if (!hasMeasures_) return {};
    TRY(addMeasures(set, result));
    // Stands last because the steps before still read the set, and because a query that fails then
    // leaves the earlier set in place.
    run_.connection.state<NamedSets>().sets[LastQuerySet] = std::move(set);
    return {};
}

// The members' records, and what they tell of relatives.
Result<> ExtendedQuery::addRecords(const CategorySet& set, void**& extra) {
    if (!wants(RecordExtras)) return {};
    // All records are read once, and up to seven arrays are then made from them. The pointers have
    // to stay valid while the tree reads further records.
    std::vector<const QmdsCategory*> records;
    records.reserve(set.size());
    for (const QmdsId member : set.members) {
        TRY(run_.goOn());
        const auto record = TRY(run_.tree.record(member));
        records.push_back(record);
    }
    if (wants(QueryReturnCategories)) {
        auto* const given = allocate<QmdsCategory>(records.size());
        *extra++ = given;
        std::transform(records.begin(), records.end(), given, [](const QmdsCategory* record) { return *record; });
    }
    for (const auto& [option, has] : relativesOptions) {
        if (!wants(option)) continue;
        auto* const given = allocate<std::uint8_t>(records.size());
        *extra++ = given;
        std::transform(records.begin(), records.end(), given,
                       [has](const QmdsCategory* record) { return has(*record); });
    }
    return {};
}

Result<> ExtendedQuery::addMeasures(const CategorySet& set, QmdsQueryExResult& result) {
    CellBatch batch(run_);
    for (const QmdsId measure : measures_) {
        const DomainPart domain[] = {{Opcode::Domain, measure}};
        // All members for one measure, then all for the next. With 3 members, measure 1 and member
        // 2 (both counted from 0) stand at 1 * 3 + 2 = 5, which is where the copying loop below
        // looks.
        for (std::size_t i = 0; i < set.size(); ++i) batch.add(domain, set.member(i));
    }
    std::vector<QmdsValue> values(batch.size());
    TRY(batch.compute(values));
    result.measureValues = allocate<QmdsValue*>(measures_.size() + 1);
    for (std::size_t i = 0; i < measures_.size(); ++i) {
        result.measureValues[i] = allocate<QmdsValue>(set.size());
        for (std::size_t j = 0; j < set.size(); ++j)
            result.measureValues[i][j] = pack(unpack(values[i * set.size() + j]));
    }
    return {};
}

Result<> ExtendedQuery::addTexts(const CategorySet& set, QmdsQueryExResult& result) {
    const auto kinds = static_cast<std::size_t>(std::count_if(std::begin(textOptions), std::end(textOptions),
                                                              [&](const auto& each) { return wants(each.option); }));
    if (kinds == 0) return {};
    if (set.size() * kinds > MostIds) return fail(Error::OutOfMemory);
    // The entry beyond the last text ends the list: keepResult stops at id 0. The array is in the
    // result before any text is read, so a failure midway releases it too.
    auto* entry = result.texts = allocate<QmdsTextEntry>(set.size() * kinds + 1);
    for (const QmdsId member : set.members) {
        TRY(run_.goOn());
        for (const auto& [option, kind] : textOptions) {
            if (!wants(option)) continue;
            const auto text = TRY(readText(run_.connection, member, static_cast<std::uint16_t>(kind)));
            *entry = {member, static_cast<std::uint16_t>(kind), static_cast<std::uint16_t>(text.text.size()), nullptr};
            // An empty text keeps a null pointer and length 0.
            if (entry->length > 0) {
                entry->text = allocate<char>(entry->length + 1u);
                text.text.copy(entry->text, entry->length);
            }
            ++entry;
        }
    }
    return {};
}

void keepResult(Connection& connection, std::uint32_t options, const QmdsQueryExResult& result) {
    if (result.arity != 1 || !cacheServes(connection)) return;
    if ((options & QueryReturnCategories) != 0 && result.extras != nullptr) {
        // Records follow the set's own arrays, so their index is the number of SetExtras bits
        // asked for: 0 without any, 2 with values and parents.
        const auto place = std::popcount(options & SetExtras);
        if (const auto* records = static_cast<const QmdsCategory*>(result.extras[place]))
            keepRecords(connection, std::span(records, result.count));
    }
    for (const auto* entry = result.texts; entry != nullptr && entry->id != 0; ++entry)
        keepText(connection, entry->id, entry->kind, {entry->text, entry->length});
}

}  // namespace qmds::api
