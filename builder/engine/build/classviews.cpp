/*
 * Tells which categories a user class doesn't see in a dimension, and which classes matter for a
 * cube. A ClassView takes index and apex from the class's custom view; without one the index stays
 * 0 and nothing is left out.
 */
#include "builder/engine/build/classviews.h"

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/session/session.h"

namespace engine {

ClassView::ClassView(Ref<UserClass> user, Ref<Dimension> dimension) {
    const Ref<View> view = SubsetView(UserScope(user), dimension);
    if (!view || ViewType(view) != ViewKind::Custom) return;
    index = ViewIndex(view);
    apex = ViewApex(view);
}

bool ClassView::leavesOut(Ref<Category> category) const {
    const ViewStatus status = CategoryViewStatus(category, index);
    // Categories above the apex are not left out even if the view excludes them, as the way to the
    // apex leads through them.
    return index != 0 && (status == ViewStatus::Excluded || status == ViewStatus::Filtered) &&
           !(apex && CategoryIsDescendentOf(apex, category));
}

std::vector<Ref<UserClass>> userClassesOf(Ref<CubeDefinition> cube) {
    cube = cubeOfUsers(cube);
    std::vector<Ref<UserClass>> classes;
    // Going through the classes rather than the references yields each class once, however many
    // references match it.
    for (const Ref<UserClass> user : modelUserClasses.of(session().application)) {
        bool named = false;
        for (Ref<UserReference> reference; (reference = CubyNextUserRef(cube, reference));)
            named |= userIsBelow(user, reference->user) || userIsBelow(reference->user, user);
        if (named) classes.push_back(user);
    }
    return classes;
}

}  // namespace engine
