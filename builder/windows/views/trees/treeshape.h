// What a tree of model objects shows: one table row for each view.
#pragma once

#include <vector>

#include "builder/modelaccess/model.h"
#include "builder/windows/shell/commands.h"

namespace windows {

using namespace modelaccess;

// An object at its place. The same user class can stand below several cubes: `owner` tells which one is meant.
struct TreeRow {
    LwObject object{};
    LwObject owner{};  // none where the object stands only once
};

struct TreeShape {
    ObjectType inserted;        // what Insert makes while nothing is selected
    language::MessageId title;  // on paper, with the model's name
    std::vector<TreeRow> (*top)(const LwModel& model);
    std::vector<TreeRow> (*below)(const TreeRow& row) = nullptr;  // none: a list
    bool (*isOpenable)(const TreeRow& row) = nullptr;             // whether anything is below; none: that is looked up
    std::vector<int> menu{};                                      // the view's own commands
    bool viewer = false;                                          // the data source viewer can stand beside it
    bool takesBelowAll = false;                                   // drops below all rows go to the end
    std::vector<std::string> headings{};                          // of a second column, which holds states
    std::string (*state)(const LwObject& object) = nullptr;
};

extern const TreeShape cubeTree, measureTree, sourceTree, signOnList, userClassTree, categoryTree;
// What a user class sees of a dimension, if only that it sees all of it.
LwView viewOf(const LwUserClass& userClass, const LwDimension& dimension);

// For the pane beside the diagram: dimensions with their views, and what user classes see of them.
extern const TreeShape dimensionTree, userClassViewTree;

}  // namespace windows
