#include "builder/engine/sources/sourcecolumns.h"

#include <algorithm>
#include <unordered_map>

#include "builder/engine/model/change.h"
#include "builder/engine/session/message.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/engine/sources/read/portabledictionary.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

enum ProgramErrorCode { LoadCode = 160, NoColumnCode = 212, ListCode = 271 };

constexpr unsigned LargestScale = 16, LargestDecimals = 9;

std::string orNoName(const std::string& name) {
    return name.empty() ? language::LoadStringT(MessageId::ColumnWithoutName) : name;
}

Outcome sourceIsEmpty(Ref<Query> query) {
    return Outcome(MessageId::DataSourceEmpty, QueryGetName(query));
}

// Whether the source itself tells of its fields; in the others the modeller defines the columns.
bool tellsFields(SourceType kind) {
    return makeReader(kind) && kind != SourceType::FixedText && kind != SourceType::FixedTextWithoutLineEnds;
}

// A database's column without a name is none for the model.
bool isLeftOut(Ref<Query> query, const FieldDescription& field) {
    return isDatabase(QuerySourceType(query)) && orNoName(field.name) == orNoName({});
}

// The name itself, or with a number behind it when the query has such a column.
std::string uniqueColumnName(Ref<Query> query, const std::string& wanted) {
    std::string name = NormalizeName(wanted);
    for (int number = 1; QueryFindColumnByName(query, name); ++number) {
        const std::string suffix = "~" + std::to_string(number);
        name = TagShorten(wanted, LongestName + 1 - suffix.size()) + suffix;
    }
    return name;
}

Outcome makeColumn(Ref<Query> query, const FieldDescription& field, std::size_t position, ObjectId* id) {
    const std::string name = orNoName(field.name);
    const Ref<Column> column = ColumnCreate(0, query, name, ColumnOrigin::Source);
    if (!column) return ProgramError(NoColumnCode);
    ColumnSettings settings = columnSettings(column);
    settings.name = uniqueColumnName(query, field.label.empty() ? name : field.label);
    settings.storage = field.storage;
    settings.dataClass = field.dataClass;
    settings.inputScale = field.inputScale;
    settings.scale = std::min(field.scale, LargestScale);
    settings.decimals = std::min(field.scale, LargestDecimals);
    settings.offset = field.offset;
    settings.width = field.width;
    settings.dateInput = field.dataClass == DataClass::Date
                             ? DateInput::Predefined
                             : static_cast<DateInput>(language::GetPrefStructPtr()->dateOrder);
    TRY(ColumnOk(column, settings));
    ColumnListLink(column, static_cast<unsigned>(position));
    if (field.sqlType == SqlType::BigInt) {
        Message_PutMessage({MessageId::WideIntegersAsFloat, settings.name}, column);
    }
    if (id) *id = ObjectUniqueId(column);
    return MessageId::None;
}

}  // namespace

Outcome describeSource(std::string_view path, Ref<Query> query, std::vector<FieldDescription>& fields,
                       FieldNames names) {
    openSource().close();
    SourceSpec spec = sourceSpec(path, query, RecordRows::TimeArray);
    if (spec.kind == SourceType::PortableFile) return readPortableDictionary(dictionaryPath(spec.path), fields);
    const std::unique_ptr<SourceReader> reader = makeReader(spec.kind);
    Outcome error = addDatabase(query, spec);
    if (error == MessageId::None)
        error = openSigningOn(query, spec, [&reader](const SourceSpec& spec) {
            return openAsking(spec.path, [&] { return reader->open(spec); });
        });
    if (error == MessageId::None) error = reader->describe(fields);
    if (error == MessageId::None && names == FieldNames::OfDefinitionFile) error = nameFields(query, spec.path, fields);
    const Outcome closed = reader->close();
    if (error == MessageId::None) error = closed;
    return error == MessageId::None && fields.empty() ? sourceIsEmpty(query) : error;
}

Outcome DoLoadColumns(Ref<Query> query, std::optional<std::size_t> which, ObjectId* newColumn) {
    if (!tellsFields(QuerySourceType(query))) return ProgramError(LoadCode);
    const Hourglass hourglass;
    std::vector<FieldDescription> fields;
    TRY(describeSource({}, query, fields));
    if (!agreesToColumns(query, fields.size())) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        for (std::size_t position = 0; position < fields.size(); ++position) {
            if (which.value_or(position) != position || isLeftOut(query, fields[position])) continue;
            TRY(makeColumn(query, fields[position], which ? position : LastPosition, newColumn));
        }
        if (!which) QuerySetColumnsLoaded(query);
        return MessageId::None;
    });
}

// ---- Checks

namespace {

// How the name of a field is compared with the one that the column had in the source.
enum class Compared : std::uint8_t { Never, Names, NumberedNames, NamesAndPlaces, FirstWords };

Compared comparisonOf(SourceType kind) {
    switch (kind) {
        case SourceType::DelimitedWithNames:
            return Compared::NumberedNames;
        case SourceType::DataSource:
        case SourceType::KelvaneQuery:
        case SourceType::Access:
        case SourceType::AccessQuery:
        case SourceType::DBase:
        case SourceType::Paradox:
        case SourceType::LotusDatabase:
        case SourceType::ExcelDatabase:
        case SourceType::FoxPro:
        case SourceType::Clipper:
            return Compared::Names;
        case SourceType::LotusCrosstab:
        case SourceType::ExcelCrosstab:
            return Compared::FirstWords;
        case SourceType::PortableFile:
            return Compared::NamesAndPlaces;
        default:
            return Compared::Never;
    }
}

// Columns of older models have the field's number before its name: "(3) Revenue".
std::string withoutNumber(std::string original) {
    const std::size_t close = original.starts_with('(') ? original.find(") ") : original.npos;
    return close == original.npos ? original : original.substr(close + 2);
}

// The fields of a source by their place and name, for columns that look for theirs.
class FieldIndex {
  public:
    FieldIndex(SourceType kind, const std::vector<FieldDescription>& fields)
        : compared_(comparisonOf(kind)), fields_(fields) {
        for (std::size_t i = 0; i < fields.size(); ++i) {
            byPlace_.emplace(fields[i].offset, i);
            byName_[nameOf(fields[i])].push_back(i);
        }
    }

    // The field that the column reads; none when it has moved or is gone.
    std::optional<std::size_t> read(Ref<Column> column) const {
        const auto found = byPlace_.find(ColumnOffset(column));
        if (found == byPlace_.end()) return {};
        const FieldDescription& field = fields_[found->second];
        const std::string name = nameOf(field), original = ColumnGetOrgName(column);
        const bool fits = compared_ == Compared::Never || keyOf(original) == name ||
                          (compared_ == Compared::NumberedNames && name.starts_with(withoutNumber(original)));
        const bool sameWidth = compared_ != Compared::NamesAndPlaces || field.width == ColumnSourceSize(column);
        return fits && sameWidth ? std::optional(found->second) : std::nullopt;
    }
    // Those that have the column's name, wherever they are.
    const std::vector<std::size_t>& named(Ref<Column> column) const {
        static const std::vector<std::size_t> None;
        if (compared_ == Compared::Never) return None;
        std::string name = keyOf(ColumnGetOrgName(column));
        auto found = byName_.find(name);
        if (found == byName_.end() && compared_ == Compared::NumberedNames)
            found = byName_.find(withoutNumber(std::move(name)));
        return found == byName_.end() ? None : found->second;
    }

  private:
    static std::string nameOf(const FieldDescription& field) { return orNoName(field.name); }
    std::string keyOf(const std::string& original) const {
        return compared_ == Compared::FirstWords ? original.substr(0, original.find(' ')) : original;
    }

    Compared compared_;
    const std::vector<FieldDescription>& fields_;
    std::unordered_map<std::uint32_t, std::size_t> byPlace_;
    std::unordered_map<std::string, std::vector<std::size_t>> byName_;
};

// Makes the column read another field.
void moveTo(Ref<Column> column, const FieldDescription& field) {
    ColumnSetOffset(column, field.offset);
    if (comparisonOf(QuerySourceType(column->query)) != Compared::Never) ColumnSetOrgName(column, orNoName(field.name));
    if (QuerySourceType(column->query) == SourceType::PortableFile) change(column, &Column::width, field.width);
}

bool failed(Outcome error) {
    SetErrorNumberVar(error);
    return true;
}

}  // namespace

std::vector<Ref<Column>> columnsWithoutField(Ref<Query> query, const std::vector<FieldDescription>& fields) {
    const FieldIndex index(QuerySourceType(query), fields);
    std::vector<Ref<Column>> lost;
    for (Ref<Column> column : columnsOf.of(query))
        if (!ColumnExpVal(column) && !index.read(column)) lost.push_back(column);
    return lost;
}

bool columnsFit(Ref<Query> query, const std::vector<FieldDescription>& fields) {
    if (!columnsWithoutField(query, fields).empty()) return false;
    if (comparisonOf(QuerySourceType(query)) != Compared::NamesAndPlaces) return true;
    return static_cast<std::size_t>(std::ranges::count_if(
               columnsOf.of(query), [](Ref<Column> column) { return !ColumnExpVal(column); })) == fields.size();
}

Outcome matchColumn(Ref<Column> column, const FieldDescription& field) {
    return allOrNothing([&] {
        moveTo(column, field);
        return ColumnVerify(column, columnSettings(column));
    });
}

Outcome addColumn(Ref<Query> query, const FieldDescription& field, unsigned position, ObjectId& made) {
    return allOrNothing([&] { return makeColumn(query, field, position, &made); });
}

Outcome matchColumns(Ref<Query> query, const std::vector<FieldDescription>& fields) {
    return allOrNothing([&]() -> Outcome {
        const FieldIndex index(QuerySourceType(query), fields);
        std::vector<bool> isRead(fields.size());
        for (Ref<Column> column : columnsOf.of(query))
            if (const auto field = index.read(column)) isRead[*field] = true;
        for (const Ref<Column> column : columnsWithoutField(query, fields)) {
            if (!isA<Column>(column.number)) continue;  // gone with its time array
            const std::vector<std::size_t>& named = index.named(column);
            if (named.empty()) {
                TRY(ColumnDelete(column, true));
                continue;
            }
            // Of several with one name each column gets its own.
            const auto free = std::ranges::find_if(named, [&](std::size_t field) { return !isRead[field]; });
            const std::size_t field = free == named.end() ? named.front() : *free;
            moveTo(column, fields[field]);
            isRead[field] = true;
        }
        for (std::size_t place = 0; place < fields.size(); ++place) {
            if (isRead[place] || isLeftOut(query, fields[place])) continue;
            const bool last = place >= QueryColumnCount(query);
            TRY(makeColumn(query, fields[place], last ? LastPosition : place, nullptr));
        }
        QuerySetColumnsLoaded(query);
        return MessageId::None;
    });
}

bool IsAnySourceColumnMismatched(Ref<Query> query, std::string_view path) {
    if (comparisonOf(QuerySourceType(query)) == Compared::Never || QueryIsFlarelQuery(query)) return false;
    std::vector<FieldDescription> fields;
    if (const Outcome error = describeSource(path, query, fields); error != MessageId::None) return failed(error);
    return !columnsFit(query, fields);
}

Outcome columnsDiffer(Ref<Query> query, const std::string& path) {
    return Outcome(MessageId::DataSourceReadError, path + ": its columns are not those of " + QueryGetName(query));
}

Outcome LoadFieldNamesListbox(int list, Ref<Query> query) {
    if (!tellsFields(QuerySourceType(query))) return ProgramError(ListCode);
    std::vector<FieldDescription> fields;
    TRY(describeSource({}, query, fields));
    for (const FieldDescription& field : fields)
        tellHost(host().loadSourceList, list, orNoName(field.name), field.label, static_cast<int>(field.offset),
                 static_cast<int>(field.width));
    return MessageId::None;
}

}  // namespace engine
