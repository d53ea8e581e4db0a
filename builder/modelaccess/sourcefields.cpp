// The columns of a source beside the fields that it has, and who uses them.
#include <charconv>
#include <optional>

#include "builder/engine/expr/calc/values.h"
#include "builder/engine/model/association.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/engine/sources/numberform.h"
#include "builder/engine/sources/packages.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/engine/sources/sourcelists.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/settings.h"
#include "builder/modelaccess/sourcerows.h"
#include "platform/sql/sql.h"

namespace modelaccess {
namespace {

using engine::Column;
using engine::FieldDescription;
using engine::Query;
using engine::Ref;

// LwDataSource::fields() makes the same conversion the other way round, with position here being
// offset there. A new member of SourceField has to be added in both.
FieldDescription described(const SourceField& field) {
    return {.name = field.name,
            .label = field.label,
            .offset = field.position,
            .width = field.width,
            .storage = field.storage,
            .dataClass = field.dataClass,
            .inputScale = field.inputScale,
            .scale = field.scale};
}
std::vector<FieldDescription> described(const std::vector<SourceField>& fields) {
    std::vector<FieldDescription> all;
    for (const SourceField& field : fields) all.push_back(described(field));
    return all;
}

// Files without names and widths in their rows say nothing of their fields.
std::vector<FieldDescription> readFields(Ref<Query> query) {
    requireFree();
    // Stops before the source is read if there is no query, or if its type doesn't permit its
    // columns to be modified.
    if (!query || !engine::ModifyColumnsPermitted(engine::QuerySourceType(query)))
        raise(MessageId::OperationNotAllowed);
    std::vector<FieldDescription> fields;
    check(engine::describeSource({}, query, fields));
    return fields;
}

// Turns the role of an association into the use that callers see. The owner's type matters for the
// roles Source and Label alone; an empty result means that the association is no use to report.
std::optional<ColumnUse> useOf(Ref<engine::Association> association, ObjectType owner) {
    switch (association->role) {
        case AssociationRole::Source:
            if (owner == ObjectType::Dimension) return ColumnUse::Dimension;
            if (owner == ObjectType::Level) return ColumnUse::Level;
            // An owner that is no dimension, level or measure gives no use here.
            return owner == ObjectType::Measure ? std::optional(ColumnUse::Measure) : std::nullopt;
        case AssociationRole::Label:
            // A label belongs to a level; on any other owner this role stands for a currency.
            return owner == ObjectType::Level ? ColumnUse::Label : ColumnUse::Currency;
        case AssociationRole::Description:
            return ColumnUse::Description;
        case AssociationRole::Tag:
            return ColumnUse::ShortName;
        case AssociationRole::CategoryCode:
            return ColumnUse::CategoryCode;
        case AssociationRole::OrderBy:
            return ColumnUse::OrderBy;
        case AssociationRole::DrillThrough:
            return ColumnUse::DrillThrough;
        case AssociationRole::None:
            return {};
        default:
            // Roles without a case of their own count as Currency, so a new role that means
            // something else needs its own case above.
            return ColumnUse::Currency;
    }
}

// How the dates of a column with this name are written in another source, where somebody has said it.
DateInput usualDates(const LwDataSource& source, const std::string& name) {
    // Walks the columns of every other query and takes the first match, so when two sources write
    // the same column differently, the earlier one in the engine's order decides. Formats up to
    // Predefined don't count as a choice.
    for (Ref<Query> other; (other = engine::QueryNextQuery(other));)
        for (Ref<Column> column; (column = engine::QueryNextColumn(other, column));)
            if (other != Record::of(source) && column->dateInput > DateInput::Predefined && column->name.view() == name)
                return column->dateInput;
    return DateInput::Predefined;
}

// Hands the text to the engine's own date reader, once as a number and once as text, and asks for
// both an Ok status and a valid date.
bool isDate(std::string_view text, DateInput format) {
    const auto number = [text] {
        std::uint32_t whole = 0;
        // The whole text must be digits: "19990131" gives 19990131, while "1999-01-31" stops at
        // the first dash and gives 0. Digits too big for 32 bits also give 0, because from_chars
        // then leaves whole untouched.
        return std::from_chars(text.begin(), text.end(), whole).ptr == text.end() ? whole : 0;
    };
    engine::Outcome error;
    engine::Status status{};
    const std::uint32_t date = calc::GetSlotDate(
        number, [text] { return text; }, format, error, status);
    return status == engine::Status::Ok && !calc::IsInvalidDate(date);
}

}  // namespace

// ---- Sources

LwDataSource LwDataSource::package() const {
    return handleOf<LwDataSource>(engine::QueryParent(engine::as<Query>(Record::of(*this))));
}
unsigned LwDataSource::timeArraySize() const {
    return engine::QueryTimeArraySize(engine::as<Query>(Record::of(*this)));
}

void LwDataSource::nameFile(const std::string& path) const {
    const Ref<Query> query = recordOf<Query>(*this);
    // A query with a database definition holds the name there as well. Both are set within one
    // operation so that they stay in step.
    operate([&] {
        engine::QuerySetClientPath(query, path);
        if (query->database) engine::DmsSetRvrName(query->database, path);
        return MessageId::None;
    });
}

std::vector<SourceField> LwDataSource::fields() const {
    std::vector<SourceField> fields;
    for (const FieldDescription& field : readFields(recordOf<Query>(*this)))
        fields.push_back({.name = field.name,
                          .label = field.label,
                          .position = field.offset,
                          .width = field.width,
                          .storage = field.storage,
                          .dataClass = field.dataClass,
                          .inputScale = field.inputScale,
                          .scale = field.scale});
    return fields;
}

std::vector<LwColumn> LwDataSource::mismatched(const std::vector<SourceField>& fields) const {
    std::vector<LwColumn> columns;
    for (const Ref<Column> column : engine::columnsWithoutField(recordOf<Query>(*this), described(fields)))
        columns.push_back(handleOf<LwColumn>(column));
    return columns;
}

bool LwDataSource::isMismatched() const {
    const Ref<Query> query = engine::as<Query>(Record::of(*this));
    requireFree();
    // A source that is no query, such as a package, has no columns to compare and counts as
    // matching.
    if (!query) return false;
    // The engine's call returns just a bool and leaves trouble in the session's error. Clearing it
    // first keeps an older error from being taken for one of this call.
    engine::session().error = MessageId::None;
    const bool mismatched = engine::IsAnySourceColumnMismatched(query);
    check(engine::session().error);
    return mismatched;
}

LwColumn LwDataSource::addColumn(const SourceField& field, std::size_t place) const {
    const Ref<Query> query = recordOf<Query>(*this);
    // The default place is the largest size_t. It is limited to LastPosition before the cast, as
    // narrowing first could cut a large place down to a wrong one.
    const auto position = static_cast<unsigned>(std::min<std::size_t>(place, engine::LastPosition));
    engine::ObjectId made = 0;
    operate([&] { return engine::addColumn(query, described(field), position, made); });
    // The operation hands back an id rather than an object, so the new column is looked up by it
    // once the operation is done.
    return handleOf<LwColumn>(engine::UniqueObject(made));
}

void LwDataSource::matchColumns() const {
    const Ref<Query> query = recordOf<Query>(*this);
    // The source is read before the operation begins, so a source that can't be read fails here
    // with no column touched.
    const std::vector<FieldDescription> fields = readFields(query);
    operate([&] { return engine::matchColumns(query, fields); });
}

void LwDataSource::readDatesLikeOthers() const {
    // Columns with a usual format elsewhere are gathered first, so a source without such columns
    // is never opened.
    std::vector<std::pair<LwColumn, DateInput>> columns;
    for (const LwColumn& column : this->columns())
        if (const DateInput usual = usualDates(*this, column.name()); usual != DateInput::Predefined)
            columns.emplace_back(column, usual);
    if (columns.empty()) return;
    SourceRows rows(*this);
    // Without a first row there is nothing to test a format on, and the columns stay as they are.
    if (!rows.read(1)) return;
    for (const auto& [column, usual] : columns) {
        const std::string_view first = rows.text(0, rows.indexOf(column).value());
        Edit<LwColumn> edit(column);
        // A column is left alone if it already has a format, if its first value reads as a date
        // without one, or if that value doesn't fit the usual format. One row decides, and each
        // column is updated through its own edit.
        if (edit->dateInput != DateInput::Predefined || isDate(first, DateInput::Predefined) || !isDate(first, usual))
            continue;
        edit->dateInput = usual;
        edit.update();
    }
}

std::vector<std::string> dataRanges(const std::string& path, SourceType type) {
    requireFree();
    std::vector<std::string> names;
    if (path.empty()) return names;
    std::string name;
    // The loop doesn't move position itself; that is left to LoadDataRangeIL, which marks the end
    // with an empty name. An empty path gives an empty list without asking the engine.
    for (std::size_t position = 0;;) {
        check(engine::LoadDataRangeIL(path, type, position, name));
        if (name.empty()) return names;
        names.push_back(name);
    }
}

std::vector<std::string> databaseKinds() {
    return platform::sql::drivers();
}

// ---- Columns

LwDataSource LwColumn::source() const {
    return handleOf<LwDataSource>(recordOf<Column>(*this)->query);
}

std::vector<ColumnUser> LwColumn::users() const {
    const Ref<Column> column = recordOf<Column>(*this);
    std::vector<ColumnUser> users;
    if (column->dataClass == DataClass::Ignore) return users;
    for (Ref<engine::Association> each; (each = engine::ElementNextAssociation(column, each));) {
        const Ref<engine::Object> owner = engine::AssociationOwner(each);
        // Associations without an owner, or whose role is no use, are passed over. An object that
        // uses the column in two ways appears twice, once for each association.
        const auto use = owner ? useOf(each, static_cast<ObjectType>(owner->type)) : std::nullopt;
        if (use) users.push_back({*use, Record::handle(owner)});
    }
    return users;
}

NumberForm LwColumn::measureStorage() const {
    requireFree();
    const engine::NumberForm form = engine::numberFormOf(recordOf<Column>(*this));
    return {form.storage, form.decimals};
}

bool LwColumn::isInMeasureQuery() const {
    return engine::FlarelIsAttributeInMeasureQuery(recordOf<Column>(*this));
}

void LwColumn::match(const SourceField& field) const {
    const Ref<Column> column = recordOf<Column>(*this);
    operate([&] { return engine::matchColumn(column, described(field)); });
}

}  // namespace modelaccess
