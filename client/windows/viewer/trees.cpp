#include "client/windows/viewer/trees.h"

#include <QMimeData>

#include "client/page/actions/adddirector.h"
#include "client/page/actions/reportactions.h"
#include "client/report/report.h"
#include "client/windows/drags.h"
#include "client/windows/report/reportcommands.h"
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
        const desktop::Look look = rows.look(from.selected().front(), 0);
        if (desktop::startDrag(from, packed(bundle), look.text, look.icon, Qt::CopyAction) != Qt::IgnoreAction)
            scene.director->release();
    });
}

}  // namespace

CategoryTree::CategoryTree(CategoryRows& rows, const actions::Scene& scene, QWidget* parent)
    : Tree(rows, parent), rows_(rows), scene_(scene) {
    setObjectName("categories");
    setAccessibleName("Categories");
}

void CategoryTree::startDrag(Qt::DropActions) {
    dragChosen(*this, rows_, scene_);
}

SubsetTree::SubsetTree(SubsetRows& rows, const actions::Scene& scene, QWidget* parent)
    : Tree(rows, parent), rows_(rows), scene_(scene) {
    setObjectName("subsets");
    setAccessibleName("Subset Definitions");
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

desktop::CommandTarget* SubsetTree::next() {
    for (QWidget* above = parentWidget(); above; above = above->parentWidget())
        if (auto* target = dynamic_cast<desktop::CommandTarget*>(above)) return target;
    return nullptr;
}

void SubsetTree::startDrag(Qt::DropActions) {
    const std::vector<int>& keys = scene_.director->subsets();
    if (keys.empty()) return dragChosen(*this, rows_, scene_);
    desktop::guarded([&] {
        if (!scene_.director->canAdd(grid::AxisId::Rows)) return;  // it isn't complete, or can't stand there
        const desktop::Look look = rows_.look(SubsetRows::rowOf(static_cast<queries::Key>(keys.front())), 0);
        desktop::startDrag(*this, packedSubset(keys.front(), scene_.report.grid()), look.text, look.icon,
                           Qt::CopyAction);
    });
}

}  // namespace windows
