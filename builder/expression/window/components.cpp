#include "builder/expression/window/components.h"

#include "builder/expression/window/expressionedit.h"

namespace expressions {

using desktop::RowId;

bool Components::set(std::vector<Offer> offers) {
    if (offers == top_) return false;
    top_ = std::move(offers);
    shown_.clear();
    return true;
}

const Offer* Components::offer(RowId row) const {
    const auto found = shown_.find(row);
    return found == shown_.end() ? nullptr : &found->second;
}

RowId Components::idOf(RowId parent, const Offer& offer) {
    const std::string key = std::to_string(parent) + "/" + std::to_string(offer.object.id()) + "/" + offer.label;
    return ids_.try_emplace(key, ids_.size() + 1).first->second;
}

std::vector<RowId> Components::children(RowId parent) {
    const Offer* folder = offer(parent);
    std::vector<Offer> members = parent == desktop::Root ? top_ : folder ? folder->members() : std::vector<Offer>();
    std::vector<RowId> rows;
    for (Offer& member : members) {
        rows.push_back(idOf(parent, member));
        shown_.insert_or_assign(rows.back(), std::move(member));
    }
    return rows;
}

bool Components::hasChildren(RowId row) {
    const Offer* found = offer(row);
    return found && found->isFolder();
}

desktop::Look Components::look(RowId row, int) {
    const Offer* found = offer(row);
    return found ? desktop::Look{.text = found->label, .icon = found->icon} : desktop::Look{};
}

std::unique_ptr<QMimeData> Components::drag(std::span<const RowId> rows) {
    const Offer* found = rows.empty() ? nullptr : offer(rows.front());
    return found && !found->text.empty() ? std::make_unique<OfferDrag>(*found) : nullptr;
}

}  // namespace expressions
