/*
 * Shows the directory's classes and the chosen ones in two trees and hands the difference to the
 * model when the user agrees. Both trees are views of one ClassChoice: AllClasses shows what the
 * directory has below a class, ChosenClasses the chosen part of it. Buttons, double clicks and
 * drops end in add() or remove(), which change the choice and then refresh both trees. The model
 * gets its changes in agreed(), and the menu's command puts a savepoint round the whole dialog.
 */
#include "builder/windows/dialogs/userclasses/userclasses.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QMimeData>
#include <QPushButton>
#include <QVBoxLayout>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/dialogs/userclasses/classchoice.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::RowId;

// What is dragged are the rows that are selected.
class ClassDrag : public QMimeData {
    // The format is a mere label without data behind it; the receiving tree knows the drag by its
    // C++ type.
    QStringList formats() const override { return {"application/x-directory-classes"}; }
};

// Rows are named by their classes' numbers in the directory.
class AllClasses : public desktop::RowSource {
  public:
    explicit AllClasses(ClassChoice& choice) : choice_(choice) {}
    std::vector<RowId> children(RowId row) override {
        if (row == desktop::Root) return {choice_.root()};
        // Opening a row may read the directory, as ClassChoice fetches a class's children when
        // they are first asked for.
        const std::vector<ClassChoice::Id>& below = choice_.children(idOf(row));
        return {below.begin(), below.end()};
    }
    // Goes by the count that came with the class, so that showing a row doesn't read what lies
    // below it.
    bool hasChildren(RowId row) override { return choice_.find(idOf(row)).children > 0; }
    desktop::Look look(RowId row, int) override {
        return {.text = choice_.find(idOf(row)).name, .icon = "system-users", .quiet = choice_.isChosen(idOf(row))};
    }
    std::optional<RowId> parent(RowId row) override { return choice_.parent(idOf(row)); }
    std::unique_ptr<QMimeData> drag(std::span<const RowId>) override { return std::make_unique<ClassDrag>(); }
    // Class numbers have 32 bits and go into the wider RowId unchanged, so cutting them back loses
    // nothing.
    static ClassChoice::Id idOf(RowId row) { return static_cast<ClassChoice::Id>(row); }

  protected:
    ClassChoice& choice_;
};

class ChosenClasses : public AllClasses {
  public:
    using AllClasses::AllClasses;
    std::vector<RowId> children(RowId row) override {
        // Until something is chosen the root isn't either, and this tree is empty.
        if (row == desktop::Root)
            return choice_.isChosen(choice_.root()) ? std::vector<RowId>{choice_.root()} : std::vector<RowId>();
        const std::vector<ClassChoice::Id> below = choice_.chosenBelow(idOf(row));
        return {below.begin(), below.end()};
    }
    // The directory's count won't do here: a class may have ten children of which none is chosen.
    bool hasChildren(RowId row) override { return !choice_.chosenBelow(idOf(row)).empty(); }
    desktop::Look look(RowId row, int) override {
        return {.text = choice_.find(idOf(row)).name, .icon = "system-users"};
    }
    // Takes back what the base class offers, so classes don't leave this tree by dragging.
    std::unique_ptr<QMimeData> drag(std::span<const RowId>) override { return nullptr; }
    bool accepts(const QMimeData& data, const desktop::DropPlace& place) override {
        // The cast lets through a drag that AllClasses began and refuses other data, whatever
        // format it claims.
        return place.where == desktop::DropPlace::On && dynamic_cast<const ClassDrag*>(&data);
    }
    // The place of the drop doesn't matter, because the directory decides what a class lies below.
    void drop(const QMimeData&, const desktop::DropPlace&) override { dropped(); }
    // Has to be set before the first drop, as calling an empty std::function throws; the dialog
    // does so in its constructor.
    std::function<void()> dropped;
};

class UserClassDialog : public desktop::Dialog {
  public:
    explicit UserClassDialog(BuilderWindow& window)
        : Dialog("User Class Browser", &window),
          model_(window.document().model()),
          directory_(model_),
          choice_(directory_.root(), [this](ClassChoice::Id id) { return directory_.children(id); }),
          all_(choice_),
          chosen_(choice_) {
        // Comes before the trees are made and opened, so that they start with the classes the
        // model has.
        choice_.begin(model_.rootUserClass());
        auto* row = new QHBoxLayout;
        // The cast is unchecked and relies on the body having a QVBoxLayout.
        static_cast<QVBoxLayout*>(body().layout())->addLayout(row);
        row->setSpacing(desktop::space::Group);
        allTree_ = addTree(*row, "Namespace:  " + directory_.nameSpace(), all_);
        allTree_->setObjectName("all classes");
        auto* buttons = new QVBoxLayout;
        row->addLayout(buttons);
        buttons->addStretch();
        add_ = addMover(*buttons, "&Add", [this] { add(); });
        remove_ = addMover(*buttons, "&Remove", [this] { remove(); });
        buttons->addStretch();
        chosenTree_ = addTree(*row, "", chosen_);
        chosenTree_->setObjectName("chosen classes");
        chosen_.dropped = [this] { add(); };
        allTree_->setOpen(choice_.root(), true);
        chosenTree_->setOpen(choice_.root(), true);
        for (desktop::Tree* tree : {allTree_, chosenTree_})
            connect(tree, &desktop::Tree::rowsSelected, this, [this] { follow(); });
        connect(allTree_, &desktop::Tree::rowActivated, this, desktop::guard([this] { add(); }));
        addOkCancel();
        setSizable();
        // Sets the buttons and the count for the start, without waiting for a change of selection.
        follow();
    }

  protected:
    // What is refused is shown; the model is then as before, and the dialog stays.
    bool agreed() override {
        constexpr std::size_t Many = 10'000;
        // A notice and no refusal: the answer isn't looked at and the changes are still made.
        // Exactly 10,000 gives no message.
        if (choice_.count() > Many) ask(modelaccess::messageOf({MessageId::TooManyUserClassesSelected}));
        const UserClassChoice difference = choice_.difference();
        // With nothing added or removed the model isn't called at all.
        if (!difference.added.empty() || !difference.removed.empty()) chooseUserClasses(model_, difference);
        return true;
    }

  private:
    desktop::Tree* addTree(QHBoxLayout& row, const std::string& title, desktop::RowSource& source) {
        constexpr int Width = 16, Height = 18;  // in line heights
        auto* column = new QVBoxLayout;
        row.addLayout(column, 1);
        auto* label = new QLabel(desktop::qt(title), &body());
        column->addWidget(label);
        // An empty title marks the chosen side. Its label becomes the count that follow() writes,
        // so this tree has to exist before follow() first runs. The caption and the object name
        // below hang on the same test.
        if (title.empty()) count_ = label;
        auto* tree = new desktop::Tree(source, &body());
        tree->setSeveral(true);
        tree->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
        label->setBuddy(tree);
        column->addWidget(tree, 1);
        // The two buttons share one dialog, so their access keys differ: P and L.
        const char* caption = title.empty() ? "Colla&pse all" : "Co&llapse all";
        auto* collapse = new QPushButton(caption, &body());
        collapse->setObjectName(title.empty() ? "Collapse chosen" : "Collapse all");
        // In a dialog Qt makes push buttons auto-default, and one that has the focus would then
        // take the Enter key.
        collapse->setAutoDefault(false);
        connect(collapse, &QPushButton::clicked, tree, &QTreeView::collapseAll);
        column->addWidget(collapse, 0, Qt::AlignLeft);
        return tree;
    }
    QPushButton* addMover(QVBoxLayout& column, const char* caption, std::function<void()> pressed) {
        auto* button = new QPushButton(caption, &body());
        button->setObjectName(desktop::qt(desktop::nameOf(caption)));
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, desktop::guard(std::move(pressed)));
        column.addWidget(button);
        return button;
    }

    void add() {
        const std::vector<RowId> rows = allTree_->selected();
        if (rows.empty()) return;
        {
            // The inner block ends this object's life before the trees are refreshed.
            desktop::Busy busy("Reading user classes", desktop::Busy::Stop::Button, this);
            // Each row is added on its own. When step() returns false, that row brings nothing,
            // while rows finished before keep their classes.
            for (const RowId row : rows)
                choice_.add(AllClasses::idOf(row), [&](std::size_t added) {
                    busy.fact("User classes:", std::to_string(added));
                    return busy.step();
                });
        }
        refresh();
        // Has to follow refresh(), since the chosen tree doesn't show the new rows before it.
        chosenTree_->select(rows.back());
    }
    void remove() {
        // A selected class may have gone already with one above it; removing it again changes
        // nothing.
        for (const RowId row : chosenTree_->selected()) choice_.remove(AllClasses::idOf(row));
        refresh();
    }
    void refresh() {
        allTree_->refresh();
        chosenTree_->refresh();
        follow();
    }
    void follow() {
        add_->setEnabled(!allTree_->selected().empty());
        const std::vector<RowId> rows = chosenTree_->selected();
        // The root alone leaves the button off, as remove() would do nothing. Selected together
        // with others it does no harm, because ClassChoice passes over it.
        remove_->setEnabled(!rows.empty() && rows != std::vector<RowId>{choice_.root()});
        count_->setText(QStringLiteral("Selected User Classes:  %1").arg(choice_.count()));
    }

    // The order of these members counts, as they are built from the top down: directory_ needs
    // model_, choice_ asks directory_ for its root and later for children, and both row sources
    // hold a reference to choice_.
    const LwModel model_;
    const DirectoryClasses directory_;
    ClassChoice choice_;
    AllClasses all_;
    ChosenClasses chosen_;
    desktop::Tree *allTree_ = nullptr, *chosenTree_ = nullptr;
    QPushButton *add_ = nullptr, *remove_ = nullptr;
    QLabel* count_ = nullptr;
};

}  // namespace

bool browseUserClasses(BuilderWindow& window) {
    return UserClassDialog(window).run();
}

void addUserClassBrowser(Registry& registry) {
    registry.add(ModelCommand{.id = UserClassBrowser, .run = [](BuilderWindow& window) {
                                  // Made before the dialog opens, so that the changes from
                                  // agreed() fall into this step. keep() is reached only when the
                                  // dialog returns true; a cancelled one or an exception passes it
                                  // by.
                                  Savepoint step(window.document().model());
                                  step.beginStep();
                                  if (browseUserClasses(window)) step.keep();
                              }});
}

}  // namespace windows
