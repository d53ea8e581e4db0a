/*
 * Keeps the associations that tie an owner to a source column: makes and deletes them, changes
 * their fields, compares them and walks through them. The associations of one owner hang in a list
 * on an AssociationBlock, a side record found by the owner's id; linking makes the block on
 * demand, and unlinking its last member drops it. The setters write through change or changeName,
 * which note the change, and then inform the owner's family through tellOwner. The family supplies
 * the hooks checkSource, associationChanged and removeAssociation; one that isn't set is skipped.
 */
#include "builder/engine/model/association.h"

#include "builder/engine/model/application.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/session/family.h"

namespace engine {
namespace {

// Role number 1 gives 1 and number 3 gives 4. Number 0 would shift by a count out of range, which
// a constant expression refuses to compile.
constexpr std::uint32_t bit(AssociationRole role) {
    return 1u << (static_cast<unsigned>(role) - 1);
}

constexpr std::uint32_t SourceRole = bit(AssociationRole::Source);
constexpr std::uint32_t LevelRoles = SourceRole | bit(AssociationRole::Label) | bit(AssociationRole::Description) |
                                     bit(AssociationRole::Tag) | bit(AssociationRole::CategoryCode) |
                                     bit(AssociationRole::OrderBy) | bit(AssociationRole::DrillThrough);
constexpr std::uint32_t CurrencyRoles = bit(AssociationRole::Label) | bit(AssociationRole::Rate) |
                                        bit(AssociationRole::CountryCode) | bit(AssociationRole::CurrencyDate);

// An owner that is gone, or whose family has no check, passes with None.
Outcome checkOwner(Ref<Object> owner) {
    const auto& checkSource = familyOf(owner).checkSource;
    return owner && checkSource ? checkSource(owner) : MessageId::None;
}

// Its owner's family may have to follow.
void tellOwner(Ref<Association> association) {
    const Ref<Object> owner = UniqueObject(association->owner);
    const auto& changed = familyOf(owner).associationChanged;
    if (owner && changed) changed(owner, association);
}

}  // namespace

std::uint32_t AssociationGetRole(ObjectType owner) {
    switch (owner) {
        case ObjectType::CurrencyTable:
            return CurrencyRoles;
        case ObjectType::Dimension:
        case ObjectType::Measure:
            return SourceRole;
        case ObjectType::Level:
            return LevelRoles;
        default:
            return 0;
    }
}

// A null result means that the object could not be made; the session is then marked to back out
// and nothing is linked. The owner itself must exist, as its id is read unchecked.
Ref<Association> AssociationCreate(ObjectId id, Ref<Object> owner, AssociationType type, AssociationRole role,
                                   bool withoutId) {
    Ref<Association> association;
    if (withoutId) {
        association = make<Association>();
        // createObject is given the type, plain make is not, so it is set by hand here.
        edit(association).type = ObjectType::Association;
    } else {
        association = createObject<Association>(ObjectType::Association, id);
    }
    if (!association) {
        session().backOut = true;
        return {};
    }
    // Kind and role must stand before the link is made, because linking tells the owner's family,
    // which may read them.
    edit(association).kind = type;
    edit(association).role = role;
    UniqueLinkAssociation(owner->id, association);
    return association;
}

// The owner is fetched first, as it is needed after the association is gone. The family's
// removeAssociation runs while the association is still in the list, and unlinking then also calls
// associationChanged. For a level the deletion is noted after removeAssociation, for other owners
// before it. Only a level is checked again.
Outcome AssociationDelete(Ref<Association> association, bool recheck) {
    const Ref<Object> owner = AssociationOwner(association);
    const bool ofLevel = owner && owner->type == ObjectType::Level;
    if (!ofLevel) ObjectNoteUpdate(association, UpdateAction::Delete);
    if (const auto& remove = familyOf(owner).removeAssociation; owner && remove) remove(owner, association);
    if (ofLevel) ObjectNoteUpdate(association, UpdateAction::Delete);
    UniqueRemoveAssociation(association->owner, association);
    deleteObject(association);
    return recheck && ofLevel ? checkOwner(owner) : MessageId::None;
}

Ref<Object> AssociationOwner(Ref<Association> association) {
    return association ? UniqueObject(association->owner) : Ref<Object>();
}
Ref<Object> AssociationContext(Ref<Association> association) {
    return association ? UniqueObject(association->context) : Ref<Object>();
}
AssociationRole AssociationRoleOf(Ref<Association> association) {
    return association ? association->role : AssociationRole::Source;
}
AssociationType AssociationTypeOf(Ref<Association> association) {
    return association ? association->kind : AssociationType::Column;
}

void AssociationSetRole(Ref<Association> association, AssociationRole role) {
    if (change(association, &Association::role, role)) tellOwner(association);
}
void AssociationSetType(Ref<Association> association, AssociationType type) {
    if (change(association, &Association::kind, type)) tellOwner(association);
}
void AssociationSetContext(Ref<Association> association, Ref<Object> context) {
    // The correction depends on the role, so an order-by association needs its role set before its
    // context.
    context = AssociationCorrectOrderByContext(association, context);
    if (change(association, &Association::context, ObjectUniqueId(context))) tellOwner(association);
}

std::string AssociationGetObjectReferenceName(Ref<Association> association) {
    return association ? association->reference.str() : std::string();
}
void AssociationSetObjectReferenceName(Ref<Association> association, std::string_view name) {
    if (!changeName(association, &Association::reference, name)) return;
    // Binding goes by the name, so it must follow the change of name and come before the owner
    // looks at the association.
    bindAssociation(association);
    tellOwner(association);
}
std::string AssociationGetLabel(Ref<Association> association) {
    return association ? association->label.str() : std::string();
}
std::string AssociationGetEffectiveLabel(Ref<Association> association) {
    const std::string label = AssociationGetLabel(association);
    return label.empty() ? AssociationGetObjectReferenceName(association) : label;
}

// A level on paths A and B keeps context B, but a null context or a path C becomes A, the first
// membership. A level that lies on no path keeps the context as given.
Ref<Object> AssociationCorrectOrderByContext(Ref<Association> association, Ref<Object> context) {
    const Ref<Level> level = as<Level>(AssociationOwner(association));
    if (association->role != AssociationRole::OrderBy || !level) return context;
    for (Ref<DrillMembership> drill : membershipsOf.of(level))
        if (context && drill->drillPath.number == context.number) return context;
    const Ref<DrillMembership> first = membershipsOf.first(level);
    return first ? Ref<Object>(first->drillPath) : context;
}

Outcome AssociationVerify(const AssociationSettings&) {
    return MessageId::None;
}

Outcome AssociationUpdate(Ref<Association> association, const AssociationSettings& settings, bool fromImport) {
    // A package item without a label takes its reference name as the label.
    const bool named = association->kind == AssociationType::PackageItem && settings.label.empty();
    AssociationSetContext(association, settings.context);
    AssociationSetObjectReferenceName(association, settings.reference);
    // A change of the label alone is noted but doesn't reach associationChanged, unlike the two
    // setters above.
    changeName(association, &Association::label, named ? settings.reference : settings.label);
    if (!fromImport) return MessageId::None;
    const Ref<Object> owner = AssociationOwner(association);
    const bool ofLevel = owner && owner->type == ObjectType::Level;
    return ofLevel || association->role == AssociationRole::Source ? checkOwner(owner) : MessageId::None;
}

// Writes the fields directly, so neither change nor changeName notes anything here. The owner's
// family hears of the copy only when the owner differs: the old one on removal, the new one on
// linking.
void AssociationCopy(Ref<Association> to, Ref<Association> from, bool textsOnly) {
    Association& fields = edit(to);
    setTag(fields.label, from->label);
    setTag(fields.reference, from->reference);
    bindAssociation(to);
    if (textsOnly) return;
    fields.role = from->role;
    fields.kind = from->kind;
    fields.context = from->context;
    if (fields.owner == from->owner) return;
    UniqueRemoveAssociation(fields.owner, to);
    UniqueLinkAssociation(from->owner, to);
}

// Gives a mask: the same owner and label alone give 32 | 4 = 36, and nothing in common gives 2
// rather than 0. Some values share bits: RoleMatches, 144, contains OrderByMatches, 128, and
// ContextMatches, 16.
std::uint32_t AssociationCompare(Ref<Association> a, Ref<Association> b) {
    std::uint32_t match = 0;
    if (a->owner == b->owner) match |= OwnerMatches;
    if (a->context == b->context) match |= ContextMatches;
    if (a->role == b->role) match |= a->role == AssociationRole::OrderBy ? OrderByMatches : RoleMatches;
    if (a->kind == b->kind) match |= TypeMatches;
    if (a->label == b->label) match |= LabelMatches;
    if (a->reference == b->reference) match |= ReferenceMatches;
    return match == 0 ? std::uint32_t{NothingMatches} : match;
}

// A null previous starts at the front, and None for role or type lets all through. An owner
// without associations has no block, which ends the walk at once.
Ref<Association> UniqueNextAssociationFiltered(ObjectId owner, Ref<Association> previous, AssociationRole role,
                                               AssociationType type) {
    const Ref<AssociationBlock> block = sideRecordOf<AssociationBlock>(owner);
    if (!block) return {};
    const auto wanted = [&](Ref<Association> a) {
        return (role == AssociationRole::None || a->role == role) && (type == AssociationType::None || a->kind == type);
    };
    do previous = associationsOf.next(block, previous);
    while (previous && !wanted(previous));
    return previous;
}

// Goes on within the block of the previous one's owner, then to the next block that has members.
// With a null previous the block is null too, so the search starts at the first block of the
// store. The order is thus that of the blocks, not of the model's lists.
Ref<Association> ApplicationNextAssociation(Ref<Association> previous) {
    if (!session().application) return {};
    Ref<AssociationBlock> block;
    if (previous) {
        block = sideRecordOf<AssociationBlock>(previous->owner);
        if (const auto next = associationsOf.next(block, previous)) return next;
    }
    while ((block = recordstore::nextRecord(block)))
        if (!associationsOf.empty(block)) return associationsOf.first(block);
    return {};
}

void UniqueLinkAssociation(ObjectId owner, Ref<Association> association) {
    // tellOwner finds the owner through this field, so it must be set first.
    edit(association).owner = owner;
    associationsOf.addLast(makeSideRecord<AssociationBlock>(owner), association);
    tellOwner(association);
}

// The association keeps its owner's id, by which tellOwner still reaches the owner it has just
// left. Without a block nothing happens and nobody is told.
void UniqueRemoveAssociation(ObjectId owner, Ref<Association> association) {
    const Ref<AssociationBlock> block = sideRecordOf<AssociationBlock>(owner);
    if (!block) return;
    associationsOf.remove(block, association);
    if (associationsOf.empty(block)) dropSideRecord<AssociationBlock>(owner);
    tellOwner(association);
}

}  // namespace engine
