/*
 * Carries out the commands that build, try, update, check and clean a model, with the dialogs that
 * ask for their options. The dialogs bind their fields to option structures, and the functions
 * behind the commands act on these after OK; only the clean-up runs while its dialog is still
 * open. Full and trial builds of Dimvaults meet in createCubes(), which first sees to it that
 * there is something to build. If a build fails, it checks the model and shows the findings
 * together with the error. addChecks() registers the commands.
 */
#include "builder/windows/dialogs/checks/checks.h"

#include <algorithm>

#include <QDate>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTime>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/dialogs/edits.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {
namespace {

using desktop::Dialog;
using desktop::Form;

class CheckDialog : public Dialog {
  public:
    CheckDialog(const std::vector<CheckLine>& lines, QWidget* parent) : Dialog("Check Model", parent) {
        constexpr int Width = 32, Height = 14;  // in line heights
        std::string all;
        // An empty line follows each message and keeps long, wrapped ones apart.
        for (const CheckLine& line : lines) all += line.text + "\n\n";
        auto* text = new desktop::TextEdit(desktop::qt(all), &body());
        text->setObjectName("messages");
        text->setReadOnly(true);
        // The placeholder shows only while the text is empty, that is, when there are no lines at
        // all.
        text->setPlaceholderText("Nothing is wrong with this model.");
        // The least size grows with the font: at a height of 16 pixels it is 512 by 224.
        text->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
        Form(body()).fill(text);
        addButton("OK", [this] { accept(); });
        setSizable();
    }
};

class UpdateDialog : public Dialog {
  public:
    // The fields write straight into the caller's options, so a caller that must not lose the old
    // ones passes a copy.
    UpdateDialog(UpdateOptions& options, QWidget* parent) : Dialog("Update Dimvault", parent) {
        Form form(body());
        bind(form.check("Update &object names, labels, short names and descriptions"), options.texts);
        bind(form.check("Update &user classes"), options.structure);
        bind(form.check("Update &drill through reports"), options.drillThrough);
        bind(form.check("Update &currency conversion"), options.currencies);
        addOkCancel();
    }
};

class TrialDialog : public Dialog {
  public:
    explicit TrialDialog(QWidget* parent) : Dialog("Test Build", parent) {
        constexpr double MostRows = 2'000'000'000;
        // Zero means that there is no earlier number, and the default of 1000 stays. The upper
        // limit of the field still fits the 32 bits of rows.
        if (const std::uint32_t last = lastTrialRows()) rows = last;
        Form form(body());
        bind(form.number("&Number of records to process:"), rows).between(1, MostRows);
        bind(form.choice("Test type:", {{"&Generate categories only", false}, {"&Create Dimvaults", true}}), cubes);
        addOkCancel();
    }
    std::uint32_t rows = 1000;
    int cubes = true;
};

class CleanHouseDialog : public Dialog {
  public:
    CleanHouseDialog(const LwModel& model, const LwDimension& dimension, QWidget* parent)
        : Dialog("Clean House", parent), model_(model), options_{.dimension = dimension} {
        Form form(body());
        form.note(dimension ? language::Message(MessageId::InDimension, dimension.name()).text
                            : textOf(MessageId::InAllDimensions));
        auto* date = new desktop::DateEdit(&body());
        // The date must be settled before the field is bound to it. Without a noted build it is
        // the one the new date field starts with.
        options_.date = lastBuild(model);
        if (options_.date == 0) options_.date = static_cast<std::uint32_t>(date->value());
        form.add("&Date:", date);
        bind(date, options_.date);
        form.note("All categories which have not been touched or used since this date will be removed.");
        addOkCancel();
    }

  protected:
    // What goes wrong is shown, and the dialog stays.
    bool agreed() override {
        // The cleaning runs before the dialog closes. An exception skips the return below, so the
        // dialog isn't taken as agreed.
        changeInOneStep(model_, [this] { cleanHouse(model_, options_); });
        return true;
    }

  private:
    const LwModel model_;
    CleanOptions options_;
};

class AboutModelDialog : public Dialog {
  public:
    AboutModelDialog(const LwModel& model, const std::string& title, QWidget* parent)
        : Dialog("About Model - " + title, parent) {
        const ModelFile file = model.file();
        // A path without a slash counts as not saved, and the file's fields stay empty.
        // "/models/shop.lmi" is divided into "/models" and "shop.lmi".
        const std::size_t divided = file.path.rfind('/');
        const bool isSaved = divided != std::string::npos;
        Form form(body());
        form.value("Model name:", model.name());
        form.value("Directory:", isSaved ? file.path.substr(0, divided) : std::string());
        form.value("File name:", isSaved ? file.path.substr(divided + 1) : std::string());
        form.value("Last modified:", file.modified);
        form.value("Size:", isSaved ? desktop::utf8(locale().formattedDataSize(static_cast<qint64>(file.size))) : "");
        form.value("Model format:", file.format.find(':') != std::string::npos ? std::string("N/A") : file.format);
        addButton("OK", [this] { accept(); });
    }
};

void runTrial(BuilderWindow& window) {
    TrialDialog dialog(&window);
    if (!dialog.run()) return;
    if (dialog.cubes)
        createCubes(window, {.rows = dialog.rows});
    else
        generateCategories(window.document().model(), {.rows = dialog.rows});
}

// A model without Dimvaults would be read, and nobody would see anything of it. False: the user wants no run at all.
bool offersCube(BuilderWindow& window) {
    const LwModel model = window.document().model();
    if (!model.cubes().empty()) return true;
    // The order has to match that of the buttons, because the answer is compared with these
    // numbers.
    enum { Insert, CategoriesOnly, Cancel };
    const int answer = desktop::ask({.text = "This model has no Dimvault yet.",
                                     .help = "Insert one for its dimensions and measures, or make only the categories.",
                                     .buttons = {"&Insert Dimvault...", "&Categories Only", "Cancel"},
                                     .mark = desktop::Mark::Question},
                                    &window);
    // "Categories Only" lets the run go on without a Dimvault; any other answer but Insert stops
    // it.
    if (answer != Insert) return answer == CategoriesOnly;
    // The command works on the view that the commands are set to, so the view of Dimvaults has to
    // be in place before it runs.
    window.commands().setView(window.showView(CubesView));
    window.commands().run(InsertItem);
    // If the user gave up the insertion there is still no Dimvault, and the build doesn't start.
    return !model.cubes().empty();
}

// Nothing when the check itself fails. What the build has asked already isn't asked again.
std::vector<CheckLine> found(BuilderWindow& window) {
    const WindowHost::Quiet told(window.host());
    try {
        return checkModel(window.document().model());
    } catch (const LwError&) {
        return {};
    }
}

}  // namespace

void createCubes(BuilderWindow& window, const BuildOptions& options) {
    if (!offersCube(window)) return;
    const LwModel model = window.document().model();
    try {
        if (buildCubes(model, options).incompleteCubes == 0)
            window.setStatus("Built at " + desktop::utf8(QTime::currentTime().toString("hh:mm:ss")) + ".");
    } catch (const LwError& error) {
        // A build that the user stopped says nothing about the model, so it goes on to the caller
        // without a check.
        if (error.isCancelled() || error.number == MessageId::CategoryGenerationQuit) throw;
        std::vector<CheckLine> lines = found(window);
        // If the check finds no error, its list wouldn't explain the failure. The exception that
        // found() may have caught is done with by now, so this rethrows the build's own error.
        if (std::ranges::none_of(lines, &CheckLine::isError)) throw;
        // What ended the build stands above what may have led to it.
        const std::string_view ended = platform::trim(error.text);
        const auto tells = [ended](const CheckLine& line) { return line.text.find(ended) != std::string::npos; };
        // If a finding already contains the build's message, the message isn't added a second
        // time.
        if (std::ranges::none_of(lines, tells))
            lines.insert(lines.begin(), {.text = std::string(ended), .isError = true});
        showCheck(window, lines);
    }
}

void askUpdate(BuilderWindow& window, const LwCube& cube) {
    UpdateOptions options = window.document().lastUpdate;
    if (!UpdateDialog(options, &window).run()) return;
    // The choices are remembered after OK only, and before the cube is set, so that the next
    // update doesn't inherit this cube.
    window.document().lastUpdate = options;
    options.cube = cube;
    window.document().updateCubes(options);
}

void showCheck(BuilderWindow& window, const std::vector<CheckLine>& lines) {
    CheckDialog(lines, &window).run();
}

void askCleanHouse(BuilderWindow& window, const LwDimension& dimension) {
    CleanHouseDialog(window.document().model(), dimension, &window).run();
}

// Each build notes on the categories of its data when they were used.
std::uint32_t lastBuild(const LwModel& model) {
    // At most 1000 categories are read per dimension, which bounds the work in large models: three
    // dimensions cost 3000 reads at the most. The result is the latest use among those read, and 0
    // if there was none.
    constexpr std::size_t Looked = 1000;
    std::uint32_t last = 0;
    for (const LwDimension& dimension : model.dimensions()) {
        const LwDrillDown path = dimension.primaryDrillDown();
        // A dimension without a primary drill-down path adds nothing to the date.
        if (!path) continue;
        std::size_t seen = 0;
        for (const LwCategory& category : path.categories()) {
            last = std::max(last, category.lastUse());
            if (++seen == Looked) break;
        }
    }
    return last;
}

void addChecks(Registry& registry) {
    const ModelCommand commands[] = {
        {CreateCubes, [](BuilderWindow& window) { createCubes(window, {}); }},
        {TestBuild, runTrial},
        {UpdateCubes, [](BuilderWindow& window) { askUpdate(window); }},
        {CheckModel, [](BuilderWindow& window) { showCheck(window, checkModel(window.document().model())); }},
        {CleanHouse, [](BuilderWindow& window) { askCleanHouse(window); }},
        {AboutModel,
         [](BuilderWindow& window) {
             AboutModelDialog(window.document().model(), window.document().title(), &window).run();
         }},
    };
    for (const ModelCommand& command : commands) registry.add(command);
}

}  // namespace windows
