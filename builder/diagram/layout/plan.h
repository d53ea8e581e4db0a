// What letting go of the mouse would do, worked out while it moves. The picture shows the plan, and letting go carries
// out that very plan.
//
//     const Plan plan = planLine(layout, {box, name}, point);
//     if (plan.kind == Plan::Kind::Connect) ...
#pragma once

#include <span>
#include <string>

#include "builder/diagram/layout/layout.h"

namespace diagram {

struct Plan {
    enum class Kind : std::uint8_t {
        Nothing,
        NewCategory,  // at `level` below `parent`
        NewSpecial,   // below `parent`
        NewLevel,     // beside `level`
        Connect,      // what is selected with `parent`
        MoveCategories,
        MoveLevel,  // beside `level`
    };
    Kind kind = Kind::Nothing;
    std::string reason{};  // why nothing happens, where users could wonder

    LwCategory parent{};
    LwCategory before{};      // none: behind all others
    LwLevel level{};          // none: the one that a category has
    bool behind = false;      // `level`, not before it
    LwDrillDown drillDown{};  // on which two are connected; none: all that is selected is
    BoxName target{};         // the parent, or what is connected
    Point place{};            // where the new box, or the moved one, will stand
    bool between = false;     // there two others make room for it

    explicit operator bool() const { return kind != Kind::Nothing; }
};

// A box with its name.
struct Grip {
    Box box{};
    BoxName name{};
};

// What is moved: an object, and the special category as whose member it was taken.
struct Carried {
    LwObject object{};
    LwCategory special{};
};

// A line is drawn from the right half of a box to a point: it makes something there, or connects.
Plan planLine(const DiagramLayout& layout, const Grip& from, Point to);
// Categories or a level are dropped, from this diagram or another one of the same dimension.
Plan planDrop(const DiagramLayout& layout, std::span<const Carried> carried, Point to,
              std::span<const BoxName> selection);

}  // namespace diagram
