/*
 * Creates, finds and offers associations between an owner in the model and its data. The
 * specialization near the top tells the edit machinery how an association is read, written and
 * split into fields; a new one is made by the function handed to the edit, from the values chosen
 * there. Searches resolve handles to engine records, while the lists of columns and package items
 * come from the model's sources.
 */
#include "builder/modelaccess/association.h"

#include <algorithm>
#include <set>

#include "builder/engine/dimension/level.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/ownedlists.h"
#include "builder/modelaccess/packages.h"

namespace modelaccess {

template <>
struct EditedKind<LwAssociation> : StoredWith<readAssociation, writeAssociation, Touches::Categories> {
    static const Fields<Association> fields;
};

namespace {

using S = Association;
using Maker = FieldMaker<S, engine::Association, S>;

}  // namespace

const std::vector<Maker::Row> EditedKind<LwAssociation>::fields{
    Maker::field("AssociationRole", &S::role, &S::role), Maker::field("AssociationType", &S::type, &S::type),
    Maker::field("Label", &S::label, &S::label),         Maker::field("", &S::reference, &S::reference),
    Maker::field("Context", &S::context, &S::context),   Maker::field("Description", &S::description, &S::description),
};

// Has to follow the specialization above, which the instantiated members use.
template class Edit<LwAssociation>;

Edit<LwAssociation> newAssociation(const LwObject& owner) {
    // The result is dropped: the call is there to refuse an unusable handle at once, not at the
    // end of the edit.
    Record::of(owner);
    // The owner is captured by value, since the edit outlives this call, and is resolved again
    // when the association is made.
    return EditState::begin<LwAssociation>([owner](const Association& chosen) -> engine::Ref<engine::Object> {
        engine::Ref<engine::Association> made;
        const Outcome error = makeAssociation(Record::of(owner), chosen, made);
        if (error != MessageId::None) raise(error);
        return made;
    });
}

std::vector<AssociationRole> associationRoles(const LwObject& owner) {
    Record::of(owner);
    return associationRoles(owner.kind());
}

std::vector<AssociationRole> associationRoles(ObjectType owner) {
    const engine::ObjectType type = LwLevel::holds(owner)           ? engine::ObjectType::Level
                                    : LwDimension::holds(owner)     ? engine::ObjectType::Dimension
                                    : LwMeasure::holds(owner)       ? engine::ObjectType::Measure
                                    : LwCurrencyTable::holds(owner) ? engine::ObjectType::CurrencyTable
                                                                    : engine::ObjectType::None;
    const std::uint32_t mask = engine::AssociationGetRole(type);
    std::vector<AssociationRole> roles;
    // Bit n stands for the role with the value n + 1: a mask of 5, with bits 0 and 2, gives the
    // roles 1 and 3. DrillThrough is the highest role looked for, so one added after it needs a
    // new bound.
    for (unsigned bit = 0; bit < static_cast<unsigned>(AssociationRole::DrillThrough); ++bit)
        if (mask >> bit & 1) roles.push_back(static_cast<AssociationRole>(bit + 1));
    return roles;
}

LwAssociation findAssociation(const LwObject& owner, const LwDataSource& source, AssociationRole role) {
    const engine::Ref<engine::Object> record = Record::of(owner);
    const engine::Ref<engine::Source> from = recordOf<engine::Source>(source);
    // For a record of another type the cast gives nothing, and find isn't called. That is why the
    // four lookups below can be listed without asking first what the owner is.
    const auto found = [&](auto find, auto bound) -> engine::Ref<engine::Association> {
        return bound ? find(bound, from, role) : engine::Ref<engine::Association>();
    };
    for (const engine::Ref<engine::Association> one :
         {found(engine::DimensionGetAssociationforDataSource, engine::as<engine::Dimension>(record)),
          found(engine::LevelGetAssociationforDataSource, engine::as<engine::Level>(record)),
          found(engine::MeasureGetAssociationforDataSource, engine::as<engine::Measure>(record)),
          found(engine::CurrencyTableGetAssociationforDataSource, engine::as<engine::CurrencyTable>(record))})
        if (one) return handleOf<LwAssociation>(one);
    return {};
}

std::vector<LwColumn> associationColumns(const LwObject& owner, const std::vector<Association>& present) {
    Record::of(owner);
    // The owner only has to be valid; the columns come from the whole open model.
    return associationColumns(LwModel(Record::handle(engine::Ref<engine::Object>(engine::ApplicationId()))), present);
}

std::vector<LwColumn> associationColumns(const LwModel& model, const std::vector<Association>& present) {
    // An association names its column by the reference, or by the label when the reference is
    // empty.
    const auto isNamed = [&](const LwColumn& column) {
        return std::ranges::any_of(present, [&](const Association& one) {
            return column.name() == (one.reference.empty() ? one.label : one.reference);
        });
    };
    // near takes the columns of sources that have a named one. With Orders (Id, Date) and
    // Customers (Id, Name), a given Date leads to Id and Date; a given Id matches both sources and
    // leads to Id, Date and Name.
    std::vector<LwColumn> all, near;
    std::set<std::string> names;
    for (const LwDataSource& source : model.sources()) {
        if (source.kind() == ObjectType::PackageSource || source.kind() == ObjectType::PackageQuery) continue;
        const std::vector<LwColumn> columns = source.columns().all();
        all.insert(all.end(), columns.begin(), columns.end());
        if (std::ranges::none_of(columns, isNamed)) continue;
        for (const LwColumn& column : columns)
            if (names.insert(column.name()).second) near.push_back(column);
    }
    // Given names that match no column lead to all as well. A name can occur there more than once,
    // as only near is filtered.
    return near.empty() ? all : near;
}

std::vector<PackageEntry> associationItems(const LwModel& model, const std::vector<Association>& present) {
    // Only the first package item counts, and below only the first package source that is open.
    const auto item = std::ranges::find(present, AssociationType::PackageItem, &Association::type);
    if (item == present.end()) return {};
    for (const LwDataSource& source : model.sources())
        if (source.kind() == ObjectType::PackageSource && isOpen(source))
            return PackageBrowser(source).itemsBeside(item->reference);
    return {};
}

}  // namespace modelaccess
