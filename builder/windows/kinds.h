// One function for each folder of views, sheets or dialogs: it tells the registry what the folder brings. Add yours
// here and call it in kinds.cpp, behind those whose place it takes.
#pragma once

#include "builder/windows/shell/registry.h"

namespace windows {

void addPlainKinds(Registry& registry);
void addTrees(Registry& registry);
void addDimensionMap(Registry& registry);
void addRuns(Registry& registry);
void addRecovery(Registry& registry);
void addTools(Registry& registry);
void addFind(Registry& registry);
void addHelp(Registry& registry);
void addDimensionSheets(Registry& registry);
void addCategorySheets(Registry& registry);
void addDateWizard(Registry& registry);
void addMeasureSheets(Registry& registry);
void addCubeSheets(Registry& registry);
void addChecks(Registry& registry);
void addCubeStatus(Registry& registry);
void addModelSheet(Registry& registry);
void addPreferences(Registry& registry);
void addCurrencies(Registry& registry);
void addUserClassSheets(Registry& registry);
void addUserClassBrowser(Registry& registry);
void addCategoryView(Registry& registry);
void addSourceSheets(Registry& registry);
void addSignOnSheet(Registry& registry);
void addColumnDialogs(Registry& registry);
void addModelWizard(Registry& registry);
void addExplorer(Registry& registry);
void addPackageSheets(Registry& registry);

}  // namespace windows
