/*
 * Fills one local registry by letting each folder's function add to it in turn, then returns it by
 * value. The order of the calls matters: a later function can take the place of what an earlier
 * one added, so the plain kinds go in first.
 */
#include "builder/windows/kinds.h"

namespace windows {

Registry allKinds() {
    Registry registry;
    addPlainKinds(registry);
    addTrees(registry);
    addDimensionMap(registry);
    addRuns(registry);
    addRecovery(registry);
    addTools(registry);
    addFind(registry);
    addHelp(registry);
    addDimensionSheets(registry);
    addCategorySheets(registry);
    addDateWizard(registry);
    addMeasureSheets(registry);
    addCubeSheets(registry);
    addChecks(registry);
    addCubeStatus(registry);
    addModelSheet(registry);
    addPreferences(registry);
    addCurrencies(registry);
    addUserClassSheets(registry);
    addUserClassBrowser(registry);
    addCategoryView(registry);
    addSourceSheets(registry);
    addSignOnSheet(registry);
    addColumnDialogs(registry);
    addModelWizard(registry);
    addExplorer(registry);
    addPackageSheets(registry);
    return registry;
}

}  // namespace windows
