// A package's way onto the machine.
#include <ctime>

#include "installer/model/steps/kinds.h"
#include "installer/run/answerfile.h"
#include "installer/run/location.h"
#include "installer/run/options.h"
#include "installer/run/refusal.h"
#include "installer/run/setup.h"
#include "installer/run/surroundings.h"
#include "installer/services/helpers.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using Kind = DialogEntry::Kind;

// Another name for the package, which who has started this run may have left for it.
void takeRendition(Package& package) {
    const Machine& machine = package.machine;
    const std::optional<std::string> names = readOwnFile(machine.run.temporaryFolder + "altname.ini");
    const std::string copy = machine.run.ownFolder + "altname.ini";
    if (!names || !machine.files.write(copy, *names)) return;
    const std::string name(platform::trim(machine.ini.read(copy, "Rendition", "Name")));
    if (!name.empty()) package.key = name;
}

// What the pages begin with.
void readPages(Package& package) {
    Machine& machine = package.machine;
    for (const DialogEntry& page : package.dialogs) {
        if (page.flow != 0) continue;
        const bool asksForLocation = page.kind == Kind::Location || page.kind == Kind::SeveralLocations ||
                                     page.kind == Kind::DynamicLocation || page.kind == Kind::SeveralLocationsOlder;
        if (asksForLocation && !page.isOnNetwork) {
            package.locationMacro = macroName(toUpper(platform::trim(page.location)));
            package.location = package.registeredLocation(LocationKind::Application);
            const std::string usual = machine.macros.expandMacros("$(" + package.locationMacro + ")");
            if (package.location.empty() && usual.starts_with('/')) package.location = usual;
            package.location = machine.files.stripTrailingSlash(package.location);
        }
        if (page.kind == Kind::Components) package.spaceCheck = Package::SpaceCheck::ComponentPage;
        if (page.kind == Kind::Location || page.kind == Kind::SeveralLocations)
            package.spaceCheck = Package::SpaceCheck::LocationPage;
    }
    package.readPageDefaults();
}

// The steps of an install around the transfer of its files.
class Installing {
  public:
    explicit Installing(Package& package)
        : package_(package), machine_(package.machine), administrative_(package.is(Package::Administrative)) {}

    Outcome run() {
        const std::string target = this->target();
        if (target.empty() || !prepareLocation(target)) return {.failed = true};
        openLogs();
        if (!administrative_) prepare();
        machine_.user.progress().setTotal(package_.components.count(Component::Selected));
        Outcome outcome = package_.transfer(target, mode());
        if (!administrative_ && package_.carriedOut) outcome.failed |= !complete();
        if (administrative_) package_.saveOptionsFile(target, mode() & Transfer::Unpacks);
        tell(machine_.texts.format("IDS_MSG_TRANSLOG_LOCATION", {machine_.log.path()}));
        tell(machine_.texts.text("IDS_TRANSFER_COMPLETE") + "\n");
        tellTime("IDS_MSG_TRANSFER_END_TIME");
        machine_.user.progress().finish();
        return outcome;
    }

  private:
    void tell(const std::string& text) const { machine_.log.write(Unit::Others, Entry::Message, text); }
    void tellTime(const char* key) const {
        const std::time_t now = std::time(nullptr);
        std::tm local{};
        ::localtime_r(&now, &local);
        tell(machine_.texts.format(key, {timeText(machine_, "%c", local)}));
    }

    std::uint32_t mode() const {
        std::uint32_t mode = Transfer::Install;
        if (package_.is(Package::Workstation)) mode = Transfer::Workstation;
        if (administrative_) mode = Transfer::Administrative;
        return package_.typeSetsWorkstation && administrative_ ? mode | Transfer::Unpacks : mode;
    }

    std::string target() const {
        if (!administrative_) return package_.location;
        const std::string folder = machine_.macros.expandPath(package_.administrativeFolder);
        return mode() & Transfer::Unpacks ? machine_.files.pathPart(folder) + "ws/" : folder;
    }

    // What is made here goes with the last component, also when this run is killed. So it's noted before.
    bool prepareLocation(const std::string& target) {
        if (administrative_) return machine_.files.makeFolder(target).has_value();
        const std::vector<std::string> made = missingFolders(machine_, target);
        if (!machine_.files.makeFolder(target)) return false;
        if (package_.undoFile.empty()) return true;
        if (package_.undoTable.lists.empty()) package_.readUndo();
        std::vector<Step> undo;
        for (const std::string& folder : made)
            undo.push_back(Step::undoing(SystemStep{{}, folder, SystemStep::Code::DeleteEmptyFolder}));
        if (undo.empty()) return true;
        package_.undoTable.add(package_.name, undo);
        return package_.undoTable.save(machine_, package_.undoPath());
    }

    void openLogs() {
        std::string log = machine_.macros.expandPath(package_.logFile);
        if (administrative_) log = machine_.run.temporaryFolder + machine_.files.fileNamePart(log);
        if (!log.empty()) machine_.log.open(log, package_.summaryErrorLog(), false);
        tell(package_.summary(true));
        tellTime("IDS_MSG_TRANSFER_START_TIME");
    }

    void prepare() {
        if (package_.modes == 0) {
            package_.setFlags(Component::Selected, true, true);
            package_.follow(Component::Selected);
            package_.recomputeSelectionFlags();
        }
        const std::optional<Symbol> unwanted = machine_.macros.symbol("DISABLECONFIG");
        if (unwanted && unwanted->isSet && unwanted->boolean) package_.configures = false;
        tell(machine_.texts.format("IDS_MSG_WRITE_VERSION", {versions()}));
        if (package_.registered) {
            const std::string key = "HKEY_LOCAL_MACHINE\\" + machine_.macros.expandPath(package_.settingsKey);
            if (machine_.settings.createKey(key)) machine_.settings.setValue(key, "VersionInfo", versions());
        }
        if (package_.wantsBackup && machine_.files.fileExists(versions())) {
            const std::string folder = machine_.files.ensureTrailingSlash(package_.backupFolder());
            if (machine_.files.makeFolder(folder)) machine_.files.copy(versions(), folder + "complist.txt");
        }
    }

    std::string versions() const { return machine_.files.ensureTrailingSlash(package_.location) + "complist.txt"; }

    // Once something is installed, lists say so.
    bool complete() {
        bool written = package_.writeVersions(versions(), true);
        package_.updateRenditionFile();
        package_.registerLocations();
        package_.registerInstallInfo();
        writeLanguages();
        const std::string list = package_.ownListFile();
        written &= machine_.ini.write(list, "Uninstall Conditions", "RebootSystem", "0").has_value();
        for (const DialogEntry& page : package_.dialogs)
            if (page.kind == Kind::ShortcutFolder && !page.programFolder.empty())
                machine_.ini.write(list, "Uninstall", "Program Folder",
                                   machine_.macros.expandMacros("$(" + macroName(page.programFolder) + ")"));
        if (!package_.is(Package::Silent))
            if (const std::string answers = AnswerFile::keptPath(package_); !answers.empty())
                written &= AnswerFile(package_, answers).record().has_value();
        return written;
    }

    // For the installed programs.
    void writeLanguages() {
        const IniFiles& ini = machine_.ini;
        if (!package_.registered) {
            const std::string file = machine_.files.ensureTrailingSlash(package_.location) + "bin/kt.properties";
            ini.write(file, "Main", "language", toLower(machine_.texts.languageCode()));
            ini.write(file, "Main", "locale", machine_.programs.localeName());
            if (!machine_.run.networkFolder.empty()) ini.write(file, "Main", "unc", machine_.run.networkFolder);
        }
        if (!package_.productLanguage.empty())
            ini.write(productFile(package_), "Product", "language", package_.productLanguage);
    }

    Package& package_;
    Machine& machine_;
    const bool administrative_;
};

}  // namespace

Result<Installation> Installation::toInstall(Machine& machine, const Options& options) {
    RunFacts& run = machine.run;
    const std::string file = machine.files.fullPath(options.definitionFile, run.setupFolder).value_or("");
    if (file.empty() || !machine.files.fileExists(file))
        return refuse(machine, "IDS_ERR_UNABLE_TO_CONTINUE_SILENT", {options.definitionFile});
    Installation installation(machine, TRY(Definition::read(machine, file)));
    Package& package = installation.definition_.package;
    if (options.administrative && !package.allowsAdministrative)
        return refuse(machine, "IDS_ADMIN_INSTALL_NOT_SUPPORTED");
    run.definitionFile = file;
    run.package = &package;
    run.title = package.title;
    if (options.useOptions) run.optionsFile = machine.macros.expandMacros(options.optionsFile);
    package.modes = 0;
    if (options.silent) package.modes |= Package::Silent;
    if (options.administrative) package.modes |= Package::Administrative;
    if (options.configurationTool || options.defaultConfigurationTool) {
        run.toolMode = options.configurationTool ? ToolMode::Configuration : ToolMode::DefaultConfiguration;
        package.configurationArguments = options.configurationArgument;
    }
    takeRendition(package);

    package.evaluate(package, StartConditions);
    package.excludeComponents();
    if (options.demo) package.hideFromDemo();
    package.setKinds();
    readPages(package);
    package.readInstalled();
    package.applyInstallType(InstallType::Default);
    package.recomputeSelectionFlags();
    return installation;
}

Result<void> Installation::answer(const Options& options) {
    Package& package = definition_.package;
    if (removes()) {
        package.modes |= Package::SilentRemoval;
        std::vector<Package*> packages;
        for (Definition& part : parts_) packages.push_back(&part.package);
        package.setFlags(Component::Removing, false);
        package.readUninstallSelection(true, packages);
        if (package.components.count(Component::Removing)) return {};
        return refuse(machine_, "IDS_COMPSEL_NO_COMPS_SELECTED");
    }
    const std::string base = options.hasAnswerFile ? "" : machine_.run.setupFolder;
    const std::string path = machine_.files.fullPath(options.answerFile, base).value_or("");
    if (path.empty() || !machine_.files.fileExists(path))
        return refuse(machine_, "IDS_ERR_UNABLE_TO_CONTINUE_SILENT", {options.answerFile});
    package.answerFile = path;
    const AnswerFile answers(package, path);
    TRY(answers.apply());
    package.readInstalled();
    return answers.selectComponents();
}

Outcome Installation::install() {
    return Installing(definition_.package).run();
}

Outcome Installation::work() {
    outcome_ = {.failed = true};  // if it is ended in the middle
    return outcome_ = removes() ? remove() : install();
}

std::string Installation::report() const {
    const Texts& texts = machine_.texts;
    if (removes()) return texts.text(outcome_ ? "IDS_UNINSTALL_COMPLETE" : "IDS_UNINSTALL_INCOMPLETE");
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    ::localtime_r(&now, &local);
    std::string report = texts.text("IDS_INSTALL_WIZARD_COMPLETE") + "\n" +
                         texts.format("IDS_MSG_INSTALL_END_TIME", {timeText(machine_, "%c", local)}) +
                         texts.text(outcome_ ? "IDS_TRANSFER_SUCCESS_WIN" : "IDS_TRANSFER_FAILURE_WIN");
    if (!definition_.package.configures) return report;
    switch (machine_.run.configuration) {
        case ConfigurationState::Succeeded:
            return report + texts.text("IDS_CONFIG_SUCCESS");
        case ConfigurationState::Warned:
            return report + texts.text("IDS_CONFIG_WARNING");
        case ConfigurationState::Failed:
            return report + texts.text("IDS_CONFIG_FAILURE") +
                   texts.format("IDS_VIEW_LOG",
                                {machine_.files.ensureTrailingSlash(definition_.package.location) + "bin/cfe.txt"});
        default:
            return report + texts.text("IDS_CONFIG_REQUIRED");
    }
}

}  // namespace installer
