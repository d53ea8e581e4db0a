// What a view shows. A status that the user gave to a category is its own; from it follows what all below get, so that
// each change sets one status and then settles the categories below, parents first.
#include <algorithm>
#include <array>
#include <optional>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"

namespace engine {
namespace {

bool isOwn(ViewStatus status) {
    return status == ViewStatus::Summarized || status >= ViewStatus::Filtered;
}
bool follows(ViewStatus status) {
    return status != ViewStatus::Shown && !isOwn(status);
}

// ---- Settling

class Settling {
  public:
    explicit Settling(Ref<View> view) : view_(view), wholeDimension_(view->apex == view->dimension->root) {}

    // Gives a category a status of its own, or Shown to end one, and all below it what follows.
    void set(Ref<Category> category, ViewStatus own) {
        store(category, own);
        settleFrom(category);
    }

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
            if (settle(child) || child->part) settleBelow(child);
        }
    }

    bool settle(Ref<Category> category) {
        const ViewStatus before = statusIn(category->statuses, view_->index);
        ViewStatus now = implied(category);
        if (now == ViewStatus::Shown && isOwn(before)) now = before;
        store(category, now);
        return now != before;
    }

    void store(Ref<Category> category, ViewStatus status) {
        auto& change = changes_[static_cast<std::size_t>(status)];
        if (!change) change.emplace(view_->index, [status](ViewStatus) { return status; });
        if (change->apply(category)) DiagramObserver::categoryChanged(category);
    }

    ViewStatus implied(Ref<Category> category) const {
        if (category == view_->apex) return wholeDimension_ ? ViewStatus::Shown : ViewStatus::Apex;
        if (!isInside(category)) return ViewStatus::Excluded;
        ViewStatus result = ViewStatus::Shown;
        for (Ref<CategoryLink> link : parentsOf.of(category)) {
            const Ref<Category> parent = link->parent;
            if ((CategoryPrimary(category) && !CategoryPrimary(parent)) || !isInside(parent)) continue;
            const ViewStatus one = inheritedStatus(statusIn(parent->statuses, view_->index));
            if (one == ViewStatus::Excluded) return one;
            if (one == ViewStatus::Hidden && !isOpenOnOtherPath(parent, category)) result = one;
        }
        return result;
    }

    bool isInside(Ref<Category> category) const {
        return wholeDimension_ || CategoryIsDescendentOf(category, view_->apex);
    }

    // A cloaked drill path doesn't hide what also lies on another one.
    bool isOpenOnOtherPath(Ref<Category> parent, Ref<Category> category) const {
        const auto isCloaked = [this](Ref<Category> path) {
            return statusIn(path->statuses, view_->index) == ViewStatus::Cloaked;
        };
        if (!category->level || category->kind == CategoryKind::Special) return false;
        if (parent->kind == CategoryKind::Drill) {
            if (!isCloaked(parent)) return false;
        } else {
            if (!parent->level) return false;
            for (Ref<DrillMembership> place : membershipsOf.of(parent->level))
                if (!isCloaked(place->drillPath)) return false;
        }
        for (Ref<DrillMembership> place : membershipsOf.of(category->level))
            if (!isCloaked(place->drillPath)) return true;
        return false;
    }

    Ref<View> view_;
    bool wholeDimension_;
    std::array<std::optional<StatusChange>, 8> changes_;  // by the status that they give
};

// ---- User classes

Ref<View> viewOf(Ref<UserClass> user, Ref<Dimension> dimension) {
    if (user && user->scope)
        for (Ref<SubsetDimension> entry : subsetDimensions.of(user->scope))
            if (entry->dimension == dimension) return entry->view;
    return {};
}

Ref<View> parentView(Ref<View> view) {
    const Ref<View> parent = view->user ? viewOf(view->user->parent, view->dimension) : Ref<View>();
    return ViewType(parent) == ViewKind::Custom ? parent : Ref<View>();
}

template <class Visit>
MessageId forEachSubView(Ref<View> view, Visit visit) {
    if (view->user)
        for (Ref<UserClass> user : subClassesOf.of(view->user))
            if (const Ref<View> own = viewOf(user, view->dimension);
                ViewType(own) == ViewKind::Custom && own->user == user)
                if (const MessageId error = visit(own); error != MessageId::None) return error;
    return MessageId::None;
}

// ---- The four changes

struct Change {
    ViewStatus status;
    MessageId guard;
};
constexpr Change Filtering{ViewStatus::Filtered, MessageId::MayInvalidateFilterCategory};
constexpr Change Cloaking{ViewStatus::Cloaked, MessageId::MayInvalidateCloakCategory};
constexpr Change Suppressing{ViewStatus::Suppressed, MessageId::MayInvalidateUpdateView};
constexpr Change Summarizing{ViewStatus::Summarized, MessageId::MayInvalidateSummarizeCategory};

// Asks when a cube shows the dimension through this view.
MessageId checkCubes(Ref<View> view, MessageId message) {
    if (session().incrementalWarning == IncrementalWarning::Asking) return MessageId::None;
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application))
        if (cube->scope)
            for (Ref<SubsetDimension> entry : subsetDimensions.of(cube->scope))
                if (entry->view == view) return ApplicationCheckIncrementalEx(message, true, true);
    return MessageId::None;
}

bool parentForbids(Ref<View> view, Ref<Category> category, const Change& change) {
    const ViewStatus above = ViewCategoryStatus(parentView(view), category);
    if (change.status == ViewStatus::Cloaked) return above == ViewStatus::Filtered;
    if (change.status == ViewStatus::Summarized) return above == ViewStatus::Filtered || above == ViewStatus::Cloaked;
    return false;
}

MessageId refusal(Ref<View> view, Ref<Category> category, const Change& change) {
    const bool special = !CategoryPrimary(category);
    if (change.status == ViewStatus::Summarized) return special ? MessageId::CannotSummarizeSpecial : MessageId::None;
    if (change.status == ViewStatus::Filtered && category->kind == CategoryKind::Drill)
        return MessageId::CannotFilterDrillPath;
    if (category == view->dimension->root) return MessageId::RootCannotLeaveView;
    return change.status == ViewStatus::Cloaked && special ? MessageId::CannotCloakSpecial : MessageId::None;
}

void noteView(Ref<View> view) {
    noteChanged(view);
    ChangeScope::repaint(VisualKind::Diagram, Paint::StructureChanged);
}

MessageId giveStatus(Ref<View> view, Ref<Category> category, const Change& change) {
    if (follows(statusIn(category->statuses, view->index))) return MessageId::None;
    if (change.status == ViewStatus::Suppressed) warnOfCalculations(category);
    Settling(view).set(category, change.status);
    noteView(view);
    return forEachSubView(view, [&](Ref<View> below) { return giveStatus(below, category, change); });
}

MessageId endStatus(Ref<View> view, Ref<Category> category) {
    if (follows(statusIn(category->statuses, view->index))) return MessageId::None;
    if (const Ref<View> parent = parentView(view))
        ViewCopy(parent, view, category);
    else
        Settling(view).set(category, ViewStatus::Shown);
    noteView(view);
    return forEachSubView(view, [&](Ref<View> below) { return endStatus(below, category); });
}

MessageId toggle(Ref<View> view, Ref<Category> category, const Change& change) {
    if (!view || !category || view->kind != ViewKind::Custom || CategoryClipped(category)) return MessageId::None;
    return allOrNothing([&] {
        if (const MessageId error = refusal(view, category, change); error != MessageId::None) return error;
        const bool suppress = change.status == ViewStatus::Suppressed;
        if (suppress && (view->user || view->userView || CategorySuppressed(category))) return MessageId::None;
        const ViewStatus status = statusIn(category->statuses, view->index);
        if (follows(status)) return MessageId::None;
        const bool ends = status == change.status;
        const Ref<View> parent = parentView(view);
        if (ends ? ViewCategoryStatus(parent, category) == status : parentForbids(view, category, change))
            return MessageId::AncestorViewRestricts;
        const bool guarded = status == ViewStatus::Shown || (ends && change.status != ViewStatus::Filtered);
        if (guarded)
            if (const MessageId error = checkCubes(view, ends ? MessageId::MayInvalidateUpdateView : change.guard);
                error != MessageId::None)
                return error;
        return ends ? endStatus(view, category) : giveStatus(view, category, change);
    });
}

bool mayToggle(Ref<View> view, Ref<Category> category, const Change& change) {
    if (!view || !category || view->kind != ViewKind::Custom || CategoryClipped(category)) return false;
    const ViewStatus status = statusIn(category->statuses, view->index);
    if (refusal(view, category, change) != MessageId::None || follows(status)) return false;
    const bool guarded = status == ViewStatus::Shown || (status == change.status && !view->user);
    return !guarded || checkCubes(view, change.guard) == MessageId::None;
}

// ---- The same for whole levels

MessageId setLevel(Ref<View> view, Ref<Level> level, ViewStatus status) {
    Settling settling(view);
    for (Ref<Category> category : categoriesOf.of(level))
        if (!CategoryClipped(category) && !follows(statusIn(category->statuses, view->index)) &&
            CategoryIsDescendentOf(category, view->apex)) {
            if (status == ViewStatus::Suppressed) warnOfCalculations(category);
            settling.set(category, status);
        }
    LevelViewSetLevelStatus(level, view->index, status);
    noteView(view);
    return forEachSubView(view, [&](Ref<View> below) {
        // What a class above shows again, one below may still have hidden itself.
        return status == ViewStatus::Shown && LevelViewStatus(level, below->index) == ViewStatus::Shown
                   ? MessageId::None
                   : setLevel(below, level, status);
    });
}

MessageId toggleLevel(Ref<View> view, Ref<Level> level, const Change& change) {
    if (!view || !level || view->kind != ViewKind::Custom) return MessageId::None;
    return allOrNothing([&] {
        const ViewStatus status = LevelViewStatus(level, view->index);
        if (follows(status)) return MessageId::None;
        const bool ends = status == change.status;
        const Ref<View> parent = parentView(view);
        if (ends && parent && LevelViewStatus(level, parent->index) == status) return MessageId::AncestorViewRestricts;
        const bool guarded =
            change.status != ViewStatus::Filtered && (status == ViewStatus::Shown || (ends && !view->user));
        if (guarded)
            if (const MessageId error = checkCubes(view, change.guard); error != MessageId::None) return error;
        if (!ends || !parent) return setLevel(view, level, ends ? ViewStatus::Shown : change.status);
        LevelViewSetLevelStatus(level, view->index, LevelViewStatus(level, parent->index));
        for (Ref<Category> category : categoriesOf.of(level))
            if (CategoryIsDescendentOf(category, view->apex)) ViewCopy(parent, view, category);
        noteView(view);
        return MessageId::None;
    });
}

// Of two statuses the one that shows less.
ViewStatus stricter(ViewStatus a, ViewStatus b) {
    static constexpr std::array ByStrictness{ViewStatus::Suppressed, ViewStatus::Summarized, ViewStatus::Cloaked,
                                             ViewStatus::Filtered};
    const auto strictness = [](ViewStatus status) {
        const auto place = std::ranges::find(ByStrictness, status);
        return place == ByStrictness.end() ? -1 : place - ByStrictness.begin();
    };
    return strictness(b) > strictness(a) ? b : a;
}
template <class T>
bool takeStricter(Ref<T> object, unsigned index, unsigned by) {
    const ViewStatus own = statusIn(object->statuses, index), now = stricter(own, statusIn(object->statuses, by));
    if (now == own) return false;
    setStatusIn(edit(object).statuses, index, now);
    return true;
}

MessageId setApex(Ref<View> view, Ref<Category> apex) {
    const Ref<View> parent = parentView(view);
    if (!apex) apex = parent && parent->apex ? parent->apex : view->dimension->root;
    if (apex->dimension != view->dimension || apex == view->apex) return MessageId::None;
    if (!CategoryIsDescendentOf(view->apex, apex))
        if (const MessageId error = checkCubes(view, MessageId::MayInvalidateUpdateView); error != MessageId::None)
            return error;
    if (parent && !CategoryIsDescendentOf(apex, parent->apex)) return MessageId::AncestorViewRestricts;
    edit(view).apex = apex;
    Settling(view).settleFrom(view->dimension->root);
    noteView(view);
    return session().batchSpecifications
               ? MessageId::None
               : forEachSubView(view, [apex](Ref<View> below) { return setApex(below, apex); });
}

}  // namespace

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

MessageId ViewClipCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Filtering);
}
MessageId ViewCloakCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Cloaking);
}
MessageId ViewSuppressCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Suppressing);
}
MessageId ViewSummarizeCategory(Ref<View> view, Ref<Category> category) {
    return toggle(view, category, Summarizing);
}
bool ViewCloakCategoryVerify(Ref<View> view, Ref<Category> category) {
    return mayToggle(view, category, Cloaking);
}
bool ViewSummarizeCategoryVerify(Ref<View> view, Ref<Category> category) {
    return mayToggle(view, category, Summarizing);
}

MessageId ViewClipLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Filtering);
}
MessageId ViewCloakLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Cloaking);
}
MessageId ViewSuppressLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Suppressing);
}
MessageId ViewSummarizeLevel(Ref<View> view, Ref<Level> level) {
    return toggleLevel(view, level, Summarizing);
}
MessageId LevelViewSetStatus(Ref<Level> level, Ref<View> view, ViewStatus status) {
    if (!level || !view || view->kind != ViewKind::Custom) return MessageId::None;
    return allOrNothing([=] { return setLevel(view, level, status); });
}

MessageId ViewSetApex(Ref<View> view, Ref<Category> apex) {
    if (!view || CategoryClipped(apex) || CategorySuppressed(apex)) return MessageId::None;
    if (apex && !CategoryPrimary(apex)) return fail(MessageId::SpecialAsApex);
    return allOrNothing([=] { return setApex(view, apex); });
}

MessageId ViewInheritCategoryStatus(Ref<View> view, Ref<Category> category) {
    if (view->kind == ViewKind::Custom) Settling(view).settleFrom(category);
    return MessageId::None;
}

void ViewCopy(Ref<View> from, Ref<View> to, Ref<Category> category) {
    CategoryViewSetStatus(category, to->index, statusIn(category->statuses, from->index));
    for (Ref<Level> level; (level = DrillNextLevel(category, level));)
        LevelViewSetLevelStatus(level, to->index, LevelViewStatus(level, from->index));
    if (category->part)
        for (Ref<CategoryLink> link : childrenOf.of(category->part))
            if (CategoryPrimary(link->child)) ViewCopy(from, to, link->child);
}

MessageId ViewRestrict(Ref<View> view, Ref<View> by) {
    bool changed = !CategoryIsDescendentOf(view->apex, by->apex);
    if (changed) edit(view).apex = by->apex;
    const Ref<Category> root = view->dimension->root;
    TreeWalk walk(root);
    for (Ref<Category> category = root; category; category = walk.next())
        if (category->statuses) changed |= takeStricter(category, view->index, by->index);
    for (Ref<Level> level; (level = DimensionNextLevel(view->dimension, level));)
        if (level->statuses) changed |= takeStricter(level, view->index, by->index);
    if (!changed) return MessageId::None;
    Settling(view).settleFrom(root);
    noteView(view);
    return MessageId::None;
}

void ViewCopyAll(Ref<View> from, Ref<View> to) {
    edit(to).apex = from->apex;
    ViewCopy(from, to, from->dimension->root);
    noteView(to);
}

}  // namespace engine
