// Making, checking, changing and deleting columns; attributes among them.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/measureedit.h"
#include "builder/engine/model/sourceedit.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"

namespace engine {
namespace {

// Bounds the scale from above and the input scale on both sides, -16 to 16. store() narrows these
// numbers to eight bits, so a larger limit has to fit there too.
constexpr int LargestScale = 16;
constexpr std::uint32_t LargestDecimals = 9;

const auto WindowsOfColumns = {VisualKind::ColumnList, VisualKind::DimensionMap, VisualKind::DimensionSheet,
                               VisualKind::LevelSheet, VisualKind::MeasureSheet, VisualKind::QueryList};

// "@" parts a name from an id where expressions name objects.
Outcome checkCharacters(MessageId message, const std::string& name) {
    // The message carries the whole name and the offending character.
    return name.find('@') == std::string::npos ? MessageId::None : Outcome(message, name, "@");
}

// A new name is one that nobody refers to; the user may give up the references to the old one.
Outcome checkRename(Ref<Column> column, const std::string& name) {
    // An unchanged name needs no question, and neither does a column without a name yet, since
    // ColumnIsReferenced answers None for it.
    if (column->name.view() == name || ColumnIsReferenced(column) == MessageId::None) return MessageId::None;
    return userAgrees({MessageId::ColumnIsReferenced, column->name.view()}, column) ? MessageId::None
                                                                                    : MessageId::SilentCancel;
}

// The question to the user comes last, inside checkRename, so that nobody is asked about a name
// that is then refused as empty, malformed or taken.
Outcome checkName(Ref<Column> column, std::string_view text) {
    const std::string name = NormalizeName(text);
    if (name.empty()) return MessageId::ColumnNameNeeded;
    TRY(checkCharacters(MessageId::ColumnNameHasCharacter, name));
    const Ref<Column> other = QueryFindColumnByName(column->query, name);
    // Finding the column itself is fine: its name may stay as it is or change just in a way that
    // the search ignores.
    if (other && other != column) return Outcome(MessageId::ColumnNameTaken, name);
    return checkRename(column, name);
}

// Whether dates in this form tell the period of this detail.
bool formatSuffices(DateInput format, DateDetail detail) {
    // Year and month can't tell a week or a day, so Ym with Day is refused. The comparisons with
    // Year and Y rest on the order in which both enums are declared; a format declared after Y is
    // refused for every detail.
    switch (format) {
        case DateInput::Ym:
        case DateInput::My:
            return detail != DateDetail::Week && detail != DateDetail::Day;
        case DateInput::Y:
            return detail <= DateDetail::Year;
        default:
            return format <= DateInput::Y;
    }
}

Outcome checkNumbers(const ColumnSettings& settings) {
    if (settings.scale > LargestScale) return Outcome(MessageId::ScaleOutOfRange, 0, LargestScale);
    if (settings.decimals > LargestDecimals) return MessageId::DecimalsOutOfRange;
    if (settings.inputScale < -LargestScale || settings.inputScale > LargestScale)
        return Outcome(MessageId::InputScaleOutOfRange, -LargestScale, LargestScale);
    if (!formatSuffices(settings.dateInput, settings.dateDetail)) return MessageId::DateFormatInconsistent;
    return MessageId::None;
}

// The one forbidden pair is a quantity stored as text.
bool classFitsStorage(const ColumnSettings& settings) {
    return settings.storage != ColumnStorage::Text || settings.dataClass != DataClass::Quantity;
}

// Checks a column that is to become, or stay, the head of a time array. Besides its own settings
// this concerns its neighbours: enough columns must lie behind it, and the other heads of the
// query must agree with it.
Outcome checkTimeArray(Ref<Column> column, const ColumnSettings& settings) {
    // Without an array the start month and the date column don't matter, so they are not even
    // looked at.
    if (settings.timeArray <= TimeArray::Off) return MessageId::None;
    if (settings.timeArrayStartMonth < 1 || settings.timeArrayStartMonth > 12) return MessageId::StartMonthOutOfRange;
    if (NormalizeName(settings.timeColumn).empty()) return MessageId::TimeArrayNeedsDateColumn;
    // Both the stored and the wanted class count: a member of one array can't head another, and a
    // head can't be made a member at the same time.
    if (column->dataClass == DataClass::Member || settings.dataClass == DataClass::Member)
        return MessageId::TimeArrayOfMember;
    unsigned following = 0;
    for (Ref<Column> other : columnsOf.of(column->query)) {
        if (other == column) continue;
        const unsigned place = placeInArray(column, other);
        // The class of these columns isn't asked for, because setTimeArray makes them members
        // later.
        if (place > 0 && place < timeArraySize(settings.timeArray)) ++following;
        if (other->timeArray <= TimeArray::Off) continue;
        // One query holds arrays of a single kind and start month, as setTimeArray also records
        // both at the query.
        if (other->timeArray != settings.timeArray) return MessageId::OneKindOfTimeArray;
        if (other->timeArrayStartMonth != settings.timeArrayStartMonth) return MessageId::TimeArraysDiffer;
    }
    // The head counts as one. A month array needs 11 columns behind it: with 10, 10 + 1 is below
    // 12 and the array is refused. A quarter array needs 3.
    return following + 1 < timeArraySize(settings.timeArray) ? MessageId::TimeArrayTooFewColumns : MessageId::None;
}

// Without a date column behind them, some allocations over time have lost their sense.
Outcome removeLostAllocations() {
    // Lost allocations are gathered first and removed after the walk, so that no list changes
    // while it is being walked, and the user gets one question for all of them.
    std::vector<std::pair<Ref<AllocationBlock>, Ref<Allocation>>> lost;
    recordstore::forEach<AllocationBlock>([&lost](Ref<AllocationBlock> block) {
        const Ref<Object> owner = UniqueObject(block->object);
        for (Ref<Allocation> allocation : allocationsOf.of(block)) {
            const Ref<Measure> measure = as<Measure>(UniqueObject(allocation->measure));
            const Ref<Level> level = as<Level>(owner);
            // A block belongs to a level or to a category, and each has its own rule for which
            // measures it can allocate.
            const bool good = level ? LevelCanAllocateMeasure(level, measure)
                                    : CategoryCanAllocateMeasure(as<Category>(owner), measure);
            if (!good) lost.emplace_back(block, allocation);
        }
    });
    if (lost.empty()) return MessageId::None;
    if (!userAgrees(MessageId::RemoveInvalidAllocations)) return MessageId::Cancelled;
    for (const auto& [block, allocation] : lost) {
        allocationsOf.remove(block, allocation);
        drop(allocation);
        // A block goes together with its last allocation. If several of its allocations are lost,
        // it stays until the last of them is reached, so the earlier passes still find it.
        if (allocationsOf.empty(block)) dropSideRecord<AllocationBlock>(block->object);
    }
    return MessageId::None;
}

// Writes the settings that columns and attributes share. Nothing is checked here: the casts rely
// on checkNumbers having passed.
void store(Ref<Column> column, const ColumnSettings& settings) {
    change(column, &Column::storage, settings.storage);
    change(column, &Column::scale, static_cast<std::uint8_t>(settings.scale));
    change(column, &Column::decimals, static_cast<std::uint8_t>(settings.decimals));
    change(column, &Column::inputScale, static_cast<std::int8_t>(settings.inputScale));
    change(column, &Column::dateInput, settings.dateInput);
    change(column, &Column::offset, settings.offset);
    // A width of 0 means that none was given, and the stored one stays.
    if (settings.width != 0) change(column, &Column::width, settings.width);
    const bool feedsDates = column->boundTo && !associationsNaming.empty(column->boundTo);
    // This compares old values with new ones, so it has to be worked out before the fields below
    // are overwritten. Dates are affected if the detail changes or the column becomes ignored, and
    // just when some association names the column.
    const bool datesChange =
        feedsDates && (column->dateDetail != settings.dateDetail ||
                       (column->dataClass != settings.dataClass && settings.dataClass == DataClass::Ignore));
    if (change(column, &Column::dateDetail, settings.dateDetail)) tellNamers(column);
    setDataClass(column, settings.dataClass);
    // The check goes through the allocations of the whole model, so it is put off instead of
    // running while this column is half changed.
    if (datesChange) ChangeScope::later(AllocationsRank, "lost allocations", 0, removeLostAllocations);
}

// Gives the columns behind the head their class, and the query the kind of its arrays.
void setTimeArray(Ref<Column> column, const ColumnSettings& settings) {
    const Ref<Query> query = column->query;
    // The old size has to be read before the field changes; the loop below needs it to find the
    // members that the array gives up.
    const unsigned before = timeArraySize(column->timeArray), now = timeArraySize(settings.timeArray);
    change(column, &Column::timeArray, settings.timeArray);
    change(column, &Column::timeArrayStartMonth, static_cast<std::uint8_t>(settings.timeArrayStartMonth));
    // A head that is switched off also lets go of its date column.
    change(column, &Column::timeColumn, now > 1 ? QueryFindColumnByName(query, settings.timeColumn) : Ref<Column>());
    if (now == 1 && before == 1) return;
    bool anyArray = false;
    for (Ref<Column> other : columnsOf.of(query)) {
        anyArray = anyArray || other->timeArray > TimeArray::Off;
        // Going from months to quarters, before is 12 and now is 4: places 1 to 3 become members,
        // and members at places 4 to 11 return to the default class. Columns there with another
        // class are left alone.
        const unsigned place = placeInArray(column, other);
        if (place > 0 && place < now)
            setDataClass(other, DataClass::Member);
        else if (place > 0 && place < before && other->dataClass == DataClass::Member)
            setDataClass(other, DataClass::Default);
    }
    if (now > 1)
        QuerySetTimeArrayType(query, settings.timeArray, settings.timeArrayStartMonth);
    else if (!anyArray)
        QuerySetTimeArrayType(query, TimeArray::Off, 12);
}

void fill(ColumnSettings& settings, Ref<Column> column) {
    settings.name = ColumnGetName(column);
    settings.storage = ColumnStoreType(column);
    settings.dateDetail = ColumnDateLevel(column);
    settings.inputScale = ColumnInputScale(column);
    settings.scale = ColumnScale(column);
    settings.decimals = ColumnDecimals(column);
    settings.offset = ColumnOffset(column);
    settings.width = ColumnSourceSize(column);
    settings.dataClass = ColumnDataClass(column);
    settings.dateInput = ColumnFormat(column);
    settings.timeArray = ColumnTimeArrayType(column);
    // The date column is handed out by name; setTimeArray looks the name up again in the same
    // query.
    settings.timeColumn = ColumnGetName(ColumnGetTimeColumn(column));
    settings.timeArrayStartMonth = ColumnTimeArrayStartMonth(column);
    settings.detailLevel = ColumnGetDegreeofDetailLevelName(column);
}

}  // namespace

// Changing the class goes through here, so that the item which stands for the column in
// expressions keeps the matching kind of value and the users of its name are told.
void setDataClass(Ref<Column> column, DataClass dataClass) {
    if (!change(column, &Column::dataClass, dataClass)) return;
    if (const Ref<ItemObject> item = itemObjects.find({0, column->id})) ItmObjSetExpType(item, valueKindOf(dataClass));
    tellNamers(column);
}

// Makes a column that is counted by its query but has no name yet and stands in no list.
// ColumnSetName and ColumnListLink do the rest. If no object can be made, the result is empty and
// the session is marked for backing out.
Ref<Column> ColumnCreate(ObjectId id, Ref<Query> query, std::string_view originalName, ColumnOrigin origin) {
    const Ref<Column> column = createObject<Column>(ObjectType::Column, id);
    if (!column) {
        session().backOut = true;
        return {};
    }
    Column& fields = edit(column);
    fields.kind = QueryIsFlarelQuery(query) ? SourceKind::Package : SourceKind::Query;
    fields.query = query;
    fields.origin = origin;
    TagUpdate(fields.originalName, originalName);
    // Counted on creation and not on linking; ColumnRemove takes it off again.
    ++edit(query).columnCount;
    noteChanged(column);
    return column;
}

void ColumnListLink(Ref<Column> column, unsigned position) {
    addAt(columnsOf, column->query, column, position);
    repaint(WindowsOfColumns);
}
// Unlike linking, a move is also noted as an update of the list.
void ColumnListMove(Ref<Column> column, unsigned position) {
    moveTo(columnsOf, column->query, column, position);
    repaint(WindowsOfColumns);
    ObjectNoteUpdate(column, UpdateAction::ColumnList);
}
Ref<Visual> ColumnPSCreate() {
    return windowOf(VisualKind::ColumnSheet);
}

// ---- Settings

ColumnSettings columnSettings(Ref<Column> column) {
    ColumnSettings settings;
    fill(settings, column);
    return settings;
}

// Changes no field of the column, but may ask the user, so its answer belongs to this attempt.
// ColumnUpdate doesn't repeat the checks; ColumnOk runs both in order.
Outcome ColumnVerify(Ref<Column> column, const ColumnSettings& settings) {
    const SuppressUpdates quiet;
    return guarded([&]() -> Outcome {
        TRY(checkName(column, settings.name));
        TRY(checkNumbers(settings));
        // Matters just at the moment of becoming ignored: from then on ColumnIsReferenced no
        // longer counts the column, so its users would lose it without a word. Columns of packages
        // skip the question.
        const bool ignored = settings.dataClass == DataClass::Ignore && column->dataClass != DataClass::Ignore;
        if (ignored && column->kind != SourceKind::Package && ColumnIsReferenced(column) != MessageId::None &&
            !userAgrees({MessageId::ColumnIsReferenced, column->name.view()}, column))
            return MessageId::Cancelled;
        if (!classFitsStorage(settings)) return MessageId::DataClassIncompatible;
        TRY(checkTimeArray(column, settings));
        // A calculation may depend on the class, so a column used in one keeps its class unless
        // the caller forces the change.
        if (settings.dataClass != column->dataClass && !settings.force && usedInCalculations(column))
            return MessageId::DataClassNeededByCalculation;
        return MessageId::None;
    });
}

Outcome ColumnUpdate(Ref<Column> column, const ColumnSettings& settings) {
    return allOrNothing([&] {
        ColumnSetName(column, settings.name);
        // This must come before setTimeArray, which finds the members by the stored offset and
        // width.
        store(column, settings);
        // A detail level has a meaning for pre-summarized queries alone; for others the stored
        // name is emptied.
        changeName(column, &Column::detailLevel, column->query->preSummarized ? settings.detailLevel : std::string());
        setTimeArray(column, settings);
        repaint({VisualKind::ColumnSheet, VisualKind::DimensionMap, VisualKind::CrossReferenceSheet});
        return MessageId::None;
    });
}

Outcome ColumnOk(Ref<Column> column, const ColumnSettings& settings) {
    const Outcome error = ColumnVerify(column, settings);
    return error == MessageId::None ? ColumnUpdate(column, settings) : error;
}

// Looks at the settings alone, hence the unnamed column. Names are left to the caller, as
// AttributeVerify does.
Outcome ElementVerify(Ref<Column>, const ColumnSettings& settings) {
    const Outcome error = checkNumbers(settings);
    if (error != MessageId::None) return fail(error);
    return classFitsStorage(settings) ? MessageId::None : fail(MessageId::DataClassIncompatible);
}
Outcome ElementUpdate(Ref<Column> element, const ColumnSettings& settings) {
    return allOrNothing([&] {
        ColumnSetName(element, settings.name);
        store(element, settings);
        return MessageId::None;
    });
}

// ---- Deletion

void ColumnRemove(Ref<Column> column) {
    // Removes one column without checks or questions; ColumnDelete does those beforehand and also
    // finds the rest of an array.
    repaint(WindowsOfColumns);
    const Ref<Query> query = column->query;
    const Ref<ColumnName> name = column->boundTo;
    // First and last being equal means that no other column bears this name. Then the associations
    // of dimensions with it are deleted; those of other owners stay. If another column still has
    // the name, all of them stay.
    if (name && columnsNamed.first(name) == columnsNamed.last(name)) {
        // Gathered first, because deleting an association changes the list that is being walked.
        std::vector<Ref<Association>> ofDimensions;
        for (Ref<Association> association : associationsNaming.of(name))
            if (as<Dimension>(AssociationOwner(association))) ofDimensions.push_back(association);
        for (Ref<Association> association : ofDimensions) AssociationDelete(association, false);
    }
    tellNamers(column);
    if (query->timeArray > TimeArray::Off)
        for (Ref<Column> head : columnsOf.of(query))
            if (head->timeColumn == column) edit(head).timeColumn = nullptr;
    CalcRemove(column->calculation);
    // The order matters: the column leaves the index and its binding while its name is still
    // there, then the query's list, and the object itself goes last, after its deletion has been
    // noted.
    columnsByName.remove(column);
    bindColumn(column, true);
    columnsOf.remove(query, column);
    --edit(query).columnCount;
    ObjectNoteUpdate(column, UpdateAction::Delete);
    deleteObject(column);
}

Outcome ColumnDelete(Ref<Column> column, bool synchronizing) {
    return allOrNothing([=]() -> Outcome {
        std::vector<Ref<Column>> all{column};
        // An array is deleted as a whole, whichever of its columns was named. For a quarter array
        // that is the head and its three members. A member whose head isn't found goes alone.
        if (const Ref<Column> head = ColumnIsInArray(column) ? arrayHead(column) : Ref<Column>()) {
            all = {head};
            for (Ref<Column> member = ColumnFirstArrayMember(head); member; member = ColumnNextArrayMember(member))
                all.push_back(member);
        }
        // All columns are checked before the first one is removed, so the user answers while the
        // array is still complete.
        for (Ref<Column> each : all) {
            // A calculation in another column of the same array blocks the deletion as well, since
            // usedInCalculations leaves out just the column it is asked about.
            if (usedInCalculations(each)) {
                const bool fromModel = synchronizing && each->query->sourceType == SourceType::KelvaneQuery;
                return Outcome(fromModel ? MessageId::ColumnNeededByCalculation : MessageId::ColumnUsedInCalculation,
                               each->name.view());
            }
            for (Ref<Column> array : columnsOf.of(each->query))
                if (array->timeColumn == each) return MessageId::TimeArrayNeedsDateColumn;
            if (ColumnIsReferenced(each) != MessageId::None &&
                !userAgrees({MessageId::ColumnIsReferenced, each->name.view()}, each))
                return MessageId::Cancelled;
        }
        // Fetched before the loop, as the column is among those removed and can't be asked
        // afterwards.
        const Ref<Query> query = column->query;
        for (Ref<Column> each : all) ColumnRemove(each);
        if (query->timeArray > TimeArray::Off &&
            std::ranges::none_of(columnsOf.of(query), [](Ref<Column> c) { return c->timeArray > TimeArray::Off; }))
            QuerySetTimeArrayType(query, TimeArray::Off, 12);
        return MessageId::None;
    });
}

// ---- Attributes

Ref<Column> AttributeCreate(ObjectId id, Ref<Query> query, std::string_view name, ColumnOrigin origin) {
    // The name given here becomes the original name. The attribute's own name is still empty until
    // ColumnSetName or AttributeUpdate sets it.
    const Ref<Column> attribute = ColumnCreate(id, query, name, origin);
    if (attribute) edit(attribute).attribute = true;
    return attribute;
}
void AttributeListLink(Ref<Column> attribute, unsigned position) {
    ElementListLink(attribute, position);
}
Outcome AttributeDelete(Ref<Column> attribute) {
    // The query is reached through the attribute, so this has to come before the deletion.
    QuerySetSQLneedsSynch(attribute->query, false);
    return ColumnDelete(attribute);
}
std::string AttributeGetName(Ref<Column> attribute) {
    return ColumnGetName(attribute);
}
std::string AttributeRefName(Ref<Column> attribute) {
    return ColumnGetRefName(attribute);
}
void AttributeSetRefName(Ref<Column> attribute, std::string_view name) {
    ElementSetRefName(attribute, name);
}
void AttributeSetOrgName(Ref<Column> attribute, std::string_view name) {
    ElementSetOrgName(attribute, name);
}
std::string AttributeGetExp(Ref<Column> attribute) {
    return attribute ? attribute->expression.str() : std::string();
}
void AttributeSetExp(Ref<Column> attribute, std::string_view expression) {
    // An equal text is no change, so nothing is noted for it.
    if (attribute->expression.view() == expression) return;
    setText(edit(attribute).expression, expression);
    noteChanged(attribute);
}
void AttributeDeleteExp(Ref<Column> attribute) {
    AttributeSetExp(attribute, {});
}

namespace {

Outcome checkAttributeName(Ref<Column> attribute, std::string_view text) {
    const std::string name = NormalizeName(text);
    if (name.empty()) return MessageId::AttributeNameNeeded;
    TRY(checkCharacters(MessageId::AttributeNameHasCharacter, name));
    // The attribute's present name passes without the search below, even if another column has it
    // as its original name.
    if (attribute->name.view() == name) return MessageId::None;
    // A new name must be free among both the names and the original names of the query: if a
    // column was renamed from Net to Sales, an attribute can take neither.
    for (const Ref<Column> other :
         {QueryFindColumnByName(attribute->query, name), QueryFindColumnByOrgName(attribute->query, name)})
        if (other && other != attribute) return MessageId::AttributeNameTaken;
    return checkRename(attribute, name);
}

}  // namespace

Outcome AttributeVerify(Ref<Column> attribute, const AttributeSettings& settings) {
    const SuppressUpdates quiet;
    return guarded([&] {
        const Outcome error = checkAttributeName(attribute, settings.name);
        return error == MessageId::None ? ElementVerify(attribute, settings) : error;
    });
}

Outcome AttributeUpdate(Ref<Column> attribute, const AttributeSettings& settings) {
    return allOrNothing([&] {
        {
            // Updates are held back for this block, and the change is noted once after it, when
            // all the fields agree with each other.
            const SuppressUpdates quiet;
            ColumnSetName(attribute, settings.name);
            // Without a reference name of its own the attribute is referred to by its name.
            ColumnSetRefName(attribute, settings.referenceName.empty() ? settings.name : settings.referenceName);
            ColumnSetOrgName(attribute, {});
            store(attribute, settings);
            // An empty expression means that none was given, and the stored one stays;
            // AttributeDeleteExp is the way to clear it.
            if (!settings.expression.empty()) AttributeSetExp(attribute, settings.expression);
        }
        noteChanged(attribute);
        repaint({VisualKind::ColumnSheet, VisualKind::DimensionMap, VisualKind::CrossReferenceSheet});
        // The outcome of finishing the user's act becomes that of the whole update, so a failure
        // there counts as a failure of the change.
        return ApplicationFinishUserAct();
    });
}

}  // namespace engine
