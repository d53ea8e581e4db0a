// "Delete Hidden Categories": members that exceptions, rankings or zero suppression hide leave the report for good.
// What the user hid himself stays.
#include <array>

#include <QAbstractButton>
#include <QApplication>
#include <QPushButton>

#include "client/page/actions/edits.h"
#include "client/windows/dimensions/dimensionbar.h"
#include "client/windows/report/reportcommands.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using grid::HideReason;

// Asks which reasons for hiding count. The caller reads reasons() after run() has returned, so the
// dialog must still exist then.
class DeleteHiddenDialog : public desktop::Dialog {
  public:
    DeleteHiddenDialog(bool suppressesZeros, QWidget* parent) : Dialog("Delete Hidden Categories", parent) {
        desktop::Form form(body());
        checks_ = {form.check("Hidden by &exceptions"), form.check("Hidden by &ranking"),
                   form.check("Hidden by &zero suppression")};
        // Without zero suppression in the report, no category is hidden for that reason.
        checks_[2]->setEnabled(suppressesZeros);
        ok_ = addButton("OK", [this] { accept(); });
        addButton("Cancel", [this] { reject(); });
        // OK opens up only while at least one box is checked, so an accepted dialog has a reason
        // to delete by. Each toggle works this out anew from all the boxes.
        ok_->setEnabled(false);
        for (QAbstractButton* check : checks_)
            connect(check, &QAbstractButton::toggled, this, [this] { ok_->setEnabled(static_cast<bool>(reasons())); });
    }

    grid::HideReasons reasons() const {
        // In the order of checks_, since both are read with the same index. Exceptions and zero
        // suppression checked, for example, give Exception and Empty together.
        constexpr HideReason reasons[] = {HideReason::Exception, HideReason::Ranked, HideReason::Empty};
        grid::HideReasons checked;
        for (std::size_t i = 0; i < checks_.size(); ++i)
            if (checks_[i]->isChecked()) checked |= reasons[i];
        return checked;
    }

  private:
    std::array<QAbstractButton*, 3> checks_;
    QPushButton* ok_;
};

void deleteHidden(const actions::Scene& scene) {
    // Suppression in either direction is enough; only None turns the third box off.
    const bool suppressesZeros = scene.report.grid().settings().suppress != grid::Directions::None;
    DeleteHiddenDialog dialog(suppressesZeros, QApplication::activeWindow());
    if (!dialog.run()) return;
    // Runs as one change under a single undo text. The lambda asks the dialog again, which is
    // still alive in this scope.
    actions::change(scene, grid::UndoText::DeleteCategories,
                    [&](grid::Editor& edit) { return edit.removeHidden(dialog.reasons()); });
}

constexpr actions::Action action[] = {{DeleteHidden, deleteHidden, actions::always}};
constexpr desktop::Command command[] = {
    {DeleteHidden, "&Hidden Categories...", "Deletes categories that are hidden.\nDelete hidden categories"}};

}  // namespace

void addDeleteHidden(Registry& registry) {
    registry.add(action, command);
}

}  // namespace windows
