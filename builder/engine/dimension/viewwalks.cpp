// What a view shows. A status that the user gave to a category is its own; from it follows what all below get, so that
// each change sets one status and then settles the categories below, parents first.
#include <algorithm>
#include <array>
#include <optional>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "platform/result.h"

namespace engine {
namespace {

// The order of ViewStatus counts here: every value from Filtered upward is taken as own, and
// Summarized is named by itself. A new status that only follows from others must therefore be
// declared before Filtered.
bool isOwn(ViewStatus status) {
    return status == ViewStatus::Summarized || status >= ViewStatus::Filtered;
}
// Apart from Shown, what is not own was derived from the apex, the parents or the view above. The
// user cannot toggle such a status; it is settled again or left alone.
bool follows(ViewStatus status) {
    return status != ViewStatus::Shown && !isOwn(status);
}

// ---- User classes

Ref<View> viewOf(Ref<UserClass> user, Ref<Dimension> dimension) {
    // The result is empty without a class, for a class without a scope, and for a scope that has
    // no entry for the dimension.
    if (user && user->scope)
        for (Ref<SubsetDimension> entry : subsetDimensions.of(user->scope))
            if (entry->dimension == dimension) return entry->view;
    return {};
}

// Asks only the direct parent class. The result is empty for a view that belongs to no class and
// where the parent class has no custom view; settling then narrows nothing.
Ref<View> parentView(Ref<View> view) {
    const Ref<View> parent = view->user ? viewOf(view->user->parent, view->dimension) : Ref<View>();
    return ViewType(parent) == ViewKind::Custom ? parent : Ref<View>();
}

// Goes one class level down. Deeper views are reached because the visitors call this again for the
// view they were given. The view itself must be settled before, since settling a sub view reads
// the statuses of the view above it.
template <class Visit>
Outcome forEachSubView(Ref<View> view, Visit visit) {
    for (const Ref<View> below : viewsBelow(view)) TRY(visit(below));
    return MessageId::None;
}

// What is left when a class above leaves this of a category, and the class itself that.
ViewStatus narrower(ViewStatus own, ViewStatus above) {
    // A higher number hides more. The numbers stand at the enum's own values, as do the places of
    // Settling::changes_, so both arrays have to grow or be reordered together with ViewStatus.
    static constexpr std::array<int, 8> Hides{0, 0, 4, 2, 3, 4, 1, 3};  // by ViewStatus
    const auto are = [=](ViewStatus a, ViewStatus b) { return own == a && above == b; };
    // One shows only the category, the other one only what is below.
    if (are(ViewStatus::Suppressed, ViewStatus::Summarized) || are(ViewStatus::Summarized, ViewStatus::Suppressed))
        return ViewStatus::Cloaked;
    // On equal numbers the own status stays: 3 above against 3 of its own returns own, while 4
    // above against 2 of its own returns above.
    return Hides[static_cast<std::size_t>(above)] > Hides[static_cast<std::size_t>(own)] ? above : own;
}

// ---- Settling

class Settling {
  public:
    // Whether the view covers the whole dimension is found out once, here. A new apex must
    // therefore be in place before a Settling is made, as in setApex and ViewRestrict.
    explicit Settling(Ref<View> view)
        : view_(view), above_(parentView(view)), wholeDimension_(view->apex == view->dimension->root) {}

    // Gives a category a status of its own, or Shown to end one, and all below it what follows.
    void set(Ref<Category> category, ViewStatus own) {
        // True for each change of a drill category's status, whether the path opens or closes. It
        // has to be read before store() overwrites the old status.
        const bool pathOpens =
            category->kind == CategoryKind::Drill && statusIn(category->statuses, view_->index) != own;
        // What is stored here is a proposal: settle() reads it back, keeps it only where the
        // parents imply nothing else, and narrows it by the view above. Storing Shown thus ends an
        // own status and lets the derived one take its place.
        store(category, own);
        // What hangs on other paths may also lie on this one.
        settleFrom(pathOpens ? CategoryParent(category) : category);
    }
    bool changed() const { return changed_; }

    void settleFrom(Ref<Category> top) {
        settle(top);
        if (top->kind == CategoryKind::Root)
            // Path by path: where paths meet, the last one finds all parents settled.
            for (Ref<CategoryLink> link : childrenOf.of(top->part)) settleFrom(link->child);
        else
            settleBelow(top);
    }

  private:
    void settleBelow(Ref<Category> top) {
        if (!top->part) return;
        for (Ref<CategoryLink> link : childrenOf.of(top->part)) {
            const Ref<Category> child = link->child;
            // Members of specials are settled in their hierarchy.
            if (!CategoryPrimary(top) && CategoryPrimary(child)) continue;
            // settle() stands first so that it runs for each child, also for one that has nothing
            // below. A child that keeps its status is still entered when it has a part, because
            // the categories below it may have to change all the same.
            if (settle(child) || child->part) settleBelow(child);
        }
    }

    // What the parents imply goes before an own status, which survives only where they imply
    // Shown. An own status that gives way is overwritten, so it does not come back when the
    // parents open again.
    bool settle(Ref<Category> category) {
        const ViewStatus before = statusIn(category->statuses, view_->index);
        ViewStatus now = implied(category);
        if (now == ViewStatus::Shown && isOwn(before)) now = before;
        // Keeps the rule that a view shows no more than the one above. It reads stored statuses of
        // that view, so the view above must have been settled first.
        if (above_) now = narrower(now, statusIn(category->statuses, above_->index));
        store(category, now);
        return now != before;
    }

    void store(Ref<Category> category, ViewStatus status) {
        auto& change = changes_[static_cast<std::size_t>(status)];
        // Each status needs one StatusChange, built at its first use and then applied to as many
        // categories as get this status. It ignores the old status and gives the fixed one.
        if (!change) change.emplace(view_->index, [status](ViewStatus) { return status; });
        // Where apply() reports no change, neither changed_ nor the observer hears of the
        // category, so settling a settled view again stays silent.
        if (!change->apply(category)) return;
        changed_ = true;
        DiagramObserver::categoryChanged(category);
    }

    ViewStatus implied(Ref<Category> category) const {
        // The apex is decided before any parent is looked at, so nothing above it can reach into
        // the view. Whatever is not inside it is excluded without asking parents.
        if (category == view_->apex) return wholeDimension_ ? ViewStatus::Shown : ViewStatus::Apex;
        if (!isInside(category)) return ViewStatus::Excluded;
        ViewStatus result = ViewStatus::Shown;
        for (Ref<CategoryLink> link : parentsOf.of(category)) {
            const Ref<Category> parent = link->parent;
            // Two kinds of links do not count: from a special category to a primary member, and
            // from parents outside the apex. Such a parent is itself excluded, and the view begins
            // below it.
            if ((CategoryPrimary(category) && !CategoryPrimary(parent)) || !isInside(parent)) continue;
            const ViewStatus one = inheritedStatus(statusIn(parent->statuses, view_->index));
            // Excluded by one parent is final. Hidden is only noted, because a parent later in the
            // loop may still exclude the category, and it is dropped where the category is open on
            // another path.
            if (one == ViewStatus::Excluded) return one;
            if (one == ViewStatus::Hidden && !isOpenOnOtherPath(parent, category, view_->index)) result = one;
        }
        return result;
    }

    bool isInside(Ref<Category> category) const {
        return wholeDimension_ || CategoryIsDescendentOf(category, view_->apex);
    }

    Ref<View> view_, above_;  // above: of the parent class, which it never shows more than
    bool wholeDimension_, changed_ = false;
    std::array<std::optional<StatusChange>, 8> changes_;  // by the status that they give
};

// ---- The four changes

struct Change {
    // The guard is the message for the check made when the status is given. Ending a status asks
    // with MayInvalidateUpdateView instead.
    ViewStatus status;
    MessageId guard;
};
constexpr Change Filtering{ViewStatus::Filtered, MessageId::MayInvalidateFilterCategory};
constexpr Change Cloaking{ViewStatus::Cloaked, MessageId::MayInvalidateCloakCategory};
constexpr Change Suppressing{ViewStatus::Suppressed, MessageId::MayInvalidateUpdateView};
constexpr Change Summarizing{ViewStatus::Summarized, MessageId::MayInvalidateSummarizeCategory};

// Stops a change that the view above already overrules: cloaking what it filters, and summarizing
// what it filters or cloaks. Filtering and suppressing always pass here.
bool parentForbids(Ref<View> view, Ref<Category> category, const Change& change) {
    const ViewStatus above = ViewCategoryStatus(parentView(view), category);
    if (change.status == ViewStatus::Cloaked) return above == ViewStatus::Filtered;
    if (change.status == ViewStatus::Summarized) return above == ViewStatus::Filtered || above == ViewStatus::Cloaked;
    return false;
}

// The order of the tests matters. Summarizing is decided first and so never reaches the root test:
// the root may be summarized, a special may not.
Outcome refusal(Ref<View> view, Ref<Category> category, const Change& change) {
    const bool special = !CategoryPrimary(category);
    if (change.status == ViewStatus::Summarized) return special ? MessageId::CannotSummarizeSpecial : MessageId::None;
    if (change.status == ViewStatus::Filtered && category->kind == CategoryKind::Drill)
        return MessageId::CannotFilterDrillPath;
    // Suppressing is refused for each category of kind Root, filtering and cloaking only for the
    // one root of the view's dimension.
    const bool isRoot = change.status == ViewStatus::Suppressed ? category->kind == CategoryKind::Root
                                                                : category == view->dimension->root;
    if (isRoot) return MessageId::RootCannotLeaveView;
    return change.status == ViewStatus::Cloaked && special ? MessageId::CannotCloakSpecial : MessageId::None;
}

// Only custom views keep statuses, and only of their own dimension.
template <class T>
bool holds(Ref<View> view, Ref<T> object) {
    return view && object && view->kind == ViewKind::Custom && view->dimension == object->dimension;
}

void noteView(Ref<View> view) {
    noteChanged(view);
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
}

// In the views of classes below, what they hide themselves stays hidden.
Outcome giveStatus(Ref<View> view, Ref<Category> category, ViewStatus status) {
    // A derived status is not replaced, only derived anew. Otherwise the new status joins the old
    // one by narrower(): a sub view that suppresses the category itself gets Cloaked when
    // Summarized arrives from above.
    const ViewStatus before = statusIn(category->statuses, view->index);
    if (follows(before))
        Settling(view).settleFrom(category);
    else
        Settling(view).set(category, narrower(before, status));
    noteView(view);
    return forEachSubView(view, [=](Ref<View> below) { return giveStatus(below, category, status); });
}

// Ends the status in a sub view only where exactly that status stands there. Any other own status
// stays, and derived ones are worked out anew from the changed parents and the view above.
Outcome endStatus(Ref<View> view, Ref<Category> category, ViewStatus ended) {
    if (statusIn(category->statuses, view->index) == ended)
        Settling(view).set(category, ViewStatus::Shown);
    else
        Settling(view).settleFrom(category);
    noteView(view);
    return forEachSubView(view, [=](Ref<View> below) { return endStatus(below, category, ended); });
}

// Setting the status that a category already has ends it; another one replaces it. Clipped
// categories and derived statuses are passed over without a message, whereas refusals and limits
// of the view above are reported.
Outcome toggle(Ref<View> view, Ref<Category> category, const Change& change) {
    if (!holds(view, category) || CategoryClipped(category)) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        TRY(refusal(view, category, change));
        const bool suppress = change.status == ViewStatus::Suppressed;
        // Suppressing is only for views that belong to no user class or user view, and does
        // nothing where the category is suppressed already.
        if (suppress && (view->user || view->userView || CategorySuppressed(category))) return MessageId::None;
        const ViewStatus status = statusIn(category->statuses, view->index);
        if (follows(status)) return MessageId::None;
        const bool ends = status == change.status;
        const Ref<View> parent = parentView(view);
        // Ending is pointless where the view above has the same status, since settle() would bring
        // it back at once.
        if (ends ? ViewCategoryStatus(parent, category) == status : parentForbids(view, category, change))
            return MessageId::AncestorViewRestricts;
        // The check is made when a category leaves Shown and when a status other than Filtered
        // ends. Going straight from one own status to another asks nothing.
        const bool guarded = status == ViewStatus::Shown || (ends && change.status != ViewStatus::Filtered);
        if (guarded) TRY(ViewCheckIncremental(view, ends ? MessageId::MayInvalidateUpdateView : change.guard));
        if (ends) return endStatus(view, category, status);
        if (suppress) warnOfCalculations(category);
        // giveStatus() reads the status again and joins it with the new one, so without this reset
        // a suppressed category that is to be summarized would come out Cloaked. Sub views are not
        // reset; there the two do combine.
        CategoryViewSetStatus(category, view->index, ViewStatus::Shown);  // another status makes room for this one
        return giveStatus(view, category, change.status);
    });
}

// Answers whether a toggle is open to the user without changing a status. It does not compare with
// the view above, which toggle() does when the change is made.
bool mayToggle(Ref<View> view, Ref<Category> category, const Change& change) {
    if (!holds(view, category) || CategoryClipped(category)) return false;
    const ViewStatus status = statusIn(category->statuses, view->index);
    if (refusal(view, category, change) != MessageId::None || follows(status)) return false;
    const bool guarded = status == ViewStatus::Shown || (status == change.status && !view->user);
    return !guarded || ViewCheckIncremental(view, change.guard) == MessageId::None;
}

// ---- The same for whole levels

// Gives each category of a level that lies in the view, and the level itself, what `next` makes of its status.
template <class Next>
void changeLevel(Ref<View> view, Ref<Level> level, Next next) {
    Settling settling(view);
    for (Ref<Category> category : categoriesOf.of(level)) {
        // Read inside the loop, not beforehand: settling an earlier category of the level may
        // already have changed this one.
        const ViewStatus before = statusIn(category->statuses, view->index);
        if (follows(before))
            settling.settleFrom(category);
        else if (!CategoryClipped(category))
            settling.set(category, next(before));
    }
    const Ref<View> above = parentView(view);
    // The level keeps a status of its own beside those of its categories and is narrowed by the
    // view above in the same way. Without such a view, Shown leaves it as it is.
    LevelViewSetLevelStatus(level, view->index,
                            narrower(next(LevelViewStatus(level, view->index)),
                                     above ? LevelViewStatus(level, above->index) : ViewStatus::Shown));
    noteView(view);
}

// For sub views: a category that hides more there keeps its status, and the rest take the new one.
Outcome narrowLevel(Ref<View> view, Ref<Level> level, ViewStatus status) {
    changeLevel(view, level, [status](ViewStatus before) { return narrower(before, status); });
    return forEachSubView(view, [=](Ref<View> below) { return narrowLevel(below, level, status); });
}
// Opens only what stands at exactly the status that ended, so that what a sub view set differently
// is kept.
Outcome openLevel(Ref<View> view, Ref<Level> level, ViewStatus ended) {
    changeLevel(view, level, [ended](ViewStatus before) { return before == ended ? ViewStatus::Shown : before; });
    return forEachSubView(view, [=](Ref<View> below) { return openLevel(below, level, ended); });
}

Outcome setLevel(Ref<View> view, Ref<Level> level, ViewStatus status) {
    // Must be read before changeLevel() replaces it, because the sub views need to know which
    // status has ended.
    const ViewStatus before = LevelViewStatus(level, view->index);
    if (status == ViewStatus::Suppressed)
        for (Ref<Category> category : categoriesOf.of(level)) {
            if (category->kind == CategoryKind::Root) return MessageId::RootCannotLeaveView;
            warnOfCalculations(category);
        }
    // In this view each category of the level gets the same status, whatever own status it had
    // before. Only the sub views are narrowed or opened with regard to theirs.
    changeLevel(view, level, [status](ViewStatus) { return status; });
    return forEachSubView(view, [=](Ref<View> below) {
        return status == ViewStatus::Shown ? openLevel(below, level, before) : narrowLevel(below, level, status);
    });
}

// Judges by the status of the level, not by those of its categories. The same rule as for
// categories holds for ending: not while the view above has this status too.
Outcome toggleLevel(Ref<View> view, Ref<Level> level, const Change& change) {
    if (!holds(view, level)) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        const ViewStatus status = LevelViewStatus(level, view->index);
        if (follows(status)) return MessageId::None;
        const bool ends = status == change.status;
        const Ref<View> parent = parentView(view);
        if (ends && parent && LevelViewStatus(level, parent->index) == status) return MessageId::AncestorViewRestricts;
        if (!ends || (change.status != ViewStatus::Filtered && !view->user))
            TRY(ViewCheckIncremental(view, ends ? MessageId::MayInvalidateUpdateView : change.guard));
        return setLevel(view, level, ends ? ViewStatus::Shown : change.status);
    });
}

// The category is opened for editing only if it does not have the flag yet, so taking a known apex
// again leaves it untouched.
void takeApex(Ref<View> view, Ref<Category> apex) {
    edit(view).apex = apex;
    if (!apex->flags.apex) edit(apex).flags.apex = 1;
}

Outcome settleWithSubViews(Ref<View> view, Ref<Category> category) {
    Settling(view).settleFrom(category);
    return forEachSubView(view, [category](Ref<View> below) { return settleWithSubViews(below, category); });
}

Outcome setApex(Ref<View> view, Ref<Category> apex) {
    const Ref<View> parent = parentView(view);
    // No apex means to go back to the widest one allowed: that of the view above, or else the root
    // of the dimension.
    if (!apex) apex = parent && parent->apex ? parent->apex : view->dimension->root;
    if (apex->dimension != view->dimension || apex == view->apex) return MessageId::None;
    // Moving the apex up to an ancestor of the present one takes nothing out of the view and
    // passes unasked. Moving it down or sideways is checked.
    if (!CategoryIsDescendentOf(view->apex, apex)) TRY(ViewCheckIncremental(view, MessageId::MayInvalidateUpdateView));
    if (parent && !CategoryIsDescendentOf(apex, parent->apex)) return MessageId::AncestorViewRestricts;
    const Ref<Category> before = view->apex;
    takeApex(view, apex);
    // Starts at the root and not at the apex, because categories outside the new apex must become
    // excluded and those that the old one left out may come back.
    Settling(view).settleFrom(view->dimension->root);
    noteView(view);
    if (session().batchSpecifications) return MessageId::None;
    // With the apex moved from the root to A, a sub view that stood at the root moves to A too.
    // One that stands at a category below A keeps its apex and is only settled.
    return forEachSubView(view, [=](Ref<View> below) {
        // One that its class has narrowed further stays.
        if (below->apex == before || !CategoryIsDescendentOf(below->apex, apex)) return setApex(below, apex);
        return settleWithSubViews(below, view->dimension->root);
    });
}

}  // namespace

Outcome ViewCheckIncremental(Ref<View> view, MessageId message) {
    // While the session is in this state the check passes at once, before a cube is looked at.
    if (session().incrementalWarning == IncrementalWarning::Asking) return MessageId::None;
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application))
        if (SubsetView(cube->scope, view->dimension) == view) return ApplicationCheckIncrementalEx(message, true, true);
    return MessageId::None;
}

// The counterpart of parentView(). A view of a class looks at the direct sub-classes; a view
// without one first finds the classes that use it. Only custom views that belong to the sub-class
// itself count, not ones it merely shares.
std::vector<Ref<View>> viewsBelow(Ref<View> view) {
    std::vector<Ref<View>> views;
    const auto collect = [&](Ref<UserClass> parent) {
        for (Ref<UserClass> user : subClassesOf.of(parent))
            if (const Ref<View> own = viewOf(user, view->dimension);
                ViewType(own) == ViewKind::Custom && own->user == user)
                views.push_back(own);
    };
    if (view->user)
        collect(view->user);
    else
        for (Ref<UserClass> user : modelUserClasses.of(session().application))
            if (viewOf(user, view->dimension) == view) collect(user);
    return views;
}

// Returns the next category that the view shows, or an empty one at the end. A suppressed category
// is passed over but its children are still visited; one that is left out takes all below it
// along.
Ref<Category> VisibleWalk::next() {
    constexpr unsigned LastUsedState = 2;
    while (const Ref<Category> category = walk_.next()) {
        const ViewStatus status = ViewCategoryStatus(view_, category);
        const bool leftOut = status == ViewStatus::Apex || status == ViewStatus::Excluded ||
                             status == ViewStatus::Filtered || CategoryClipped(category);
        const bool suppressed = status == ViewStatus::Suppressed || CategorySuppressed(category);
        if (!leftOut && !suppressed) return category;
        // The members of a suppressed special count only while the data has them.
        const bool unused = category->kind == CategoryKind::Special && category->flags.generation > LastUsedState;
        if (leftOut || unused) walk_.skipChildren();
    }
    return {};
}

Outcome ViewClipCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Filtering);
}
Outcome ViewCloakCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Cloaking);
}
Outcome ViewSuppressCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Suppressing);
}
Outcome ViewSummarizeCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Summarizing);
}
bool ViewCloakCategoryVerify(Ref<View> view, Ref<Category> category) {
    return mayToggle(view, category, Cloaking);
}
bool ViewSummarizeCategoryVerify(Ref<View> view, Ref<Category> category) {
    return mayToggle(view, category, Summarizing);
}

Outcome ViewClipLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Filtering);
}
Outcome ViewCloakLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Cloaking);
}
Outcome ViewSuppressLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Suppressing);
}
Outcome ViewSummarizeLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Summarizing);
}
// Sets the status instead of toggling it, and takes no status that can only be derived. Suppressed
// and Shown match no entry of the list below and so go ahead without the check.
Outcome LevelViewSetStatus(Ref<Level> level, Ref<View> view, ViewStatus status) {
    if (!holds(view, level) || follows(status)) return MessageId::None;
    return allOrNothing([=] {
        for (const Change& change : {Filtering, Cloaking, Summarizing})
            if (change.status == status) TRY(ViewCheckIncremental(view, change.guard));
        return setLevel(view, level, status);
    });
}

Outcome ViewSetApex(Ref<View> view, Ref<Category> apex) {
    if (!view) return MessageId::None;
    // One that was left out of the dimension later stays the apex, also when the model is read again.
    if (!session().batchSpecifications && (CategoryClipped(apex) || CategorySuppressed(apex))) return MessageId::None;
    // An empty apex is let through on purpose, since setApex() replaces it by that of the view
    // above or the root.
    if (apex && !CategoryPrimary(apex)) return fail(MessageId::SpecialAsApex);
    return allOrNothing([=] { return setApex(view, apex); });
}

// Gives no status; it derives anew what the category and all below it get, here and then in the
// sub views. Needed after a change that altered parents or links rather than statuses.
Outcome ViewInheritCategoryStatus(Ref<View> view, Ref<Category> category) {
    if (!view || !category) return MessageId::None;
    return view->kind == ViewKind::Custom ? settleWithSubViews(view, category) : MessageId::None;
}

// Only views that cloak a drill path are settled. There it depends on the other paths whether a
// category stays open, so a path that comes or goes can change the result.
void pathsChanged(Ref<Dimension> dimension) {
    for (Ref<View> view : viewsOf.of(dimension)) {
        bool cloaksPath = false;
        for (Ref<RootPart> root : rootsOf.of(dimension))
            for (Ref<DrillPart> path : drillPathsOf.of(root))
                cloaksPath = cloaksPath || statusIn(path->category->statuses, view->index) == ViewStatus::Cloaked;
        if (cloaksPath) settleWithSubViews(view, dimension->root);
    }
}

// Copies derived statuses just as they are and settles nothing, so the result fits only if both
// views have the same apex. As in settling, the way from a special to primary members is not
// followed.
void ViewCopy(Ref<View> from, Ref<View> to, Ref<Category> category) {
    if (!from || !to || !category) return;
    CategoryViewSetStatus(category, to->index, statusIn(category->statuses, from->index));
    for (Ref<Level> level; (level = DrillNextLevel(category, level));)
        LevelViewSetLevelStatus(level, to->index, LevelViewStatus(level, from->index));
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(category) || !CategoryPrimary(link->child)) ViewCopy(from, to, link->child);
}

// Takes the apex and the level statuses from `by`. The categories get their limits from settle(),
// which compares with parentView(view).
Outcome ViewRestrict(Ref<View> view, Ref<View> by) {
    bool changed = !CategoryIsDescendentOf(view->apex, by->apex);
    if (changed) takeApex(view, by->apex);
    for (Ref<Level> level; (level = DimensionNextLevel(view->dimension, level));) {
        const ViewStatus own = LevelViewStatus(level, view->index),
                         now = narrower(own, LevelViewStatus(level, by->index));
        changed = changed || now != own;
        LevelViewSetLevelStatus(level, view->index, now);
    }
    // Made after takeApex(), since it remembers whether the apex is the root.
    Settling settling(view);
    settling.settleFrom(view->dimension->root);
    // A view that was within these limits already is not marked as changed. Settling alone can be
    // a reason too, when only categories changed.
    if (changed || settling.changed()) noteView(view);
    return MessageId::None;
}

// The apex is set along with the statuses, which were derived for it. Both views are taken to be
// of the same dimension, as the walk starts at the root of `from`.
void ViewCopyAll(Ref<View> from, Ref<View> to) {
    if (!from || !to) return;
    takeApex(to, from->apex);
    ViewCopy(from, to, from->dimension->root);
    noteView(to);
}

}  // namespace engine
