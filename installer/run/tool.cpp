/*
 * Runs one of the tools that work on a package definition instead of installing it. runTool picks
 * the first row of Tools whose flag is set, gets the definition either as it would be installed
 * here or as it stands in its file, and passes both on in a ToolRun. run() then opens the row's
 * logs, prints its opening text, calls its work and, where the row asks for it, writes the changed
 * definition to setup.msp in the current folder. The success of these steps becomes exit code 0 or
 * 1.
 */
#include "installer/run/tool.h"

#include <algorithm>
#include <cstdlib>
#include <iostream>

#include "installer/model/definition.h"
#include "installer/run/answerfile.h"
#include "installer/run/refusal.h"
#include "installer/run/setup.h"

namespace installer {

namespace {

// What the work of each tool gets. It holds references only, so the definition that runTool has
// read must outlive it.
struct ToolRun {
    Machine& machine;
    const Options& options;
    Package& package;

    // Files that tools write lie in the current folder.
    std::string here(const std::string& name) const { return machine.files.fullPath(name).value_or(""); }
    // Begins a file anew.
    std::string anew(const std::string& name) const {
        // The old file goes first, so that after a failure it can't be taken for a new result. The
        // row for writeOptions relies on this: it judges by whether the file is there.
        const std::string path = here(name);
        if (machine.files.fileExists(path)) machine.files.deleteFile(path);
        return path;
    }
};

using Flag = bool Options::*;

// The result says whether the check could be made, not whether the versions fit. Incompatible
// versions that were found and logged still give true and so exit code 0; a package without the
// check, or a missing list, gives false.
bool compareVersions(ToolRun& run) {
    const std::string& list = run.options.componentListToCheck;
    const std::string path = run.here(list);
    std::string told;
    if (!run.package.checksVersion)
        told = "This package does not have its version check enabled, update the package and try again.\n";
    else if (!run.machine.files.fileExists(path))
        told = format("Unable to perform version check, file \"%s\" not found\n", {list});
    else if (const std::string report = run.here(run.options.incompatibleLog);
             run.package.reportIncompatible(path, report))
        told = format("Incompatible versions found, details logged to file \"%s\"\n", {report});
    else
        told = "No Incompatible versions were found.\n";
    std::cout << told << std::flush;
    return run.package.checksVersion && run.machine.files.fileExists(path);
}

bool recordAnswers(ToolRun& run) {
    const std::string path = run.here(run.options.answerFile);
    const Result<void> recorded = AnswerFile(run.package, path).record();
    // Told here because the table has no failure text for this tool.
    if (!recorded) std::cout << recorded.error().text << std::flush;
    return recorded.has_value();
}

// What a tool is called for, what it tells, and what it does. Texts are catalogue keys, or stand here.
struct Tool {
    // A pointer to the member of Options that calls for this tool, so the table can be searched
    // without naming each option.
    Flag flag;
    const char* log;  // and an error log beside it; null: those of the run
    const char* errorLog;
    bool collects;  // needs to know where the build has its files
    const char *before, *after, *failure;
    bool writesDefinition;
    bool (*work)(ToolRun&);
    // Stands last and has a default, so only rows whose opening text contains %s need to give it.
    std::string Options::*named = nullptr;  // the file that `before` names
};

// The first row with a set flag wins, so the order counts when several are given. An empty text
// prints nothing, and an empty log name, as for collectUpdate, stands for the one from the
// options.
const Tool Tools[] = {
    {&Options::writeOptions, nullptr, nullptr, false, "IDS_MSG_CREATE_OPTION", "IDS_MSG_CREATE_OPTION_DONE", "", false,
     [](ToolRun& run) {
         // Deleting the old file first makes the test below meaningful, since the file can then
         // only come from this call.
         const std::string path = run.anew(run.options.optionsFile);
         run.package.writeOptionsFile(path);
         return run.machine.files.fileExists(path);
     }},
    {&Options::writeVersions, nullptr, nullptr, false, "IDS_MSG_CREATE_VERSION", "IDS_MSG_CREATE_VERSION_DONE", "",
     false, [](ToolRun& run) { return run.package.writeVersions(run.anew("versions.ini"), false); }},
    {&Options::collectCheck, "cref.log", "cref_error.log", true, "Checking collect source...\n",
     "Check collect source complete \n", "Collection source check failed. \n", false,
     [](ToolRun& run) { return run.package.checkCollect(); }},
    {&Options::collectLog, "cref.log", "cref_error.log", true, "", "Log collect source complete \n",
     "Collection source logging failed. \n", true,
     [](ToolRun& run) { return run.package.logCollectSources(run.here(run.options.collectInfoFile)); }},
    {&Options::collectUpdate, "", "mlogmspupdateerror.log", false, "",
     "Csp update based on collect information complete \n", "Csp update based on collect information failed. \n", true,
     [](ToolRun& run) { return run.package.updateFromCollectInfo(); }},
    {&Options::collect, "collect.log", "collecterror.log", true, "Processing collect file \"%s\" \n",
     "Collection is complete \n", "Collection has failed. \n", true,
     [](ToolRun& run) { return run.package.collectFiles(); }, &Options::collectFile},
    {&Options::compress, "tarzip.log", "tarzip_error.log", false, "Generating compression file \n",
     "Compression is complete \n", "Generation of compressed files failed \n", true,
     [](ToolRun& run) { return run.package.compress(); }},
    {&Options::setSizes, nullptr, nullptr, false, "Setting file sizes... \n", "File sizes have been set. \n", "", true,
     [](ToolRun& run) {
         // Gives no result to judge by, so the tool counts as successful; writing the definition
         // afterwards can still fail.
         run.package.measure();
         return true;
     }},
    {&Options::dumpIncompatible, nullptr, nullptr, false, "Performing version check against file \"%s\"\n", "", "",
     false, compareVersions, &Options::componentListToCheck},
    {&Options::recordAnswers, nullptr, nullptr, false, "IDS_MSG_CREATE_SILENT", "IDS_MSG_CREATE_SILENT_DONE", "", false,
     recordAnswers},
    {&Options::list, nullptr, nullptr, false, "", "", "", false,
     [](ToolRun& run) { return run.package.dumpOutline(run.anew(run.options.outlineFile)); }},
    {&Options::listAll, nullptr, nullptr, false, "", "", "", false,
     [](ToolRun& run) { return run.package.dumpOutline(run.anew(run.options.outlineFile), true); }},
};

// Accepts both catalogue keys and finished texts. A line break is added only where the text has
// none, and an empty text prints nothing at all.
void print(const Machine& machine, const std::string& text) {
    const std::string told = machine.texts.text(text);
    if (!told.empty()) std::cout << told << (told.ends_with('\n') ? "" : "\n") << std::flush;
}

// The logs of a tool lie in the current folder, too. Most only tell what went wrong.
void openLogs(const ToolRun& run, const Tool& tool) {
    // With null the tool keeps writing to the logs of the run.
    if (!tool.log) return;
    const std::string named = *tool.log ? tool.log : run.options.collectUpdateLog;
    // A collecting tool gets an empty name for its main log unless the package wants the whole
    // collection logged. The error log is opened in either case.
    run.machine.log.open(tool.collects && !run.package.logsWholeCollection ? "" : run.here(named),
                         run.here(tool.errorLog), false);
}

// Opening the logs comes first because the messages further down go to them. The opening text is
// printed before the check for collecting information, so it also appears when that check ends the
// tool.
bool run(const Tool& tool, ToolRun& run, const Definition& definition) {
    openLogs(run, tool);
    print(run.machine, tool.named ? format(tool.before, {run.options.*tool.named}) : tool.before);
    if (tool.collects && !run.package.hasCollectInformation()) {
        const std::string told =
            format("The file \"%s\" does not contain collecting information. \n", {run.machine.run.definitionFile});
        run.machine.log.toLogs(Entry::Error, told);
        print(run.machine, told);
        // Leaves without the failure text of the row, as the reason has just been told.
        return false;
    }
    bool succeeded = tool.work(run);
    // The package in the ToolRun is the definition's own, so what the work has changed in it is
    // written here. After a failed work nothing is written.
    if (succeeded && tool.writesDefinition) {
        const std::string file = run.here("setup.msp");
        run.machine.log.toLogs(Entry::Message, format("Writing archive file \"%s\" \n", {file}));
        // A definition that can't be written turns the whole tool into a failure, although its
        // work was done.
        succeeded = definition.write(run.machine, file).has_value();
    }
    if (!succeeded) run.machine.log.toLogs(Entry::Error, tool.failure);
    print(run.machine, succeeded ? tool.after : tool.failure);
    return succeeded;
}

}  // namespace

Result<int> runTool(Machine& machine, const Options& options) {
    // One of the flags in the table has to be set, because the row is used below without a test;
    // SetupRun comes here only in tool mode.
    const Tool* tool = std::ranges::find_if(Tools, [&](const Tool& tool) { return options.*tool.flag; });
    const bool readsBuild = options.collect || options.collectCheck || options.collectLog || options.collectUpdate;
    // A copy, because the collecting tools read their definition from collectFile instead and the
    // caller's options are constant. The tool itself still gets the original options.
    Options read = options;
    if (readsBuild) read.definitionFile = options.collectFile;
    // Answers and lists are about what would be installed here, all others about the definition as it is.
    if (options.recordAnswers || options.list || options.listAll) {
        // Tests the conditions of the package as an installation would. A fatal one throws
        // RunEnded, which passes through here and is caught in runSetup.
        Installation installation = TRY(Installation::toInstall(machine, read));
        ToolRun toolRun{machine, options, installation.definition().package};
        return run(*tool, toolRun, installation.definition()) ? 0 : 1;
    }
    // A relative name is looked for in the setup folder, unlike the files that the tools write,
    // which go to the current folder.
    const std::string file = machine.files.fullPath(read.definitionFile, machine.run.setupFolder).value_or("");
    if (file.empty() || !machine.files.fileExists(file))
        return refuse(machine, "IDS_ERR_UNABLE_TO_CONTINUE_SILENT", {read.definitionFile});
    const Definition definition = TRY(Definition::read(machine, file));
    // run() names this file when it lacks collecting information.
    machine.run.definitionFile = file;
    // Points into a local variable, so it holds only until this function returns; runSetup clears
    // it afterwards.
    machine.run.package = &definition.package;
    ToolRun toolRun{machine, options, definition.package};
    return run(*tool, toolRun, definition) ? 0 : 1;
}

}  // namespace installer
