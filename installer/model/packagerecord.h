// What a definition says of its package as a whole, and what this run has found out about it.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "installer/model/common.h"
#include "installer/model/dialogentry.h"

namespace installer {

// Of the components of each kind, in bytes.
struct KindSizes {
    std::int64_t application = 0, documentation = 0, tour = 0, samples = 0, programData = 0;
};

struct PackageRecord : Common {
    PackageRecord() { checksVersion = false; }

    enum Mode : std::uint32_t {
        DefaultType = 0x1,
        CustomType = 0x2,
        MinimalType = 0x4,
        Removal = 0x8,
        Silent = 0x10,
        SilentRemoval = 0x20,
        Administrative = 0x40,
        Workstation = 0x80,
    };
    std::uint32_t modes = 0;
    bool is(std::uint32_t mode) const { return modes & mode; }

    // Stored settings. Texts may have macros.
    std::string key;  // its name below the maker's key of the settings; "rendition" of what is installed with it
    std::string settingsKey;  // where the settings say what is installed, below HKEY_LOCAL_MACHINE
    std::string updateKey;    // "new name|old name", for updates
    std::string listKey;      // its name in the list file
    std::string baseFolder;   // of the list file, the definition, the undo table and backups
    std::string undoFile, definitionPath, logFile, backupName;
    std::string readme, readmeLabel, copyright, guide, setupHelp;
    std::string configuration, customConfiguration, configurationArguments, configurationLabel;
    std::string configurationSwitch, customConfigurationSwitch;
    std::string batch, batchLabel;
    std::string defaultText, customText, minimalText;
    std::string languageMacros;  // "MACRO=key in the options file", with commas
    std::string productLanguages, compatibleRenditions;
    std::string administrativeFolder, diskFolder, contentsScript;
    std::array<std::string, 3> keptTexts;

    bool registered = false;  // what is installed stands in the settings, else in files below the location
    bool registersLocationOnly = false;
    bool componentLevel = false;  // single components can be removed
    bool configures = false, offersConfiguration = false, offersConfigurationLog = false;
    bool offersCustom = true, offersMinimal = false, offersReadme = false, offersBatch = false, offersBackup = false;
    bool offersRemoveAll = false, showsGuide = false, showsSilentProgress = true, waits = false;
    bool logsWholeCollection = true, updaterKit = false;
    bool allowsAdministrative = false, typeSetsWorkstation = false;
    bool sortsChildren = true, sortsTopLevel = true;
    bool stopsServices = false, forbidsBlanks = false, locksLocation = false, removesOrphans = false;
    bool needsRendition = false, needsRenditionOnUpdate = false;
    bool preservesBelow = false, hiddenInList = false;
    bool keepsVersions = false, keepsVersionsToo = false;  // both: what others have written into the list of versions
    bool allowsWithoutFiles = false, isOnDisks = false, ownsBelow = false, withoutDataFolder = false;
    bool cleansAfterRestart = false, choosesLanguageAtRemoval = false;
    std::int64_t workingSpace = 20 << 20;

    std::vector<std::string> topComponents;
    std::vector<DialogEntry> dialogs;  // in the order of the wizard
    std::map<std::string, DialogEntry> namedDialogs;
    std::map<std::string, std::string> preservedFolders, preservedFiles;  // with the text that their names get
    std::vector<std::string> ownedFolders;

    // Of this run.
    std::string location, secondLocation, documentation, tour, samples, programData;
    std::string locationMacro;  // that the location page names
    std::string answerFile;
    std::string productLanguage, user, company;
    std::string summaryText, backupPath;
    KindSizes kindSizes;
    enum class SpaceCheck { LocationPage = 1, ComponentPage = 2 } spaceCheck = SpaceCheck::LocationPage;
    std::int32_t currentDisk = 1;
    bool updates = false;
    bool renditionAllowed = true;
    bool carriedOut = false;
    bool wantsBackup = false;
    bool wasWorkstation = false;
    bool removesAll = false;      // with its backups
    bool detectsPrograms = true;  // conditions look for running programs
};

template <class Stream>
void fields(Stream& stream, PackageRecord& p) {
    fields(stream, static_cast<Common&>(p));
    stream(p.modes, p.key, p.settingsKey, p.logFile, p.configures, p.readme, p.componentLevel, p.copyright);
    stream(p.readmeLabel, p.configuration, p.offersCustom, p.offersMinimal, p.customConfiguration, p.languageMacros);
    stream(p.offersReadme, p.configurationArguments, p.offersConfiguration, p.defaultText, p.customText, p.minimalText);
    stream(p.showsSilentProgress, p.logsWholeCollection, p.registered, p.setupHelp, p.administrativeFolder);
    stream(p.undoFile, p.definitionPath, p.baseFolder, p.workingSpace, p.allowsAdministrative, p.typeSetsWorkstation);
    stream(p.configurationLabel, p.sortsChildren, p.sortsTopLevel);
    stream.since(2, p.stopsServices, p.forbidsBlanks, p.batch);
    stream.since(4, p.locksLocation);
    stream.since(7, p.listKey, p.batchLabel, p.guide);
    stream.since(9, p.removesOrphans);
    stream.since(10, p.needsRendition, p.offersBackup, p.backupName);
    stream.since(12, p.updaterKit, p.productLanguages, p.compatibleRenditions);
    stream.since(14, p.offersRemoveAll);
    stream.since(15, p.preservesBelow);
    stream.since(17, p.preservedFiles);
    stream.since(18, p.namedDialogs);
    stream.since(19, p.hiddenInList);
    stream.since(20, p.keepsVersions);
    stream.since(21, p.registersLocationOnly);
    stream.since(22, p.offersConfigurationLog, p.offersBatch);
    stream.since(23, p.showsGuide);
    stream.since(24, p.waits, p.configurationSwitch, p.customConfigurationSwitch, p.keptTexts[0], p.keptTexts[1],
                 p.allowsWithoutFiles, p.keptTexts[2]);
    stream.since(25, p.isOnDisks, p.diskFolder);
    stream.since(28, p.contentsScript);
    stream.since(33, p.updateKey);
    stream.since(34, p.ownsBelow);
    stream.since(36, p.needsRenditionOnUpdate);
    stream.since(37, p.keepsVersionsToo);
    stream.since(41, p.withoutDataFolder);
    stream.since(43, p.cleansAfterRestart, p.choosesLanguageAtRemoval);
    stream(p.topComponents, p.dialogs, p.preservedFolders, p.ownedFolders);
}

}  // namespace installer
