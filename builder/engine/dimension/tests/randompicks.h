// Picks records of the open model at random, for tests that change it in any order. The same seed gives the same picks.
#pragma once

#include <random>
#include <vector>

#include "builder/engine/dimension/tree.h"

namespace engine {

struct RandomPicks {
    unsigned below(unsigned limit) { return static_cast<unsigned>(random()) % limit; }
    template <class T>
    Ref<T> any() {
        std::vector<Ref<T>> all;
        recordstore::forEach<T>([&all](Ref<T> record) { all.push_back(record); });
        return all.empty() ? Ref<T>() : all[below(static_cast<unsigned>(all.size()))];
    }
    Ref<Category> anyOf(CategoryKind kind) {
        for (int tries = 0; tries < 50; ++tries)
            if (const Ref<Category> category = any<Category>(); CategoryType(category) == kind) return category;
        return {};
    }
    Ref<Category> sibling(Ref<Category> parent) {
        return below(2) == 0 ? Ref<Category>() : ParentGetKidByIndex(parent, static_cast<int>(below(4)));
    }

    std::mt19937 random;
};

}  // namespace engine
