// Which components are installed or removed.
#include <algorithm>
#include <set>

#include "installer/model/package.h"

namespace installer {

namespace {

using Names = std::vector<std::string>;

bool contains(const Names& names, const std::string& name) {
    return std::ranges::find(names, name) != names.end();
}

// Marks a part of the tree by a list of names.
class Marking {
  public:
    // Works on the caller's list itself, which grows and shrinks while the tree is marked. An
    // object serves for one pass, as seen_ isn't cleared.
    Marking(Components& components, Names& names, std::uint32_t flag)
        : components_(components), names_(names), flag_(flag) {}

    void mark(const Names& top) {
        for (Component* component : offered(top)) mark(*component);
    }

  private:
    // Unknown, hidden and excluded components are passed over. Hidden ones are left to
    // Package::follow.
    std::vector<Component*> offered(const Names& names) const {
        std::vector<Component*> found;
        for (const std::string& name : names)
            if (Component* component = components_.find(name))
                if (component->has(Component::Offered) && !component->has(Component::Excluded))
                    found.push_back(component);
        return found;
    }

    // Whether the component is in the list afterwards.
    bool mark(Component& component) {
        // A component that is reached twice is marked once, and later visits only get the answer
        // of the list. This also ends the recursion if children form a circle.
        if (!seen_.insert(&component).second) return contains(names_, component.name);
        const bool isListed = contains(names_, component.name);
        component.set(flag_, isListed);
        const std::vector<Component*> children = offered(component.children);
        if (children.empty()) return isListed;
        // Counting, unlike a search that stops at the first hit, visits all children, and each of
        // them needs its flag set.
        const auto marked = std::ranges::count_if(children, [&](Component* child) { return mark(*child); });

        // A component goes when all below it go, and is installed when something below it is.
        const bool removes = flag_ == Component::Removing;
        const bool follows = removes ? marked == std::ssize(children) : marked > 0;
        const bool hasFiles = !component.fileGroups.empty();
        // Say a component has two children. When installing, one marked child is enough to add it;
        // when removing, both must go, and even then it stays if it has files of its own, as
        // nobody asked to remove those.
        if (follows && !isListed && !(removes && hasFiles)) return put(component, true);
        // The other way round, a listed component is dropped from a removal when a child stays,
        // and from an installation when no child is marked and it has no files itself.
        if (!follows && isListed && (removes || !hasFiles)) return put(component, false);
        return isListed;
    }

    // Changes flag and list together, so that they don't drift apart.
    bool put(Component& component, bool on) {
        component.set(flag_, on);
        if (on)
            names_.push_back(component.name);
        else
            std::erase(names_, component.name);
        return on;
    }

    Components& components_;
    Names& names_;
    std::uint32_t flag_;
    std::set<const Component*> seen_;
};

}  // namespace

void Package::setFlags(std::uint32_t flags, bool on, bool onlyOffered) {
    for (auto& [name, entry] : components)
        if (!onlyOffered || entry.component.has(Component::Offered)) entry.component.set(flags, on);
}

// The old flags must go first, for hidden components as well, as follow starts from whatever
// carries the flag. Marking corrects names; what follow adds shows only in the flags and not in
// the list.
void Package::select(Names& names, std::uint32_t flag) {
    setFlags(flag, false);
    Marking(components, names, flag).mark(topComponents);
    follow(flag);
}

// Spreads a flag from the marked components to those that go with them. The open list holds
// components whose children and requirement are still to be looked at.
void Package::follow(std::uint32_t flag) {
    const bool removes = flag == Component::Removing;
    const auto isKept = [&](const std::string& name) {
        const Component* component = components.find(name);
        return component && component->has(Component::Offered) && !component->has(flag);
    };
    std::vector<Component*> open;
    // An unknown name adds nothing, which also covers an empty requirement. With onlyHidden, a
    // component that users can choose themselves is left to their choice.
    const auto join = [&](const std::string& name, bool onlyHidden) {
        Component* component = components.find(name);
        if (!component || component->has(flag | Component::Excluded)) return;
        if (onlyHidden && component->has(Component::Offered)) return;
        component->set(flag);
        open.push_back(component);
    };
    walk(Order::ParentsFirst, [&](Component& component) {
        if (component.has(flag)) open.push_back(&component);
    });
    // Hidden components at the top are installed with any choice. They are removed only when
    // nothing offered remains at the top, and then hidden ones at all depths go.
    if (!removes)
        for (const std::string& name : topComponents) join(name, true);
    else if (allMarked())
        for (const auto& [name, entry] : components) join(name, true);
    while (!open.empty()) {
        const Component& component = *open.back();
        open.pop_back();
        // What hidden ones do may still be needed by those that stay beside them.
        if (!removes || std::ranges::none_of(component.children, isKept))
            for (const std::string& name : component.children) join(name, true);
        // A requirement is joined even if it is offered. On removal nothing of the kind happens
        // here; checkDependencies finds who would be left without support.
        if (!removes) join(component.requiredComponent, false);
    }
}

// Follows requirements over several steps, upwards when installing and downwards when removing.
// Removing SUITE finds LOOMWRIGHT, QUELLMARK and EXAMPLES, each with SUITE as the name that led to
// it.
std::vector<Package::Dependency> Package::checkDependencies(const Names& names, bool removes) {
    std::vector<Dependency> found;
    Names open = names;
    std::set<std::string> seen;
    const auto add = [&](const std::string& name, const std::string& dependent) {
        const Component* component = components.find(name);
        if (!component || !seen.insert(name).second) return;
        // Hidden components aren't reported, but the search still goes on from them.
        if (component->has(Component::Offered)) found.push_back({name, dependent});
        open.push_back(name);
    };
    while (!open.empty()) {
        // The name is moved out because add appends to the same list, which would invalidate a
        // reference into it.
        const std::string name = std::move(open.back());
        open.pop_back();
        if (removes)
            walk(Order::ParentsFirst, [&](Component& other) {
                if (other.requiredComponent == name && other.has(Component::Offered)) add(other.name, name);
            });
        else if (const Component* component = components.find(name))
            add(component->requiredComponent, name);
    }
    return found;
}

// Hidden components don't count, since follow may select them without any choice of the user.
bool Package::anySelected() {
    bool any = false;
    walk(Order::ParentsFirst,
         [&](Component& component) { any |= component.has(Component::Offered) && component.has(Component::Selected); });
    return any;
}

bool Package::allMarked() {
    // Unknown and hidden names pass as marked, so an empty list gives true.
    return std::ranges::all_of(topComponents, [&](const std::string& name) {
        const Component* component = components.find(name);
        return !component || !component->has(Component::Offered) || component->has(Component::Removing);
    });
}

void Package::recomputeSelectionFlags() {
    using C = Component;
    // These three are worked out anew from what was found on the machine, so old values must not
    // linger.
    setFlags(C::IsCurrent | C::IsMissing | C::IsUpdate, false);
    walk(Order::ParentsFirst, [](Component& component) {
        if (component.has(C::FoundCurrent)) component.set(C::Selected, false), component.set(C::IsCurrent);
        if (component.has(C::FoundOlder)) component.set(C::IsUpdate | C::Selected);
        if (component.has(C::FoundNone)) component.set(C::IsMissing);
    });
    // Components show what those below them are: current only when all are.
    for (const std::uint32_t flag : {C::IsUpdate, C::IsMissing, C::IsCurrent})
        walk(Order::ChildrenFirst, [&](Component& component) {
            // Children come before parents, so a flag climbs through all levels in one walk. Of
            // three children, one that is missing makes the parent missing, but two current ones
            // don't make it current. IsCurrent has its turn last because it looks at the finished
            // IsMissing.
            int children = 0, having = 0;
            for (const std::string& name : component.children)
                if (const Component* child = components.find(name); child && !child->has(C::Excluded))
                    ++children, having += child->has(flag);
            if (flag == C::IsCurrent ? children && having == children : having > 0) {
                component.set(flag);
                if (flag == C::IsCurrent && component.has(C::Offered) && !component.has(C::IsMissing))
                    component.set(C::Selected, false);
            }
            if (component.has(C::IsUpdate) && (!component.has(C::Offered) || isInstalled(component)))
                component.set(C::Selected);
        });
    follow(C::Selected);
    // Has to come after follow, which may have selected required or hidden components that are
    // already current.
    walkDown([](Component& component, int) {
        if (component.has(C::Excluded)) return false;
        const bool isCurrent = component.has(C::IsCurrent) && !component.has(C::IsMissing | C::IsUpdate);
        if (isCurrent || component.has(C::FoundCurrent)) component.set(C::Selected, false);
        return true;
    });
}

}  // namespace installer
