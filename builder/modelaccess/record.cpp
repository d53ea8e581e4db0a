/*
 * Translates between the handles that callers hold and the engine's records, and works out the
 * kind and name of a record. A handle carries a model, a unique id and a record number: handle()
 * fills them in, find() leads back to the record or to null, and of() turns that null into an
 * exception. The members of LwObject at the end all pass through these, so a handle can outlast
 * its object and is checked at each use. Kinds are worked out anew from the record, never kept in
 * the handle.
 */
#include "builder/modelaccess/record.h"

#include "builder/engine/dimension/special.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/association.h"
#include "builder/modelaccess/list.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

using engine::as;
using engine::Object;
using engine::Ref;

// Null gives an empty handle, so the end of a chain, such as the parent of the topmost object,
// needs no check by the caller.
LwObject Record::handle(Ref<Object> object) {
    LwObject handle;
    if (!object) return handle;
    // Rates of currencies that the engine made in numbers get theirs when somebody asks for them.
    if (object->id == 0) check(engine::ObjectSetUniqueId(object, 0));
    // Read after the id has been given above, as find() compares this very value.
    handle.id_ = engine::ObjectUniqueId(object);
    handle.record_ = object.number;
    handle.model_ = access().model;
    return handle;
}

// The record number keeps its default, since there is no record left for it to point to.
LwObject Record::formerly(std::uint32_t id) {
    LwObject handle;
    handle.id_ = id;
    handle.model_ = access().model;
    return handle;
}

// The record number is a short cut and the id decides. A record may have been reused: when a
// handle has id 40 and record 7, but record 7 now holds id 52, the object is looked up by id 40
// instead.
Ref<Object> Record::find(const LwObject& handle) {
    // Ids count within one model only. Without this check a handle from another model could find
    // an unrelated object that happens to have the same id.
    if (!handle || handle.model_ != access().model) return {};
    const Ref<Object> record(handle.record_);
    if (engine::isA<Object>(record.number) && engine::ObjectUniqueId(record) == handle.id_) return record;
    return engine::UniqueObject(handle.id_);
}

// For callers that can't go on without the object; raise() throws, so null is never returned.
Ref<Object> Record::of(const LwObject& handle) {
    if (const Ref<Object> record = find(handle)) return record;
    raise(MessageId::ObjectNotFound);
}

// ---- Kinds

namespace {

ObjectType kindOfCategory(Ref<engine::Category> category) {
    switch (category->kind) {
        case engine::CategoryKind::Special:
            return engine::SpecialIsRelativeGroup(category) ? ObjectType::RelativeTimeCategory
                                                            : ObjectType::SpecialCategory;
        case engine::CategoryKind::Drill:
            // A drill category doesn't say itself whether it is one of dates; its dimension does.
            return engine::DimensionTime(category->dimension) ? ObjectType::DateDrillDown : ObjectType::DrillDown;
        default:
            return ObjectType::Category;
    }
}

ObjectType kindOfSource(Ref<engine::Source> source) {
    // Asked before the source type, which would otherwise put such a query under one of the kinds
    // below.
    if (engine::QueryIsFlarelQuery(as<engine::Query>(source))) return ObjectType::PackageQuery;
    switch (source->sourceType) {
        case SourceType::DelimitedWithNames:
        case SourceType::Delimited:
        case SourceType::PortableFile:
        case SourceType::FixedText:
        case SourceType::FixedTextWithoutLineEnds:
        case SourceType::Dictionary:
            return ObjectType::FileQuery;
        case SourceType::Package:
            return ObjectType::PackageSource;
        case SourceType::DataSource:
            return ObjectType::DefinitionQuery;
        case SourceType::LotusCrosstab:
        case SourceType::ExcelCrosstab:
            return ObjectType::CrosstabQuery;
        case SourceType::PackageRecord:
            return ObjectType::KelvaneModel;
        case SourceType::KelvaneQuery:
            return ObjectType::KelvaneQuery;
        case SourceType::None:
        case SourceType::ManualSql:
            return ObjectType::Source;
        // Types not named above count as databases, so a new type that is none needs a case of its
        // own.
        default:
            return ObjectType::DatabaseQuery;
    }
}

ObjectType kindOfColumn(Ref<engine::Column> column) {
    // Comes first: a package's column is an attribute even when it has a calculation.
    if (column->kind == engine::SourceKind::Package) return ObjectType::Attribute;
    // Either sign is enough, the calculation itself or an origin that says so.
    return column->calculation || column->origin == ColumnOrigin::Calculated ? ObjectType::CalculatedColumn
                                                                             : ObjectType::Column;
}

}  // namespace

ObjectType kindOf(Ref<Object> object) {
    if (!object) return ObjectType::None;
    // The application's record stands for the model. It is told by identity, before its type could
    // lead to the cast at the end.
    if (object == Ref<Object>(engine::ApplicationId())) return ObjectType::Model;
    switch (object->type) {
        case engine::ObjectType::Category:
            return kindOfCategory(as<engine::Category>(object));
        case engine::ObjectType::Query:
            return kindOfSource(as<engine::Source>(object));
        case engine::ObjectType::Dimension:
            return as<engine::Dimension>(object)->time ? ObjectType::DateDimension : ObjectType::Dimension;
        case engine::ObjectType::Column:
            return kindOfColumn(as<engine::Column>(object));
        case engine::ObjectType::Level:
            return engine::DimensionTime(as<engine::Level>(object)->dimension) ? ObjectType::DateLevel
                                                                               : ObjectType::Level;
        case engine::ObjectType::Measure:
            return as<engine::Measure>(object)->calculation ? ObjectType::CalculatedMeasure : ObjectType::Measure;
        case engine::ObjectType::Folder:
            return ObjectType::Folder;
        default:  // all others have the engine's own code
            // Holds only while both enumerations give the same numbers to the types that have no
            // case here.
            return static_cast<ObjectType>(object->type);
    }
}

std::string nameOf(Ref<Object> object) {
    if (!object) return {};
    if (object == Ref<Object>(engine::ApplicationId())) return engine::ApplicationGetName();
    switch (object->type) {
        case engine::ObjectType::Association:
            return engine::AssociationGetEffectiveLabel(as<engine::Association>(object));
        case engine::ObjectType::CalculationDefinition:
            return engine::CalcDefGetName(as<engine::CalculationDefinition>(object));
        case engine::ObjectType::CategorySet:
            return engine::CategorySetGetLabel(as<engine::CategorySet>(object));
        case engine::ObjectType::Currency:
            return as<engine::Currency>(object)->label.str();
        case engine::ObjectType::CurrencyTable:
        case engine::ObjectType::Filter:
        case engine::ObjectType::Folder:
            return object->name.str();
        default:
            // The types above have a label or name of their own to show; the general function
            // serves the rest.
            return engine::ObjectGetNameEx(object);
    }
}

// ---- Handles

bool LwObject::exists() const {
    return bool(Record::find(*this));
}
ObjectType LwObject::kind() const {
    // An empty handle has the kind None, but one whose object is gone throws. Ask exists() first
    // where that may happen.
    return *this ? kindOf(Record::of(*this)) : ObjectType::None;
}
std::string LwObject::name() const {
    return nameOf(Record::of(*this));
}
std::string LwObject::description() const {
    // Goes through the record although the handle has an id, so that a missing object throws
    // instead of seeming to have no description.
    return engine::UniqueDescription(engine::ObjectUniqueId(Record::of(*this)));
}
LwObject LwObject::parent() const {
    return Record::handle(engine::ObjectNextParent(Record::of(*this)));
}
ObjectList<LwObject> LwObject::members(ObjectType kind, Which which) const {
    return {*this, kind, which};
}

}  // namespace modelaccess
