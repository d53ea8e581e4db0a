// Taking a package, or some of its components, off the machine.
#include <algorithm>
#include <filesystem>
#include <ranges>
#include <set>

#include "installer/model/package.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

namespace {

class PackageRemoval {
  public:
    explicit PackageRemoval(Package& package) : package_(package), machine_(package.machine) {}

    Outcome remove() {
        markBelow();
        package_.follow(Component::Removing);
        const bool removesAll = package_.allMarked();
        countDependants();
        std::vector<Component*> order;
        package_.walk(Order::ChildrenFirst, [&](Component& component) { order.push_back(&component); });
        std::ranges::reverse(order);
        // Hidden components serve those that users see, so they go behind them.
        std::ranges::stable_partition(order, [&](Component* component) { return !isHiddenTop(*component); });
        for (Component* component : order)
            if (component->has(Component::Removing) && !isNeeded(*component)) remove(*component);
        if (removesAll) finish();
        return outcome_;
    }

  private:
    bool isHiddenTop(const Component& component) const {
        return !component.has(Component::Offered) &&
               std::ranges::find(package_.topComponents, component.name) != package_.topComponents.end();
    }

    void markBelow() {
        package_.walk(Order::ParentsFirst, [&](Component& component) {
            if (!component.has(Component::Removing) || !component.removesWithChildren) return;
            for (const std::string& name : component.children)
                if (Component* child = package_.components.find(name)) {
                    child->set(Component::Removing);
                    child->removesWithChildren = true;
                }
        });
    }

    // Only what is installed can need something.
    void countDependants() {
        package_.components.resetDependants();
        package_.walk(Order::ParentsFirst, [&](Component& component) {
            if (package_.isInstalled(component)) countNeeds(component, true);
        });
    }
    void countNeeds(const Component& component, bool up) {
        std::set<std::string> needs(component.children.begin(), component.children.end());
        needs.insert(component.requiredComponent);
        for (const std::string& name : needs) {
            package_.components.countDependant(name, up);
            if (!up) lostDependant_.insert(name);
        }
    }
    // What goes along with a component stays while others have it, too. What was marked for itself goes.
    bool isNeeded(const Component& component) const {
        const bool goesAlong = !component.has(Component::Offered) || lostDependant_.contains(component.name);
        return goesAlong && package_.components.dependants(component.name) > 0;
    }

    void remove(Component& component) {
        machine_.log.write(Unit::Others, Entry::Message,
                           machine_.texts.format("IDS_MSG_UNINSTALL_COMPONENT", {component.name}));
        machine_.user.progress().step(machine_.macros.expandPath(component.title));
        countNeeds(component, false);
        // From here on its files may be missing, also when this run is killed.
        if (!package_.forgetVersion(component)) outcome_.failed = true;
        takeBack(component.name);
        if (!removeService(component)) outcome_.failed = true;
        for (const FileGroup& group : component.fileGroups | std::views::reverse) takeBack(group.name);
        if (!package_.unregisterComponent(component)) outcome_.failed = true;
        mergeNames(machine_.run.namesToRemove, component.extraNames);
        if (!package_.undoFile.empty() && !package_.undoTable.save(machine_, package_.undoPath()))
            outcome_.failed = true;
    }

    void takeBack(const std::string& name) {
        const auto found = package_.undoTable.lists.find(name);
        if (found == package_.undoTable.lists.end()) return;
        const std::vector<Step> undo = std::move(found->second);
        package_.undoTable.lists.erase(found);
        if (hasFailed(Step::takeBack(undo, package_))) outcome_.failed = true;
        keepFolders(undo);
    }

    // A folder in which others still have something goes with the last of them.
    void keepFolders(const std::vector<Step>& undo) {
        std::vector<Step>& last = package_.undoTable.lists[package_.name];
        for (const Step& step : undo) {
            const auto* folder = std::get_if<SystemStep>(&step.action);
            if (folder && folder->code == SystemStep::Code::DeleteEmptyFolder &&
                machine_.files.folderExists(folder->target) && std::ranges::find(last, step) == last.end())
                last.push_back(step);
        }
    }

    // The service that a component has installed stands in a file of its own.
    bool removeService(const Component& component) {
        if (package_.registered || component.serviceFile.empty()) return true;
        const std::string file = machine_.files.ensureTrailingSlash(package_.location) + "logs/" +
                                 machine_.macros.expandPath(component.serviceFile);
        const std::string text = platform::readFile(file).value_or("");
        const std::string name(platform::trim(std::string_view(text).substr(0, text.find('\n'))));
        if (name.empty()) return true;
        return machine_.programs.removeService(name) == ServiceRemoval::Removed && machine_.files.deleteFile(file);
    }

    // With the last component goes what the package itself has made. What people have put there stays.
    void finish() {
        const Files& files = machine_.files;
        std::vector<std::string> names;
        for (const auto& [name, undo] : package_.undoTable.lists)
            if (name != package_.name) names.push_back(name);
        for (const std::string& name : names | std::views::reverse) takeBack(name);
        // The folders of the package are the last to go.
        const std::vector<Step> last = std::move(package_.undoTable.lists[package_.name]);
        package_.undoTable.lists.erase(package_.name);
        package_.removeRenditionNames({package_.keyName()});
        package_.removeListFiles();
        if (package_.removesAll && !package_.baseFolder.empty() && files.folderExists(package_.basePath() + "backup"))
            files.deleteFolder(package_.basePath() + "backup", true, true);
        package_.removeRegistryKey();
        package_.removeEmptyFolders();
        if (hasFailed(Step::takeBack(last, package_))) outcome_.failed = true;
        tellWhatStays();
    }

    void tellWhatStays() {
        const std::string& location = package_.location;
        if (location.empty() || !machine_.files.folderExists(location)) return;
        const auto left = machine_.files.fileList(location, {.recursive = true, .sorted = true});
        for (const std::string& file : left.value_or(std::vector<std::string>()))
            machine_.log.write(Unit::Others, Entry::Message, machine_.texts.format("IDS_MSG_FILE_STAYS", {file}));
    }

    Package& package_;
    Machine& machine_;
    Outcome outcome_;
    std::set<std::string> lostDependant_;
};

}  // namespace

Outcome Package::remove() {
    // Without it the files would stay, and nobody would know of them any more.
    const bool isKnown = undoFile.empty() || loadUndo();
    if (!isKnown && !installedNames().empty()) {
        machine.log.write(Unit::Others, Entry::Error, machine.texts.format("IDS_ERR_UNDO_DAMAGED", {undoPath()}));
        return {.failed = true};
    }
    return PackageRemoval(*this).remove();
}

std::string Package::undoPath() const {
    return machine.files.fullPath(machine.macros.expandPath(undoFile), basePath()).value_or("");
}

void Package::removeEmptyFolders() {
    if (needsRendition || location.empty() || !machine.files.folderExists(location)) return;
    std::vector<std::string> folders =
        machine.files.folderList(location, {.recursive = true, .sorted = true}).value_or(std::vector<std::string>());
    folders.insert(folders.begin(), location);
    for (const std::string& folder : folders | std::views::reverse) {
        std::error_code error;
        if (std::filesystem::is_empty(folder, error)) machine.files.deleteFolder(folder);
    }
}

}  // namespace installer
