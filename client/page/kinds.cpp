/*
 * Keeps the kinds of frames by name; the shared list is built at the first call of kinds().
 */
#include "client/page/crosstab/crosstab.h"
#include "client/page/frame.h"

namespace page {

void Kinds::add(Kind kind) {
    // Replaces the contents in place, so pointers that find gave out stay valid; growing the
    // vector doesn't move a Kind either.
    for (auto& each : kinds_)
        if (each->name == kind.name) {
            *each = std::move(kind);
            return;
        }
    kinds_.push_back(std::make_unique<Kind>(std::move(kind)));
}

const Kind* Kinds::find(std::string_view name) const {
    for (const auto& each : kinds_)
        if (each->name == name) return each.get();
    return nullptr;
}

Kinds& kinds() {
    static Kinds all = [] {
        Kinds own;
        own.add({.name = "Crosstab", .role = Role::Display, .make = makeCrosstab});
        return own;
    }();
    return all;
}

}  // namespace page
