/*
 * Keeps the part of the directory's tree that is known so far and the set of chosen classes, and
 * works out what changed. Classes enter known_ through learn(), from the model in begin() and from
 * the directory in children(). add() and remove() change chosen_, and difference() compares it
 * with before_, which begin() saves; so begin() belongs before the first change.
 */
#include "builder/windows/dialogs/userclasses/classchoice.h"

#include <algorithm>

namespace windows {

ClassChoice::ClassChoice(const DirectoryClass& root, Read read) : root_(root.id), read_(std::move(read)) {
    // Parent 0 marks the top, where the walks upward end.
    learn(root, 0);
}

void ClassChoice::learn(const DirectoryClass& its, Id parent) {
    // A class that is known keeps its data, its parent and its one place among the children. A new
    // one needs a parent that is known, or at() throws.
    const auto [place, isNew] = known_.try_emplace(its.id, Known{.its = its, .parent = parent});
    if (isNew && parent != 0) known_.at(parent).children.push_back(its.id);
}

void ClassChoice::begin(const LwUserClass& root) {
    if (!root) return;
    std::vector<LwUserClass> waiting{root};
    while (!waiting.empty()) {
        const LwUserClass each = waiting.back();
        waiting.pop_back();
        const Id id = each.directoryClass(),
                 parent = each == root ? 0 : each.parent().as<LwUserClass>().directoryClass();
        // Stands before the test for 0, so that classes below one that isn't from the directory
        // are visited too.
        std::ranges::copy(each.userClasses().all(), std::back_inserter(waiting));
        if (id == 0) continue;  // it isn't from the directory
        learn({.id = id, .name = each.name(), .children = each.userClasses().count()}, parent);
        chosen_.insert(id);
    }
    before_ = chosen_;
}

const std::vector<ClassChoice::Id>& ClassChoice::children(Id id) {
    // isRead is set after read_ has returned, so a failed read is tried again at the next call.
    if (!known_.at(id).isRead) {
        const std::vector<DirectoryClass> found = read_(id);
        for (const DirectoryClass& child : found) {
            learn(child, id);
            known_.at(child.id).its = child;  // the model may have only some of what lies below
        }
        Known& now = known_.at(id);
        now.isRead = true;
        // In the directory's order; what the model knew before comes in its place.
        std::vector<Id> ordered;
        for (const DirectoryClass& child : found) ordered.push_back(child.id);
        // If the model brought 7 and 5 and the directory lists 5 and 6, the order becomes 5, 6, 7.
        for (const Id known : now.children)
            if (std::ranges::find(ordered, known) == ordered.end()) ordered.push_back(known);
        now.children = std::move(ordered);
    }
    return known_.at(id).children;
}

// Reads nothing from the directory: begin() and add() make a class known before they choose it.
std::vector<ClassChoice::Id> ClassChoice::chosenBelow(Id id) const {
    std::vector<Id> found;
    for (const Id child : known_.at(id).children)
        if (isChosen(child)) found.push_back(child);
    return found;
}

void ClassChoice::add(Id id, const GoOn& goOn) {
    // Gathered apart from chosen_ until the merge at the end, so an exception from children() or a
    // stop has nothing to take back.
    std::set<Id> added;
    for (Id above = parent(id); above != 0; above = parent(above)) added.insert(above);
    std::vector<Id> waiting{id};
    while (!waiting.empty()) {
        const Id each = waiting.back();
        waiting.pop_back();
        added.insert(each);
        // The number includes the classes above and those that were chosen before.
        if (goOn && !goOn(added.size())) return;
        const std::vector<Id>& below = children(each);
        waiting.insert(waiting.end(), below.begin(), below.end());
    }
    chosen_.merge(added);
}

void ClassChoice::remove(Id id) {
    if (id == root_) return;
    std::vector<Id> waiting{id};
    while (!waiting.empty()) {
        const Id each = waiting.back();
        waiting.pop_back();
        chosen_.erase(each);
        const std::vector<Id> below = chosenBelow(each);
        waiting.insert(waiting.end(), below.begin(), below.end());
    }
}

UserClassChoice ClassChoice::difference() const {
    UserClassChoice choice;
    std::vector<Id> order;
    if (!known_.empty()) order.push_back(root_);
    // The list grows while it is walked, level by level, which puts parents before their children.
    // An index is needed, as insert() may move the elements and spoil iterators.
    for (std::size_t i = 0; i < order.size(); ++i) {
        const std::vector<Id>& below = known_.at(order[i]).children;
        order.insert(order.end(), below.begin(), below.end());
    }
    for (const Id id : order) {
        if (isChosen(id) && !before_.contains(id)) choice.added.push_back({.id = id, .parent = parent(id)});
        // Inserting in front turns the order round: 12 and then 123 come out as 123, 12.
        if (!isChosen(id) && before_.contains(id)) choice.removed.insert(choice.removed.begin(), id);
    }
    return choice;
}

}  // namespace windows
