/*
 * Lets what is chosen in the viewer's two trees go to the report's page, by dragging or, with
 * Ctrl+M, by carrying it there. What goes is asked of the scene's director, not gathered from the
 * tree, so the director has to know the choice before either begins. Categories travel as a
 * bundle, a subset by its key, and of several subsets just the first. SubsetTree also answers two
 * general commands, for deleting and renaming, with its own.
 */
#include "client/windows/viewer/trees.h"

#include <QKeyEvent>
#include <QMimeData>

#include "client/page/actions/adddirector.h"
#include "client/page/actions/reportactions.h"
#include "client/page/page.h"
#include "client/report/report.h"
#include "client/windows/drags.h"
#include "client/windows/report/reportcommands.h"
#include "client/windows/report/reportwindow.h"
#include "client/windows/viewer/viewercommands.h"
#include "desktop/commands/commands.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"

namespace windows {
namespace {

// After a drop no option stays pressed.
void dragChosen(desktop::Tree& from, desktop::RowSource& rows, const actions::Scene& scene) {
    desktop::guarded([&] {
        const std::string bundle = scene.director->bundle();
        if (bundle.empty()) return;
        // The first selected row lends its name and icon to the whole drag, so the tree must have
        // a selection here.
        const desktop::Look look = rows.look(from.selected().front(), 0);
        // IgnoreAction means that nothing took the drop; the choice is then kept.
        if (desktop::startDrag(from, packed(bundle), look.text, look.icon, Qt::CopyAction) != Qt::IgnoreAction)
            scene.director->release();
    });
}

// The modifiers are compared as a whole, so Ctrl+Shift+M goes on to the tree like other keys.
bool isToCarry(const QKeyEvent& event) {
    return event.key() == Qt::Key_M && event.modifiers() == Qt::ControlModifier;
}

// Over the report, whose keys go on with it.
void carry(QWidget& from, const actions::Scene& scene, const page::Dragged& dragged) {
    // If the page doesn't take it, focus and choice stay as they are.
    if (!scene.page.carry(dragged)) return;
    for (QWidget* above = from.parentWidget(); above; above = above->parentWidget())
        if (auto* report = dynamic_cast<ReportWindow*>(above)) report->setFocus();
    scene.director->release();
}

page::Dragged chosen(const actions::Scene& scene) {
    return {.what = scene.report.grid().unpack(scene.director->bundle()), .copies = true};
}

// A branch that is closed over what was selected takes its place: nobody adds what he doesn't see.
void selectClosed(QItemSelectionModel& selection, const QModelIndex& closed) {
    QItemSelection hidden;
    for (const QItemSelectionRange& range : selection.selection()) {
        // The rows of a range share one parent, so one climb decides for all of them. The closed
        // row itself isn't below itself, so if it was selected it stays so.
        QModelIndex above = range.parent();
        while (above.isValid() && above != closed) above = above.parent();
        if (above.isValid()) hidden.append(range);
    }
    // Without this, closing a branch would select it even if nothing in it was selected.
    if (hidden.isEmpty()) return;
    selection.select(hidden, QItemSelectionModel::Deselect | QItemSelectionModel::Rows);
    // There is no Clear among the flags, so what is selected in other branches stays.
    selection.setCurrentIndex(closed, QItemSelectionModel::Select | QItemSelectionModel::Rows);
}

}  // namespace

CategoryTree::CategoryTree(CategoryRows& rows, const actions::Scene& scene, QWidget* parent)
    : Tree(rows, parent), rows_(rows), scene_(scene) {
    setObjectName("categories");
    setAccessibleName("Categories");
    connect(this, &QTreeView::collapsed, this,
            [this](const QModelIndex& row) { selectClosed(*selectionModel(), row); });
}

void CategoryTree::startDrag(Qt::DropActions) {
    dragChosen(*this, rows_, scene_);
}

void CategoryTree::keyPressEvent(QKeyEvent* event) {
    if (!isToCarry(*event)) return Tree::keyPressEvent(event);
    // With no categories chosen the key does nothing, and still isn't passed to Tree.
    if (scene_.director->hasCategories()) carry(*this, scene_, chosen(scene_));
}

SubsetTree::SubsetTree(SubsetRows& rows, const actions::Scene& scene, QWidget* parent)
    : Tree(rows, parent), rows_(rows), scene_(scene) {
    setObjectName("subsets");
    setAccessibleName("Subset Definitions");
    connect(this, &QTreeView::collapsed, this,
            [this](const QModelIndex& row) { selectClosed(*selectionModel(), row); });
    // The lambdas outlive the loop, so they hold `own` by value. The Commands are looked up at
    // each call; where there are none, the command is off and running it does nothing.
    for (const auto& [general, own] :
         {std::pair{int{actions::DeleteMembers}, int{RemoveSubset}}, {int{RenameLabel}, int{RenameSubset}}})
        handlers_.push_back({general,
                             [this, own] {
                                 if (desktop::Commands* commands = desktop::Commands::of(*this)) commands->run(own);
                             },
                             [this, own] {
                                 desktop::Commands* commands = desktop::Commands::of(*this);
                                 return commands ? commands->state(own) : desktop::CommandState(false);
                             }});
}

// The parents are searched at each call, so the answer stays right if the tree gets another
// parent; the nearest target wins.
desktop::CommandTarget* SubsetTree::next() {
    for (QWidget* above = parentWidget(); above; above = above->parentWidget())
        if (auto* target = dynamic_cast<desktop::CommandTarget*>(above)) return target;
    return nullptr;
}

void SubsetTree::keyPressEvent(QKeyEvent* event) {
    if (!isToCarry(*event)) return Tree::keyPressEvent(event);
    const std::vector<int>& keys = scene_.director->subsets();
    if (scene_.director->hasCategories()) carry(*this, scene_, chosen(scene_));
    if (!keys.empty() && scene_.director->canAdd(grid::AxisId::Rows)) carry(*this, scene_, {.what = keys.front()});
}

void SubsetTree::startDrag(Qt::DropActions) {
    const std::vector<int>& keys = scene_.director->subsets();
    if (keys.empty()) return dragChosen(*this, rows_, scene_);
    desktop::guarded([&] {
        if (!scene_.director->canAdd(grid::AxisId::Rows)) return;  // it isn't complete, or can't stand there
        // The look is that of the subset's own row, made from its key, as the first selected row
        // may be another.
        const desktop::Look look = rows_.look(SubsetRows::rowOf(static_cast<queries::Key>(keys.front())), 0);
        desktop::startDrag(*this, packedSubset(keys.front(), scene_.report), look.text, look.icon, Qt::CopyAction);
    });
}

}  // namespace windows
