// Associations one by one. The edit copies of their owners have them all in a list, too.
#pragma once

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/packagebrowser.h"

namespace modelaccess {

// Of a dimension, level, measure or currency table.
Edit<LwAssociation> newAssociation(const LwObject& owner);
std::vector<AssociationRole> associationRoles(const LwObject& owner);  // those that it can have
std::vector<AssociationRole> associationRoles(ObjectType owner);       // of one that isn't in the model yet

// The one that binds its owner to a column of this source; empty when none does.
LwAssociation findAssociation(const LwObject& owner, const LwDataSource& source, AssociationRole role);

// The columns to choose from for another association: those of the sources that the given ones name, each name once;
// without any, of all sources but packages.
std::vector<LwColumn> associationColumns(const LwObject& owner, const std::vector<Association>& present);
std::vector<LwColumn> associationColumns(const LwModel& model, const std::vector<Association>& present);
// The same for items of the model's package: those of the folder that has the first one given. None without such, or
// while the package isn't open.
std::vector<PackageEntry> associationItems(const LwModel& model, const std::vector<Association>& present);

}  // namespace modelaccess
