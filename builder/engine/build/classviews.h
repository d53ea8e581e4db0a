// What the user classes of a cube see of its dimensions.
#pragma once

#include <vector>

#include "builder/engine/dimension/category.h"
#include "builder/engine/model/userclass.h"

namespace engine {

struct ClassView {
    ClassView(Ref<UserClass> user, Ref<Dimension> dimension);

    // Whether the class doesn't see the rows of the category.
    bool leavesOut(Ref<Category> category) const;

    unsigned index = 0;  // of the view; 0: it sees all
    Ref<Category> apex;
};

// The classes that a cube names, with all above and below them.
std::vector<Ref<UserClass>> userClassesOf(Ref<CubeDefinition> cube);

}  // namespace engine
