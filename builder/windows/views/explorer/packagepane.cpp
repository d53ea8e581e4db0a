/*
 * Shows the items of a package in two trees, one tab for measures and one for levels, and reports
 * when the selection that counts as focus may have changed. A tab, its page and its entry in
 * lists_ share one index, so the current tab tells which list selectFirst and focus work on. The
 * owner hears of changes through focusChanged_ and then asks for focus(). No handler of the tabs
 * is connected until both lists exist.
 */
#include "builder/windows/views/explorer/packagepane.h"

#include <QComboBox>
#include <QStackedWidget>
#include <QTabBar>
#include <QVBoxLayout>

#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"

namespace windows {

// The values are indices into lists_, so the calls of addList must keep this order.
enum { MeasureTab, LevelTab };

PackagePane::PackagePane(PackageBrowser& browser, std::function<void()> focusChanged, QWidget* parent)
    : QWidget(parent),
      focusChanged_(std::move(focusChanged)),
      tabs_(new QTabBar(this)),
      pages_(new QStackedWidget(this)) {
    tabs_->setObjectName("package tabs");
    tabs_->setExpanding(false);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(tabs_);
    layout->addWidget(pages_, 1);
    addList("&Measure", PackageItems::Measures, true, browser);
    addList("&Level", PackageItems::Levels, false, browser);
    // Without measures the pane starts on the levels. Tab and page are both set by hand, as the
    // handler that couples them is not connected yet.
    if (lists_[MeasureTab]->rows.empty()) {
        tabs_->setTabEnabled(MeasureTab, false);
        tabs_->setCurrentIndex(LevelTab);
        pages_->setCurrentIndex(LevelTab);
    }
    setFocusProxy(lists_[static_cast<std::size_t>(tabs_->currentIndex())]->tree);
    // Connected last: adding the first tab already makes it current, and a handler run then would
    // find lists_ incomplete and an owner that is still being built.
    connect(tabs_, &QTabBar::currentChanged, this, desktop::guard([this](int tab) {
                pages_->setCurrentIndex(tab);
                setFocusProxy(lists_[static_cast<std::size_t>(tab)]->tree);
                selectFirst();
                // The owner is told explicitly, because selectFirst does nothing on a tab that
                // already has a selection, although the focus is now that of another list.
                focusChanged_();
            }));
}

void PackagePane::addList(const char* title, PackageItems items, bool several, PackageBrowser& browser) {
    // The list lives on the heap so that its address survives the growth of lists_; the handler
    // for the grouping below keeps a plain pointer to it. The tree is null at first because it is
    // built from the rows.
    auto& list = lists_.emplace_back(std::make_unique<List>(List{PackageRows(browser, items), nullptr}));
    auto* page = new QWidget(pages_);
    auto* top = new QWidget(page);
    desktop::Form form(*top);
    top->layout()->setContentsMargins(desktop::space::Near, desktop::space::Near, desktop::space::Near,
                                      desktop::space::Near);
    QComboBox* grouping = form.list("&Show:", {{"Subject", 0}, {"All", 1}});
    grouping->setCurrentIndex(0);
    list->tree = new desktop::Tree(list->rows, page);
    list->tree->setObjectName(items == PackageItems::Measures ? "package measures" : "package levels");
    list->tree->setFrameShape(QFrame::NoFrame);
    list->tree->setSeveral(several);
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(top);
    layout->addWidget(list->tree, 1);
    pages_->addWidget(page);
    tabs_->addTab(title);
    connect(list->tree, &desktop::Tree::rowsSelected, this, desktop::guard([this] { focusChanged_(); }));
    connect(grouping, &QComboBox::activated, this, desktop::guard([this, its = list.get()](int chosen) {
                its->rows.setGrouping(chosen == 0 ? PackageGrouping::BySubject : PackageGrouping::AllInOne);
                // The selection has to be cleared for selectFirst to act, since that leaves an
                // existing selection alone.
                its->tree->clearSelection();
                its->tree->refresh();
                selectFirst();
            }));
}

bool PackagePane::showsMeasures() const {
    return tabs_->currentIndex() == MeasureTab;
}

void PackagePane::selectFirst() {
    List& list = *lists_[static_cast<std::size_t>(tabs_->currentIndex())];
    const std::vector<desktop::RowId> rows = list.rows.children(desktop::Root);
    if (list.tree->selected().empty() && !rows.empty()) list.tree->select(rows.front());
}

// A folder stands for its first item, but not beside others.
std::vector<std::string> PackagePane::focus() const {
    const List& list = *lists_[static_cast<std::size_t>(tabs_->currentIndex())];
    const std::vector<desktop::RowId> selected = list.tree->selected();
    std::vector<std::string> items;
    for (const desktop::RowId row : selected) {
        // With a folder and two items selected, the two items are the focus; a folder alone gives
        // its first item. Several folders without an item give an empty focus.
        if (selected.size() > 1 && !list.rows.isItem(row)) continue;
        if (std::string item = list.rows.itemOf(row); !item.empty()) items.push_back(std::move(item));
    }
    return items;
}

}  // namespace windows
