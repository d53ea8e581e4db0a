// Putting a package on the machine, component by component.
#include <algorithm>
#include <set>

#include "installer/model/grouptransfer.h"
#include "installer/model/steps/kinds.h"

namespace installer {

namespace {

class PackageTransfer {
  public:
    PackageTransfer(Package& package, std::string destination, std::uint32_t mode)
        : run_{package, mode}, package_(package), machine_(package.machine), destination_(std::move(destination)) {}

    Outcome transfer() {
        const bool installs = !run_.does(Transfer::CopiesMedia);
        machine_.macros.setMacro("THISTARGET", machine_.files.stripTrailingSlash(destination_), true);
        if (!prepareFolder()) return {.failed = true};
        if (installs) setAside(true);
        attempt([&] {
            applySteps(Phase::BeforeFiles);
            installAll(package_.topComponents);
            if (!run_.outcome.stopped) applySteps(Phase::BehindFiles);
        });
        if (run_.does(Transfer::RecordsUndo)) keepUndo(package_);
        saveUndo();
        if (installs) run_.outcome ? package_.returnUnreplaced() : setAside(false);
        if (ended_) throw *ended_;
        return run_.outcome;
    }

  private:
    // A condition may end the run at any place. What was done until then is noted first.
    template <class Work>
    void attempt(const Work& work) {
        try {
            work();
        } catch (const RunEnded& ended) {
            ended_ = ended;
            run_.outcome.stopped = true;
        }
    }

    void setAside(bool on) {
        for (const bool files : {on, !on}) package_.preserve(files, on);
    }

    bool prepareFolder() {
        const std::vector<std::string> made = missingFolders(machine_, destination_);
        if (!made.empty() && !machine_.files.makeFolder(destination_)) return false;
        if (run_.does(Transfer::RecordsUndo))
            for (const std::string& folder : made)
                package_.undo.push_back(Step::undoing(SystemStep{{}, folder, SystemStep::Code::DeleteEmptyFolder}));
        return true;
    }

    void applySteps(Phase phase) {
        if (!run_.does(Transfer::RunsSteps)) return;
        run_.outcome.failed |= hasFailed(Step::apply(package_.steps, phase, package_, &package_.undo));
    }

    void installAll(const std::vector<std::string>& names) {
        for (const std::string& name : names) {
            if (run_.outcome.stopped) return;
            if (Component* component = package_.components.find(name); component && seen_.insert(component).second)
                install(*component);
        }
    }

    static bool isWanted(const Component& component) {
        const bool isUpdated = component.has(Component::IsUpdate) && component.has(Component::IsCurrent);
        return component.has(Component::Selected) || isUpdated;
    }

    void install(Component& component) {
        if (component.has(Component::Excluded)) return;
        const bool copiesMedia = run_.does(Transfer::CopiesMedia);
        const std::uint32_t mode = run_.mode;
        if (isWanted(component) &&
            component.evaluate(package_, copiesMedia ? AdministrativeConditions : InstallConditions) != Met::Yes) {
            if (copiesMedia)
                run_.mode |= Transfer::OnlyArchives;
            else if (package_.allowsWithoutFiles && component.has(Component::AllowsWithoutFiles))
                component.set(Component::WithoutFiles);
            else
                return exclude(component);
        }
        // What it needs is there before it.
        installAll({component.requiredComponent});
        installAll(component.children);
        const bool isCurrent = component.has(Component::FoundCurrent) && !copiesMedia;
        if (isWanted(component) && !component.isTransferred && !isCurrent && !run_.outcome.stopped)
            installOwn(component);
        run_.mode = mode;
    }

    void exclude(Component& component) {
        component.set(Component::Excluded);
        if (!component.hasStepped) machine_.user.progress().step(package_.machine.macros.expandPath(component.title));
        component.hasStepped = true;
    }

    void installOwn(Component& component) {
        const std::string folder = run_.does(Transfer::CopiesMedia) ? destination_ : package_.destinationOf(component);
        machine_.macros.setMacro("THISTARGET", machine_.files.stripTrailingSlash(folder), true);
        const auto tell = [&](const char* key, Values values) {
            machine_.log.write(Unit::Others, Entry::Message, machine_.texts.format(key, values));
        };
        tell("IDS_MSG_TRANSFER_COMPONENT", {component.name});
        if (component.version.empty())
            tell("IDS_MSG_COMPONENT_NOVERSION", {});
        else
            tell("IDS_MSG_COMPONENT_VERSION", {component.version});
        machine_.user.progress().step(machine_.macros.expandPath(component.title));

        const bool hasFiles = !component.has(Component::WithoutFiles);
        const bool runsSteps = hasFiles && (run_.does(Transfer::RunsSteps) || component.has(Component::RunsSteps));
        const auto applySteps = [&](Phase phase) {
            std::vector<Step>* const undo = run_.does(Transfer::RecordsUndo) ? &component.undo : nullptr;
            if (runsSteps) run_.outcome.failed |= hasFailed(Step::apply(component.steps, phase, package_, undo));
        };
        attempt([&] {
            applySteps(Phase::BeforeFiles);
            if (hasFiles) copyGroups(component, folder);
            if (!run_.outcome.stopped) applySteps(Phase::BehindFiles);
        });
        component.isTransferred = true;
        // What was copied before the user gave up can be removed, too, and the next install begins this one again.
        component.hasSkippedFiles |= run_.outcome.stopped;
        if (run_.does(Transfer::Registers)) complete(component, folder);
    }

    void copyGroups(Component& component, const std::string& folder) {
        for (FileGroup& group : component.fileGroups) {
            GroupTransfer(run_, component, group, folder).transfer();
            if (run_.outcome.stopped) return;
        }
    }

    // From here on a removal finds the component, whatever happens to this run.
    void complete(Component& component, const std::string& folder) {
        // One that only has steps may have made no folder.
        if (machine_.files.folderExists(folder) && !machine_.files.flush(folder)) run_.outcome.failed = true;
        keepUndo(component);
        for (FileGroup& group : component.fileGroups) keepUndo(group);
        saveUndo();
        package_.carriedOut = true;
        if (!package_.registerComponent(component)) run_.outcome.failed = true;
        if (!isListed_ && !package_.addToPackageList()) run_.outcome.failed = true;
        isListed_ = true;
    }

    // What an earlier install has noted isn't done twice. Steps that the definition brings get the values of this run.
    void keepUndo(Common& common) {
        for (Step& step : common.undo)
            if (!step.runsBackwards) step.expandMacros(package_);
        if (const auto known = package_.undoTable.lists.find(common.name); known != package_.undoTable.lists.end())
            std::erase_if(common.undo, [&](const Step& step) {
                const auto* file = std::get_if<SystemStep>(&step.action);
                // The group has looked for these.
                if (file && file->code == SystemStep::Code::DeleteFile) return false;
                return std::ranges::find(known->second, step) != known->second.end();
            });
        package_.undoTable.add(common.name, common.undo);
        common.undo.clear();
    }

    void saveUndo() {
        if (package_.undoFile.empty() || !run_.does(Transfer::RecordsUndo)) return;
        if (!package_.undoTable.save(machine_, package_.undoPath())) run_.outcome.failed = true;
    }

    TransferRun run_;
    Package& package_;
    Machine& machine_;
    std::string destination_;
    std::set<const Component*> seen_;
    bool isListed_ = false;
    std::optional<RunEnded> ended_;
};

}  // namespace

Outcome Package::transfer(const std::string& destination, std::uint32_t mode) {
    if (wantsBackup) machine.run.backupFolder = backupFolder();
    machine.run.installLocation = location;
    if (mode & Transfer::RecordsUndo && !undoFile.empty()) readUndo();
    return PackageTransfer(*this, destination, mode).transfer();
}

// A definition may have steps of its own, which stand behind those.
bool Package::loadUndo() {
    UndoTable noted;
    if (knowsUndo_) return true;
    if (!noted.load(machine, undoPath())) return false;
    noted.merge(undoTable);
    undoTable = std::move(noted);
    return knowsUndo_ = true;
}

void Package::readUndo() {
    const bool isDamaged = !loadUndo() && machine.files.fileExists(undoPath());
    knowsUndo_ = true;
    if (!isDamaged) return;
    // What is installed comes again, so that a removal finds everything.
    walk(Order::ParentsFirst, [&](Component& component) {
        if (!isInstalled(component)) return;
        component.set(Component::FoundCurrent | Component::IsCurrent, false);
        component.set(Component::Selected);
    });
}

}  // namespace installer
