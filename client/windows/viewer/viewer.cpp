#include "client/windows/viewer/viewer.h"

#include <algorithm>

#include <QMimeData>
#include <QVBoxLayout>

#include "client/cube/cube.h"
#include "client/page/actions/adddirector.h"
#include "client/page/actions/edits.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/commands/commands.h"
#include "desktop/commands/flowbar.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"
#include "desktop/lists/tree.h"

namespace windows {
namespace {

using namespace actions;
using desktop::Command;
using desktop::RowId;
using desktop::Separator;

enum ViewerCommand : int { ShowViewer = 3100 };

constexpr int FirstWidth = 200;
constexpr char Memory[] = "Dimension viewer", Visible[] = "Visible";

constexpr Command commands[] = {
    {ShowViewer, "Dimension &Viewer", "Shows or hides the dimension viewer.", "F8"},
    {AddAsRows, "Add as &Rows", "Puts the selected categories on the rows.", "Ctrl+Shift+R", "report-rows"},
    {AddAsColumns, "Add as &Columns", "Puts the selected categories on the columns.", "Ctrl+Shift+C", "report-columns"},
    {AddAsLayers, "Add as &Layers", "Puts the selected categories on the layers.", "Ctrl+Shift+L", "report-layers"},
    {FilterByChosen, "&Filter", "Filters the report by the selected categories.", "Ctrl+Shift+F", "view-filter"},
    {OptionNextLevel, "&Next Level Children of", "Adds the children of the selected categories.", "", "children-next"},
    {OptionLowestLevel, "&Lowest Level Children of", "Adds the lowest categories below the selected ones.", "",
     "children-lowest"},
    {OptionEach, "&Each", "Adds each of the selected categories.", "", "each"},
    {OptionSum, "&Sum of", "Adds the sum of the selected categories.", "", "sum-of"},
    {OptionAverage, "&Average of", "Adds the average of the selected categories.", "", "average-of"},
    {OptionShare, "S&hare of", "Adds each category as share of the one above it.", "", "share-of"},
    {OptionIntersect, "&Intersect", "Adds what the selected categories have in common.", "", "intersect"},
    {OptionLevels, "&Create Nesting Levels", "Adds a heading for each level of the cube.", "", "nest-levels"},
};

constexpr int explorerButtons[] = {AddAsRows, AddAsColumns, AddAsLayers, FilterByChosen};
constexpr int reporterButtons[] = {AddAsRows,       AddAsColumns,      AddAsLayers, FilterByChosen, Separator,
                                   OptionNextLevel, OptionLowestLevel, Separator,   OptionLevels,   OptionEach,
                                   OptionSum,       OptionAverage,     OptionShare, OptionIntersect};

// An Explorer report takes one category at a time.
class CategoryTree : public desktop::Tree {
  public:
    CategoryTree(CategoryRows& rows, const Scene& scene, QWidget* parent)
        : desktop::Tree(rows, parent), rows_(rows), scene_(scene) {}

  protected:
    void startDrag(Qt::DropActions) override {
        desktop::guarded([this] {
            auto data = rows_.drag({});
            if (!data) return;
            const desktop::Look look = rows_.look(selected().front(), 0);
            const Qt::DropAction done =
                desktop::startDrag(*this, std::move(data), look.text, look.icon, Qt::CopyAction);
            if (done != Qt::IgnoreAction) scene_.director->release();
        });
    }

  private:
    CategoryRows& rows_;
    const Scene scene_;
};

}  // namespace

Viewer::Viewer(const Scene& scene)
    : scene_(scene),
      rows_(scene_),
      bar_(new desktop::FlowBar(this)),
      tree_(new CategoryTree(rows_, scene_, this)),
      mode_(scene.report.grid().mode()) {
    tree_->setObjectName("categories");
    tree_->setAccessibleName("Categories");
    auto* all = new QVBoxLayout(this);
    all->setContentsMargins(0, 0, 0, 0);
    all->setSpacing(0);
    all->addWidget(bar_);
    all->addWidget(tree_, 1);
    setFocusProxy(tree_);
    connect(tree_, &desktop::Tree::rowsSelected, this, desktop::guard([this] { tellDirector(); }));
    connect(tree_, &desktop::Tree::menuWanted, this, [this](const QPoint& where) {
        if (desktop::Commands* all = desktop::Commands::of(*this))
            all->popUp(isExplorer(scene_) ? std::span<const int>(explorerButtons) : reporterButtons, where);
    });
    scene_.report.add(*this);
    if (desktop::Remembered(Memory).text(Visible) != "1") hide();
}

Viewer::~Viewer() {
    scene_.report.remove(*this);
}

QSize Viewer::sizeHint() const {
    return {FirstWidth, 0};
}

// ---- What it shows

// Filled when it is seen for the first time.
void Viewer::showEvent(QShowEvent* event) {
    QWidget::showEvent(event);
    fillBar();
    if (std::exchange(isFilled_, true)) return;
    tree_->setOpen(CategoryRows::CubeRow, true);
}

void Viewer::fillBar() {
    mode_ = scene_.report.grid().mode();
    tree_->setSeveral(mode_ == grid::Mode::Reporter);
    if (desktop::Commands* all = desktop::Commands::of(*this))
        all->fill(*bar_, mode_ == grid::Mode::Explorer ? std::span<const int>(explorerButtons) : reporterButtons);
}

void Viewer::hear(grid::Hint hint, const grid::HintInfo&) {
    if (hint != grid::Hint::Anything && hint != grid::Hint::ModeChanged) return;
    if (std::exchange(mustRefresh_, true)) return;
    QMetaObject::invokeMethod(
        this, [this] { refresh(); }, Qt::QueuedConnection);
}

void Viewer::refresh() {
    mustRefresh_ = false;
    if (!isFilled_) return;
    if (mode_ != scene_.report.grid().mode()) fillBar();
    tree_->refresh();
}

// ---- What is selected

// Rows of one branch stand together, and are of one dimension.
void Viewer::tellDirector() {
    std::vector<AddDirector::Run> runs;
    std::uint32_t branch = 0;
    for (const RowId row : tree_->selected()) {
        if (row == CategoryRows::CubeRow) continue;
        const bool isRoot = rows_.parent(row) == CategoryRows::CubeRow;  // each of another dimension
        if (runs.empty() || isRoot || CategoryRows::branchOf(row) != branch) runs.emplace_back();
        branch = CategoryRows::branchOf(row);
        runs.back().push_back(CategoryRows::categoryOf(row));
    }
    scene_.director->choose(std::move(runs));
}

// ---- Commands

void Viewer::toggle() {
    const bool isShown = isHidden();
    setVisible(isShown);
    if (isShown) tree_->setFocus();
    desktop::Remembered(Memory).setText(Visible, isShown ? "1" : "0");
}

std::vector<desktop::Handler> Viewer::paneHandlers() {
    return {{ShowViewer, [this] { toggle(); }, [this] { return desktop::CommandState::ticked(!isHidden()); }}};
}

void addViewer(Registry& registry) {
    registry.add(Pane{"viewer", Side::Left, [](const Scene& scene) { return new Viewer(scene); }});
    registry.add(addActions(), commands);
    constexpr int entries[] = {Separator, ShowViewer};
    registry.add(ViewMenu, entries);
}

}  // namespace windows
