// The category whose values another one shows.
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/treeedit.h"
#include "platform/result.h"

namespace engine {

// The side data flag spares most categories the lookup of a record. An id that leads to no
// category gives an empty result.
Ref<Category> CategoryShare(Ref<Category> category) {
    if (!category || !category->flags.hasSideData) return {};
    const Ref<Share> share = sideRecordOf<Share>(category->id);
    return share ? as<Category>(UniqueObject(share->with)) : Ref<Category>();
}

// Stricter than CategorySetShareCategory: the share must be another category, a special of the
// given dimension, and one that rolls up. The setter also takes ordinary categories, as sharing
// with an ancestor needs.
Outcome CategoryEditShareCategory(Ref<Category> category, Ref<Dimension> dimension, Ref<Category> share) {
    if (!share || share == category || share->dimension != dimension || share->kind != CategoryKind::Special)
        return fail(MessageId::ShareCategoryInvalid);
    return share->flags.rollup ? MessageId::None : fail(MessageId::ShareCategoryWithoutRollup);
}

namespace {

// The category at this level above one, itself included.
Ref<Category> ancestorAt(Ref<Category> category, Ref<Level> level) {
    // Goes up through every parent link, not just the first, and takes the first match in the
    // order of the parents.
    if (category->level == level) return category;
    for (Ref<CategoryLink> link : parentsOf.of(category))
        if (const Ref<Category> found = ancestorAt(link->parent, level)) return found;
    return {};
}

// Serves categories and levels alike. An id of 0 means no share and drops the record.
void storeShare(Ref<Object> object, ObjectId with) {
    if (with == 0)
        dropSideRecord<Share>(object->id);
    else
        edit(makeSideRecord<Share>(object->id)).with = with;
    noteChanged(object);
}

}  // namespace

Outcome CategorySetShareCategory(Ref<Category> category, Ref<Category> share) {
    return allOrNothing([=] {
        if (share == CategoryShare(category)) return MessageId::None;
        if (share && (share == category || share->dimension != category->dimension))
            return MessageId::ShareCategoryInvalid;
        storeShare(category, ObjectUniqueId(share));
        // Edited only when the mark is not set yet, so a target shared by many is written once.
        if (share && !share->flags.shareTarget) edit(share).flags.shareTarget = 1;
        return MessageId::None;
    });
}

// A category is its own match at its own level, and sharing with itself is refused just like
// having no ancestor there.
Outcome CategorySetShareLevel(Ref<Category> category, Ref<Level> level) {
    return allOrNothing([=] {
        const Ref<Category> share = ancestorAt(category, level);
        return share && share != category ? CategorySetShareCategory(category, share)
                                          : MessageId::ShareLevelNotAncestor;
    });
}

Outcome LevelSetShareCategory(Ref<Level> level, Ref<Category> share) {
    if (!level) return MessageId::None;
    if (share && share->dimension != level->dimension) return fail(MessageId::ShareLevelNotInDimension);
    for (Ref<Category> category : categoriesOf.of(level)) CategorySetShareCategory(category, share);
    storeShare(level, ObjectUniqueId(share));
    return MessageId::None;
}

// Each category shares with its own ancestor at the other level, so members of one level can end
// up with different shares. A single category without such an ancestor undoes them all. The level
// keeps the other level's id, from which inheritShare serves further categories.
Outcome LevelSetShareLevel(Ref<Level> level, Ref<Level> other) {
    if (!level || !other) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        for (Ref<Category> category : categoriesOf.of(level)) TRY(CategorySetShareLevel(category, other));
        storeShare(level, other->id);
        return MessageId::None;
    });
}

// The id may name a level or a category. A level stands for the category's ancestor there, 0 takes
// the share away, and an id that names neither is refused.
Outcome setShare(Ref<Category> category, ObjectId share) {
    const Ref<Object> object = UniqueObject(share);
    if (const Ref<Level> level = as<Level>(object)) return CategorySetShareLevel(category, level);
    if (share != 0 && !as<Category>(object)) return fail(MessageId::ShareCategoryInvalid);
    return CategorySetShareCategory(category, as<Category>(object));
}

Outcome setShare(Ref<Level> level, ObjectId share) {
    const Ref<Object> object = UniqueObject(share);
    if (const Ref<Level> other = as<Level>(object)) return LevelSetShareLevel(level, other);
    return LevelSetShareCategory(level, as<Category>(object));
}

// When the level shares with another level, the ancestor is searched through the parents, so the
// category has to be linked below its parent before this is called.
Outcome inheritShare(Ref<Category> category) {
    const ObjectId share = LevelShareUniqueId(category->level);
    return share == 0 ? MessageId::None : setShare(category, share);
}

}  // namespace engine
