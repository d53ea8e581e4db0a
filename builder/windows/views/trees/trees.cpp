/*
 * Registers the tree views and the command that inserts a measure folder. One class, ObjectTree,
 * serves all the views; what sets them apart is the TreeShape that each factory hands to it. A
 * view's entry joins its texts and places with that factory and, for all but the categories, a
 * condition on the document.
 */
#include "builder/windows/views/trees/trees.h"

#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/views/map/levelcommands.h"
#include "builder/windows/views/trees/objecttree.h"

namespace windows {
namespace {

constexpr desktop::Command table[] = {
    {InsertMeasureFolder, "Insert Measure &Folder...", "Inserts a folder for measures."},
};

// The folder isn't in the model yet when it is handed over: insertObject() gets the unfinished
// edit and takes it from there.
void insertMeasureFolder(BuilderWindow& window) {
    Edit<LwMeasure> folder = window.document().model().newMeasure();
    folder->folder = true;
    insertObject(window, std::move(folder), ObjectType::Measure);
}

// The factory holds the shape by reference, and so does the tree it makes. Pass only shapes that
// live as long as the program, never a temporary.
auto viewOf(const TreeShape& shape) {
    return [&shape](Document& document) -> ModelView* { return new ObjectTree(document, shape); };
}
bool always(const Document&) {
    return true;
}

}  // namespace

void addTrees(Registry& registry) {
    // The places are parts of the window: left, top, width, height. In the first set the map fills
    // the upper half, and sources, measures, cubes and user classes take a quarter of the width
    // each below it: 4 × 0.25 = 1.
    const ViewKind kinds[] = {
        {DimensionMapView,
         "Dimension Map",
         "dimension",
         {{0, 0, 1, 0.5f}, {0, 0, 0.75f, 0.5f}},
         viewOf(dimensionTree),
         always},
        {SourcesView,
         "Data Sources",
         "data-source",
         {{0, 0.5f, 0.25f, 0.5f}, {0, 0.5f, 0.75f, 0.5f}},
         viewOf(sourceTree),
         always},
        {MeasuresView,
         "Measures",
         "measure",
         {{0.25f, 0.5f, 0.25f, 0.5f}, {0.75f, 0, 0.25f, 0.5f}},
         viewOf(measureTree),
         always},
        {CubesView,
         "Dimvaults",
         "cube",
         {{0.5f, 0.5f, 0.25f, 0.5f}, {0.75f, 0.5f, 0.25f, 0.5f}},
         viewOf(cubeTree),
         always},
        {CategoriesView,
         "Categories",
         "category",
         {{0.125f, 0.125f, 0.75f, 0.75f}, {0.125f, 0.125f, 0.75f, 0.75f}},
         viewOf(categoryTree)},
        {UserClassesView,
         "User Classes",
         "system-users",
         {{0.75f, 0.5f, 0.25f, 0.5f}, {0.625f, 0.25f, 0.25f, 0.5f}},
         viewOf(userClassTree),
         [](const Document& document) { return bool(document.model().rootUserClass()); }},
        {SignOnsView,
         "Signons",
         "object-locked",
         {{0.625f, 0.25f, 0.25f, 0.5f}, {0.375f, 0.25f, 0.25f, 0.5f}},
         viewOf(signOnList),
         [](const Document& document) { return !document.model().signOns().empty(); }},
    };
    for (const ViewKind& kind : kinds) registry.add(kind);
    registry.add(table);
    // The table gives the command its text, this gives it its action; the two belong together
    // through the same id.
    registry.add(ModelCommand{.id = InsertMeasureFolder, .run = insertMeasureFolder});
}

}  // namespace windows
