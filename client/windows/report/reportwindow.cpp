/*
 * Puts a report's view and the panes round it into one widget, and answers the commands that
 * concern them. Actions, panes, finder and clipboard work on the same scene_, which ties report,
 * page and texts together. Handlers gathered here pair a command's number with what it runs and,
 * for many, with the state to show. The view's signals run such commands in turn, and its
 * changed() refreshes title, commands and explanation. Closing asks mayClose(), which relies on
 * the result of save(), and this on saveAs() when there is no file to write to.
 */
#include "client/windows/report/reportwindow.h"

#include <unistd.h>

#include <filesystem>

#include <QApplication>
#include <QCloseEvent>
#include <QProcess>
#include <QSplitter>
#include <QTimer>
#include <QVBoxLayout>

#include "client/page/actions/reportactions.h"
#include "client/page/page.h"
#include "client/report/explanations.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/dialogs/findhistory.h"
#include "client/windows/program/windowuser.h"
#include "client/windows/report/clipboard.h"
#include "client/windows/report/contextmenu.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/report/reportview.h"
#include "client/windows/texts/textcommands.h"
#include "desktop/commands/commands.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

desktop::CommandState commandState(const actions::ActionState& state) {
    desktop::CommandState shown(state.isEnabled);
    shown.checked = state.isChecked;
    shown.caption = state.caption;
    return shown;
}

// What the user has set otherwise than every program begins with.
page::CrosstabSettings newCrosstabs(const report::Preferences& preferences) {
    using Settings = page::CrosstabSettings;
    // The position in this table is the position in the preferences' crosstab values, so neither
    // may be reordered alone. The two null entries stand where the value is a number instead of a
    // switch; these are taken over separately below.
    constexpr bool Settings::*switches[] = {&Settings::headingLines,
                                            &Settings::showRowSummary,
                                            &Settings::showColumnSummary,
                                            &Settings::indentsLabels,
                                            &Settings::showSets,
                                            nullptr,
                                            &Settings::cellLines,
                                            nullptr,
                                            &Settings::rowDetailLines,
                                            &Settings::columnDetailLines,
                                            &Settings::showNestedSummaries,
                                            &Settings::wrapsRows,
                                            &Settings::wrapsIndentedRows};
    constexpr std::size_t SetsPattern = 5, Indent = 7;
    const auto usual = report::Preferences().crosstab, &wanted = preferences.crosstab;
    // Starts from the page's own defaults, and a value equal to the usual one leaves them alone.
    // If entry 3 is usually 1 and the user has 0, indentsLabels becomes false; if both are 1, it
    // stays as Settings has it.
    Settings settings;
    for (std::size_t i = 0; i < wanted.size(); ++i)
        if (switches[i] != nullptr && wanted[i] != usual[i]) settings.*switches[i] = wanted[i] != 0;
    if (wanted[SetsPattern] != usual[SetsPattern]) settings.setsPattern = wanted[SetsPattern];
    if (wanted[Indent] != usual[Indent]) settings.indent = wanted[Indent];
    return settings;
}

}  // namespace

ReportWindow::ReportWindow(std::unique_ptr<report::Report> report, const Registry& registry,
                           const report::Preferences& preferences)
    : report_(std::move(report)),
      director_(new actions::AddDirector(*report_)),
      content_(std::make_unique<QWidget>(this)),
      view_(new ReportView(*report_, {newCrosstabs(preferences), preferences.displayType, preferences.chartLimit})),
      scene_(new actions::Scene{*report_, view_->page(), director_.get(), &view_->texts()}),
      finder_(new actions::Finder(*scene_)),
      clipboard_(new ReportClipboard(*scene_)) {
    // Panes come first, because addHandlers() goes through panes_ to collect what they answer
    // themselves.
    addPanes(registry);
    addHandlers(registry);
    setFocusProxy(view_);
    // Commands::of() may find nothing, so each of these slots checks its result before use.
    connect(view_, &ReportView::changed, this, [this] {
        showTitle();
        if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->changed();
        if (isExplaining()) explainLater();
    });
    connect(view_, &ReportView::menuWanted, this, [this](const page::Hit& hit, const QPoint& where) {
        if (desktop::Commands* commands = desktop::Commands::of(*this))
            commands->popUp(contextMenu(hit, *commands), where);
    });
    connect(view_, &ReportView::layerWanted, this, [this] {
        if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->run(GoToLayer);
    });
    connect(view_, &ReportView::titleWanted, this, [this] {
        if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->run(EditTitle);
    });
}

// The view's destructor still calls the report, so content_, which owns the view through its
// splitter, has to go before report_ does.
ReportWindow::~ReportWindow() = default;

void ReportWindow::addPanes(const Registry& registry) {
    auto* whole = new QVBoxLayout(this);
    whole->setContentsMargins(0, 0, 0, 0);
    whole->addWidget(content_.get());
    auto* across = new QSplitter(Qt::Horizontal, content_.get());
    auto* all = new QVBoxLayout(content_.get());
    all->setContentsMargins(0, 0, 0, 0);
    all->setSpacing(0);
    all->addWidget(across, 1);
    // Panes on the left stand in the splitter in the registry's order. Those above are inserted at
    // 0, so a later one comes to lie over an earlier one; -1 appends the others at the bottom.
    for (const Pane& pane : registry.panes()) {
        QWidget* made = pane.make(*scene_);
        made->setObjectName(pane.name);
        panes_.push_back(made);
        if (pane.side == Side::Left)
            across->addWidget(made);
        else
            all->insertWidget(pane.side == Side::Above ? 0 : -1, made);
    }
    // Added after the panes on the left, the view stands at the right end, and as the last one it
    // is given the stretch that takes up spare width. Its place at the end of panes_ also makes it
    // the last in goToNextPane().
    across->addWidget(view_);
    across->setStretchFactor(across->count() - 1, 1);
    panes_.push_back(view_);
}

void ReportWindow::copyReport() const {
    clipboard_->copyReport(view_->picture());
}

void ReportWindow::addHandlers(const Registry& registry) {
    // These two actions answer to a second number as well, under which context menus can show them
    // with another caption. Both numbers run the same function and share the same state.
    constexpr std::pair<int, int> again[] = {{actions::HideSelected, HideHere}, {actions::DeleteMembers, DeleteHere}};
    const auto answer = [this](int id, const actions::Action& action) {
        // Function and state are copied out of the action, so the handlers don't depend on the
        // registry staying alive.
        handlers_.push_back({id, [this, run = action.run] { run(*scene_); },
                             [this, state = action.state] { return commandState(state(*scene_)); }});
    };
    for (const actions::Action& action : registry.actions()) {
        answer(action.id, action);
        for (const auto& [id, here] : again)
            if (action.id == id) answer(here, action);
    }
    // The picture is fetched when the command runs, not now, so the clipboard gets what is shown
    // at that moment.
    const std::vector<desktop::Handler> own = {
        {Copy, [this] { clipboard_->copy(view_->picture()); }, [this] { return clipboard_->canCopy(); }},
        {Cut, [this] { clipboard_->cut(view_->picture()); }, [this] { return commandState(clipboard_->canCut()); }},
        {Paste, [this] { clipboard_->paste(); }, [this] { return commandState(clipboard_->canPaste()); }},
        {SaveReport, [this] { save(); }},
        {SaveReportAs, [this] { saveAs(); }},
        {SendReport, [this] { send(); }},
        {NextPane, [this] { goToNextPane(); }},
        {FindNext, [this] { findAgain(actions::FindSettings::Way::Down); }},
        {FindPrevious, [this] { findAgain(actions::FindSettings::Way::Up); }},
    };
    handlers_.insert(handlers_.end(), own.begin(), own.end());
    const std::pair<int, std::optional<page::Fit>> ways[] = {
        {ViewNormal, std::nullopt}, {ViewPageWidth, page::Fit::Width}, {ViewPageLayout, page::Fit::Whole}};
    // The tick compares optional values, so ViewNormal is ticked exactly when paged() is empty.
    for (const auto& [id, fit] : ways)
        handlers_.push_back({id, [this, fit] { view_->showPaged(fit); },
                             [this, fit] { return desktop::CommandState::ticked(view_->paged() == fit); }});
    // A pane takes part by also being a PaneHandlers; others are passed over.
    for (QWidget* pane : panes_)
        if (auto* answering = dynamic_cast<PaneHandlers*>(pane)) {
            const std::vector<desktop::Handler> more = answering->paneHandlers();
            handlers_.insert(handlers_.end(), more.begin(), more.end());
        }
}

void ReportWindow::find(const actions::FindSettings& settings) {
    using Result = actions::Finder::Result;
    // A hit needs no message. The other results do, and the text tells a search without any match
    // from one that has come to its end.
    const Result result = finder_->step(settings);
    if (result == Result::Found) return;
    const auto text = result == Result::NotFound ? support::TextId::NoCategoryFound : support::TextId::FindFinished;
    desktop::ask({.text = std::string(support::text(text)), .mark = desktop::Mark::Information});
}

// Takes the settings that FindHistory holds and replaces only the direction, so no dialog is
// needed.
void ReportWindow::findAgain(actions::FindSettings::Way way) {
    actions::FindSettings settings = FindHistory::read().settings;
    settings.way = way;
    find(settings);
}

void ReportWindow::goToNextPane() {
    const QWidget* focus = QApplication::focusWidget();
    // The focus mostly lies in a child of a pane, hence the question for ancestors as well.
    std::size_t at = 0;
    while (at < panes_.size() && panes_[at] != focus && !panes_[at]->isAncestorOf(focus)) ++at;
    // Goes round once and takes the first visible pane. With four panes, the focus in pane 2 and
    // pane 3 hidden, it tries 3 and then (2 + 2) % 4 = 0. The last one tried is the present pane
    // itself.
    for (std::size_t i = 1; i <= panes_.size(); ++i)
        if (QWidget* next = panes_[(at + i) % panes_.size()]; next->isVisible()) return next->setFocus();
}

// The window that explains follows the current place.
void ReportWindow::explainLater() {
    // Many changes in a row book a single explanation. The flag is cleared first thing in the
    // timer, since an early return or a failure would otherwise block all later ones.
    if (std::exchange(mustExplain_, true)) return;
    QTimer::singleShot(0, this, desktop::guard([this] {
                           mustExplain_ = false;
                           // Asked again, because the explaining window may have been closed since
                           // the timer was set.
                           if (!isExplaining()) return;
                           if (const auto explanation = report::explainCurrent(*report_))
                               explain(explanation->title, explanation->text, window());
                       }));
}

// The title belongs to the widget round this one; without a parent nothing happens.
void ReportWindow::showTitle() {
    if (QWidget* window = parentWidget()) window->setWindowTitle(desktop::qt(title()));
}

// ---- Saving and closing

// A first name is proposed beside the other reports, or beside the cube.
std::string ReportWindow::proposedPath() const {
    // A report without a file goes to the first report folder, or beside a local cube: with no
    // folders and the cube in /data, "Sales" gives /data/Sales.qmx. A read-only file keeps its
    // name but moves to the last report folder: with folders /a and /b, /a/x.qmx becomes /b/x.qmx.
    // Any other file proposes its own path.
    const report::ReportFile& file = report_->file();
    const std::vector<std::string>& folders = report_->options().reportFolders;
    const std::string cube = report_->cube().source().isRemote() ? "" : report_->cube().source().path();
    const std::string beside = folders.empty() ? platform::splitPath(cube).folder : folders.front();
    if (file.empty()) return platform::joinPath(beside, report_->name() + ".qmx");
    const std::string other = folders.empty() ? platform::splitPath(file.path()).folder : folders.back();
    return file.isReadOnly() ? platform::joinPath(other, file.name()) : file.path();
}

// True means the report is saved, on which mayClose() relies. The title is refreshed even after a
// failure, but saved() is emitted only on success.
bool ReportWindow::save() {
    if (report_->file().empty() || report_->file().isReadOnly()) return saveAs();
    const bool isSaved = report_->save();
    showTitle();
    if (isSaved) emit saved();
    return isSaved;
}

bool ReportWindow::saveAs() {
    std::string filter;
    for (const report::SaveForm& form : report_->forms()) filter += support::text(form.filter);
    const auto chosen = desktop::FileTypes::parse(filter).save(this, "Save As", proposedPath());
    // After a cancelled dialog the report is untouched, and false keeps a closing window open.
    if (!chosen) return false;
    report_->save(chosen->path);
    showTitle();
    emit saved();
    return true;
}

// A copy goes with a mail that the desktop's mail program opens.
void ReportWindow::send() {
    // The copy is saved in place of the report, so the user's report keeps its own file and its
    // unsaved changes.
    const std::unique_ptr<report::Report> copy = report_->duplicate(report_->grid().mode());
    // The process number keeps two running programs from writing into the same folder.
    const std::string folder =
        platform::joinPath(platform::temporaryFolder(), "quellmark-" + std::to_string(::getpid()));
    std::filesystem::create_directories(folder);
    const std::string path = platform::joinPath(folder, platform::splitPath(report_->name()).name + ".qmx");
    copy->save(path);
    // The mail program runs on by itself and reads the file later, so the file must not be removed
    // here.
    if (!QProcess::startDetached(QStringLiteral("xdg-email"), {QStringLiteral("--attach"), desktop::qt(path)}))
        desktop::ask({.text = "No mail program can be started.",
                      .help = "Install xdg-utils, or attach this file to a mail yourself:\n" + path},
                     this);
}

bool ReportWindow::mayClose() {
    if (!report_->isModified()) return true;
    // The numbers are the positions of the buttons below, so both orders must stay the same.
    enum { Save, Discard, Cancel };
    const int answer = desktop::ask({.text = "Save the changes to \"" + report_->name() + "\"?",
                                     .help = "They are lost otherwise.",
                                     .buttons = {"&Save", "&Discard", "Cancel"},
                                     .mark = desktop::Mark::Question},
                                    this);
    // If saving fails or its dialog is cancelled, the window stays open with the changes.
    return answer == Discard || (answer == Save && save());
}

void ReportWindow::closeEvent(QCloseEvent* event) {
    // Starts as false, so that an error while asking or saving leaves the window open.
    bool closes = false;
    desktop::guarded([&] { closes = mayClose(); });
    event->setAccepted(closes);
}

}  // namespace windows
