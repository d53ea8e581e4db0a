/*
 * Makes, names, orders and deletes the views of a dimension. A view comes from ViewCreate, which
 * picks its index, and then goes through ViewListLink, which puts it in the dimension's list; new
 * indexes and names are checked against the views in that list. ViewDelete asks the user and calls
 * ViewRemove, which clears the statuses kept under the index and lets dropView detach and delete
 * the record. For a null view, the name, index and statuses are those of a view that shows
 * everything.
 */
#include "builder/engine/dimension/view.h"

#include <bitset>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/family.h"

namespace engine {
namespace {

// Views 0 and 1 are the predefined ones, so a dimension has room for 10000 custom views.
constexpr unsigned FirstCustom = 2, LastCustom = 10001;

// Calls visit(entry) for what shows the dimension through this view.
template <class Visit>
void forEachUse(Ref<View> view, Visit visit) {
    // A view is used through the dimension entries of the model's subsets, so each of them has to
    // be looked at.
    for (Ref<Subset> subset : modelSubsets.of(session().application))
        for (Ref<SubsetDimension> entry : subsetDimensions.of(subset))
            if (entry->view == view) visit(entry);
}

void repaintViews(std::initializer_list<VisualKind> kinds, Paint paint) {
    for (const VisualKind kind : kinds) ChangeScope::repaint(kind, paint);
}

}  // namespace

std::string ViewGetName(Ref<View> view) {
    return view ? view->name.str() : language::LoadStringT(MessageId::AllCategoriesView);
}
ViewKind ViewType(Ref<View> view) {
    return view ? view->kind : ViewKind::None;
}
Ref<Dimension> ViewDimension(Ref<View> view) {
    return view ? view->dimension : Ref<Dimension>();
}
Ref<Category> ViewApex(Ref<View> view) {
    return view ? view->apex : Ref<Category>();
}
Ref<UserClass> ViewUser(Ref<View> view) {
    return view ? view->user : Ref<UserClass>();
}
unsigned ViewIndex(Ref<View> view) {
    return view ? view->index : 0;
}
// Without a view the answer is Shown even for a category that is suppressed or clipped in the
// dimension itself; CategoryViewStatus with index 0 would report that.
ViewStatus ViewCategoryStatus(Ref<View> view, Ref<Category> category) {
    return view ? CategoryViewStatus(category, view->index) : ViewStatus::Shown;
}
ViewStatus ViewLevelStatus(Ref<View> view, Ref<Level> level) {
    return view ? LevelViewStatus(level, view->index) : ViewStatus::Shown;
}

// A custom view gets the lowest free index: with 2, 3 and 5 taken, it is 4. Only listed views
// count as taken, so link a new view with ViewListLink before making the next one, or both get the
// same index.
Ref<View> ViewCreate(ObjectId id, Ref<Dimension> dimension, ViewKind kind) {
    if (!dimension) return {};
    return madeOrNothing<View>([=](Ref<View>& made) -> Outcome {
        unsigned index = kind == ViewKind::OmitDimension ? 1 : 0;
        if (kind == ViewKind::Custom) {
            // One bit for each value of the 16-bit index, so that set() stays in range whatever a
            // view holds.
            std::bitset<1 << 16> taken;
            for (Ref<View> view : viewsOf.of(dimension)) taken.set(view->index);
            for (index = FirstCustom; index <= LastCustom && taken.test(index);) ++index;
            if (index > LastCustom) return MessageId::TooManyUserClasses;
        }
        made = createObject<View>(ObjectType::View, id);
        if (!made) return session().error;
        View& fields = edit(made);
        fields.kind = kind;
        fields.index = static_cast<std::uint16_t>(index);
        fields.dimension = dimension;
        fields.apex = dimension->root;
        noteChanged(made);
        repaintViews({VisualKind::Diagram, VisualKind::DiagramList}, Paint::NameChanged);
        return MessageId::None;
    });
}

// Places a view by its kind: all categories first, omit dimension right after it, views of user
// classes at the end. The position counts only for other custom views. The user class must be set
// before this call, since that decides the place.
Outcome ViewListLink(Ref<View> view, unsigned position) {
    if (!view) return MessageId::None;
    const Ref<Dimension> dimension = view->dimension;
    Ref<View> after;
    if (view->kind == ViewKind::OmitDimension) {
        const Ref<View> first = viewsOf.first(dimension);
        if (ViewType(first) == ViewKind::AllCategories) after = first;
    } else if (view->kind == ViewKind::Custom && view->user) {
        after = viewsOf.last(dimension);
    } else if (view->kind == ViewKind::Custom) {
        // Views of user classes come last.
        if (position < 2) position = LastPosition;
        // Going back from the end over the views of user classes finds the last one that has none.
        // If there is no such view, the new one becomes the first.
        if (position >= LastPosition)
            for (after = viewsOf.last(dimension); after && after->user;) after = viewsOf.previous(dimension, after);
        else
            for (Ref<View> other : viewsOf.of(dimension)) {
                // The position is the number of views to leave in front. With all categories, omit
                // dimension, A and B in the list, position 3 puts the view between A and B; a
                // position that is too high ends before the first view of a user class.
                if (other->user || position == 0) break;
                --position;
                after = other;
            }
    }
    if (after)
        viewsOf.addAfter(dimension, after, view);
    else
        viewsOf.addFirst(dimension, view);
    ObjectNoteUpdate(view, UpdateAction::ViewList);
    repaintViews({VisualKind::CubeSheet, VisualKind::ViewList}, Paint::StructureChanged);
    return MessageId::None;
}

// Takes the view out and links it again, so ViewListLink's rules hold: a view of a user class ends
// up last whatever the position. Places 0 and 1 belong to the predefined views.
Outcome ViewListMove(Ref<View> view, unsigned position) {
    if (!view) return MessageId::None;
    if (position < 2 || view->kind != ViewKind::Custom) return fail(MessageId::CannotMovePredefinedView);
    viewsOf.remove(view->dimension, view);
    ViewListLink(view, position);
    return MessageId::None;
}

// A predefined view takes its name from the language texts and ignores the one given; other views
// may not use these two names. Names are unique within one dimension only.
Outcome ViewSetName(Ref<View> view, std::string_view text) {
    if (!view) return MessageId::None;
    std::string name = NormalizeName(text);
    for (const auto& [kind, reserved] : {std::pair(ViewKind::AllCategories, MessageId::AllCategoriesView),
                                         std::pair(ViewKind::OmitDimension, MessageId::OmitDimensionView)}) {
        const std::string own = language::LoadStringT(reserved);
        if (view->kind == kind)
            name = own;
        else if (name == own)
            return fail(MessageId::ViewNameTaken);
    }
    // Comes before the test for an empty name, so setting the same name again succeeds and notes
    // no change.
    if (view->name.view() == name) return MessageId::None;
    if (name.empty()) return fail(MessageId::ViewNameNeeded);
    // Names are kept as tags: a text without a tag can't be the name of another view, and the loop
    // compares tags instead of texts.
    if (const Tag known = findTag(name))
        for (Ref<View> other : viewsOf.of(view->dimension))
            if (other != view && other->name == known) return fail(MessageId::ViewNameTaken);
    changeName(view, &View::name, name,
               {VisualKind::CubeSheet, VisualKind::Diagram, VisualKind::DiagramList, VisualKind::DimensionSheet,
                VisualKind::ViewList});
    return MessageId::None;
}

// Ties the view to a user class and names it after that class. Without a user it only takes the
// mark away, and it refuses when the view is tied already.
Outcome ViewSetUser(Ref<View> view, Ref<UserClass> user) {
    if (!view) return MessageId::None;
    if (!user) {
        if (view->user) return fail(MessageId::NotAllowedInUserView);
        ViewSetUserMark(view, false);
        return MessageId::None;
    }
    const std::string name =
        TagShorten(user->name.str() + language::LoadStringT(MessageId::UserViewSuffix), LongestName);
    // The name is set first, so a name that is refused leaves the view untied. Only a taken name
    // gets a second try, with a unique variant.
    Outcome error = ViewSetName(view, name);
    if (error == MessageId::ViewNameTaken) error = ViewSetName(view, TagMakeUniqueName(name));
    if (error != MessageId::None) return error;
    edit(view).user = user;
    edit(view).userView = false;
    return MessageId::None;
}

void ViewSetUserMark(Ref<View> view, bool mark) {
    if (!view) return;
    // The mark stands for a class still to be tied, so a view that has its class can't carry it.
    edit(view).userView = mark && !view->user;
}

Outcome ViewDelete(Ref<View> view) {
    if (!view) return MessageId::None;
    if (view->kind != ViewKind::Custom) return fail(MessageId::CannotDeletePredefinedView);
    bool refused = false;
    // Asks once for each use until the first answer other than Yes; after that, no more questions
    // come. Nothing has been changed at this point.
    forEachUse(view, [&](Ref<SubsetDimension>) {
        refused = refused || Message_PutMessage(MessageId::DeleteUsedView, view, Answer::Yes) != Answer::Yes;
    });
    if (refused) return fail(MessageId::SilentCancel);
    return allOrNothing([view]() -> Outcome {
        ViewRemove(view);
        // Who saw the dimension through it sees all categories now, but never more than the classes above. An import
        // sees to that at its end.
        return session().batchSpecifications ? MessageId::None : recomputeEffectiveViews();
    });
}

// The order matters: statuses are cleared while the index is still known, and the views below are
// collected while the subsets still point to this view. Only after dropView can the views below be
// worked out without it.
void ViewRemove(Ref<View> view) {
    if (!view) return;
    // The next view with this index starts without statuses.
    const Ref<Dimension> dimension = view->dimension;
    if (view->index >= FirstCustom) {
        // One StatusChange serves categories and levels alike, so each different set of statuses
        // is worked out once. Objects without statuses are skipped, as they show in every custom
        // view already.
        StatusChange clear(view->index, [](ViewStatus) { return ViewStatus::Shown; });
        TreeWalk walk(dimension->root);
        for (Ref<Category> category = dimension->root; category; category = walk.next())
            if (category->statuses) clear.apply(category);
        for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
            if (level->statuses) clear.apply(level);
    }
    const std::vector<Ref<View>> below = viewsBelow(view);
    dropView(view);
    // Classes below are no longer held back by this one.
    for (const Ref<View> one : below) ViewInheritCategoryStatus(one, dimension->root);
}

// Leaves the statuses in the categories, so a caller that keeps the dimension must clear them
// first. The record is deleted last, because the observer, the list and the noted update still
// need it.
void dropView(Ref<View> view) {
    const Ref<Dimension> dimension = view->dimension;
    tellLeaves(view);
    forEachUse(view, [&](Ref<SubsetDimension> entry) { edit(entry).view = viewsOf.first(dimension); });
    DiagramObserver::viewDeleted(view);
    viewsOf.remove(dimension, view);
    ObjectNoteUpdate(view, UpdateAction::Delete);
    noteChanged(dimension);
    repaintViews({VisualKind::CubeSheet, VisualKind::DiagramList, VisualKind::DimensionSheet, VisualKind::ViewList},
                 Paint::StructureChanged);
    deleteObject(view);
}

Ref<Visual> ViewLWCreate() {
    return windowOf(VisualKind::ViewList);
}
void ViewLWDelete(Ref<Visual> list) {
    removeWindow(list);
}

}  // namespace engine
