// A part of the suite that can be installed: its file groups, its steps, what belongs to it and what it requires. What
// is done to components is done by their package, as it depends on the others.
//
//     Component component("QUELLMARK", "Quellmark");
//     component.version = "7.5.2008";
//     component.fileGroups.push_back(programs);
//     definition.package.add(component);
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "installer/model/common.h"
#include "installer/model/filegroup.h"

namespace installer {

struct Component : Common {
    enum Flag : std::uint32_t {
        Offered = 0x1,  // users see it
        Selected = 0x2,
        Removing = 0x4,
        Registered = 0x8,
        Excluded = 0x20,  // its conditions aren't met
        RunsSteps = 0x80,
        HasVersion = 0x100,
        // What the user sees of its installed version. These follow from the Found... ones.
        IsCurrent = 0x200,
        IsMissing = 0x400,
        IsUpdate = 0x800,
        // What its files count as; see package.setKinds().
        InLocation = 0x1000,
        Documentation = 0x2000,
        Tour = 0x4000,
        Samples = 0x8000,
        FoundCurrent = 0x10000,
        FoundNone = 0x20000,
        FoundOlder = 0x40000,
        VersionWritten = 0x80000,
        NotInDemo = 0x100000,
        ProgramData = 0x200000,
        AllowsWithoutFiles = 0x400000,
        WithoutFiles = 0x800000,
    };
    static constexpr std::uint32_t Kinds = InLocation | Documentation | Tour | Samples | ProgramData;

    Component() = default;
    explicit Component(std::string name, std::string title = {}) {
        this->name = std::move(name);
        this->title = std::move(title);
    }

    std::vector<std::string> children;  // names, in the order of the tree
    std::vector<FileGroup> fileGroups;
    bool removesWithChildren = false;
    bool unused = false;
    // Where lists of versions have its own: under versionKey, or under the prefix with "_version" behind it, and then
    // the key's text under the prefix with "_name".
    std::string versionSection, versionKey, versionKeyPrefix;
    std::string version;
    std::string requiredComponent;  // is selected with it
    std::string versionRegistryName;
    std::vector<std::string> extraNames;
    std::string archiveName;  // without one, its name
    bool isPacked = false;
    std::string languages;     // for which it is meant, with commas
    std::string serviceFile;   // in "logs"; its first line names a service that it has installed
    std::string summaryItems;  // lines below it in the summary, with commas

    // Of this run; not stored.
    bool hasStepped = false;  // the progress has counted it
    bool hasDisk = false;
    bool hasSkippedFiles = false;
};

template <class Stream>
void fields(Stream& stream, Component& component) {
    fields(stream, static_cast<Common&>(component));
    stream(component.removesWithChildren, component.unused, component.versionSection, component.versionKey);
    stream(component.version, component.requiredComponent, component.versionRegistryName, component.archiveName);
    stream(component.isPacked, component.languages);
    stream.since(16, component.serviceFile);
    stream(component.fileGroups, component.children, component.extraNames);
    stream.since(5, component.versionKeyPrefix);
    stream.since(24, component.summaryItems);
}

}  // namespace installer
