// What the command line asks for. An option begins with "-" or "/"; a value never begins with "-".
//
//     const Options options = Options::read(arguments);      // the program's name first
//     if (!options.valid) ...                                // nothing but the usage is shown
#pragma once

#include <span>
#include <string>

namespace installer {

struct Options {
    bool valid = true;
    bool isRemovalProgram = false;  // it was started as "uninst"
    bool withoutWindows = false;
    std::string program;  // its name, for texts

    bool allFlags = false, buildNumber = false, help = false, noLogo = false, verbose = false;
    std::string definitionFile = "setup.msp";

    // Installing and removing.
    bool silent = false, uninstall = false, administrative = false, bypassRestart = false, demo = false;
    bool useOptions = false;
    bool hasAnswerFile = false, hasListFile = false, hasOptionsFile = false;
    std::string answerFile = "response.ans", listFile = "uninst.ini", optionsFile = "options.ini";
    bool configurationTool = false, defaultConfigurationTool = false;
    std::string configurationArgument;
    bool mediaRun = false;  // started by a copy of the program, from media on several disks
    std::string mediaFolder;
    bool configures = false;  // applies a configuration file, and does nothing else
    std::string configurationFile;

    // Making media.
    bool toolMode = false;
    bool collectCheck = false, collect = false, collectFileGiven = false, collectLog = false, collectUpdate = false;
    std::string collectFile = "collect.msp", collectInfoFile = "collect_info.txt";
    std::string collectUpdateLog = "mlogmspupdate.log";
    bool compress = false, setSizes = false, writeVersions = false, writeOptions = false, recordAnswers = false;
    bool dumpIncompatible = false;
    std::string componentListToCheck, incompatibleLog = "incompatible_complist.log";
    bool list = false, listAll = false;
    std::string outlineFile = "ComponentList.txt";
    bool severalDisks = false;
    std::string diskMegabytes = "600";

    static Options read(std::span<char* const> arguments);
};

}  // namespace installer
