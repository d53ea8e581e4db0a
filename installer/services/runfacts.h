// What is known of this run, for everybody who has the machine. Whoever finds something out writes it here.
#pragma once

#include <ctime>
#include <map>
#include <string>
#include <vector>

namespace installer {

struct Package;

enum class ConfigurationState { Required, Succeeded, Failed, Warned };
enum class ToolMode { None, DefaultConfiguration, Configuration };

struct RunFacts {
    // Folders end in "/".
    std::string setupFolder;      // of the running program
    std::string temporaryFolder;  // which all programs share
    std::string ownFolder;        // below it, for this run alone
    std::string timeStamp;        // "20270131_0930"
    std::tm startTime{};

    std::string optionsFile, listFile, definitionFile, mediaFolder, networkFolder;
    std::string productLanguage;
    std::string extractionFolder;  // where archives are unpacked when nobody says another place

    Package* package = nullptr;  // the services never follow it; what they need of it stands here:
    std::string title;           // for the log's header; macros are expanded
    std::string installLocation;
    std::string backupFolder;  // keeps what files from an archive replace

    ToolMode toolMode = ToolMode::None;
    bool forAllUsers = false;
    bool restartNeeded = false;
    // While programs are started that configure the package, their exit codes become its state.
    bool configuring = false;
    bool configuresStrictly = false;
    ConfigurationState configuration = ConfigurationState::Required;
    bool configurationSucceeded = true;  // of all steps

    std::map<std::string, std::string> preservedFiles;
    std::vector<std::string> packages;           // keys of those that were chosen
    std::vector<std::string> uninstallPackages;  // their keys in the list file
    std::vector<std::string> namesToRemove;
    std::vector<std::string> services;  // to be taken down before a removal
};

// Thrown where a condition, a question or an answer ends the program in the middle of its work. Only runSetup catches
// it, behind everything that tidies up.
struct RunEnded {
    int exitCode = 0;
};

}  // namespace installer
