// Small dimensions for tests.
#pragma once

#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/association.h"
#include "builder/engine/testhost/testmodel.h"

namespace engine {

// A level at the end of a path (the first one of the dimension), fed by a column of its own name.
inline Ref<Level> addLevel(Ref<Dimension> dimension, std::string_view name, Ref<Category> path = {}) {
    const Ref<Level> level = LevelCreateAfterInDrill(0, path ? path : RootNextMapDrill(dimension->root, {}));
    if (!level) return {};
    LevelSetName(level, name);
    const Ref<Association> column = AssociationCreate(0, level, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(column, name);
    return level;
}

inline Ref<Dimension> makeDimension(std::string_view name, std::initializer_list<const char*> levels = {}) {
    const Ref<Dimension> dimension = DimensionCreate();
    DimensionSetName(dimension, name);
    if (DimensionListLink(dimension) != MessageId::None) return {};
    for (const char* level : levels) addLevel(dimension, level);
    return dimension;
}

inline Ref<Level> level(Ref<Dimension> dimension, std::string_view name) {
    return DimensionFindLevelByName(dimension, name);
}
inline Ref<Category> category(Ref<Dimension> dimension, std::string_view code) {
    return DimensionFindCategoryByCatCode(dimension, code);
}

// "East(Boston New York) West(Dallas)": all below a category, by label or code.
inline std::string treeOf(Ref<Category> top) {
    std::string text;
    for (Ref<CategoryLink> link; (link = ParentNextKidRef(top, link));) {
        if (!text.empty()) text += ' ';
        text += CategoryGetLabelOrCode(link->child);
        if (const std::string below = treeOf(link->child); !below.empty()) text += '(' + below + ')';
    }
    return text;
}

}  // namespace engine
