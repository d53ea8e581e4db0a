// User classes, and views of dimensions. Of what a user class sees they can do more: leave the dimension out, follow
// the class above again, or begin a view of its own.
#include <algorithm>

#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/measurespage.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"

namespace windows {
namespace {

enum ViewCommand : int { OmitDimension = 7359, ResetView = 7361, UseCustomView = 7363 };
constexpr desktop::Command table[] = {
    {OmitDimension, "&Omit Dimension", "The user class doesn't see this dimension."},
    {ResetView, "&Reset View From Parent", "The user class sees what the one above it sees."},
    {UseCustomView, "Use &Custom View", "The user class gets a view of its own."},
};

// Leaves the user class with exactly one part for this dimension, of the kind asked for. Older
// parts are erased before the new one is added: a dimension that was omitted and then gets a
// custom view ends with one Custom part, not with both. Needs a view that has a user class, which
// unless() checks for the commands.
void show(const LwObject& object, BuilderWindow& window, modelaccess::ViewKind kind) {
    const LwView view(object);
    Edit<LwUserClass> user(Edit<LwView>(view)->userClass);
    std::vector<Subset::Part>& parts = user->subset.dimensions;
    const LwDimension dimension = view.dimension();
    std::erase_if(parts, [&](const Subset::Part& part) { return part.dimension == dimension; });
    parts.push_back({.dimension = dimension, .kind = kind});
    // Marks the state that Undo returns to, so it has to come before update() writes the changed
    // class.
    window.document().model().checkpoint();
    user.update();
}

void reset(const LwObject& object, BuilderWindow& window) {
    const LwView view(object);
    // No update() follows here: resetView() works on the class itself, so the step must be marked
    // before it.
    window.document().model().checkpoint();
    Edit<LwView>(view)->userClass.resetView(view.dimension());
}

auto unless(std::initializer_list<modelaccess::ViewKind> kinds) {
    // The kinds are copied into a vector because the array behind an initializer_list is gone when
    // unless() returns, while the lambda stays in the static handlers.
    return [kinds = std::vector(kinds)](const LwObject& object, BuilderWindow&) {
        const Edit<LwView> view{LwView(object)};
        // With {OmitDimension, Custom}, a view of kind AllCategories counts 0 and the command is
        // enabled; an omitted one counts 1 and it isn't. Without a user class it is disabled in
        // any case.
        return desktop::CommandState(view->userClass && std::ranges::count(kinds, view->kind) == 0);
    };
}

class DimensionViewKind : public EditedKind<LwView> {
  public:
    std::string name(const LwObject&) const override { return "View"; }
    const char* icon(const LwObject&) const override { return "subdimension"; }
    std::string nameLabel(const LwObject&) const override { return textOf(MessageId::ViewNameLabel); }
    std::span<const ObjectHandler> commands() const override {
        // Static, since the span that is returned only points to these handlers.
        static const ObjectHandler handlers[] = {
            {OmitDimension,
             [](const LwObject& view, BuilderWindow& window) {
                 show(view, window, modelaccess::ViewKind::OmitDimension);
             },
             unless({modelaccess::ViewKind::OmitDimension})},
            {ResetView, reset, unless({modelaccess::ViewKind::AllCategories})},
            {UseCustomView,
             [](const LwObject& view, BuilderWindow& window) { show(view, window, modelaccess::ViewKind::Custom); },
             unless({modelaccess::ViewKind::OmitDimension, modelaccess::ViewKind::Custom})},
        };
        return handlers;
    }
};

// The directory says what a class is called and describes it; the model what it sees.
class UserClassPage : public ObjectPage<LwUserClass> {
    void build() override {
        desktop::Form(*this).value("User class description:", edit.object().directoryDescription());
    }
};

class UserClassKind : public EditedKind<LwUserClass> {
  public:
    std::string name(const LwObject&) const override { return textOf(MessageId::KindUserClass); }
    const char* icon(const LwObject&) const override { return "system-users"; }
    std::vector<PageMaker> pages(const LwObject&) const override {
        return {includedMeasuresPage<LwUserClass>(), page<UserClassPage>("Directory", 344)};
    }
};

}  // namespace

void addUserClassSheets(Registry& registry) {
    // Both kinds are static so that they outlive this call.
    static const DimensionViewKind view;
    registry.add(table);
    registry.add(ObjectType::View, view);
    static const UserClassKind userClass;
    registry.add(ObjectType::UserClass, userClass);
}

}  // namespace windows
