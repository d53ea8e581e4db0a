// The components of a package as a tree.
#include <algorithm>
#include <bit>
#include <set>

#include "installer/model/package.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using Names = std::vector<std::string>;

// Goes through the tree depth first, calling enter_ before and leave_ after what is below a
// component. The set of seen components belongs to the object, so each traversal needs a new Walk.
class Walk {
  public:
    // `withRequired`: what a component requires is visited as if it stood below it.
    Walk(Components& components, const std::function<bool(Component&, int depth)>& enter,
         const std::function<void(Component&)>& leave, bool withRequired)
        : components_(components), enter_(enter), leave_(leave), withRequired_(withRequired) {}

    void below(const Names& names, int depth = 0) {
        for (const std::string& name : names) {
            Component* component = components_.find(name);
            // Noted before going down, so a circle ends: with A above B and B above A, the second
            // A is passed over.
            if (!component || !seen_.insert(component).second) continue;
            // After false, leave_ isn't called either, and the component counts as seen: another
            // parent doesn't bring it back.
            if (!enter_(*component, depth)) continue;
            // What is required comes before the children, so with ChildrenFirst it is also visited
            // before the component that needs it.
            if (withRequired_) below({component->requiredComponent}, depth + 1);
            below(component->children, depth + 1);
            leave_(*component);
        }
    }

  private:
    Components& components_;
    // Only references are kept, so both functions have to live as long as the traversal.
    const std::function<bool(Component&, int depth)>& enter_;
    const std::function<void(Component&)>& leave_;
    bool withRequired_;
    std::set<const Component*> seen_;
};

}  // namespace

Component& Package::add(Component component) {
    // The name is looked up and stored before the component is moved from. Adding the same name
    // again doesn't list it twice.
    if (std::ranges::find(topComponents, component.name) == topComponents.end())
        topComponents.push_back(component.name);
    return components.add(std::move(component));
}

void Package::walk(Order order, const std::function<void(Component&)>& visit) {
    const bool isFirst = order == Order::ParentsFirst;
    // Declared as std::function, since Walk refers to it: a lambda passed directly would be
    // converted to a temporary that is gone after the constructor's statement.
    const std::function<bool(Component&, int)> enter = [&](Component& component, int) {
        if (isFirst) visit(component);
        return true;
    };
    const std::function<void(Component&)> leave = [&](Component& component) {
        if (!isFirst) visit(component);
    };
    Walk(components, enter, leave, true).below(topComponents);
}

void Package::walkDown(const std::function<bool(Component&, int depth)>& visit) {
    // The temporary made from the empty lambda lasts until the end of this whole expression, and
    // so through below().
    Walk(
        components, visit, [](Component&) {}, false)
        .below(topComponents);
}

// The first parent in walking order wins when several have the component. The walk can't be
// stopped, so later matches are ignored. Null when none has it.
Component* Package::parentOf(const std::string& name) {
    Component* parent = nullptr;
    walk(Order::ParentsFirst, [&](Component& component) {
        if (!parent && std::ranges::find(component.children, name) != component.children.end()) parent = &component;
    });
    return parent;
}

void Package::setKinds() {
    const auto firstKind = [](const Component& component) {
        const std::uint32_t kinds = component.flags & Component::Kinds;
        // Of several kinds the lowest bit counts: 0b0110 has one trailing zero, which gives
        // 0b0010.
        return kinds ? 1u << std::countr_zero(kinds) : 0u;
    };
    // Parents have to come first: a child without a kind takes its parent's here and hands it on
    // when its own turn comes. A child with a kind keeps it.
    walk(Order::ParentsFirst, [&](Component& component) {
        const std::uint32_t kind = firstKind(component) ? firstKind(component) : Component::InLocation;
        component.set(kind);
        for (FileGroup& group : component.fileGroups) group.set(kind == Component::ProgramData ? 0x10000 : kind);
        for (const std::string& name : component.children)
            if (Component* child = components.find(name); child && !firstKind(*child)) child->set(kind);
    });
}

void Package::excludeComponents() {
    walk(Order::ChildrenFirst, [&](Component& component) {
        // Any answer but Yes excludes the component.
        if (component.evaluate(*this, LeavingOutConditions) != Met::Yes) component.set(Component::Excluded);
    });
}

void Package::hideFromDemo() {
    // Goes over the whole table, not the tree, so components that nobody has below them are marked
    // too.
    for (auto& [name, entry] : components)
        if (entry.component.has(Component::NotInDemo)) entry.component.set(Component::Excluded);
}

void Package::keepInstalled() {
    const auto keep = [&](Names& names) {
        // Names without a component, and components that aren't offered, stay in the list.
        std::erase_if(names, [&](const std::string& name) {
            const Component* component = components.find(name);
            return component && component->has(Component::Offered) && !isInstalled(*component);
        });
    };
    keep(topComponents);
    // A component's list is thinned before the walk goes through it, so what is dropped isn't
    // entered from there. Visiting children first would thin it too late.
    walk(Order::ParentsFirst, [&](Component& component) { keep(component.children); });
}

bool Package::suitsSystemLanguage(const Component& component) const {
    const std::string language = machine.programs.systemLanguageId();
    const std::vector<std::string> languages = splitString(machine.macros.expandPath(component.languages), ',');
    // "en, DE" suits the system language "de". An unknown system language suits nothing.
    return !language.empty() && std::ranges::any_of(languages, [&](std::string_view each) {
        return platform::equalIgnoringCase(platform::trim(each), language);
    });
}

}  // namespace installer
