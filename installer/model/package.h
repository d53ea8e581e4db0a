// What is installed and removed as a whole: the settings of its definition, its components as a tree, and all that is
// done to them.
//
//     package.applyInstallType(InstallType::Default);
//     package.follow(Component::Selected);
//     const Outcome outcome = package.transfer(package.location, Transfer::Install);
//     package.walk(Order::ChildrenFirst, [&](Component& component) { ... });
//
// It belongs to a Definition. One thread uses it at a time.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "installer/model/components.h"
#include "installer/model/outcome.h"
#include "installer/model/packagerecord.h"
#include "installer/model/undotable.h"
#include "installer/services/machine.h"

namespace installer {

enum class Order { ParentsFirst, ChildrenFirst };
enum class InstallType { Default = 1, Custom = 2, Minimal = 4 };
enum class LocationKind { Application, Documentation, Tour, Samples, ProgramData };

// How files get to the machine.
struct Transfer {
    enum Mode : std::uint32_t {
        ForWorkstation = 0x1,  // what each machine needs itself; the rest stays in the network
        CopiesMedia = 0x2,
        RunsSteps = 0x8,
        RecordsUndo = 0x20,
        Registers = 0x40,
        Unpacks = 0x400,       // with the media that are copied, for workstations
        OnlyArchives = 0x800,  // of a component whose conditions aren't met on this machine
        Install = RunsSteps | RecordsUndo | Registers,
        Administrative = CopiesMedia | 0x200,
        Workstation = Install | ForWorkstation,
    };
};

struct Package : PackageRecord {
    Package(Machine& machine, Components& components, UndoTable& undoTable)
        : machine(machine), components(components), undoTable(undoTable) {}
    Package(const Package&) = delete;

    Machine& machine;
    Components& components;
    UndoTable& undoTable;

    // The tree. Each component is visited once, also where several have it, or in a circle; one that is required, as if
    // it stood below those that require it. Names without a component are passed over.
    Component& add(Component component);  // on the top level
    void walk(Order order, const std::function<void(Component&)>& visit);
    // The tree as users see it, from above. What is below a component is left out when `visit` answers false.
    void walkDown(const std::function<bool(Component&, int depth)>& visit);
    Component* parentOf(const std::string& name);
    void setKinds();           // components and their files count as what they, or those above them, are marked as
    void excludeComponents();  // by their conditions at the start
    void hideFromDemo();
    void keepInstalled();  // others leave the tree: what isn't there can't be removed

    // Choosing. A flag is Component::Selected or Component::Removing.
    void setFlags(std::uint32_t flags, bool on, bool onlyOffered = false);
    // Exactly the named components get the flag. One with others below it follows them, in the list, too.
    void select(std::vector<std::string>& names, std::uint32_t flag);
    // Components that users don't see, and required ones, go with those that need them. Hidden ones at the top are
    // always installed, and removed with the last that users see.
    void follow(std::uint32_t flag);
    struct Dependency {
        std::string name;       // also has to be chosen, or removed
        std::string dependent;  // because this one needs it, or is removed
    };
    std::vector<Dependency> checkDependencies(const std::vector<std::string>& names, bool removes);
    bool anySelected();
    bool allMarked();  // all that users see are to be removed
    void recomputeSelectionFlags();
    bool suitsSystemLanguage(const Component& component) const;

    // Install types, and the file that says which components belong to each.
    void applyInstallType(InstallType type);
    void writeOptionsFile(const std::string& path);
    void saveOptionsFile(const std::string& folder, bool forWorkstations);

    // What is installed.
    bool isInstalled(const std::string& component) const;
    bool isInstalled(const Component& component) const { return isInstalled(component.name); }
    std::vector<std::string> installedNames();  // of those that users see
    void readInstalled();                       // versions, from the settings or the location
    bool fits(const std::string& location);
    // Adds what is incompatible with a list of versions to the report. False when nothing is.
    bool reportIncompatible(const std::string& versions, const std::string& report);
    bool writeVersions(const std::string& file, bool behindTransfer);
    std::string versionList() const;  // the file with what is installed; "" when there is none

    // Space, in bytes, for what is selected and not installed yet. Refills size, peakSize and kindSizes, and answers
    // how much of it goes to the file system of a location.
    std::int64_t sizes(const std::string& location = {});
    std::map<std::string, std::int64_t> spaceByMount();  // with the space to work in
    std::int64_t spaceOn(const std::string& mountPoint);
    std::string destinationOf(const Component& component) const;

    // The list file, "uninst.ini", which tells a removal what there is.
    std::string basePath() const;  // baseFolder without macros, with "/" behind it
    std::string ownListFile() const;
    std::string runListFile() const;      // that of the run, or the one beside the program
    std::string presentListFile() const;  // the first of both that exists
    bool addToPackageList();              // with where its definition lies
    bool isListed() const;
    void removeListFiles();  // and all else that the package has written for itself
    void removeLogs();
    void removeEmptyFolders();  // below the location
    // Chooses what an answer file, or the list file of a removal, names. `packages` are all of the run.
    bool readUninstallSelection(bool fromRun, std::span<Package* const> packages = {});

    // Where it is registered, and with what it shares its location.
    std::string keyName() const;
    std::string registeredLocation(LocationKind kind) const;
    std::string renditionLocation(LocationKind kind) const;
    void registerInstallInfo();
    void registerLocations();
    void readWorkstationMark();
    void removeRegistryKey();
    enum class RenditionCheck { Fits, Same, Different, Missing, OtherLocation, Compatible };
    RenditionCheck checkRendition(const std::string& folder, std::string& message, LocationKind kind, int row);
    void updateRenditionFile();
    void removeRenditionNames(const std::vector<std::string>& names);
    bool deleteRenditionFile();
    void defineInstallLocationMacro();

    // Installing and removing.
    // Puts what is selected in place. Each component is registered as soon as it is complete, with what takes it back,
    // so a killed run is finished by the next one, or removed.
    Outcome transfer(const std::string& destination, std::uint32_t mode);
    // Takes back what is marked as Removing; with the last component goes all that the package has made.
    Outcome remove();
    std::string undoPath() const;  // of the undo table's file
    void readUndo();               // adds what earlier runs have noted, once
    bool registerComponent(const Component& component);
    bool unregisterComponent(const Component& component);
    bool forgetVersion(const Component& component);  // so the next install copies it again
    void preserve(bool files, bool setsAside);       // files or folders; else they come back
    void returnUnreplaced();                         // preserved files in whose place nothing new has come
    std::string backupFolder();                      // the same one for the whole run
    bool ownsPath(const std::string& path) const;

    // Texts.
    const std::string& summary(bool again = false);
    std::string summaryErrorLog() const;
    std::string copyrightFile() const;
    bool dumpOutline(const std::string& file, bool details = false);  // the tree, added to a file
    void readPageDefaults();
    bool hasPage(DialogEntry::Kind kind, std::int32_t flow = 0) const;

    // Making media.
    bool hasCollectInformation() const;
    bool checkCollect();
    bool collectFiles();
    bool logCollectSources(const std::string& listFile);
    bool updateFromCollectInfo();
    bool compress();
    void measure();
    std::string prepareDisks(std::int64_t capacity);  // the first disk's folder; "" when it failed

  private:
    bool loadUndo();  // false: there is no such file, or it is damaged
    bool knowsUndo_ = false;
};

}  // namespace installer
