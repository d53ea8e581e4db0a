// Columns of sources, calculated columns, and items of packages: their fields, and how they are made.
#include "builder/engine/model/change.h"
#include "builder/engine/sources/packages.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/expressions.h"
#include "builder/modelaccess/source.h"

namespace modelaccess {

// Two ways lead to the column. Rows made with Maker::field work on Stored, which store hands to
// ColumnOk as a whole, so that its Outcome judges all those settings together. Rows made with
// Maker::own get functions that read and write the column itself.
template <>
struct EditedKind<LwColumn> {
    using Record = engine::Column;
    using Stored = engine::ColumnSettings;
    static const std::vector<Field<ColumnSettings, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> column) { return engine::columnSettings(column); }
    static Outcome store(engine::Ref<Record> column, const Stored& settings) {
        return engine::ColumnOk(column, settings);
    }
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::Column;
using engine::Ref;
using Kind = EditedKind<LwColumn>;
using Stored = Kind::Stored;
using S = ColumnSettings;
using Maker = FieldMaker<S, Column, Stored>;
using Row = Maker::Row;

// By name, places count from 1.
Row position() {
    // Both settings and Stored count from 0; only get and set, which serve access by name, shift
    // by one. An offset of 0 reads as 1, and setting 3 stores 2. A place of 0 is refused, because
    // 0 - 1 would wrap round to the largest unsigned number. After a refusal the settings are as
    // before.
    Row row = Maker::field("Position", &S::offset, &Stored::offset);
    row.get = [](const S& settings) { return std::int64_t{settings.offset} + 1; };
    row.set = [](S& settings, const Value& value) {
        std::uint32_t place = 0;
        if (!assign(place, value) || place == 0) return false;
        settings.offset = place - 1;
        return true;
    };
    return row;
}

// Items of packages are calculated in their package's own language, which only its service knows.
bool isOfPackage(Ref<Column> column) {
    return kindOf(column) == ObjectType::Attribute;
}

// The counterpart of calculate(): both divide the columns in the same way, so a text that was read
// here goes back by the same path.
std::string calculationOf(Ref<Column> column) {
    return isOfPackage(column) ? engine::AttributeGetExp(column) : expressionText(column);
}

// The package's service knows an item that the user adds by a reference that no other has.
std::string freeReference(Ref<Column> item) {
    // With "Sales" and "Sales~1" taken, the result is "Sales~2". The item itself is among the
    // columns searched, so this is meant for an item whose own reference is still empty, as
    // calculateInPackage makes sure.
    const std::string name = item->name.str();
    std::string free = name;
    const auto isTaken = [&] {
        for (Ref<Column> each; (each = engine::QueryNextColumn(item->query, each));)
            if (engine::ColumnGetRefName(each) == free) return true;
        return false;
    };
    for (int number = 1; isTaken(); ++number) free = name + "~" + std::to_string(number);
    return free;
}

// The item's query is made anew with it.
Outcome calculateInPackage(Ref<Column> item, const std::string& text) {
    engine::AttributeSetExp(item, text);
    // Without a text there is nothing to calculate: the item gets no reference, and no query is
    // generated.
    if (text.empty()) return MessageId::None;
    // A reference that the item already has stays, even if its name has changed since.
    if (engine::ColumnGetRefName(item).empty()) engine::ColumnSetRefName(item, freeReference(item));
    const Ref<engine::Query> query = item->query;
    engine::QuerySetSQLneedsSynch(query, false);
    // Queries are generated for the whole source that the query belongs to, and only if the
    // columns of this query aren't loaded. A failure there becomes the result, though the
    // expression and the reference are already set.
    return engine::QueryColumnsLoaded(query) ? MessageId::None : engine::FlarelGenerateQueries(query->parent);
}

Outcome calculate(Ref<Column> column, const std::string& text) {
    if (isOfPackage(column)) return calculateInPackage(column, text);
    Ref<engine::Calculation> calculation;
    // A text that can't be made into a calculation ends the work here, before the column is
    // touched. Without a calculation the origin stays as it is, but ColumnSetExpVal is still
    // called, with null.
    TRY(makeCalculation(column, text, calculation));
    if (calculation) engine::change(column, &Column::origin, ColumnOrigin::Calculated);
    return engine::ColumnSetExpVal(column, calculation);
}

}  // namespace

const std::vector<Row> Kind::fields{
    Maker::field("Name", &S::name, &Stored::name),
    Maker::description(&S::description),
    Maker::own("OriginalName", &S::originalName, engine::ColumnGetOrgName,
               [](Ref<Column> column, const std::string& name) {
                   // An empty original name is replaced by the name that the column has at this
                   // moment.
                   engine::ColumnSetOrgName(column, name.empty() ? column->name.str() : name);
               }),
    Maker::own("ReferenceName", &S::referenceName, engine::ColumnGetRefName, engine::ColumnSetRefName),
    Maker::field("DataClass", &S::dataClass, &Stored::dataClass),
    Maker::field("StorageType", &S::storage, &Stored::storage),
    Maker::own("Origin", &S::origin, engine::ColumnOriginOf,
               [](Ref<Column> column, ColumnOrigin origin) { engine::change(column, &Column::origin, origin); }),
    position(),
    Maker::field("Size", &S::width, &Stored::width),
    Maker::field("InputScale", &S::inputScale, &Stored::inputScale),
    Maker::field("OutputScale", &S::scale, &Stored::scale),
    Maker::field("Decimals", &S::decimals, &Stored::decimals),
    Maker::field("DateInputFormat", &S::dateInput, &Stored::dateInput),
    Maker::field("DateDegreeofDetail", &S::dateDetail, &Stored::dateDetail),
    Maker::field("DateDegreeofDetailLevelName", &S::detailLevel, &Stored::detailLevel),
    Maker::field("TimeArrayType", &S::timeArray, &Stored::timeArray),
    Maker::field("TimeArrayColumn", &S::timeColumn, &Stored::timeColumn),
    Maker::field("TimeArrayStartMonth", &S::timeArrayStartMonth, &Stored::timeArrayStartMonth),
    Maker::own("ExpressionText", &S::expression, calculationOf, calculate),
};

template class Edit<LwColumn>;

Edit<LwColumn> LwDataSource::newColumn() const {
    Record::of(*this);
    // The function holds its own copy of the source's handle, as it may run after newColumn() has
    // returned. It looks up the query only when it runs.
    return EditState::begin<LwColumn>(
        [source = *this]() -> Ref<engine::Object> {
            const Ref<Column> column =
                engine::ColumnCreate(0, recordOf<engine::Query>(source), {}, ColumnOrigin::Source);
            // Only a column that could be made is linked; otherwise null goes back to the caller.
            if (column) engine::ColumnListLink(column);
            return column;
        },
        {}, *this);
}

}  // namespace modelaccess
