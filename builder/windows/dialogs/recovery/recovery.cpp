/*
 * Lets the user resume or discard models that were left suspended. Both the offer at the start and
 * the menu command go through readable(), which first settles what happens to damaged checkpoint
 * files, and then choose(), which shows the list and hands the picked model to the window. No
 * result from readable() means that the user wants to exit: one caller returns false for it, the
 * other closes the window. askForRecovery() stands apart, as it asks about one model and leaves
 * the action to its caller.
 */
#include "builder/windows/dialogs/recovery/recovery.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QGridLayout>

#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

using document::WorkCopy;

// Shared by two dialogs. The values are those of WorkCopy, so a choice can be bound directly, and
// follow() finds a button by the same number.
const std::vector<desktop::Option> ways{
    {"&Open the suspended model at the last checkpoint", static_cast<int>(WorkCopy::Resume)},
    {"Open the &last saved model and delete the checkpoint file", static_cast<int>(WorkCopy::Discard)}};

// These have no labels, so nothing needs room for them.
void standLeft(QWidget& body) {
    // Call it once the form exists: the layout is looked up among the children and used without a
    // test.
    body.findChild<QGridLayout*>()->setColumnMinimumWidth(0, 0);
}

class RecoveryDialog : public desktop::Dialog {
  public:
    explicit RecoveryDialog(QWidget* parent) : Dialog("Recovery Required", parent) {
        desktop::Form form(body());
        form.note("This model has been suspended. Recovery is required.");
        bind(form.choice("", ways), choice);
        standLeft(body());
        addOkCancel();
    }
    // Set before the constructor's body runs, so the binding made there begins with Resume.
    WorkCopy choice = WorkCopy::Resume;
};

class UnreadableDialog : public desktop::Dialog {
  public:
    explicit UnreadableDialog(QWidget* parent) : Dialog("Unreadable Checkpoint File", parent) {
        desktop::Form form(body());
        form.note(
            "Loomwright has detected that one or more checkpoint files are unreadable. Try restarting the computer to "
            "remove any file references.");
        bind(
            form.choice("", {{"E&xit Loomwright", Exit}, {"&Delete unreadable checkpoint files and continue", Delete}}),
            choice);
        standLeft(body());
        addOkCancel();
    }
    enum Choice { Exit, Delete };
    // Exit is the standard, so pressing OK without choosing deletes nothing.
    Choice choice = Exit;
};

// The models by their files' names; those that were never saved are all "New Model".
class SuspendedRows : public desktop::RowSource {
  public:
    explicit SuspendedRows(std::vector<SuspendedModel> models) : models(std::move(models)) {}
    std::vector<desktop::RowId> children(desktop::RowId) override {
        std::vector<desktop::RowId> rows(models.size());
        // Row 1 stands for models[0]; look() and chosen() take the 1 off again.
        for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = i + 1;
        return rows;
    }
    desktop::Look look(desktop::RowId row, int) override {
        const std::string& path = models[row - 1].path;
        return {.text = path.empty() ? language::LoadStringT(MessageId::NewModel) : path, .icon = "cube"};
    }
    std::vector<SuspendedModel> models;
};

class SuspendedDialog : public desktop::Dialog {
  public:
    SuspendedDialog(std::vector<SuspendedModel> models, QWidget* parent)
        : Dialog("Select Suspended Model", parent), rows_(std::move(models)), list_(new desktop::Tree(rows_, &body())) {
        list_->setObjectName("Suspended models");
        desktop::Form form(body());
        form.note("Suspended models:");
        form.fill(list_);
        ways_ = form.choice("", ways);
        bind(ways_, choice);
        connect(list_, &desktop::Tree::rowsSelected, this, [this] { follow(); });
        // Activating a row counts as OK with the way that is currently chosen.
        connect(list_, &desktop::Tree::rowActivated, this, [this] { accept(); });
        standLeft(body());
        addOkCancel();
        // Comes after the connections, so that follow() also runs for this first row. There must
        // be at least one model, which the callers of choose() check.
        list_->select(1);
    }
    // Needs a current row. agreed() sees to that for OK, and follow() tests for it first.
    const SuspendedModel& chosen() const { return rows_.models[list_->current() - 1]; }
    WorkCopy choice = WorkCopy::Resume;

  private:
    bool agreed() override { return list_->current() != desktop::Root; }
    // A model that was never saved has no saved version.
    void follow() {
        const bool saved = list_->current() != desktop::Root && !chosen().path.empty();
        ways_->button(static_cast<int>(WorkCopy::Discard))->setEnabled(saved);
        // Without this, Discard chosen for a saved model would still be set after moving to one
        // that was never saved, where its button is disabled.
        if (!saved) choice = WorkCopy::Resume;
        bind.show();
    }

    // Must stay ahead of list_: members are initialised in the order of declaration, and the tree
    // is given these rows.
    SuspendedRows rows_;
    desktop::Tree* list_;
    QButtonGroup* ways_;
};

// Those that can be opened. None: the user ends the program, since others can't even be read.
std::optional<std::vector<SuspendedModel>> readable(BuilderWindow& window) {
    LwApplication& application = window.document().application();
    std::vector<SuspendedModel> models = application.suspendedModels();
    // Moves the intact models to the front and returns the rest as a range within the same vector.
    // That range is good until the erase below, so forget() has to come before it.
    const auto damaged = std::ranges::partition(models, [](const SuspendedModel& model) { return !model.damaged; });
    if (!damaged.empty()) {
        UnreadableDialog dialog(&window);
        // If the dialog is cancelled, the damaged copies are left out of the list but not
        // forgotten.
        if (dialog.run()) {
            if (dialog.choice == UnreadableDialog::Exit) return {};
            for (const SuspendedModel& model : damaged) window.document().forget(model);
        }
        models.erase(damaged.begin(), damaged.end());
    }
    return models;
}

void choose(std::vector<SuspendedModel> models, BuilderWindow& window) {
    SuspendedDialog dialog(std::move(models), &window);
    if (!dialog.run()) return;
    const SuspendedModel chosen = dialog.chosen();
    // Discard opens by path, which is never empty here because follow() allows that way for saved
    // models alone.
    if (dialog.choice == WorkCopy::Resume)
        window.resume(chosen);
    else
        window.open(chosen.path, WorkCopy::Discard);
}

}  // namespace

bool offerSuspendedModels(BuilderWindow& window) {
    const auto models = readable(window);
    if (!models) return false;
    // With nothing suspended no question is asked. Declining it, or cancelling the list, still
    // returns true, so the program goes on.
    if (!models->empty() && ask(messageOf({MessageId::ShowSuspendedModels}, Answer::Yes)) == Answer::Yes)
        choose(*models, window);
    return true;
}

void showSuspendedModels(BuilderWindow& window) {
    const auto models = readable(window);
    if (!models)
        window.close();
    else if (!models->empty())
        choose(*models, window);
}

std::optional<WorkCopy> askForRecovery(QWidget* parent) {
    RecoveryDialog dialog(parent);
    return dialog.run() ? std::optional(dialog.choice) : std::nullopt;
}

void addRecovery(Registry& registry) {
    registry.add({.id = ViewSuspendedModels,
                  .run = showSuspendedModels,
                  .state = [](Document& document) { return document.hasSuspended(); },
                  .withoutModel = true});
}

}  // namespace windows
