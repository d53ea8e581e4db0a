// What user classes see of the dimensions and measures: never more than the classes above them.
#include <vector>

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "platform/result.h"

namespace engine {
namespace {

// No view at all counts as seeing everything, just like a view of all categories.
bool restricts(Ref<View> view) {
    return view && view->kind != ViewKind::AllCategories;
}
bool isOwn(Ref<View> view, Ref<UserClass> user) {
    return view && view->user == user;
}

// Null when the dimension has no view of this kind; share takes that as no view.
Ref<View> predefined(Ref<Dimension> dimension, ViewKind kind) {
    for (Ref<View> view : viewsOf.of(dimension))
        if (view->kind == kind) return view;
    return {};
}

// Shows the dimension through a view that others share, or through none.
void share(Ref<UserClass> user, Ref<Dimension> dimension, Ref<View> view) {
    const Ref<View> before = SubsetView(user->scope, dimension);
    if (before == view) return;
    // An own view serves this class alone, so it is removed when another takes its place. A shared
    // one stays for the others.
    if (isOwn(before, user)) ViewRemove(before);
    if (view) SubsetSetView(user->scope, view);
    noteChanged(user);
}

// Gives the class a view for itself, beginning as a copy.
Outcome makeOwn(Ref<UserClass> user, Ref<Dimension> dimension, Ref<View> from) {
    // An own view is kept with what it already holds and not copied again. Whoever wants a fresh
    // copy must first take the old one away, as revert does.
    if (isOwn(SubsetView(user->scope, dimension), user)) return MessageId::None;
    const Ref<View> view = ViewCreate(0, dimension, ViewKind::Custom);
    if (!view) return session().error;
    TRY(ViewSetUser(view, user));
    TRY(ViewListLink(view));
    // Just a custom view has its contents copied. From another kind, the new view stays as
    // ViewCreate made it.
    if (ViewType(from) == ViewKind::Custom) ViewCopyAll(from, view);
    SubsetSetView(user->scope, view);
    noteChanged(user);
    return MessageId::None;
}

// Takes over a view of the parent: what belongs to the parent alone is copied.
Outcome follow(Ref<UserClass> user, Ref<Dimension> dimension, Ref<View> parents) {
    // A view with a user belongs to that class alone and can't be shared; one without a user can
    // serve parent and child together.
    if (ViewUser(parents)) return makeOwn(user, dimension, parents);
    share(user, dimension, parents);
    return MessageId::None;
}

// Expects a parent's view that restricts; restrictByParent checks that before it calls.
Outcome restrictView(Ref<UserClass> user, Ref<Dimension> dimension, Ref<View> parents) {
    const Ref<View> view = SubsetView(user->scope, dimension);
    // Nothing is left to take when both use the same view or the class doesn't see the dimension
    // at all.
    if (view == parents || ViewType(view) == ViewKind::OmitDimension) return MessageId::None;
    // If the parent sees nothing, or the class has no limits yet, the parent's view is already the
    // right result and is taken over whole.
    if (parents->kind == ViewKind::OmitDimension || !restricts(view)) return follow(user, dimension, parents);
    // Both have limits here, so the result is what both allow. ViewRestrict changes a view in
    // place, so the class needs its own first, or others sharing the view would lose categories
    // too.
    TRY(makeOwn(user, dimension, view));
    // Read again, because makeOwn may have put a new view in place of the old one.
    return ViewRestrict(SubsetView(user->scope, dimension), parents);
}

// Takes from a class what its parent doesn't see.
Outcome restrictByParent(Ref<UserClass> user) {
    // Needs a parent; recomputeEffectiveViews skips classes without one.
    const Ref<Subset> above = user->parent->scope;
    for (Ref<SubsetDimension> entry : subsetDimensions.of(above))
        if (restricts(entry->view)) TRY(restrictView(user, entry->dimension, entry->view));
    for (Ref<SubsetMeasure> entry : subsetMeasures.of(above)) {
        // A measure is lost when the class includes it and the parent has an entry that doesn't.
        // Measures without an entry above are left alone.
        const bool isLost = entry->inclusion != MeasureInclusion::Yes &&
                            SubsetMeasureInclude(user->scope, entry->measure) == MeasureInclusion::Yes;
        if (!isLost) continue;
        SubsetSetMeasureInclude(user->scope, entry->measure, MeasureInclusion::No);
        referencedMeasuresChanged();  // others may need it
    }
    return MessageId::None;
}

// Direct children only; setView and revert reach deeper by calling themselves. The first failure
// ends the walk.
Outcome forSubClasses(Ref<UserClass> user, const std::function<Outcome(Ref<UserClass>)>& change) {
    for (Ref<UserClass> child : subClassesOf.of(user)) TRY(change(child));
    return MessageId::None;
}

Outcome setView(Ref<Dimension> dimension, Ref<View> shared, Ref<UserClass> user, ViewKind kind, bool withSubClasses) {
    const Ref<View> parents = user->parent ? SubsetView(user->parent->scope, dimension) : Ref<View>();
    // A class can't open again what its parent's view hides, so this is refused and not silently
    // narrowed later.
    if (kind == ViewKind::AllCategories && restricts(parents)) return MessageId::DimensionHiddenByAncestorView;
    if (kind == ViewKind::OmitDimension) TRY(BorgCheckUserViewOmit(dimension, user));
    if (kind == ViewKind::Custom) {
        // Begins from the parent's view and ignores the shared one.
        TRY(makeOwn(user, dimension, parents));
    } else {
        share(user, dimension, shared ? shared : predefined(dimension, kind));
    }
    if (!withSubClasses) return MessageId::None;
    // The class itself is done first, since each child looks at its parent's new view. Opening all
    // categories for a whole branch works because the parent is already open when the child is
    // checked.
    return forSubClasses(user, [=](Ref<UserClass> child) { return setView(dimension, shared, child, kind, true); });
}

Outcome revert(Ref<UserClass> user, Ref<Dimension> dimension, bool withSubClasses) {
    const Ref<View> parents = user->parent ? SubsetView(user->parent->scope, dimension) : Ref<View>();
    // Away with its own first, so that it becomes a fresh copy.
    share(user, dimension, predefined(dimension, ViewKind::AllCategories));
    // Without a parent, or with a parent that has no view here, the class keeps the view of all
    // categories.
    if (parents) TRY(follow(user, dimension, parents));
    if (!withSubClasses) return MessageId::None;
    return forSubClasses(user, [=](Ref<UserClass> child) { return revert(child, dimension, true); });
}

}  // namespace

Outcome UserSetEffectiveView(Ref<Dimension> dimension, Ref<View> view, Ref<UserClass> user, ViewKind kind,
                             bool withSubClasses) {
    return allOrNothing([=] {
        const Outcome error = setView(dimension, view, user, kind, withSubClasses);
        // Needed even without subclasses in the call: those below may now see more than this class
        // and must be narrowed.
        return error == MessageId::None ? recomputeEffectiveViews(user) : error;
    });
}

Outcome UserRevertToParentUser(Ref<UserClass> user, Ref<Dimension> dimension, bool withSubClasses) {
    return allOrNothing([=] {
        const Outcome error = revert(user, dimension, withSubClasses);
        return error == MessageId::None ? recomputeEffectiveViews(user) : error;
    });
}

Outcome recomputeEffectiveViews(Ref<UserClass> top) {
    return allOrNothing([top]() -> Outcome {
        std::vector<Ref<UserClass>> classes;
        if (top)
            classes.push_back(top);
        else
            for (Ref<UserClass> user : modelUserClasses.of(session().application))
                if (!user->parent) classes.push_back(user);
        // Parents first, so that one pass is enough.
        for (std::size_t i = 0; i < classes.size(); ++i) {
            // Copied and not held by reference, because adding children below can move the
            // vector's elements. With A above B and C, and B above D, the order is A, B, C, D, so
            // D is narrowed by a B that is already right.
            const Ref<UserClass> user = classes[i];
            if (user->parent) TRY(restrictByParent(user));
            for (Ref<UserClass> child : subClassesOf.of(user)) classes.push_back(child);
        }
        return MessageId::None;
    });
}

}  // namespace engine
