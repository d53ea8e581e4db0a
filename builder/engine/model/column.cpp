// Columns: what they are, and who uses them. Elements and attributes are names for the same record.
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/sourceedit.h"

namespace engine {

std::string ColumnGetName(Ref<Column> column) {
    return textOf(column, &Column::name);
}

// Stores the normalized form of the text, so a text that normalizes to the current name changes
// nothing. If expressions already have an item for this column, the item takes the new name too.
void ColumnSetName(Ref<Column> column, std::string_view text) {
    const std::string name = NormalizeName(text);
    if (column->name.view() == name) return;
    // Users of a name are told twice: here, while the column is still bound to its old name, and
    // again after bindColumn, when it has its new one.
    tellNamers(column);
    // The index finds columns by name, so the column has to leave it under the old name and come
    // back under the new one.
    columnsByName.remove(column);
    changeName(
        column, &Column::name, name,
        {VisualKind::ColumnList, VisualKind::Diagram, VisualKind::DimensionMap, VisualKind::DimensionSheet,
         VisualKind::LevelSheet, VisualKind::MeasureSheet, VisualKind::QueryList, VisualKind::CrossReferenceSheet});
    columnsByName.add(column);
    bindColumn(column);
    tellNamers(column);
    if (const Ref<ItemObject> item = itemObjects.find({0, column->id})) ItemSetIdent(item, name);
}

std::string ColumnGetOrgName(Ref<Column> column) {
    return textOf(column, &Column::originalName);
}
void ColumnSetOrgName(Ref<Column> column, std::string_view name) {
    changeName(column, &Column::originalName, name);
}
std::string ColumnGetRefName(Ref<Column> column) {
    return textOf(column, &Column::referenceName);
}
void ColumnSetRefName(Ref<Column> column, std::string_view name) {
    if (changeName(column, &Column::referenceName, name)) bindColumn(column);
}
std::string ColumnGetDegreeofDetailLevelName(Ref<Column> column) {
    return textOf(column, &Column::detailLevel);
}
Ref<Query> ColumnQuery(Ref<Column> column) {
    return fieldOf(column, &Column::query);
}
ColumnStorage ColumnStoreType(Ref<Column> column) {
    return fieldOf(column, &Column::storage, ColumnStorage::Default);
}
DataClass ColumnDataClass(Ref<Column> column) {
    return fieldOf(column, &Column::dataClass, DataClass::Default);
}
Outcome ColumnSetDataClass(Ref<Column> column, DataClass dataClass) {
    return allOrNothing([=] {
        setDataClass(column, dataClass);
        return MessageId::None;
    });
}
ColumnOrigin ColumnOriginOf(Ref<Column> column) {
    return fieldOf(column, &Column::origin);
}
int ColumnInputScale(Ref<Column> column) {
    return fieldOf(column, &Column::inputScale);
}
unsigned ColumnScale(Ref<Column> column) {
    return fieldOf(column, &Column::scale);
}
unsigned ColumnDecimals(Ref<Column> column) {
    return fieldOf(column, &Column::decimals);
}
std::uint32_t ColumnOffset(Ref<Column> column) {
    return fieldOf(column, &Column::offset);
}
void ColumnSetOffset(Ref<Column> column, std::uint32_t offset) {
    change(column, &Column::offset, offset);
}
std::uint32_t ColumnSourceSize(Ref<Column> column) {
    return fieldOf(column, &Column::width);
}
DateInput ColumnFormat(Ref<Column> column) {
    return fieldOf(column, &Column::dateInput, DateInput::Predefined);
}
DateDetail ColumnDateLevel(Ref<Column> column) {
    return fieldOf(column, &Column::dateDetail, DateDetail::Unspecified);
}

// ---- Calculations

Ref<Calculation> ColumnExpVal(Ref<Column> column) {
    return fieldOf(column, &Column::calculation);
}
bool ColumnReferencedByCalc(Ref<Column> column, Ref<Calculation> calculation) {
    return refersTo(calculation, column);
}

Outcome ColumnSetExpVal(Ref<Column> column, Ref<Calculation> calculation, bool force) {
    // Assigning the calculation that the column already has must end here: further down the old
    // one is removed, and that would be the very one just stored.
    if (column->calculation == calculation) return MessageId::None;
    if (!force && ColumnReferencedByCalc(column, calculation)) return fail(MessageId::ColumnRefersToItself);
    const Ref<Calculation> before = column->calculation;
    // The field moves on before the old calculation is removed, so that the column doesn't point
    // at a removed one.
    change(column, &Column::calculation, calculation);
    CalcRemove(before);
    return MessageId::None;
}

bool usedInCalculations(Ref<Column> column) {
    // Without an item no calculation has ever named it.
    if (!itemObjects.find({0, column->id})) return false;
    // Looks among the columns of the same query and passes over the column itself, whose own
    // calculation is no use by another.
    for (Ref<Column> other : columnsOf.of(column->query))
        if (other != column &&
            anyOperand(other->calculation, [column](Ref<Object> operand) { return operand == Ref<Object>(column); }))
            return true;
    return false;
}

// ---- Time arrays

unsigned timeArraySize(TimeArray type) {
    // The size counts the head, so members have places 1 to 11 or 1 to 3. Size 1 means that there
    // is no array.
    return type == TimeArray::Month ? 12 : type == TimeArray::Quarter ? 4 : 1;
}
TimeArray ColumnTimeArrayType(Ref<Column> column) {
    return fieldOf(column, &Column::timeArray, TimeArray::Off);
}
unsigned ColumnTimeArrayStartMonth(Ref<Column> column) {
    return fieldOf(column, &Column::timeArrayStartMonth, 1);
}
Ref<Column> ColumnGetTimeColumn(Ref<Column> column) {
    return fieldOf(column, &Column::timeColumn);
}
bool ColumnIsInArray(Ref<Column> column) {
    return column && (column->dataClass == DataClass::Member || column->timeArray > TimeArray::Off);
}

// Tells how many steps a column lies behind the head; 0 means that it has no place there. The end
// of the array isn't checked, so callers compare the result with timeArraySize. In a fixed-width
// file with the head at offset 20 and width 8, offset 36 gives 16 / 8 = 2, but offset 30 gives 0,
// as 10 is no multiple of 8.
unsigned placeInArray(Ref<Column> head, Ref<Column> column) {
    const SourceType type = head->query->sourceType;
    const bool byWidth = type == SourceType::PortableFile || type == SourceType::FixedText ||
                         type == SourceType::FixedTextWithoutLineEnds;
    // A width of 0 counts as 1, or the remainder below would divide by zero.
    const std::uint32_t step = byWidth ? std::max(head->width, 1u) : 1;
    // The offsets are unsigned, so a column before the head must be turned away before the
    // subtraction, which would wrap around.
    if (column->offset <= head->offset || (column->offset - head->offset) % step != 0) return 0;
    return (column->offset - head->offset) / step;
}

Ref<Column> arrayHead(Ref<Column> column) {
    if (column->timeArray > TimeArray::Off) return column;
    Ref<Column> nearest;
    for (Ref<Column> head : columnsOf.of(column->query)) {
        if (head->timeArray <= TimeArray::Off) continue;
        const unsigned place = placeInArray(head, column);
        // The reach of two heads can overlap. With month heads at offsets 0 and 6, counted by
        // columns, a column at offset 8 has places 8 and 2, both below 12; the head at 6 wins
        // because it is nearer.
        if (place != 0 && place < timeArraySize(head->timeArray) && (!nearest || head->offset > nearest->offset))
            nearest = head;
    }
    return nearest;
}

namespace {

// The member with the lowest place above one.
Ref<Column> nextMember(Ref<Column> head, unsigned above) {
    Ref<Column> next;
    // Starting at the array's size shuts out columns behind its end. Each find lowers the limit,
    // so the result doesn't depend on the order of the list.
    unsigned lowest = timeArraySize(head->timeArray);
    for (Ref<Column> column : columnsOf.of(head->query)) {
        const unsigned place = placeInArray(head, column);
        if (column->dataClass != DataClass::Member || place <= above || place >= lowest) continue;
        next = column;
        lowest = place;
    }
    return next;
}

}  // namespace

Ref<Column> ColumnFirstArrayMember(Ref<Column> head) {
    return head && head->timeArray > TimeArray::Off ? nextMember(head, 0) : Ref<Column>();
}
// Goes on from the member's own place and skips gaps: with members at places 1 and 3, 3 follows 1.
// The member must still exist, with its offset unchanged, when the next one is asked for.
Ref<Column> ColumnNextArrayMember(Ref<Column> member) {
    const Ref<Column> head = member ? arrayHead(member) : Ref<Column>();
    return head ? nextMember(head, placeInArray(head, member)) : Ref<Column>();
}

// ---- Who uses a column

bool ColumnIsUsedByMeasure(Ref<Column> column) {
    if (!column || !column->boundTo || column->dataClass == DataClass::Ignore) return false;
    // Associations hang on the name and not on the column, so a measure that uses an equally named
    // column of another query counts as well.
    for (Ref<Association> association : associationsNaming.of(column->boundTo))
        if (association->role == AssociationRole::Source && as<Measure>(AssociationOwner(association))) return true;
    return false;
}

// Answers in the form of a message: None means that nobody refers to the column, which also holds
// for one that is unnamed, ignored or unbound. Otherwise the outcome carries the column's name.
Outcome ColumnIsReferenced(Ref<Column> column) {
    const bool counts = column && column->name && column->dataClass != DataClass::Ignore && column->boundTo;
    if (!counts || associationsNaming.empty(column->boundTo)) return MessageId::None;
    return Outcome(MessageId::ColumnIsReferenced, column->name.str());
}

Ref<Column> ColumnFindFirstByName(std::string_view name) {
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (const Ref<Column> column = QueryFindColumnByName(query, name)) return column;
    return {};
}

Ref<Column> ColumnNextUniqueColumn(Ref<Column> previous, std::string_view alongside) {
    const auto isUnique = [alongside](Ref<Column> column) {
        // Equal names within one query don't matter. If alongside is given, another query counts
        // just when it also has a column of that name.
        for (Ref<Column> other : columnsNamed.of(column->boundTo))
            if (other->query != column->query && (alongside.empty() || QueryFindColumnByName(other->query, alongside)))
                return false;
        return true;
    };
    Ref<Query> query = previous ? previous->query : QueryNextQuery({});
    // The inner loop ends with an empty column, so the following query starts at its first column;
    // the query of previous is entered midway.
    for (Ref<Column> column = previous; query; query = QueryNextQuery(query))
        while ((column = columnsOf.next(query, column)))
            if (column->boundTo && isUnique(column)) return column;
    return {};
}

Ref<Association> ColumnNextAssociation(Ref<Column> column, Ref<Association> previous) {
    return nextIn(associationsNaming, fieldOf(column, &Column::boundTo), previous);
}

// ---- Elements

SourceKind ElementType(Ref<Column> element) {
    return fieldOf(element, &Column::kind, SourceKind::Query);
}
std::string ElementGetName(Ref<Column> element) {
    return ColumnGetName(element);
}
std::string ElementGetOrgName(Ref<Column> element) {
    return ColumnGetOrgName(element);
}
void ElementSetOrgName(Ref<Column> element, std::string_view name) {
    ColumnSetOrgName(element, name);
}
std::string ElementGetRefName(Ref<Column> element) {
    return ColumnGetRefName(element);
}
void ElementSetRefName(Ref<Column> element, std::string_view name) {
    ColumnSetRefName(element, name);
}
std::string ElementGetSourceName(Ref<Column> element) {
    // An element of a package goes by its reference name, one of another kind by its original
    // name.
    return ElementType(element) == SourceKind::Package ? ColumnGetRefName(element) : ColumnGetOrgName(element);
}
std::uint32_t ElementOffset(Ref<Column> element) {
    return ColumnOffset(element);
}
unsigned ElementDecimals(Ref<Column> element) {
    return ColumnDecimals(element);
}
int ElementInputScale(Ref<Column> element) {
    return ColumnInputScale(element);
}
unsigned ElementScale(Ref<Column> element) {
    return ColumnScale(element);
}
DataClass ElementDataClass(Ref<Column> element) {
    return ColumnDataClass(element);
}
DateInput ElementFormat(Ref<Column> element) {
    return ColumnFormat(element);
}
Ref<Query> ElementSource(Ref<Column> element) {
    return ColumnQuery(element);
}
Ref<Association> ElementNextAssociation(Ref<Column> element, Ref<Association> previous) {
    return ColumnNextAssociation(element, previous);
}
void ElementListLink(Ref<Column> element, unsigned position) {
    ColumnListLink(element, position);
}

}  // namespace engine
