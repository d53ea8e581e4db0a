// What all objects of a model share: the head of their records, and the rare data that the model keeps beside them by
// unique id.
#pragma once

#include <cstdint>

#include "platform/recordstore/index.h"
#include "platform/recordstore/list.h"

namespace engine {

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
    Ref<Object> owner;
    Ref<Item> item;
    Ref<ObjectCalculation> calculations;
    Ref<ObjectReference> references;
    RECORD(CalculationBlock, SideRecord, owner, item, calculations, references)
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

}  // namespace engine
