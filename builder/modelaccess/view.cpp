// Views: their fields, and how categories and levels stand in them.
#include "builder/engine/dimension/view.h"

#include <algorithm>

#include "builder/engine/session/message.h"
#include "builder/modelaccess/categories.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/editing.h"

namespace modelaccess {

template <>
struct EditedKind<LwView> : StoredOneByOne<engine::View, Touches::Categories> {
    static const Fields<ViewSettings> fields;
};

namespace {

using engine::as;
using engine::Category;
using engine::Level;
using engine::Ref;
using engine::View;
using Kind = EditedKind<LwView>;
using S = ViewSettings;
using Maker = FieldMaker<S, View, NoSettings>;

// Ways to set a status; used on what has it already, each takes it off again.
struct Way {
    ViewStatus status;
    Outcome (*category)(Ref<View> view, Ref<Category> category);
    Outcome (*level)(Ref<View> view, Ref<Level> level);
};
constexpr Way Ways[] = {
    {ViewStatus::Apex, engine::ViewSetApex, nullptr},
    {ViewStatus::Summarized, engine::ViewSummarizeCategory, engine::ViewSummarizeLevel},
    {ViewStatus::Filtered, engine::ViewClipCategory, engine::ViewClipLevel},
    {ViewStatus::Suppressed, engine::ViewSuppressCategory, engine::ViewSuppressLevel},
    {ViewStatus::Cloaked, engine::ViewCloakCategory, engine::ViewCloakLevel},
};

Outcome toggle(Ref<View> view, Ref<engine::Object> object, ViewStatus status) {
    if (status == ViewStatus::Apex && view->apex == object) return engine::ViewSetApex(view, {});
    for (const Way& way : Ways) {
        if (way.status != status) continue;
        if (const Ref<Category> category = as<Category>(object)) return way.category(view, category);
        if (const Ref<Level> level = as<Level>(object); level && way.level) return way.level(view, level);
    }
    return MessageId::OperationNotAllowed;
}

bool canBeSet(ViewStatus status) {
    return std::ranges::find(Ways, status, &Way::status) != std::end(Ways);
}

ViewStatus statusOf(Ref<View> view, Ref<engine::Object> object) {
    if (const Ref<Category> category = as<Category>(object)) return engine::ViewCategoryStatus(view, category);
    if (const Ref<Level> level = as<Level>(object)) return engine::ViewLevelStatus(view, level);
    raise(MessageId::OperationNotAllowed);
}

}  // namespace

Outcome setViewStatus(Ref<View> view, Ref<engine::Object> object, ViewStatus status) {
    const ViewStatus before = statusOf(view, object);
    if (before == status) return MessageId::None;
    if (status != ViewStatus::Shown && !canBeSet(status)) return MessageId::OperationNotAllowed;
    Outcome error = canBeSet(before) ? toggle(view, object, before) : MessageId::None;
    if (error == MessageId::None && statusOf(view, object) != status && status != ViewStatus::Shown)
        error = toggle(view, object, status);
    // What lies above may not leave room for it.
    return error != MessageId::None || statusOf(view, object) == status ? error : MessageId::OperationNotAllowed;
}

const std::vector<Maker::Row> Kind::fields{
    Maker::own("Name", &S::name, engine::ViewGetName,
               [](Ref<View> view, const std::string& name) { return engine::ViewSetName(view, name); }),
    Maker::description(&S::description),
    Maker::own("ViewType", &S::kind, engine::ViewType,
               [](Ref<View> view, ViewKind kind) {
                   return view->kind == kind ? MessageId::None : MessageId::OperationNotAllowed;
               }),
    Maker::own(
        "Apex", &S::apex, [](Ref<View> view) { return handleOf<LwCategory>(view->apex); },
        [](Ref<View> view, const LwCategory& wanted) -> Outcome {
            const Ref<Category> apex = recordOrNone<Category>(wanted);
            if (apex && apex->dimension != view->dimension) return MessageId::OnlyWithinDimension;
            return engine::ViewSetApex(view, apex);
        }),
    Maker::own(
        "UserClass", &S::userClass, [](Ref<View> view) { return handleOf<LwUserClass>(view->user); },
        [](Ref<View> view, const LwUserClass& user) {
            return engine::ViewSetUser(view, recordOrNone<engine::UserClass>(user));
        }),
};

template class Edit<LwView>;

// "Products View1", by the smallest number that is free.
Edit<LwView> LwDimension::newView() const {
    const std::string base = name() + " " + language::LoadStringT(MessageId::ViewName);
    const Ref<engine::Dimension> dimension = recordOf<engine::Dimension>(*this);
    const auto taken = [&](const std::string& name) {
        for (Ref<View> view; (view = engine::DimensionNextView(dimension, view));)
            if (view->name.view() == name) return true;
        return false;
    };
    int number = 1;
    while (taken(base + std::to_string(number))) ++number;
    return EditState::begin<LwView>(
        [owner = *this]() -> Ref<engine::Object> {
            const Ref<View> view = engine::ViewCreate(0, recordOf<engine::Dimension>(owner), ViewKind::Custom);
            return view && engine::ViewListLink(view) == MessageId::None ? view : Ref<View>();
        },
        {.name = base + std::to_string(number)});
}

LwDimension LwView::dimension() const {
    return handleOf<LwDimension>(recordOf<View>(*this)->dimension);
}

ViewStatus LwView::status(const LwObject& categoryOrLevel) const {
    return statusOf(recordOf<View>(*this), Record::of(categoryOrLevel));
}

void LwView::setStatus(const LwObject& categoryOrLevel, ViewStatus status) const {
    const Ref<View> view = recordOf<View>(*this);
    const Ref<engine::Object> object = Record::of(categoryOrLevel);
    if (statusOf(view, object) == status) return;
    operate([&] { return setViewStatus(view, object, status); }, Touches::Categories);
}

}  // namespace modelaccess
