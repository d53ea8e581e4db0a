#include "builder/engine/sources/sourcecolumns.h"

#include <algorithm>

#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/engine/sources/read/portabledictionary.h"
#include "builder/language/preferences.h"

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
    if (const Outcome error = ColumnOk(column, settings); error != MessageId::None) return error;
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
    if (const Outcome error = describeSource({}, query, fields); error != MessageId::None) return error;
    if (!agreesToColumns(query, fields.size())) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        for (std::size_t position = 0; position < fields.size(); ++position) {
            if (which.value_or(position) != position || isLeftOut(query, fields[position])) continue;
            const Outcome error = makeColumn(query, fields[position], position, newColumn);
            if (error != MessageId::None) return error;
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
bool isNumberedName(std::string_view original, std::string_view name) {
    const std::size_t close = original.find(')');
    return original.starts_with('(') && close != original.npos && close + 2 <= original.size() &&
           name.starts_with(original.substr(close + 2));
}

bool fits(const SourceSpec::Column& place, const std::string& original, const std::vector<FieldDescription>& fields,
          Compared compared) {
    const auto field = std::ranges::find(fields, place.offset, &FieldDescription::offset);
    if (field == fields.end()) return false;
    const std::string name = orNoName(field->name);
    if (compared == Compared::FirstWords) return original.substr(0, original.find(' ')) == name;
    if (compared == Compared::NamesAndPlaces) return field->width == place.width && original == name;
    return original == name || (compared == Compared::NumberedNames && isNumberedName(original, name));
}

bool failed(Outcome error) {
    SetErrorNumberVar(error);
    return true;
}

}  // namespace

bool columnsFit(Ref<Query> query, const std::vector<FieldDescription>& fields) {
    const Compared compared = comparisonOf(QuerySourceType(query));
    std::size_t columns = 0;
    for (Ref<Column> column; (column = QueryNextColumn(query, column));) {
        if (ColumnExpVal(column)) continue;
        ++columns;
        if (!fits({.offset = ColumnOffset(column), .width = ColumnSourceSize(column)}, ColumnGetOrgName(column), fields,
                  compared))
            return false;
    }
    return compared != Compared::NamesAndPlaces || columns == fields.size();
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
    if (const Outcome error = describeSource({}, query, fields); error != MessageId::None) return error;
    for (const FieldDescription& field : fields)
        tellHost(host().loadSourceList, list, orNoName(field.name), field.label, static_cast<int>(field.offset),
                 static_cast<int>(field.width));
    return MessageId::None;
}

}  // namespace engine
