// Classes of users, and the views that say what they and cubes see of dimensions.
#include "builder/automation/items.h"
#include "builder/automation/lists.h"
#include "builder/automation/subsets.h"

namespace loomauto {
namespace {

// ---- What a class sees. It changes at once.

const Subset subsetOf(const Object& self) {
    // Read from the settings at each call and returned by value, so the readers below see what the
    // last change left.
    return sessionOf(self).settings<LwUserClass>(self)->subset;
}

bool includesMeasure(const Object& self, const LwMeasure& measure) {
    return shows(subsetOf(self), measure);
}
void includeMeasure(const Object& self, const LwMeasure& measure, bool included) {
    changeNow<LwUserClass>(self, [&](UserClassSettings& user) { show(user.subset, measure, included); });
}

ViewKind dimensionInclude(const Object& self, const LwDimension& dimension) {
    return viewKind(subsetOf(self), dimension);
}
void includeDimension(const Object& self, const LwDimension& dimension, ViewKind kind) {
    // The kind comes from a caller and may be no enumerator at all. The test relies on
    // AllCategories being the lowest and Custom the highest, and it stands before changeNow, so a
    // refused value changes nothing.
    if (kind < ViewKind::AllCategories || kind > ViewKind::Custom)
        throw Trouble(Problem::WrongProperty, "DimensionInclude");
    changeNow<LwUserClass>(self, [&](UserClassSettings& user) { setView(user.subset, dimension, kind); });
}

LwView dimensionView(const Object& self, const LwDimension& dimension) {
    return viewOf(subsetOf(self), dimension);
}

LwUserClass findByName(const Object& self, const std::string& name) {
    (void)handleOf<LwUserClass>(self);
    // The search goes through the whole model, not just through the classes below self.
    return sessionOf(self).model().findUserClass(name);
}

// ---- Views

Object addView(const Object& owner) {
    // Dimensions and user classes both list views, but only a dimension can make one. For any
    // other owner as() gives an empty handle, and Add is refused with ReadOnly, number 310.
    const LwDimension dimension = handleOf<LwObject>(owner).as<LwDimension>();
    if (!dimension) throw Trouble(Problem::ReadOnly, "Add");
    return sessionOf(owner).add(classes::view(), dimension.newView(), owner);
}

LwCategory apex(const Object& self) {
    return sessionOf(self).settings<LwView>(self)->apex;
}
void setApex(const Object& self, const RegularCategory& category) {
    // Goes into the session's edit of the view, unlike the members of a user class, which use
    // changeNow.
    sessionOf(self).edit<LwView>(self)->apex = LwCategory(category);
}

// Only levels and categories have a status.
LwObject withStatus(const Object& self, const Object& object) {
    // An empty object, or one without a record, gets the kind None. The dereference at the end
    // relies on that kind being refused by the test in between.
    const auto handle = object ? sessionOf(self).record(object) : std::nullopt;
    const ObjectType kind = handle ? handle->kind() : ObjectType::None;
    // Drill-downs need a test of their own because they also count as categories. A level passes
    // at once, a plain category passes by the second half, and a drill-down or a cube is refused
    // with number 314.
    if (!LwLevel::holds(kind) && (!LwCategory::holds(kind) || LwDrillDown::holds(kind)))
        throw Trouble(Problem::NoViewStatus, "ViewStatus");
    return *handle;
}
ViewStatus viewStatus(const Object& self, const Object& object) {
    // The object is checked before the view is looked up, so a wrong object is told as
    // NoViewStatus first. The setter keeps the same order.
    const LwObject shown = withStatus(self, object);
    return handleOf<LwView>(self).status(shown);
}
void setViewStatus(const Object& self, const Object& object, ViewStatus status) {
    const LwObject shown = withStatus(self, object);
    // Set on the view's handle directly, without an edit.
    handleOf<LwView>(self).setStatus(shown, status);
}

}  // namespace

const Class& classes::userClasses() {
    // Made at the first call and kept until the program ends, so the references handed out stay
    // valid. There is no add or remove here: callers can only read this collection.
    static const Class made{"lwUserClasses", 49, {collection(membersOf<ObjectType::UserClass>)}};
    return made;
}

const Class& classes::userClass() {
    // The lists name the functions userClasses and views instead of calling them, so this table
    // doesn't hold their results. MeasureInclude and DimensionInclude each join a reader and a
    // writer that must take the same argument after self.
    static const Class made{
        "lwUserClass",
        20,
        {item()},
        {
            fields<LwUserClass>({"Name", "Description"}),
            reads("UserDescription", &LwUserClass::directoryDescription),
            list("ChildUserClasses", userClasses),
            list("Views", views),
            indexed("MeasureInclude", includesMeasure, includeMeasure, {.arguments = {"MeasureInclude::Measure"}}),
            indexed("DimensionInclude", dimensionInclude, includeDimension,
                    {.arguments = {"DimensionInclude::Dimension"}}),
            calls("DimensionView", dimensionView, {.arguments = {"DimensionView::Dimension"}}),
            calls("FindUserClassByName", findByName),
        }};
    return made;
}

const Class& classes::views() {
    // One table serves the views of dimensions and those of user classes, so Add is offered for
    // both; addView decides by the owner.
    static const Class made{"lwViews",
                            50,
                            {
                                collection(membersOf<ObjectType::View>),
                                removes(membersOf<ObjectType::View>),
                                adds(addView),
                            }};
    return made;
}

const Class& classes::view() {
    // Both status calls give the detail "ViewStatus", the same that withStatus throws, so callers
    // hear one name whichever way the call fails.
    static const Class made{"lwView",
                            15,
                            {item(), deletes()},
                            {
                                fields<LwView>({"Name", "ViewType"}),
                                property("Apex", apex, setApex, {.arguments = {"SetApex"}}),
                                field<LwView>("UserClass", {.detail = "SetUserClass"}),
                                calls("GetViewStatus", viewStatus, {.failure = "ViewStatus"}),
                                calls("SetViewStatus", setViewStatus, {.failure = "ViewStatus"}),
                            }};
    return made;
}

}  // namespace loomauto
