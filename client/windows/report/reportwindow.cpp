#include "client/windows/report/reportwindow.h"

#include <QCloseEvent>
#include <QSplitter>
#include <QVBoxLayout>

#include "client/windows/program/windowuser.h"
#include "client/windows/report/reportview.h"
#include "desktop/commands/commands.h"
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"

namespace windows {
namespace {

desktop::CommandState commandState(const actions::ActionState& state) {
    desktop::CommandState shown(state.isEnabled);
    shown.checked = state.isChecked;
    shown.caption = state.caption;
    return shown;
}

}  // namespace

ReportWindow::ReportWindow(const report::Program& program, const std::string& source, const Registry& registry)
    : report_(program, source), view_(new ReportView(report_)) {
    const actions::Scene scene{report_, view_->page()};
    for (const actions::Action& action : registry.actions())
        handlers_.push_back({action.id, [scene, run = action.run] { run(scene); },
                             [scene, state = action.state] { return commandState(state(scene)); }});
    addPanes(registry);
    setFocusProxy(view_);
    connect(view_, &ReportView::changed, this, [this] {
        showTitle();
        if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->changed();
    });
}

ReportWindow::~ReportWindow() {
    qDeleteAll(findChildren<QWidget*>(Qt::FindDirectChildrenOnly));
}

void ReportWindow::addPanes(const Registry& registry) {
    auto* across = new QSplitter(Qt::Horizontal, this);
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins(0, 0, 0, 0);
    all->setSpacing(0);
    all->addWidget(across, 1);
    const actions::Scene scene{report_, view_->page()};
    for (const Pane& pane : registry.panes()) {
        QWidget* made = pane.make(scene);
        made->setObjectName(pane.name);
        if (pane.side == Side::Left)
            across->addWidget(made);
        else
            all->insertWidget(pane.side == Side::Above ? 0 : -1, made);
    }
    across->addWidget(view_);
    across->setStretchFactor(across->count() - 1, 1);
}

void ReportWindow::showTitle() {
    if (QWidget* window = parentWidget()) window->setWindowTitle(desktop::qt(title()));
}

bool ReportWindow::save() {
    const bool isSaved = report_.save();
    showTitle();
    return isSaved;
}

bool ReportWindow::saveAs() {
    const std::string path = chooseToSave(report_.file().empty() ? report_.name() + ".qmx" : report_.file().path());
    if (path.empty()) return false;
    report_.save(path);
    showTitle();
    return true;
}

bool ReportWindow::mayClose() {
    if (!report_.isModified()) return true;
    enum { Save, Discard, Cancel };
    const int answer = desktop::ask({.text = "Save the changes to " + report_.name() + "?",
                                     .help = "They are lost otherwise.",
                                     .buttons = {"&Save", "&Discard", "Cancel"},
                                     .mark = desktop::Mark::Question},
                                    this);
    return answer == Discard || (answer == Save && save());
}

void ReportWindow::closeEvent(QCloseEvent* event) {
    event->setAccepted(mayClose());
}

}  // namespace windows
