/*
 * Stores what folders register and looks it up by number or type; a view or kind added again
 * replaces the earlier one, while command rows are simply appended in the order they come.
 */
#include "builder/windows/shell/registry.h"

#include <algorithm>

namespace windows {

void Registry::add(const ViewKind& kind) {
    const auto known = std::ranges::find(views_, kind.open, &ViewKind::open);
    if (known == views_.end())
        views_.push_back(kind);
    else
        *known = kind;
}

void Registry::add(std::span<const desktop::Command> table, int menu) {
    for (const desktop::Command& command : table) rows_.push_back({command, menu});
}

const ViewKind* Registry::view(int open) const {
    const auto found = std::ranges::find(views_, open, &ViewKind::open);
    return found == views_.end() ? nullptr : &*found;
}

namespace {

// For objects that nobody has registered.
class UnknownKind : public ObjectKind {
    std::string name(const LwObject&) const override { return "Object"; }
    const char* icon(const LwObject&) const override { return ""; }
};

}  // namespace

const ObjectKind& Registry::kind(ObjectType type) const {
    // Static, because a reference to it is handed out and must outlast the call. Callers thus get
    // a usable kind for any type and needn't check.
    static const UnknownKind unknown;
    const auto found = objects_.find(type);
    return found == objects_.end() ? unknown : *found->second;
}

}  // namespace windows
