/*
 * Holds the texts for roles and types, and decides whether a new or changed association may join
 * those already in its role. The decision compares types and names, and for two columns also looks
 * both names up in the model's sources.
 */
#include "builder/windows/sheets/shared/associations.h"

#include <algorithm>

#include "builder/document/objectlists.h"

namespace windows {
namespace {

struct RoleTexts {
    const char* name;
    const char* caption;
};
// By AssociationRole.
constexpr RoleTexts Roles[] = {
    {"", ""},
    {"Source", "Source association"},
    {"Label", "Label association"},
    {"Description", "Description association"},
    {"Short name", "Short name association"},
    {"Category code", "Category code association"},
    {"Order by", "Order By association"},
    {"Rate", "Rate association"},
    {"Country code", "Country Code association"},
    {"Date", "Date association"},
    {"Drill Through", "Drill Through association"},
};

// Stands in the message where the model has no package source to name.
constexpr char NoPackage[] = "Framewell";

}  // namespace

// The role's number is the index into the table, so a new role needs its row there at the same
// place.
const char* roleName(AssociationRole role) {
    return Roles[static_cast<std::size_t>(role)].name;
}
const char* roleCaption(AssociationRole role) {
    return Roles[static_cast<std::size_t>(role)].caption;
}
const char* typeName(AssociationType type) {
    return type == AssociationType::PackageItem ? "Subject-Attribute" : "Column";
}
std::string nameOf(const Association& association) {
    return association.label.empty() ? association.reference : association.label;
}

Outcome canStandBeside(const LwModel& model, const std::vector<Association>& others, const Association& wanted) {
    if (wanted.role == AssociationRole::DrillThrough && !others.empty()) return MessageId::OneDrillThroughAssociation;
    const std::string role = roleName(wanted.role), name = nameOf(wanted);
    for (const Association& other : others) {
        const std::string taken = nameOf(other);
        // An unnamed association, or one of the other type, is no obstacle.
        if (taken.empty() || other.type != wanted.type) continue;
        if (wanted.type == AssociationType::PackageItem) {
            const LwDataSource package = document::packageSource(model);
            return {MessageId::SecondAssociationFromSource, role, package ? package.name() : NoPackage};
        }
        if (taken == name) return {MessageId::SecondAssociationNamed, role, name};
        // Different names still collide when one source has both: with Region and Area in the same
        // source the second is refused, while in two separate sources both may stand. The package
        // source is passed over, as only columns get this far.
        for (const LwDataSource& source : model.sources())
            if (source.kind() != ObjectType::PackageSource && source.columns().find(name) &&
                source.columns().find(taken))
                return {MessageId::SecondAssociationFromSource, role, source.name()};
    }
    return MessageId::None;
}

}  // namespace windows
