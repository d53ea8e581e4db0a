/*
 * Builds the welcome dialog with a page of first steps and a page of recent files. The dialog
 * opens nothing itself: a button or a chosen row stores the choice, and a file if there is one,
 * and then accepts, so the caller reads choice() and file() after it has run. The help buttons are
 * the exception, as they act at once and leave the dialog open.
 */
#include "client/windows/program/welcomedialog.h"

#include <QCheckBox>
#include <QPushButton>
#include <QTabWidget>
#include <QToolButton>
#include <QVBoxLayout>

#include "client/windows/program/help.h"
#include "client/windows/program/splash.h"
#include "desktop/application.h"
#include "desktop/drawing.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

constexpr char Name[] = "Welcome", Tab[] = "Welcome Tab";
constexpr int Page = 787;                 // of the help
constexpr int ListLines = 8, Width = 22;  // in heights of a line

}  // namespace

// The last files: name, and where they lie.
class WelcomeDialog::Files : public desktop::RowSource {
  public:
    explicit Files(std::vector<std::string> paths) : paths_(std::move(paths)) {}

    // Rows are numbered from 1, so row 1 is paths_[0]. Root must not be passed.
    const std::string& path(desktop::RowId row) const { return paths_[row - 1]; }
    std::vector<desktop::RowId> children(desktop::RowId parent) override {
        std::vector<desktop::RowId> rows;
        // The list is flat: for a parent other than Root the loop ends before its first round.
        for (std::size_t i = 0; parent == desktop::Root && i < paths_.size(); ++i) rows.push_back(i + 1);
        return rows;
    }
    desktop::Look look(desktop::RowId row, int) override {
        const platform::PathParts parts = platform::splitPath(path(row));
        return {.text = parts.name + parts.extension, .icon = "cube", .tip = path(row)};
    }

  private:
    std::vector<std::string> paths_;
};

WelcomeDialog::WelcomeDialog(const std::vector<std::string>& recent, bool& showsAgain, QWidget* parent)
    : Dialog(Name, parent), files_(std::make_unique<Files>(recent)), tabs_(new QTabWidget) {
    tabs_->setObjectName("tabs");
    tabs_->addTab(startPage(), QStringLiteral("Start"));
    tabs_->addTab(recentPage(), QStringLiteral("Recent"));
    // Needs the tabs to be there already. Where nothing was remembered, toInt() gives 0, the first
    // tab.
    tabs_->setCurrentIndex(desktop::qt(desktop::Remembered(Name).text(Tab)).toInt());
    desktop::setHelp(*this, Page);
    desktop::Form form(body());
    form.fill(new Banner);
    form.fill(tabs_);
    auto* again = new QCheckBox(QStringLiteral("&Show this dialog at startup"));
    again->setObjectName("again");
    form.add(again);
    // Bound to the caller's variable, which therefore has to outlive the dialog.
    bind(again, showsAgain);
    addButton("&Close", [this] { reject(); });
}

// Stands here because the unique_ptr needs the complete Files, which the header only declares.
WelcomeDialog::~WelcomeDialog() = default;

QWidget* WelcomeDialog::startPage() {
    auto* page = new QWidget;
    auto* below = new QVBoxLayout(page);
    below->setContentsMargins(desktop::space::Near, desktop::space::Group, desktop::space::Near, desktop::space::Group);
    // Returns the button so that the help entries can be disabled where there is no help. The
    // object name comes from the caption, so changing a caption may change the name by which the
    // button is found.
    const auto add = [&](const char* caption, const char* icon, std::function<void()> press) {
        auto* button = new QToolButton;
        button->setObjectName(desktop::qt(desktop::nameOf(caption)));
        button->setText(desktop::qt(caption));
        button->setIcon(desktop::icon(icon));
        button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::StrongFocus);
        connect(button, &QToolButton::clicked, this, desktop::guard(std::move(press)));
        below->addWidget(button);
        return button;
    };
    add("Create a &new report", "document-new", [this] { choose(Choice::NewReport); });
    add("&Open an existing report", "document-open", [this] { choose(Choice::OpenReport); });
    add("Use the Road&map", "help-contents", [] { showHelp(HelpRoadmap); })->setEnabled(hasHelp());
    add("Take a Quick &Tour", "help-about", [] { showHelp(HelpTour); })->setEnabled(hasHelp());
    below->addStretch();
    return page;
}

QWidget* WelcomeDialog::recentPage() {
    auto* page = new QWidget;
    auto* below = new QVBoxLayout(page);
    below->setContentsMargins(0, desktop::space::Near, 0, 0);
    list_ = new desktop::Tree(*files_);
    list_->setObjectName("files");
    list_->setMinimumSize(Width * fontMetrics().height(), ListLines * fontMetrics().height());
    auto* open = new QPushButton(QStringLiteral("Op&en"));
    open->setObjectName("Open");
    // Qt lets push buttons in a dialog answer Enter by default; this one leaves Enter to the
    // others.
    open->setAutoDefault(false);
    open->setEnabled(false);
    // The button starts disabled and follows the selection: Root as current row means that none is
    // selected.
    connect(list_, &desktop::Tree::rowsSelected, this,
            [this, open] { open->setEnabled(list_->current() != desktop::Root); });
    connect(list_, &desktop::Tree::rowActivated, this, [this] { openSelected(); });
    connect(open, &QPushButton::clicked, this, [this] { openSelected(); });
    below->addWidget(list_);
    below->addWidget(open, 0, Qt::AlignRight);
    return page;
}

void WelcomeDialog::choose(Choice choice) {
    // Before accept(), which ends the dialog; the caller looks at the choice right after. Closing
    // it otherwise leaves Nothing.
    choice_ = choice;
    accept();
}

void WelcomeDialog::openSelected() {
    // A double click or the button may lead here, so the check for an empty selection is made once
    // for both.
    if (list_->current() == desktop::Root) return;
    file_ = files_->path(list_->current());
    choose(Choice::RecentFile);
}

void WelcomeDialog::done(int result) {
    // Accepting and rejecting both pass through done() in Qt, so the tab is remembered whichever
    // way the dialog ends.
    desktop::Remembered(Name).setText(Tab, std::to_string(tabs_->currentIndex()));
    Dialog::done(result);
}

}  // namespace windows
