/*
 * Feeds a tree with offers and changes the members of the category sets in it. set() takes the top
 * level, and children() turns offers into rows, opening a folder only when its rows are asked for.
 * It notes in shown_ which offer each row stands for; looks, drags and changes to sets find their
 * offer there, so they work only on rows that children() has listed since the last set(). Changes
 * go straight into the model, and changed() then tells the owner.
 */
#include "builder/expression/window/components.h"

#include "builder/diagram/objectdrag.h"
#include "builder/expression/window/expressionedit.h"
#include "builder/modelaccess/dimension.h"

namespace expressions {

using desktop::RowId;
using namespace modelaccess;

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
    // Member Some with object 12 below row 3 has the key 3/12/Some, so the same object in two
    // folders has two rows. Ids count up from 1 and aren't used again, as nothing leaves ids_.
    const std::string key = std::to_string(parent) + "/" + std::to_string(offer.object.id()) + "/" + offer.label;
    return ids_.try_emplace(key, ids_.size() + 1).first->second;
}

std::vector<RowId> Components::children(RowId parent) {
    const Offer* folder = offer(parent);
    // The top level is copied, because the loop moves the offers out and set() needs top_ whole
    // for its comparison. A row without an offer has no children.
    std::vector<Offer> members = parent == desktop::Root ? top_ : folder ? folder->members() : std::vector<Offer>();
    std::vector<RowId> rows;
    for (Offer& member : members) {
        rows.push_back(idOf(parent, member));
        shown_.insert_or_assign(rows.back(), std::move(member));
    }
    return rows;
}

std::vector<RowId> Components::sets() {
    std::vector<RowId> rows;
    for (const Offer& offer : top_)
        if (offer.object.as<LwCategorySet>()) rows.push_back(idOf(desktop::Root, offer));
    return rows;
}

bool Components::hasChildren(RowId row) {
    const Offer* found = offer(row);
    if (!found || !found->members) return false;
    // Only sets are asked whether they are empty. Other folders count as filled, without making
    // their members just for this.
    const auto set = found->object.as<LwCategorySet>();
    return !set || !set.categories().empty();
}

desktop::Look Components::look(RowId row, int) {
    const Offer* found = offer(row);
    return found ? desktop::Look{.text = found->label, .icon = found->icon} : desktop::Look{};
}

std::unique_ptr<QMimeData> Components::drag(std::span<const RowId> rows) {
    // Only the first row is dragged. A member of a set can be dragged even if it can't be
    // inserted, as it may still move within its set.
    const Offer* found = rows.empty() ? nullptr : offer(rows.front());
    return found && (found->canInsert() || found->holder) ? std::make_unique<OfferDrag>(*found) : nullptr;
}

// ---- Members of sets

LwCategorySet Components::setAt(RowId row) const {
    const Offer* found = offer(row);
    if (!found) return {};
    const auto set = found->object.as<LwCategorySet>();
    return set ? set : found->holder.as<LwCategorySet>();
}

namespace {

// What is dropped, as far as a set of this dimension can have it.
std::vector<LwCategory> categoriesIn(const QMimeData& data, const LwCategorySet& set) {
    std::vector<LwObject> dragged = windows::ObjectDrag::of(data);
    if (const auto* drag = dynamic_cast<const OfferDrag*>(&data)) dragged = {drag->offer.object};
    std::vector<LwCategory> categories;
    for (const LwObject& object : dragged) {
        const auto category = object.as<LwCategory>();
        // One object that is no category, or is of another dimension, refuses the whole drop.
        if (!category || category.dimension() != set.calculation().dimension()) return {};
        categories.push_back(category);
    }
    return categories;
}

}  // namespace

bool Components::accepts(const QMimeData& data, const desktop::DropPlace& place) {
    const LwCategorySet set = setAt(place.row);
    return set && !categoriesIn(data, set).empty();
}

void Components::drop(const QMimeData& data, const desktop::DropPlace& place) {
    const LwCategorySet set = setAt(place.row);
    if (!set) return;
    const auto at = LwCategory(offer(place.row)->object);
    for (const LwCategory& category : categoriesIn(data, set)) {
        set.addCategory(category);
        // Places are asked anew for each category, since the one before has shifted them. With no
        // target among the members, the category stays where it was added.
        const auto target = set.categories().position(at);
        if (!target || category == at) continue;
        const std::size_t now = set.categories().position(category).value_or(0);
        // It lands right behind the target either way. In A B C D, A dropped on C goes to place 2
        // and gives B C A D; D dropped on B also goes to 2 and gives A B D C.
        set.moveCategory(category, now < *target ? *target : *target + 1);
    }
    changed();
}

bool Components::move(RowId row, int by) {
    const Offer* found = offer(row);
    if (!found || !found->holder) return false;
    const LwCategorySet set(found->holder);
    // Signed, so that one up from place 0 is -1 and not a huge number. At either end nothing
    // moves, but true still says that the row is a member.
    const auto place = static_cast<std::ptrdiff_t>(set.categories().position(found->object).value_or(0)) + by;
    if (place < 0 || place >= static_cast<std::ptrdiff_t>(set.categories().count())) return true;
    set.moveCategory(LwCategory(found->object), static_cast<std::size_t>(place));
    changed();
    return true;
}

bool Components::removeMember(RowId row) {
    const Offer* found = offer(row);
    if (!found || !found->holder) return false;
    LwCategorySet(found->holder).removeCategory(LwCategory(found->object));
    // The offer found lies in shown_, which set() empties, so it isn't used once changed() has
    // been called.
    changed();
    return true;
}

}  // namespace expressions
