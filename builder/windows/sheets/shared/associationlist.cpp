/*
 * Shows the associations of an edit copy as a tree below their roles and lets people add, change
 * and remove them, working straight on the vector that the caller handed in. A row's number says
 * what it is: below 100 a role, from 100 on an association at that place in the vector plus 100.
 * Scope and drill path decide what is shown, and the same test picks the neighbours against which
 * a new association is checked. The user's changes end in one step that rebuilds the tree, selects
 * a row and reports the change.
 */
#include "builder/windows/sheets/shared/associationlist.h"

#include <QBoxLayout>
#include <QComboBox>
#include <QKeySequence>
#include <QMenu>
#include <QPushButton>
#include <QShortcut>

#include "builder/document/objectlists.h"
#include "builder/windows/sheets/shared/buttonrow.h"
#include "builder/windows/sheets/shared/elementfield.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"

namespace windows {
namespace {

using desktop::guard;

// Rows are the roles by their numbers, and behind them the associations by their places.
constexpr desktop::RowId FirstAssociation = 100;

class AssociationDialog : public desktop::Dialog {
    static constexpr int Width = 22;  // in line heights

  public:
    using Check = std::function<Outcome(const SourceElement&)>;
    AssociationDialog(const std::string& title, const LwModel& model, const SourceElement& now,
                      const std::vector<LwColumn>& columns, Check check, QWidget* parent)
        : Dialog(title, parent), field_(new ElementField(model, now, &body())), check_(std::move(check)) {
        body().layout()->addWidget(field_);
        field_->offer(columns);
        field_->setMinimumWidth(Width * fontMetrics().height());
        QPushButton* ok = addButton("OK", [this] { accept(); });
        addButton("Cancel", [this] { reject(); });
        // OK needs a name. The field reports later edits only, so the direct call below sets the
        // state for the name it starts with.
        const auto follow = [this, ok] { ok->setEnabled(!element().label.empty()); };
        connect(field_, &ElementField::changed, this, follow);
        follow();
    }
    SourceElement element() const { return field_->element(); }

  protected:
    bool agreed() override {
        const Outcome refused = check_(element());
        if (!refused.failed()) return true;
        ask(modelaccess::messageOf(refused));
        field_->name().setFocus();
        return false;
    }

  private:
    ElementField* field_;
    Check check_;
};

}  // namespace

// Keeps a reference to the vector, not a copy, so the edit copy must outlive this widget.
// refresh() comes last because it needs the tree and the three buttons.
AssociationList::AssociationList(ObjectType owner, std::vector<Association>& associations, AssociationScope scope,
                                 QWidget* parent)
    : QWidget(parent),
      owner_(owner),
      associations_(associations),
      scope_(scope),
      tree_(new desktop::Tree(*this, this)) {
    tree_->setObjectName("associations");
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(desktop::space::Near);
    layout->addWidget(tree_, 1);
    auto* buttons = new ButtonRow(this);
    add_ = buttons->add("Add...", [this] { add(); });
    modify_ = buttons->add("Modify...", [this] { modify(); });
    remove_ = buttons->add("Remove", [this] { remove(); });
    layout->addWidget(buttons);

    connect(tree_, &desktop::Tree::rowActivated, this,
            guard([this](RowId row) { associationOf(row) ? modify() : add(); }));
    connect(tree_, &desktop::Tree::menuWanted, this, guard([this](const QPoint& where) { showMenu(where); }));
    connect(tree_, &desktop::Tree::rowsSelected, this, [this] {
        setButtons();
        emit selected();
    });
    auto* removeKey = new QShortcut(QKeySequence(Qt::Key_Delete), tree_);
    removeKey->setContext(Qt::WidgetShortcut);
    connect(removeKey, &QShortcut::activated, this, guard([this] { remove(); }));
    setFocusProxy(tree_);
    refresh();
}

void AssociationList::setContext(const LwDrillDown& drillDown, bool isFirst) {
    context_ = drillDown;
    isFirst_ = isFirst;
    refresh();
}

// The tree learns of changed associations only here, so call this after changing them from
// outside. Roles with rows are opened on each call, even those the user had closed.
void AssociationList::refresh() {
    tree_->refresh();
    const std::vector<RowId> roles = children(desktop::Root);
    for (const RowId role : roles) tree_->setOpen(role, hasChildren(role));
    tree_->resizeColumnToContents(0);  // a new name can be longer than all before
    if (!tree_->current() && !roles.empty()) tree_->select(roles.front());
    setButtons();
}

bool AssociationList::empty() const {
    for (const Association& association : associations_)
        if (shows(association)) return false;
    return true;
}

AssociationRole AssociationList::role() const {
    return roleOf(tree_->current());
}

// ---- Its rows

std::vector<desktop::RowId> AssociationList::children(RowId parent) {
    std::vector<RowId> rows;
    const bool isLevel = LwLevel::holds(owner_);
    if (parent == desktop::Root) {
        // A level's roles are split by onlyOrderBy: set, just OrderBy is listed; unset, the
        // others. For other kinds of objects the flag has no effect.
        for (const AssociationRole role : associationRoles(owner_))
            if (!isLevel || (role == AssociationRole::OrderBy) == scope_.onlyOrderBy)
                rows.push_back(static_cast<RowId>(role));
        return rows;
    }
    // Rows are numbered by the place in the whole vector, not among those shown. If places 0 and 2
    // pass the test and 1 doesn't, the rows are 100 and 102.
    for (std::size_t i = 0; i < associations_.size(); ++i)
        if (static_cast<RowId>(associations_[i].role) == parent && shows(associations_[i]))
            rows.push_back(FirstAssociation + i);
    return rows;
}

bool AssociationList::hasChildren(RowId row) {
    return row < FirstAssociation && !children(row).empty();
}

desktop::Look AssociationList::look(RowId row, int column) {
    const Association* association = associationOf(row);
    if (!association) return {.text = column == 0 ? roleName(roleOf(row)) : ""};
    if (column != 0) return {.text = typeName(association->type)};
    return {.text = nameOf(*association), .icon = "source-column"};
}

// For a role the subtraction wraps to a huge place, so the first test decides there; the second
// keeps out rows past the end. The pointer leads into the vector and is void once an element is
// added or removed.
Association* AssociationList::associationOf(RowId row) const {
    const std::size_t place = row - FirstAssociation;
    return row >= FirstAssociation && place < associations_.size() ? &associations_[place] : nullptr;
}

AssociationRole AssociationList::roleOf(RowId row) const {
    const Association* association = associationOf(row);
    return association ? association->role : static_cast<AssociationRole>(row);
}

// Without a drill path everything passes that the scope allows. With one, an association must name
// the same path; those that name none appear on the first path only.
bool AssociationList::shows(const Association& association) const {
    if (LwLevel::holds(owner_) && (association.role == AssociationRole::OrderBy) != scope_.onlyOrderBy) return false;
    return !context_ || association.context == context_ || (isFirst_ && !association.context);
}

// Leaves out `but` by its address, so it has to point into the vector itself; a copy would be
// counted as its own neighbour.
std::vector<Association> AssociationList::others(AssociationRole role, const Association* but) const {
    std::vector<Association> found;
    for (const Association& association : associations_)
        if (&association != but && association.role == role && shows(association)) found.push_back(association);
    return found;
}

// What labels and the like can be read from lies in the sources that make the categories.
std::vector<LwColumn> AssociationList::columnsFor(AssociationRole role) const {
    const AssociationRole main =
        LwCurrencyTable::holds(owner_) ? AssociationRole::CurrencyDate : AssociationRole::Source;
    std::vector<Association> near;
    for (const Association& association : associations_)
        if (role != main && association.role == main) near.push_back(association);
    return associationColumns(BuilderWindow::of(*this).document().model(), near);
}

// ---- What the user does

bool AssociationList::choose(Association& association, const Association* before) {
    // Edits `association`, which is the caller's own copy; `before` is the entry in the vector, or
    // null for a new one. False means there is nothing to store: the dialog was cancelled, or an
    // existing association was left as it was.
    const LwModel model = BuilderWindow::of(*this).document().model();
    const SourceElement now{association.type, nameOf(association), association.reference};
    const auto put = [&](const SourceElement& element) {
        Association changed = association;
        changed.type = element.type;
        changed.label = element.label;
        changed.reference = element.reference;
        return changed;
    };
    const auto check = [&](const SourceElement& element) -> Outcome {
        // An existing association left as it is passes without the check, even if it already
        // conflicts with a neighbour.
        if (element == now && before) return MessageId::None;
        return canStandBeside(model, others(association.role, before), put(element));
    };
    const std::string title =
        roleCaption(association.role) + (before ? std::string() : " " + textOf(MessageId::NewEntry));
    AssociationDialog dialog(title, model, now, columnsFor(association.role), check, this);
    if (!dialog.run() || (before && dialog.element() == now)) return false;
    association = put(dialog.element());
    return true;
}

void AssociationList::add() {
    const AssociationRole role = this->role();
    Association association{.role = role, .context = context_};
    const LwModel model = BuilderWindow::of(*this).document().model();
    if (document::packageSource(model) && model.sources().count() == 1) association.type = AssociationType::PackageItem;
    // Enter on a role comes here without passing the button, so the button's state is tested
    // again; otherwise a second association could slip in under onlyOne.
    if (role == AssociationRole::None || !add_->isEnabled() || !choose(association, nullptr)) return;
    associations_.push_back(association);
    end(FirstAssociation + associations_.size() - 1);
}

// Works on a copy so that a cancelled dialog changes nothing. `before` stays good meanwhile
// because choose() doesn't resize the vector, and as the place is the same afterwards, so is the
// row.
void AssociationList::modify() {
    const RowId row = tree_->current();
    Association* before = associationOf(row);
    if (!before) return;
    Association association = *before;
    if (!choose(association, before)) return;
    *before = association;
    end(row);
}

// The one before it in its role is selected then, or the role.
void AssociationList::remove() {
    const RowId row = tree_->current();
    if (!associationOf(row)) return;
    // Rows come in rising order, so the last smaller one wins: of 100, 102 and 103, removing 103
    // selects 102, and removing 100 selects the role. Rows before the removed one keep their
    // numbers, while later ones move down by one.
    RowId next = static_cast<RowId>(roleOf(row));
    for (const RowId sibling : children(next))
        if (sibling < row) next = sibling;
    associations_.erase(associations_.begin() + static_cast<std::ptrdiff_t>(row - FirstAssociation));
    end(next);
}

// The tree has to be refreshed first, or the row to select might not exist yet. changed() goes out
// last, when rows, selection and buttons already agree.
void AssociationList::end(RowId selected) {
    refresh();
    tree_->select(selected);
    tree_->setFocus();
    emit changed();
}

void AssociationList::showMenu(const QPoint& where) {
    QMenu menu(this);
    for (const QPushButton* button : {modify_, add_, remove_}) {
        QAction* action = menu.addAction(button->text());
        action->setEnabled(button->isEnabled());
        connect(action, &QAction::triggered, button, &QPushButton::click);
    }
    menu.exec(where);
}

void AssociationList::setButtons() {
    const bool isAssociation = associationOf(tree_->current());
    // onlyOne counts just what is shown: an association on another drill path doesn't keep Add
    // from being used here.
    add_->setEnabled(tree_->current() && !(scope_.onlyOne && !empty()));
    modify_->setEnabled(isAssociation);
    remove_->setEnabled(isAssociation);
}

}  // namespace windows
