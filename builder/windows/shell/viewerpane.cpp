/*
 * Shows the selected object on the pages that its kind names, with a tab for each, or a message
 * where nothing can be shown. A new selection first settles the edits of the current page, then
 * keeps or rebuilds the pages, and then loads the current one. Tabs and pages share their indexes.
 * The tab bar's signals are blocked while the code itself changes the tabs, so that loading isn't
 * set off from there.
 */
#include "builder/windows/shell/viewerpane.h"

#include <algorithm>

#include <QLabel>
#include <QSignalBlocker>
#include <QTabBar>
#include <QVBoxLayout>

#include "desktop/dialogs/ask.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr char Title[] = "Data Source Viewer";

}  // namespace

// Titles are redrawn only when the flag really changes. A page has no pane until rebuild() has
// taken it in, so it may be marked earlier without harm.
void ViewerPage::setModified(bool modified) {
    if (std::exchange(modified_, modified) != modified && pane_) pane_->showTitles();
}

// "No" leaves the edits where they are.
bool ViewerPage::leave() {
    enum { Yes, No };
    if (!modified_) return true;
    constexpr MessageId Changed = MessageId::ViewerPageChanged;
    const int answer = desktop::ask({.text = language::withParameters(language::listEntry(Changed, 0), {{title_}}),
                                     .help = language::listEntry(Changed, 1),
                                     .buttons = {"&Yes", "&No"},
                                     .mark = desktop::Mark::Question,
                                     .title = std::string(Title) + " - " + title_},
                                    this);
    if (answer == No) return true;
    // If storing fails, the page keeps its mark and the caller is told to stay.
    if (!applyChanges()) return false;
    setModified(false);
    return true;
}

ViewerPane::ViewerPane(QWidget* parent)
    : QWidget(parent), tabs_(new QTabBar(this)), pages_(new desktop::PageStack(this)), message_(new QLabel(this)) {
    setObjectName("viewer");
    tabs_->setObjectName("viewer tabs");
    tabs_->setExpanding(false);
    tabs_->hide();
    message_->setObjectName("viewer message");
    message_->setAlignment(Qt::AlignCenter);
    message_->setWordWrap(true);
    message_->setBackgroundRole(QPalette::Base);
    message_->setAutoFillBackground(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(tabs_);
    layout->addWidget(pages_, 1);
    layout->addWidget(message_, 1);
    // The tab bar has already moved when this signal comes. If the stack refuses to follow, the
    // tab goes back to the page still shown, and nothing is loaded over its edits.
    connect(tabs_, &QTabBar::currentChanged, this, desktop::guard([this](int tab) {
                if (pages_->go(tab)) return load();
                const QSignalBlocker quiet(tabs_);
                tabs_->setCurrentIndex(pages_->currentIndex());
            }));
}

// The cast holds because rebuild() is the one place that adds pages, and it adds ViewerPages.
ViewerPage* ViewerPane::page(int place) const {
    return static_cast<ViewerPage*>(pages_->page(place));
}
ViewerPage* ViewerPane::current() const {
    return static_cast<ViewerPage*>(pages_->current());
}

void ViewerPane::refresh(const Changes& changes) {
    for (int i = 0; i < pages_->count(); ++i) page(i)->refresh(changes);
}

bool ViewerPane::settle() {
    return !current() || current()->leave();
}

// Selecting the same object again while it has unapplied edits changes nothing and asks nothing.
// If the user stays, object_ must still name the old object, so it is set after settle(). An empty
// object has no makers, which leaves no pages and shows the message.
void ViewerPane::show(const LwObject& object, const ObjectKind& kind) {
    if (object_ == object && current() && current()->isModified()) return;
    if (!settle()) return;
    object_ = object;
    const std::vector<ViewerPageMaker> makers = object ? kind.viewerPages(object) : std::vector<ViewerPageMaker>();
    // Pages are compared by number, title and order alone. Kinds that give the same titles in the
    // same order therefore share the existing pages.
    bool same = static_cast<int>(makers.size()) == pages_->count();
    for (int i = 0; same && i < pages_->count(); ++i) same = page(i)->title_ == makers[i].title;
    if (!same) rebuild(makers);
    load();
}

void ViewerPane::rebuild(const std::vector<ViewerPageMaker>& makers) {
    // An empty tab bar answers -1, hence the 0. The old place is kept where it still exists: from
    // tab 2 to an object with two pages, the first page is shown.
    const int before = std::max(tabs_->currentIndex(), 0);
    while (pages_->count()) pages_->remove(pages_->page(0));
    for (const ViewerPageMaker& maker : makers) {
        ViewerPage* page = maker.make();
        page->title_ = maker.title;
        page->pane_ = this;
        pages_->add(page);
    }
    showTitles();
    const QSignalBlocker quiet(tabs_);
    pages_->go(before < pages_->count() ? before : 0);
    tabs_->setCurrentIndex(pages_->currentIndex());
}

void ViewerPane::showTitles() {
    // A tab bar changes its current tab by itself when the first tab comes or the current one
    // goes, which would load a page halfway through.
    const QSignalBlocker quiet(tabs_);
    while (tabs_->count() > pages_->count()) tabs_->removeTab(tabs_->count() - 1);
    while (tabs_->count() < pages_->count()) tabs_->addTab(QString());
    for (int i = 0; i < pages_->count(); ++i)
        tabs_->setTabText(i, desktop::qt(page(i)->title_ + (page(i)->isModified() ? " (modified)" : "")));
    tabs_->setVisible(pages_->count() > 1);
}

// The mark is cleared before the page is filled anew. Without a page shown stays false, and the
// general reason is displayed unless a page gives its own.
void ViewerPane::load() {
    bool shown = false;
    std::string reason = language::LoadStringT(MessageId::ViewerUnavailable);
    if (ViewerPage* page = current()) {
        page->setModified(false);
        desktop::guarded([&] { shown = page->showObject(object_); });
        if (const std::string why = page->unavailable(); !why.empty()) reason = why;
    }
    message_->setText(desktop::qt(reason));
    pages_->setVisible(shown);
    message_->setVisible(!shown);
}

}  // namespace windows
