// What all objects of a model share: the head of their records, and the rare data that the model keeps beside them by
// unique id.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "builder/engine/model/codes.h"
#include "builder/language/outcome.h"
#include "platform/recordstore/index.h"
#include "platform/recordstore/list.h"

namespace engine {

using language::MessageId;
using language::Outcome;
using recordstore::as;
using recordstore::drop;
using recordstore::edit;
using recordstore::findTag;
using recordstore::Index;
using recordstore::internTag;
using recordstore::isA;
using recordstore::Key;
using recordstore::Links;
using recordstore::List;
using recordstore::make;
using recordstore::Number;
using recordstore::Ref;
using recordstore::releaseTag;
using recordstore::Savepoint;
using recordstore::setTag;
using recordstore::setText;
using recordstore::Tag;
using recordstore::Text;

using ObjectId = std::uint32_t;
inline constexpr ObjectId RootId = 1;

// Places in a list as the create and move functions take them: 0 first, LastPosition last, else after the member
// before.
inline constexpr unsigned LastPosition = 32000;
template <class Head, class Member>
void addAt(const List<Head, Member>& list, Ref<std::type_identity_t<Head>> owner,
           Ref<std::type_identity_t<Member>> member, unsigned position) {
    Ref<Member> place;
    if (position < 31001)
        for (Ref<Member> other : list.of(owner)) {
            if (position-- == 0) break;
            place = other;
        }
    else
        place = list.last(owner);
    place ? list.addAfter(owner, place, member) : list.addFirst(owner, member);
}

enum class ObjectType : std::uint8_t {
    None,
    Association,
    CalculationDefinition,
    CategorySet,
    Category,
    CubeDefinition,  // cube or cube group
    CurrencyTable,
    Currency,
    ConversionRate,
    Query,  // also a package source
    SignOn,
    Dimension,
    Column,
    Filter,
    Folder,
    Level,
    Measure,
    UserClass,
    View,
};
inline constexpr int ObjectTypes = 19;

// The head of every object's record. Records that extend it begin in its last three bytes.
struct Object {
    ObjectId id = 0;
    Tag name;
    ObjectType type = ObjectType::None;
    ROOT_RECORD(Object, id, name, type)
};
inline const Index<Object> objectsById([](Ref<Object> object) { return Key(0, object->id); });

// Rare data of an object, found by its id.
struct SideRecord {
    ObjectId object = 0;
    ROOT_RECORD(SideRecord, object)
};

struct Description : SideRecord {
    Text text;
    RECORD(Description, SideRecord, text)
};
struct ObjectTag : SideRecord {  // a second name: the short name of a category, level or measure
    Tag tag;
    RECORD(ObjectTag, SideRecord, tag)
};
struct Share : SideRecord {
    ObjectId with = 0;
    Tag code;
    RECORD(Share, SideRecord, with, code)
};
struct Partition : SideRecord {
    std::uint16_t number = 0;
    Links<Partition> links;  // the model's partitions in ascending order of the number
    RECORD(Partition, SideRecord, number, links)
};
struct OrphanReference : SideRecord {
    Ref<Object> orphans;
    static constexpr std::string_view DanglingFields[] = {"orphans"};  // older programs deleted them without a word
    RECORD(OrphanReference, SideRecord, orphans)
};

struct Allocation {
    ObjectId object = 0;
    ObjectId measure = 0;
    std::uint8_t kind = 0;
    ObjectId by = 0;  // the measure or object that kind 4 allocates by
    Links<Allocation> links;
    ROOT_RECORD(Allocation, object, measure, kind, by, links)
};
struct AllocationBlock : SideRecord {
    Ref<Allocation> allocations;
    RECORD(AllocationBlock, SideRecord, allocations)
};
inline constexpr List allocationsOf{&AllocationBlock::allocations, &Allocation::links};

struct Calculation;
struct Item;
struct ObjectCalculation {  // a calculation that stands in an object
    ObjectId object = 0;
    ObjectId owner = 0;
    Ref<Calculation> calculation;
    Links<ObjectCalculation> links;
    ROOT_RECORD(ObjectCalculation, object, owner, calculation, links)
};
struct ObjectReference {
    ObjectId object = 0;
    Links<ObjectReference> links;
    ROOT_RECORD(ObjectReference, object, links)
};
struct CalculationBlock : SideRecord {  // of a category set, category or level
    Ref<Object> owner;                  // the definition that made a calculated category
    Ref<Item> item;
    Ref<ObjectCalculation> calculations;  // of a calculated category
    Ref<ObjectReference> references;      // the objects whose calculations name this one, and the sets that hold it
    Tag format;                           // of a calculated category's values: "format~decimals"
    RECORD(CalculationBlock, SideRecord, owner, item, calculations, references, format)
};
inline constexpr List calculationsOf{&CalculationBlock::calculations, &ObjectCalculation::links};
inline constexpr List calculationReferencesOf{&CalculationBlock::references, &ObjectReference::links};

struct Association;
struct AssociationBlock : SideRecord {
    Ref<Association> associations;
    RECORD(AssociationBlock, SideRecord, associations)
};

// One for each kind of side record.
template <class T>
inline const Index<T> sideRecords([](Ref<T> record) { return Key(0, record->object); });

// A named report that is defined for an object, and the levels and dimensions that limit its drill-through.
struct Report {
    ObjectId object = 0;
    Tag name;
    Tag description;
    Links<Report> links;
    ROOT_RECORD(Report, object, name, description, links)
};
struct DrillThroughLimit {
    Ref<Report> report;
    ObjectId object = 0;
    Links<DrillThroughLimit> links;
    ROOT_RECORD(DrillThroughLimit, report, object, links)
};

// ---- Names

inline constexpr std::size_t LongestName = 255;  // in bytes

// A name as it is kept: without blanks at its end, and cut to 255 bytes at a character.
std::string NormalizeName(std::string_view text);
// Double quotes become single ones in a text that holds both: the model's text format has no other way to write it.
std::string ReplaceDoublequotes(std::string_view text);

Tag TagStore(std::string_view text);  // null for an empty name
void TagRemove(Tag tag);
Tag TagAddReference(Tag tag);
// Names a field of a record that is being edited. False when it has this name already.
bool TagUpdate(Tag& field, std::string_view text);
std::string TagGetValue(Tag tag);
bool TagEquals(Tag tag, std::string_view text);
// The name itself when no tag has it, else with "~" and a number at its end.
std::string TagMakeUniqueName(std::string_view base);
std::string TagShorten(std::string_view text, std::size_t bytes);

// ---- Ids

// Draws the next id; 0 when there is none left, with the session's error set.
ObjectId ObjectCreateUniqueId();
ObjectId ObjectUniqueId(Ref<Object> object);  // 0 for none
Ref<Object> UniqueObject(ObjectId id);        // null when no object has it
void ObjectSetType(Ref<Object> object, ObjectType type);
// Gives an object an id; 0 draws one if it has none. When it fails, the object keeps the one it had.
Outcome ObjectSetUniqueId(Ref<Object> object, ObjectId id = 0);
void ObjectRemoveUniqueId(Ref<Object> object);
// All objects of the model one by one.
Ref<Object> ObjectNextObject(Ref<Object> previous);

// A new object with its name and id, as every family creates them. Null when there is no id, with the session's error.
template <class T>
Ref<T> createObject(ObjectType type, ObjectId id, std::string_view name = {}) {
    const Ref<T> object = make<T>();
    edit(object).type = type;
    TagUpdate(edit(object).name, name);
    if (ObjectSetUniqueId(object, id) == MessageId::None) return object;
    drop(object);
    return {};
}
// Drops the record with its id and all that the model keeps beside it.
void deleteObject(Ref<Object> object);

// ---- By type: what the families answer

// The parents one by one; only categories and levels have more than one.
Ref<Object> ObjectNextParent(Ref<Object> object, Ref<Object> previous = {});
std::string ObjectGetNameEx(Ref<Object> object);
void ObjectSetNameEx(Ref<Object> object, std::string_view name);
Outcome ObjectEditNameEx(Ref<Object> owner, Ref<Object> object, std::string_view name);

// ---- Beside the objects

template <class T>
Ref<T> sideRecordOf(ObjectId object) {
    return sideRecords<T>.find({0, object});
}
// Tells a category that something lies beside it, so that deleting an ordinary one needs no search.
void markSideData(ObjectId object);
// The object's record, made when it is missing.
template <class T>
Ref<T> makeSideRecord(ObjectId object) {
    if (const Ref<T> known = sideRecordOf<T>(object)) return known;
    const Ref<T> record = make<T>();
    edit(record).object = object;
    sideRecords<T>.add(record);
    markSideData(object);
    return record;
}
template <class T>
void dropSideRecord(ObjectId object) {
    if (const Ref<T> record = sideRecordOf<T>(object)) {
        sideRecords<T>.remove(record);
        drop(record);
    }
}

std::string UniqueDescription(ObjectId object);
// At most 3,999 bytes, with CR LF at its line ends; an empty one is removed. True when the stored text changed.
bool UniqueSetDescription(ObjectId object, std::string_view text);

std::string UniqueGetTag(ObjectId object);  // the short name
bool UniqueSetTag(ObjectId object, std::string_view text);

std::uint16_t UniquePartition(ObjectId object);
void UniqueSetPartition(ObjectId object, std::uint16_t number);

// Reports of an object. A name is given once.
Ref<Report> ObjectAddReport(Ref<Object> object, std::string_view name, std::string_view description);
Ref<Report> ObjectFindReportByName(Ref<Object> object, std::string_view name);
Ref<Report> ObjectNextReport(Ref<Object> object, Ref<Report> previous);
void ObjectUpdateReport(Ref<Report> report, std::string_view name, std::string_view description);
std::string ObjectReportGetReportName(Ref<Report> report);
std::string ObjectReportGetDescription(Ref<Report> report);
void ObjectRemoveReport(Ref<Report> report);
// Levels and dimensions can limit a report's drill-through, each once.
Outcome ObjectReportCreateDrillThruLimit(Ref<Report> report, Ref<Object> object);
Ref<DrillThroughLimit> ObjectReportFindDrillThruLimit(Ref<Report> report, Ref<Object> object);
void ObjectReportDeleteDrillThruLimit(Ref<Report> report, Ref<Object> object);

}  // namespace engine
