// Statuses in a view follow from the top: a category has its own status where its parents let it be seen.
#include <algorithm>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {
namespace {

bool isOwn(ViewStatus status) {
    return status == ViewStatus::Summarized || status >= ViewStatus::Filtered;
}

// What its parents imply for a category in this view. One that is reached on any drill path is seen.
ViewStatus fromParents(Ref<View> view, Ref<Category> category) {
    ViewStatus implied = category->parents || category == view->apex ? ViewStatus::Shown : ViewStatus::Excluded;
    bool first = true;
    for (Ref<CategoryLink> link : parentsOf.of(category)) {
        if (!CategoryPrimary(link->parent) && CategoryPrimary(category)) continue;
        const ViewStatus one = inheritedStatus(CategoryViewStatus(link->parent, view->index));
        if (one == ViewStatus::Shown) return one;
        if (std::exchange(first, false)) implied = one;
    }
    return implied;
}

void settle(Ref<View> view, Ref<Category> category) {
    const ViewStatus before = CategoryViewStatus(category, view->index);
    ViewStatus now = fromParents(view, category);
    if (category == view->apex && category->parents)
        now = ViewStatus::Apex;
    else if (now == ViewStatus::Shown && isOwn(before))
        now = before;
    if (now == before) return;
    CategoryViewSetStatus(category, view->index, now);
    DiagramObserver::categoryChanged(category);
}

}  // namespace

MessageId ViewInheritCategoryStatus(Ref<View> view, Ref<Category> category) {
    if (view->kind != ViewKind::Custom) return MessageId::None;
    settle(view, category);
    TreeWalk walk(category);
    while (const Ref<Category> below = walk.next()) settle(view, below);
    return MessageId::None;
}

MessageId ViewSetApex(Ref<View> view, Ref<Category> apex) {
    if (!view || CategoryClipped(apex) || CategorySuppressed(apex)) return MessageId::None;
    if (apex && !CategoryPrimary(apex)) return fail(MessageId::SpecialAsApex);
    if (!apex) apex = view->dimension->root;
    if (apex->dimension != view->dimension || apex == view->apex) return MessageId::None;
    edit(view).apex = apex;
    noteChanged(view);
    return ViewInheritCategoryStatus(view, view->dimension->root);
}

}  // namespace engine
