// Dialogs that choose something of a metadata package.
#pragma once

#include <optional>

#include "builder/modelaccess/packagebrowser.h"

class QWidget;

namespace windows {

using namespace modelaccess;

// An item of the package, from its folders. None: cancelled. Opens beside this control.
std::optional<PackageEntry> choosePackageItem(const LwDataSource& package, QWidget& beside);

// Filters of the package's other queries that this one could have, too.
std::vector<LwFilter> importableFilters(const LwDataSource& query);
LwFilter chooseFilter(const LwDataSource& query, QWidget* parent);  // empty: cancelled

}  // namespace windows
