/*
 * Builds the pane of two trees and a button bar and keeps it in step with the report. What the
 * report announces arrives at hear(), which gathers hints into one queued refresh(); that leaves
 * the trees alone until showEvent() has run once. Selections go the other way: chooseCategories()
 * and chooseSubsets() turn rows into runs or keys for the director and clear the other tree, so
 * that one tree at a time holds the choice. Sizes, the side of the buttons and visibility are
 * remembered under the names below.
 */
#include "client/windows/viewer/viewer.h"

#include <algorithm>
#include <cstdlib>

#include <QSplitter>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>

#include "client/cube/cube.h"
#include "client/page/actions/adddirector.h"
#include "client/page/actions/edits.h"
#include "client/page/actions/subsets.h"
#include "client/report/reporthint.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/viewer/trees.h"
#include "client/windows/viewer/viewercommands.h"
#include "desktop/commands/commands.h"
#include "desktop/commands/flowbar.h"
#include "desktop/drawing.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"

namespace windows {
namespace {

using actions::AddDirector;
using desktop::RowId;

constexpr int FirstWidth = 200, FirstHeight = 360;  // of the categories; the subsets have what is left
constexpr char Memory[] = "Dimension viewer", Visible[] = "Visible", Width[] = "X Value", Division[] = "Y Value",
               Buttons[] = "Buttons";

// atoi gives 0 for text that is missing or no number, so anything that isn't above zero falls back
// to first.
int remembered(const char* name, int first) {
    const int value = std::atoi(desktop::Remembered(Memory).text(name).c_str());
    return value > 0 ? value : first;
}

// A tree that lost the choice to another one shows nothing selected.
void clear(desktop::Tree& tree) {
    // Without the blocker the cleared tree would announce an empty selection, and its handler
    // would overwrite what the director has just been given or is about to get.
    const QSignalBlocker quiet(&tree);
    tree.clearSelection();
}

}  // namespace

// The remembered side is capped at Right, because placeBar() uses it as an index into four
// directions. Members are initialized in the order of their declaration: the rows need scene_, and
// the trees need the rows and panes_.
Viewer::Viewer(const actions::Scene& scene)
    : scene_(scene),
      rows_(scene_),
      subsetRows_(scene_),
      layout_(new QVBoxLayout(this)),
      bar_(new desktop::FlowBar(this)),
      side_(static_cast<ButtonSide>(std::min(remembered(Buttons, 0), static_cast<int>(ButtonSide::Right)))),
      panes_(new QSplitter(Qt::Vertical, this)),
      tree_(new CategoryTree(rows_, scene_, panes_)),
      subsets_(new SubsetTree(subsetRows_, scene_, panes_)),
      mode_(scene.report.grid().mode()) {
    layout_->setContentsMargins(0, 0, 0, 0);
    layout_->setSpacing(0);
    layout_->addWidget(bar_);
    layout_->addWidget(panes_, 1);
    bar_->setContextMenuPolicy(Qt::CustomContextMenu);
    connect(bar_, &QWidget::customContextMenuRequested, this, [this](const QPoint& where) {
        constexpr int entries[] = {ButtonPlaces, desktop::Separator, CustomizeToolbars};
        if (desktop::Commands* commands = desktop::Commands::of(*this))
            commands->popUp(entries, bar_->mapToGlobal(where));
    });
    // When the window grows or shrinks, the categories take up the difference and the subsets keep
    // their height.
    panes_->setStretchFactor(0, 1);
    panes_->setStretchFactor(1, 0);
    setFocusProxy(tree_);
    connect(tree_, &desktop::Tree::rowsSelected, this, desktop::guard([this] { chooseCategories(); }));
    connect(subsets_, &desktop::Tree::rowsSelected, this, desktop::guard([this] { chooseSubsets(); }));
    for (desktop::Tree* tree : {tree_, subsets_})
        connect(tree, &desktop::Tree::menuWanted, this, [this, tree](const QPoint& where) {
            desktop::Commands* commands = desktop::Commands::of(*this);
            if (!commands) return;
            // The subsets have a menu of their own. That of the categories repeats the buttons of
            // the current mode and adds the explanation.
            if (tree == subsets_) return commands->popUp(subsetMenu(), where);
            std::vector<int> entries = commands->menu(buttonsNow());
            entries.insert(entries.end(), {desktop::Separator, ExplainChosen});
            commands->popUp(entries, where);
        });
    scene_.report.add(*this);
    // Nothing remembered counts as hidden, so the viewer stays away until toggle() or a newly
    // added subset brings it up.
    if (desktop::Remembered(Memory).text(Visible) != "1") hide();
}

// A viewer that was never shown has had no real layout, and its sizes would overwrite the
// remembered ones.
Viewer::~Viewer() {
    if (isFilled_) {
        desktop::Remembered(Memory).setText(Width, std::to_string(width()));
        desktop::Remembered(Memory).setText(Division, std::to_string(panes_->sizes().front()));
        desktop::Remembered(Memory).setText(Buttons, std::to_string(static_cast<int>(side_)));
    }
    scene_.report.remove(*this);
}

QSize Viewer::sizeHint() const {
    return {remembered(Width, FirstWidth), 0};
}

// ---- What it shows

// Filled when it is seen for the first time.
void Viewer::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    fillBar();
    // The bar is filled at each showing, since refresh() doesn't follow changes of mode before the
    // first one. What comes after this line happens once.
    if (std::exchange(isFilled_, true)) return;
    if (desktop::Commands* commands = desktop::Commands::of(*this))
        connect(commands, &desktop::Commands::menuChanged, this, [this](int menu) {
            if (menu == buttonsNow()) fillBar();
        });
    tree_->setOpen(CategoryRows::CubeRow, true);
    subsets_->setOpen(SubsetRows::TitleRow, true);
    // Its height is known when the window has been laid out. In a low one the subsets get a third.
    QTimer::singleShot(0, this, [this] {
        // With nothing remembered, a height of 900 gives min(360, 600) = 360 to the categories and
        // 540 to the subsets; a height of 450 gives 300 and 150.
        const int whole = panes_->height(), above = std::min(remembered(Division, FirstHeight), whole * 2 / 3);
        panes_->setSizes({above, whole - above});
    });
}

// An Explorer report takes one category at a time.
void Viewer::fillBar() {
    // This must come first: buttonsNow() picks the menu by mode_.
    mode_ = scene_.report.grid().mode();
    for (desktop::Tree* tree : {tree_, subsets_}) tree->setSeveral(mode_ == grid::Mode::Reporter);
    if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->fill(*bar_, commands->menu(buttonsNow()));
    placeBar();
}

// Beside the trees they stand in one column, or in as many as the height needs.
void Viewer::placeBar() {
    // In the order of ButtonSide. The bar is the first item of the layout, so the direction alone
    // moves it to any side.
    constexpr QBoxLayout::Direction directions[] = {QBoxLayout::TopToBottom, QBoxLayout::BottomToTop,
                                                    QBoxLayout::LeftToRight, QBoxLayout::RightToLeft};
    layout_->setDirection(directions[static_cast<int>(side_)]);
    const bool isBeside = side_ == ButtonSide::Left || side_ == ButtonSide::Right;
    layout_->setAlignment(bar_, isBeside ? Qt::AlignTop : Qt::Alignment());
    const auto* button = bar_->findChild<QToolButton*>();
    // Takes back the fixed width that an earlier place beside the trees has left on the bar.
    if (!isBeside || !button) {
        bar_->setMinimumWidth(0);
        bar_->setMaximumWidth(QWIDGETSIZE_MAX);
        return;
    }
    const int step = button->sizeHint().width() + desktop::space::Tight;
    // Columns are added while the buttons don't fit the height and the bar stays under half the
    // viewer. With a step of 26 and a space of 2 in a viewer 200 wide, the widths tried are 28, 54
    // and 80; 106 would be too much.
    int width = step + desktop::space::Tight;
    while (bar_->heightForWidth(width) > height() && width + step < this->width() / 2) width += step;
    bar_->setFixedWidth(width);
}

void Viewer::resizeEvent(QResizeEvent* event) {
    QWidget::resizeEvent(event);
    placeBar();
}

int Viewer::buttonsNow() const {
    return mode_ == grid::Mode::Explorer ? ExplorerButtons : ReporterButtons;
}

void Viewer::hear(grid::Hint hint, const grid::HintInfo& info) {
    // The choice refers to the cube as it was, so it is emptied at once, while the rows wait for
    // refresh(). The hint is one number that is compared with the values of several enums.
    if (hint == static_cast<grid::Hint>(report::ReportHint::CubeReopened)) {
        scene_.director->choose({});
        hasOldRows_ = true;
    }
    using actions::SubsetHint;
    const auto subset = static_cast<SubsetHint>(hint);
    if (subset == SubsetHint::Added) added_ = static_cast<queries::Key>(info.key);
    const bool isAboutSubsets =
        subset == SubsetHint::Added || subset == SubsetHint::Edited || subset == SubsetHint::Removed;
    if (hint != grid::Hint::Anything && hint != grid::Hint::ModeChanged && !isAboutSubsets) return;
    // Many hints in a row lead to one refresh, which runs when control is back in the event loop.
    if (std::exchange(mustRefresh_, true)) return;
    QMetaObject::invokeMethod(
        this, [this] { refresh(); }, Qt::QueuedConnection);
}

void Viewer::refresh() {
    // Reset before the work, so that a hint heard during it queues another refresh.
    mustRefresh_ = false;
    // Showing comes before the check below, because showEvent() sets isFilled_. It doesn't change
    // the remembered visibility, which toggle() alone writes.
    if (added_) show();
    if (!isFilled_) return;
    if (mode_ != scene_.report.grid().mode()) fillBar();
    if (std::exchange(hasOldRows_, false)) {
        rows_.forget();
        for (desktop::Tree* tree : {tree_, subsets_}) tree->clearSelection();
    }
    tree_->refresh();
    subsets_->refresh();
    subsets_->setOpen(SubsetRows::TitleRow, true);
    // Selected after both trees are refreshed, since the row isn't listed earlier. The exchange
    // keeps later refreshes from selecting it again.
    if (const auto added = std::exchange(added_, std::nullopt)) {
        subsets_->select(SubsetRows::rowOf(*added));
        subsets_->setOpen(SubsetRows::rowOf(*added), true);
    }
}

void Viewer::toggle() {
    const bool isShown = isHidden();
    setVisible(isShown);
    if (isShown) tree_->setFocus();
    desktop::Remembered(Memory).setText(Visible, isShown ? "1" : "0");
}

// ---- What is selected

// Rows of one branch stand together, and are of one dimension.
void Viewer::chooseCategories() {
    std::vector<AddDirector::Run> runs;
    std::uint32_t branch = 0;
    for (const RowId row : tree_->selected()) {
        if (row == CategoryRows::CubeRow) continue;
        const bool isRoot = rows_.parent(row) == CategoryRows::CubeRow;  // each of another dimension
        // Rows of the branches 5, 5 and 7 become two runs, of two categories and of one. A row
        // directly below the cube starts a run even if its branch equals the last.
        if (runs.empty() || isRoot || CategoryRows::branchOf(row) != branch) runs.emplace_back();
        branch = CategoryRows::branchOf(row);
        runs.back().push_back(CategoryRows::categoryOf(row));
    }
    // Before explainChosen(), which takes a selection among the subsets as the latest one.
    if (!runs.empty()) clear(*subsets_);
    scene_.director->choose(std::move(runs));
    if (isExplaining()) explainChosen();
}

// Subsets as a whole, else categories that they found.
void Viewer::chooseSubsets() {
    std::vector<int> keys;
    std::vector<AddDirector::Run> runs;
    for (const RowId row : subsets_->selected()) {
        if (SubsetRows::isSubset(row))
            keys.push_back(*SubsetRows::keyOf(row));
        else if (row != SubsetRows::TitleRow)
            runs.push_back({SubsetRows::categoryOf(row)});
    }
    const bool isAny = !keys.empty() || !runs.empty();
    if (isAny) clear(*tree_);
    // Subsets win: with one subset and two found categories selected, only the subset's key is
    // passed on. Without a subset each category is a run of its own.
    if (keys.empty())
        scene_.director->choose(std::move(runs));
    else
        scene_.director->chooseSubsets(std::move(keys));
    if (isAny && isExplaining()) explainChosen();
}

// Goes by the current row and not by the selection, so with several rows selected the subset
// commands act on one.
std::optional<queries::Key> Viewer::currentSubset() const {
    return SubsetRows::keyOf(subsets_->current());
}

}  // namespace windows
