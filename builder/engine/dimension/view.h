// Views: what a cube or a user class sees of a dimension, as a status of each category and level.
#pragma once

#include <functional>
#include <unordered_map>

#include "builder/engine/dimension/tree.h"

namespace engine {

struct UserClass;

struct View : Object {
    ViewKind kind = ViewKind::None;
    bool userView = false;    // its text names a user class that isn't tied to it yet
    std::uint16_t index = 0;  // 0 all categories, 1 omit dimension, 2 to 10001 custom views
    Ref<Dimension> dimension;
    Ref<Category> apex;
    Ref<UserClass> user;
    Links<View> links;
    RECORD(View, Object, kind, userView, index, dimension, apex, user, links)
};
inline constexpr List viewsOf{&Dimension::views, &View::links};

// ---- The statuses of a category or level in all custom views
//
// They are packed into one text, which is kept as a tag: all that have equal statuses share it, and most have none.

ViewStatus statusIn(Tag statuses, unsigned viewIndex);
void setStatusIn(Tag& field, unsigned viewIndex, ViewStatus status);  // of a record that is being edited

// A change of many categories alike, within one operation: the next statuses are worked out once for each different set
// that comes by.
class StatusChange {
  public:
    using Next = std::function<ViewStatus(ViewStatus)>;
    StatusChange(unsigned viewIndex, Next next) : viewIndex_(viewIndex), next_(std::move(next)) {}  // in one view
    explicit StatusChange(Next next) : StatusChange(AllViews, std::move(next)) {}                   // in each view
    ~StatusChange();
    StatusChange(const StatusChange&) = delete;
    StatusChange& operator=(const StatusChange&) = delete;

    Tag after(Tag statuses);
    // False when it has these statuses already.
    template <class T>
    bool apply(Ref<T> object) {
        const Tag next = after(object->statuses);
        if (next == object->statuses) return false;
        setTag(edit(object).statuses, next);
        return true;
    }

  private:
    static constexpr unsigned AllViews = ~0u;
    unsigned viewIndex_;
    Next next_;
    std::unordered_map<Number, Tag> known_;  // each holds a share
};

// What a child gets in a view in which its parent has this status; Shown: it has its own.
ViewStatus inheritedStatus(ViewStatus parent);
// Gives a new category what the statuses of its parent and its level imply, in all views.
void inheritStatuses(Ref<Category> category, Ref<Category> parent);
// A cloaked drill path doesn't hide what also lies on another one.
bool isOpenOnOtherPath(Ref<Category> parent, Ref<Category> category, unsigned viewIndex);
// After a category came below a parent or left one: what its parents imply in all views, for it and all below it.
void parentsChanged(Ref<Category> category);
// After levels came to drill paths or left them: views that cloak a path look at what lies on others.
void pathsChanged(Ref<Dimension> dimension);

ViewStatus CategoryViewStatus(Ref<Category> category, unsigned viewIndex);
ViewStatus LevelViewStatus(Ref<Level> level, unsigned viewIndex);
void CategoryViewSetStatus(Ref<Category> category, unsigned viewIndex, ViewStatus status);
void LevelViewSetLevelStatus(Ref<Level> level, unsigned viewIndex, ViewStatus status);
// Applies a status to all categories of the level that lie in the view, then stores it as the level's.
Outcome LevelViewSetStatus(Ref<Level> level, Ref<View> view, ViewStatus status);

// ---- Views

std::string ViewGetName(Ref<View> view);
ViewKind ViewType(Ref<View> view);
Ref<Dimension> ViewDimension(Ref<View> view);
Ref<Category> ViewApex(Ref<View> view);
Ref<UserClass> ViewUser(Ref<View> view);
unsigned ViewIndex(Ref<View> view);

// The new view is in no list yet. Null with the session's error.
Ref<View> ViewCreate(ObjectId id, Ref<Dimension> dimension, ViewKind kind);
Outcome ViewListLink(Ref<View> view, unsigned position = LastPosition);
Outcome ViewListMove(Ref<View> view, unsigned position);
Outcome ViewSetName(Ref<View> view, std::string_view name);
Outcome ViewSetUser(Ref<View> view, Ref<UserClass> user);
void ViewSetUserMark(Ref<View> view, bool mark);  // for the text model
Outcome ViewDelete(Ref<View> view);
void ViewRemove(Ref<View> view);  // without questions; what used it sees all categories
void dropView(Ref<View> view);    // the same with its dimension: the categories go too
Ref<Visual> ViewLWCreate();
void ViewLWDelete(Ref<Visual> list);

ViewStatus ViewCategoryStatus(Ref<View> view, Ref<Category> category);
ViewStatus ViewLevelStatus(Ref<View> view, Ref<Level> level);

// The views of the user classes right below those that see the dimension through this one.
std::vector<Ref<View>> viewsBelow(Ref<View> view);

// What a view shows below a category, parents first. What it leaves out takes all below along; suppressed categories
// only stand aside for their children.
class VisibleWalk {
  public:
    VisibleWalk(Ref<View> view, Ref<Category> top) : view_(view), walk_(top) {}
    Ref<Category> next();

  private:
    Ref<View> view_;
    TreeWalk walk_;
};

// Before a view changes that a cube uses: asks whether the cube may be out of step.
Outcome ViewCheckIncremental(Ref<View> view, MessageId message = MessageId::MayInvalidateUpdateView);

// ---- What a view shows. Each of these takes its status away again from what has it.

Outcome ViewSetApex(Ref<View> view, Ref<Category> apex);
Outcome ViewClipCategory(Ref<View> view, Ref<Category> category);
Outcome ViewCloakCategory(Ref<View> view, Ref<Category> category);
Outcome ViewSuppressCategory(Ref<View> view, Ref<Category> category);
Outcome ViewSummarizeCategory(Ref<View> view, Ref<Category> category);
Outcome ViewClipLevel(Ref<View> view, Ref<Level> level);
Outcome ViewCloakLevel(Ref<View> view, Ref<Level> level);
Outcome ViewSuppressLevel(Ref<View> view, Ref<Level> level);
Outcome ViewSummarizeLevel(Ref<View> view, Ref<Level> level);
bool ViewCloakCategoryVerify(Ref<View> view, Ref<Category> category);
bool ViewSummarizeCategoryVerify(Ref<View> view, Ref<Category> category);

void ViewCopy(Ref<View> from, Ref<View> to, Ref<Category> category);
void ViewCopyAll(Ref<View> from, Ref<View> to);
// Takes from a view all that another one doesn't show.
Outcome ViewRestrict(Ref<View> view, Ref<View> by);
// After a category came to a new parent: what its parents imply, for it and all below it.
Outcome ViewInheritCategoryStatus(Ref<View> view, Ref<Category> category);

}  // namespace engine
