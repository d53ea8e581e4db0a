/*
 * Takes one run from its command line to its exit code. runSetup reads the options and prepares
 * the surroundings, then SetupRun::run picks a single way through: showing texts, applying a
 * configuration, a tool, making disks, or an installation or removal with or without the wizard. A
 * refusal comes back as the error of a Result and is told by report, while a thrown RunEnded
 * brings its own exit code. Tidying up follows either way, and a restart of the machine comes
 * last.
 */
#include "installer/run/setup.h"

#include <cstdlib>
#include <iostream>

#include "installer/model/configuration/configurationfile.h"
#include "installer/run/disks.h"
#include "installer/run/options.h"
#include "installer/run/refusal.h"
#include "installer/run/surroundings.h"
#include "installer/run/tool.h"
#include "installer/run/usage.h"

namespace installer {

namespace {

// Keeps references only, so the machine, the options and the surroundings have to outlive it. The
// wizard may be null; run() refuses before anything would call it.
class SetupRun {
  public:
    SetupRun(Machine& machine, const Options& options, Wizard* wizard, Surroundings& surroundings)
        : machine_(machine), options_(options), wizard_(wizard), surroundings_(surroundings) {}

    // The order of the tests decides which option wins when several are given. A value is an exit
    // code whose reason has been told already; an error still has to be told by runSetup.
    Result<int> run() {
        if (const std::optional<int> code = showTexts(machine_, options_)) return *code;
        // Must come before the branches below, since they look for the package from here: runTool,
        // for one, resolves the definition file against setupFolder.
        if (options_.mediaRun) machine_.run.setupFolder = machine_.run.mediaFolder = folder(options_.mediaFolder);
        if (!options_.noLogo) tellName();
        if (options_.verbose) machine_.log.setMask(machine_.log.mask() | Details);
        if (options_.configures) return applyConfiguration();
        if (options_.toolMode) return runTool(machine_, options_);
        // This branch and those above return before the restart check and the lock, so they
        // neither wait for another run nor keep one out.
        if (options_.severalDisks) {
            Installation media = TRY(Installation::toInstall(machine_, options_));
            return makeDisks(media.definition(), options_.diskMegabytes);
        }
        // Without a window only a silent run can go on, because its answers come from a file.
        if (!wizard_ && !options_.silent)
            return refuse(machine_, options_.uninstall ? "IDS_ERR_NO_WINDOW_REMOVAL" : "IDS_ERR_NO_WINDOW");
        // Returns 1 without an error because the reason has been shown or printed already; an
        // error would make report tell it a second time.
        if (!options_.bypassRestart && !mayGoOnBeforeRestart()) return 1;
        // The lock is tried whatever the mode, as it stands first in the condition. Only a run
        // that isn't silent is refused when another one holds it.
        if (!surroundings_.lock() && !options_.silent) return refuse(machine_, "IDS_MSG_MULTIPLE_DW_INSTANCE");
        Installation installation = TRY(options_.uninstall ? Installation::toRemove(machine_, options_)
                                                           : Installation::toInstall(machine_, options_));
        if (options_.silent) return runSilently(installation);
        // Silent runs have left by now and removals need no disks. With mediaRun set, a package on
        // disks gets its wizard here; without it, startFromMedia decides the exit code.
        const bool changesDisks = installation.definition().package.isOnDisks && !installation.removes();
        return changesDisks && !options_.mediaRun ? startFromMedia(machine_) : showWizard(installation);
    }

    bool restarts() const { return restarts_; }

  private:
    // Falls back to the path as given when no full path can be made of it.
    std::string folder(const std::string& path) const {
        return machine_.files.ensureTrailingSlash(machine_.files.fullPath(path).value_or(path));
    }

    void tellName() const {
        machine_.log.write(Unit::Arguments, Entry::Message,
                           machine_.texts.format("IDS_COPYRIGHT_LOGO", {machine_.programs.osName(), "7.0"}));
    }

    int applyConfiguration() {
        using Run = ConfigurationFile::Run;
        const std::string file = machine_.files.fullPath(options_.configurationFile).value_or("");
        return ConfigurationFile(machine_, file, options_.uninstall ? Run::TakeBack : Run::Apply, "", true).process();
    }

    // What an earlier run has left to the next start of the machine may be in the way of this one.
    bool mayGoOnBeforeRestart() const {
        // Both notes are looked up, since each bars something else.
        const bool isRemovalDue = surroundings_.waitsForRestart(true),
                   isInstallDue = surroundings_.waitsForRestart(false);
        if (!isRemovalDue && !isInstallDue) return true;
        // A removal that waits for the restart bars every run, a waiting installation only bars
        // removals. With just dwinstall.flg noted, installing goes on after a warning and removing
        // ends with 1.
        const bool mayGoOn = !isRemovalDue && !options_.uninstall;
        const Texts& texts = machine_.texts;
        const std::string text = texts.text(mayGoOn ? "IDS_REBOOT_WARNING" : "IDS_REBOOT_REQUIRED");
        if (options_.silent) {
            machine_.log.write(Unit::Others, mayGoOn ? Entry::Message : Entry::Error, text);
            std::cout << text << std::flush;
            return mayGoOn;
        }
        Question question{title(), text, {texts.text("IDS_OK")}};
        // OK is answer 0 and Cancel answer 1, so the order of the buttons matters to the
        // comparison below.
        if (mayGoOn) question.buttons.push_back(texts.text("IDS_ACTION_CANCEL")), question.escape = 1;
        // Where the run mustn't go on, OK is the only button and gives 0 as well, hence the second
        // test.
        return machine_.user.ask(question) == 0 && mayGoOn;
    }

    std::string title() const {
        return machine_.texts.text(options_.uninstall ? "IDS_UNINSTALL_WIZARD_TITLE" : "IDS_INSTALLATION_WIZARD_TITLE");
    }

    Result<int> runSilently(Installation& installation) {
        // An error in the answers leaves here, before work() has changed anything.
        TRY(installation.answer(options_));
        const bool removes = installation.removes();
        // Both directions use the key RebootSystem and differ in file and section. Any value but
        // "1" means no restart.
        const std::string answers = removes ? machine_.run.listFile : installation.definition().package.answerFile;
        // With the list file goes what it says.
        const bool mayRestart =
            machine_.ini.read(answers, removes ? "Uninstall Conditions" : "Install Conditions", "RebootSystem") == "1";
        installation.work();
        std::cout << installation.report() << "\n" << std::flush;
        return end(installation, mayRestart);
    }

    Result<int> showWizard(Installation& installation) {
        if (installation.definition().package.dialogs.empty()) {
            machine_.user.ask(
                {title(), machine_.texts.text("IDS_PACKAGE_NO_DIALOGS"), {machine_.texts.text("IDS_OK")}});
            return 1;
        }
        // wizard_ can't be null here: run() has refused runs that have neither a wizard nor the
        // silent option. The work itself is started from within show().
        const WizardEnd wizardEnd = wizard_->show(installation);
        // A wizard that was left early gives 1, with no report in the log and no restart noted.
        if (!wizardEnd.finished) return 1;
        return end(installation, wizardEnd.restart);
    }

    int end(const Installation& installation, bool mayRestart) {
        const bool succeeded = static_cast<bool>(installation.outcome());
        machine_.log.write(Unit::Others, Entry::Message, "\n" + installation.report() + "\n");
        // Noted even when the user has declined the restart or the work has failed, so that the
        // next run learns of it through mayGoOnBeforeRestart.
        if (machine_.run.restartNeeded) surroundings_.noteRestart(installation.removes());
        // Only remembered here. runSetup restarts the machine after it has tidied up.
        restarts_ = machine_.run.restartNeeded && mayRestart && !options_.withoutWindows;
        if (!succeeded) std::cout << machine_.texts.format("IDS_MSG_SEE_LOG", {machine_.log.path()}) << std::flush;
        return succeeded ? 0 : 1;
    }

    Machine& machine_;
    const Options& options_;
    Wizard* wizard_;
    Surroundings& surroundings_;
    bool restarts_ = false;
};

// The one place in which a run tells why it can't go on.
void report(Machine& machine, const Options& options, const std::string& reason) {
    // The closing sentence starts on a line of its own, whether or not the reason ends with a line
    // break.
    const std::string text =
        reason + (reason.ends_with('\n') ? "" : "\n") + machine.texts.text("IDS_ERR_UNABLE_TO_CONTINUE");
    machine.log.write(Unit::Others, Entry::Error, text);
    if (options.silent)
        std::cout << "\n" << text << std::flush;
    else
        machine.user.ask(
            {machine.texts.text(options.uninstall ? "IDS_UNINSTALL_WIZARD_TITLE" : "IDS_INSTALLATION_WIZARD_TITLE"),
             text,
             {machine.texts.text("IDS_OK")}});
}

}  // namespace

int runSetup(Machine& machine, std::span<char* const> arguments, Wizard* wizard) {
    const Options options = Options::read(arguments);
    Surroundings surroundings(machine);
    // A failure here gives -1 and skips tidyUp; the destructor of the surroundings still runs.
    if (const Result<void> prepared = surroundings.prepare(); !prepared) {
        report(machine, options, prepared.error().text);
        return -1;
    }
    SetupRun run(machine, options, wizard, surroundings);
    // Stays 1 when run() returns an error.
    int exitCode = 1;
    try {
        const Result<int> result = run.run();
        if (result)
            exitCode = *result;
        else
            report(machine, options, result.error().text);
    } catch (const RunEnded& ended) {
        exitCode = ended.exitCode;
    }
    // The package lived in a local variable of the run, as the definition in runTool does, and is
    // gone by now. Nothing below may follow the pointer.
    machine.run.package = nullptr;
    // After a failure the copy stays.
    if (options.mediaRun && exitCode == 0) removeCopy(machine);
    surroundings.tidyUp(exitCode);
    // Comes after tidyUp, since the reboot may end this process at any moment.
    if (run.restarts()) restartMachine(machine);
    return exitCode;
}

}  // namespace installer
