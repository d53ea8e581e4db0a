// Views: what a cube or a user class sees of a dimension, as a status of each category and level.
#pragma once

#include "builder/engine/dimension/category.h"

namespace engine {

struct UserClass;

enum class ViewKind : std::uint8_t { None, AllCategories, OmitDimension, Custom };
enum class ViewStatus : std::uint8_t {
    Shown,
    AboveApex,
    Excluded,  // because an ancestor is, or outside the apex
    Summarized,
    Hidden,  // below a summarized or cloaked category
    Filtered,
    Suppressed,
    Cloaked,
};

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

// The statuses of a category or level in all custom views, three bits each by the view's index. Counted, and shared by
// all that have the same ones.
struct ViewStatusSet {
    std::uint32_t uses = 0;
    Text statuses;
    ROOT_RECORD(ViewStatusSet, uses, statuses)
};

}  // namespace engine
