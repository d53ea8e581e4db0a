// The tree of a dimension: its roots, drill paths and categories.
#pragma once

#include "builder/engine/dimension/tree.h"
#include "builder/engine/text/objects.h"

namespace engine {

// The root and the drill path to which statements belong that name none; made when the file hasn't given them.
Ref<Category> rootInHand(Reader& reader);
Ref<Category> drillPathInHand(Reader& reader);
// Puts a category below a further parent.
Outcome joinCategory(Ref<Category> category, Ref<Category> parent);
// Makes what every dimension has and the file hasn't given: root, drill path and predefined views.
Outcome completeDimension(Ref<Dimension> dimension);

void writeCategoryProperties(Writer& writer, StatementForm form, Ref<Category> category);
// The root, its drill paths with their levels, and all categories, parents first; each once.
void writeTree(Writer& writer, StatementForm form, Ref<Dimension> dimension);

// Statements for what the order of the tree's statements doesn't tell: how drill paths, and the children of categories
// on further paths, follow each other. Nothing for most dimensions.
void writeOrders(Writer& writer, StatementForm form, Ref<Dimension> dimension);
// The same for the drill paths of one root.
void writePathOrder(Writer& writer, StatementForm form, Ref<Category> root);

}  // namespace engine
