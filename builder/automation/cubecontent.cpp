// What cubes show, and to whom.
#include <algorithm>

#include "builder/automation/cubes.h"
#include "builder/automation/lists.h"
#include "builder/automation/subsets.h"

namespace loomauto {
namespace {

// ---- Dimensions and measures

LwView viewIn(const Object& self, const AutomationValue& view) {
    // Anything that holds no object is handed on as an empty Object, so what a wrong argument
    // leads to is decided in take alone.
    return take<LwView>(self, view.as<Object>() ? view : AutomationValue(Object()), "View");
}

// Answers two questions. Without a view it gives the kind that the cube's subset holds for the
// dimension. With one it tells whether that is the view the cube uses there: Custom if so, 0 if
// not.
int viewType(const Object& self, const LwDimension& dimension, const Optional& view) {
    const Edit<LwCube> cube = sessionOf(self).settings<LwCube>(self);
    if (view.isAbsent()) return static_cast<int>(viewKind(cube->subset, dimension));
    return viewOf(cube->subset, dimension) == viewIn(self, view) ? static_cast<int>(ViewKind::Custom) : 0;
}

// A view and the kind Custom need each other: AllCategories together with a view is refused, and
// so is Custom without one. All checks come before changeNow, so a refused call leaves the cube as
// it was.
void setViewType(const Object& self, const LwDimension& dimension, const AutomationValue& view, int type) {
    const LwView wanted = view.isAbsent() ? LwView() : viewIn(self, view);
    const auto kind = static_cast<ViewKind>(type);
    // The cast accepts any number a script sends, so the range is tested before setView can get a
    // kind that does not exist.
    const bool isKind = kind >= ViewKind::AllCategories && kind <= ViewKind::Custom;
    if (!isKind || bool(wanted) != (kind == ViewKind::Custom)) throw Trouble(Problem::WrongValue, "ViewType");
    changeNow<LwCube>(self, [&](CubeSettings& cube) { setView(cube.subset, dimension, kind, wanted); });
}

LwView view(const Object& self, const LwDimension& dimension) {
    return viewOf(sessionOf(self).settings<LwCube>(self)->subset, dimension);
}
// The view says which dimension it belongs to.
void setDimensionView(const Object& self, const LwDimension&, const LwView& view) {
    // The dimension that the script gives as index is left unused: a view of dimension B set under
    // the index A changes what the cube shows of B.
    const LwDimension dimension = view.dimension();
    changeNow<LwCube>(self, [&](CubeSettings& cube) { setView(cube.subset, dimension, ViewKind::Custom, view); });
}

bool includesMeasure(const Object& self, const LwMeasure& measure) {
    return shows(sessionOf(self).settings<LwCube>(self)->subset, measure);
}
void includeMeasure(const Object& self, const LwMeasure& measure, bool included) {
    changeNow<LwCube>(self, [&](CubeSettings& cube) { show(cube.subset, measure, included); });
}

// ---- Users

void removeUser(const Object& cube, const LwUserClass& user) {
    // Erases every equal entry; a user class that is not in the list is no error.
    changeNow<LwCube>(cube, [&](CubeSettings& settings) { std::erase(settings.users, user); });
}

// Groups have no users but as a whole that is divided by time; then its members have none.
bool canHaveUsers(const Object& cube) {
    const LwObject handle = sessionOf(cube).handle(cube);
    // Without a handle there is no settled cube to ask for its kind, so the user class is let
    // through.
    if (!handle) return true;
    const LwCube settled(handle);
    // A plain cube passes (false == false), and so does a group divided by time (true == true).
    // Another group fails (true, false), as does a member of a group divided by time (false,
    // true).
    return settled.isGroup() == settled.isPartitionedByTime();
}

// The script calls this on the list, so the cube to change is the list's owner. The result is the
// very object that was given.
Object addUser(const Object& self, const Object& given) {
    const Object cube = ownerOf(self);
    Session& session = sessionOf(self);
    // Asked before the argument is looked at, so a cube that can have no users fails even when the
    // argument is no user class.
    if (!canHaveUsers(cube)) {
        const std::runtime_error reason(language::LoadStringT(MessageId::FeatureNotSupported));
        throw session.failure(self, "Add User class to Cube Group", reason);
    }
    // An argument that is no user class adds nothing and gives an empty object instead of an
    // error.
    const auto user = objectIn<LwUserClass>(given);
    if (!user) return {};
    changeNow<LwCube>(cube, [&](CubeSettings& settings) {
        // Adding the same user class twice keeps one entry, and the second call still succeeds.
        if (std::ranges::find(settings.users, user) == settings.users.end()) settings.users.push_back(user);
    });
    return given;
}

}  // namespace

Members cubeContent() {
    Members rows;
    join(rows, indexed("DimensionViewType", viewType, setViewType, {.arguments = {"DimensionViewType::Dimension"}}));
    join(rows, indexed("DimensionView", view, setDimensionView,
                       {.arguments = {"DimensionView::Dimension", "DimensionView::View"}}));
    join(rows, indexed("MeasureInclude", includesMeasure, includeMeasure, {.arguments = {"MeasureInclude::Measure"}}));
    return rows;
}

// Kept apart from cubeContent because lwCube and lwChildCube take these rows while lwCubeGroup
// does not.
Members removesUser() {
    return calls("RemoveUser", removeUser, {.arguments = {"CubeUserClass"}});
}

const Class& classes::cubeUsers() {
    static const Class made{"lwCubeUsers",
                            55,
                            {
                                collection(membersOf<ObjectType::UserClass>),
                                removes(membersOf<ObjectType::UserClass>,
                                        [](const Object& list, const Object& user) {
                                            // Removing from the list ends in the same removeUser
                                            // as the cube's own RemoveUser, with the list's owner
                                            // as the cube.
                                            removeUser(ownerOf(list), take<LwUserClass>(list, user));
                                        }),
                            },
                            {calls("Add", addUser)}};
    return made;
}

}  // namespace loomauto
