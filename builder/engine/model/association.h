// Associations bind a dimension, level, measure or currency table to a source column by the column's name.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct ColumnName;

struct Association : Object {
    AssociationRole role = AssociationRole::None;
    AssociationType kind = AssociationType::None;
    Tag label;
    ObjectId owner = 0;
    ObjectId context = 0;
    Tag reference;            // the name of the column
    Ref<ColumnName> boundTo;  // see columnname.h
    Links<Association> sameReference;
    Links<Association> links;  // the owner's associations
    RECORD(Association, Object, role, kind, label, owner, context, reference, boundTo, sameReference, links)
};
inline constexpr List associationsOf{&AssociationBlock::associations, &Association::links};

// The roles that an owner of this type can have, as bits: role - 1.
std::uint32_t AssociationGetRole(ObjectType owner);

// `withoutId`: for a passing association that no other object names.
Ref<Association> AssociationCreate(ObjectId id, Ref<Object> owner, AssociationType type, AssociationRole role,
                                   bool withoutId = false);
// Drops it and tells its owner. `recheck`: the owner is checked again.
Outcome AssociationDelete(Ref<Association> association, bool recheck);

Ref<Object> AssociationOwner(Ref<Association> association);
Ref<Object> AssociationContext(Ref<Association> association);
AssociationRole AssociationRoleOf(Ref<Association> association);  // Source for none
AssociationType AssociationTypeOf(Ref<Association> association);  // Column for none
void AssociationSetRole(Ref<Association> association, AssociationRole role);
void AssociationSetType(Ref<Association> association, AssociationType type);
void AssociationSetContext(Ref<Association> association, Ref<Object> context);
std::string AssociationGetObjectReferenceName(Ref<Association> association);
void AssociationSetObjectReferenceName(Ref<Association> association, std::string_view name);
std::string AssociationGetLabel(Ref<Association> association);
std::string AssociationGetEffectiveLabel(Ref<Association> association);  // the reference name when there is no label
// The drill path that an order-by association of a level really orders: its own, if the level lies on it, else the
// level's first. For all others the context.
Ref<Object> AssociationCorrectOrderByContext(Ref<Association> association, Ref<Object> context);

struct AssociationSettings {
    Ref<Object> context;
    std::string reference, label;
};
Outcome AssociationVerify(const AssociationSettings& settings);
// `fromImport`: the owner is checked at once, whose answer is returned.
Outcome AssociationUpdate(Ref<Association> association, const AssociationSettings& settings, bool fromImport);
// Takes over what another one has; with `textsOnly` its label and reference name.
void AssociationCopy(Ref<Association> to, Ref<Association> from, bool textsOnly);

// What two associations have in common.
enum AssociationMatch : std::uint32_t {
    NothingMatches = 2,
    LabelMatches = 4,
    OwnerMatches = 32,
    ReferenceMatches = 0x48,
    ContextMatches = 16,
    OrderByMatches = 128,
    RoleMatches = 144,
    TypeMatches = 256,
};
std::uint32_t AssociationCompare(Ref<Association> a, Ref<Association> b);

// The associations of one object in turn, of one role and type or of all; and those of the whole model.
Ref<Association> UniqueNextAssociationFiltered(ObjectId owner, Ref<Association> previous,
                                               AssociationRole role = AssociationRole::None,
                                               AssociationType type = AssociationType::None);
Ref<Association> ApplicationNextAssociation(Ref<Association> previous);
void UniqueLinkAssociation(ObjectId owner, Ref<Association> association);
void UniqueRemoveAssociation(ObjectId owner, Ref<Association> association);

}  // namespace engine
