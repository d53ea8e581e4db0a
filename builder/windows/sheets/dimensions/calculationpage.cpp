// The calculation definitions of a dimension.
#include <QListWidget>
#include <QPushButton>

#include "builder/modelaccess/expression.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/diagram/diagrampopup.h"
#include "builder/windows/sheets/dimensions/dimensionpages.h"
#include "builder/windows/sheets/shared/buttonrow.h"
#include "builder/windows/sheets/shared/calculationbutton.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {
namespace {

// Definitions without a label are listed by their expression, so that no line of the list is
// blank.
std::string nameOf(const LwCalcDef& definition) {
    const Edit<LwCalcDef> copy(definition);
    return copy->name.empty() ? copy->expression : copy->name;
}

// Edits a copy of the definition, which agreed() writes back with update(). The definition must
// already exist in the model; taking back a new one after Cancel is left to the caller's
// savepoint.
class CalculationDialog : public desktop::Dialog {
  public:
    CalculationDialog(const LwCalcDef& definition, bool isNew, QWidget* parent)
        : Dialog("Dimension Calculation Definition " + textOf(isNew ? MessageId::NewEntry : MessageId::ModifyEntry),
                 parent),
          edit_(definition),
          before_(*edit_) {
        // The name that add() gave was only a placeholder. With the field empty, agreed() uses the
        // expression as label unless the user types one.
        if (isNew) edit_->name.clear();
        constexpr int Lines = 5;
        desktop::Form form(body());
        bind(form.edit("&Label:"), edit_->name);
        bind(form.text("&Calculation:", Lines), edit_->expression).required();
        addCalculationButton(form, bind, edit_, MessageId::DimensionCategoryCalculation,
                             withDiagram(definition.dimension(), BuilderWindow::of(*parent)));
        bind(form.check("&Group calculated categories together"), edit_->group).usable([definition] {
            return definition.canGroup();
        });
        addOkCancel();
    }

  protected:
    bool agreed() override {
        CalculationSettings& now = *edit_;
        now.expression = platform::trim(now.expression);
        now.name = platform::trim(now.name);
        // A label that stayed while its expression changed may no longer fit. If "Sum" stood for
        // A+B and now for A+C, the user is asked, and Yes makes the label "A+C". Nothing is asked
        // if the label was changed too, or if it is empty: then the expression simply takes its
        // place.
        const bool outdated = now.name == before_.name && now.expression != before_.expression;
        if (now.name.empty() || (outdated && ask(modelaccess::messageOf({MessageId::ReplaceLabelByDefinition},
                                                                        Answer::Yes)) == Answer::Yes))
            now.name = now.expression;
        edit_.update();
        return true;
    }

  private:
    Edit<LwCalcDef> edit_;
    // Must stay below edit_: members are initialised in the order of their declaration, and this
    // one is copied from it.
    const CalculationSettings before_;
};

}  // namespace

void DimensionCalculationPage::build() {
    desktop::Form form(*this);
    list_ = new QListWidget(this);
    list_->setObjectName("definitions");
    form.fill(list_);
    auto* buttons = new ButtonRow(this);
    buttons->add("A&dd...", [this] { add(); });
    modify_ = buttons->add("&Modify...", [this] { modify(); });
    remove_ = buttons->add("&Remove", [this] { remove(); });
    form.add(buttons);
    connect(list_, &QListWidget::itemActivated, this, desktop::guard([this] { modify(); }));
    connect(list_, &QListWidget::currentRowChanged, this, [this](int place) {
        modify_->setEnabled(place >= 0);
        remove_->setEnabled(place >= 0);
    });
    // Comes last, because fill() already uses the two buttons made above.
    fill(-1);
}

// Reads the definitions anew and fills the list in the same order, so that a row of the list is
// also the index in definitions_. A selection of -1 means none.
void DimensionCalculationPage::fill(int selected) {
    definitions_ = edit.object() ? edit.object().calculations().all() : std::vector<LwCalcDef>();
    list_->clear();
    for (const LwCalcDef& definition : definitions_) list_->addItem(desktop::qt(nameOf(definition)));
    list_->setCurrentRow(selected);
    // Set here as well, since currentRowChanged is not sent when the row stays the same, as when
    // it is -1 before and after.
    modify_->setEnabled(list_->currentRow() >= 0);
    remove_->setEnabled(list_->currentRow() >= 0);
}

void DimensionCalculationPage::add() {
    // A definition is added to the object in the model, so a dimension that has none yet cannot
    // take one, nor can one without levels.
    if (!edit.object() || edit.object().levels().empty()) {
        ask(modelaccess::messageOf({MessageId::CalculationNeedsLevels}));
        return;
    }
    ObjectSheet::of(*this)->beginStep();
    // Unless keep() is reached, the savepoint takes back the definition added below, so Cancel
    // leaves none behind.
    Savepoint savepoint(BuilderWindow::of(*this).document().model());
    const LwCalcDef made = edit.object().addCalculation(textOf(MessageId::NewEntry));
    if (!CalculationDialog(made, true, this).run()) return;
    savepoint.keep();
    // Counted before the list is refilled: after three entries the new one, added at the end, gets
    // row 3.
    fill(list_->count());
}

void DimensionCalculationPage::modify() {
    const int place = list_->currentRow();
    if (place < 0) return;
    const LwCalcDef definition = definitions_[static_cast<std::size_t>(place)];
    if (ask(modelaccess::messageOf({MessageId::ExpressionDeletesCategories}, Answer::No)) != Answer::Yes) return;
    ObjectSheet::of(*this)->beginStep();
    Savepoint savepoint(BuilderWindow::of(*this).document().model());
    // Happens before the dialog is shown, but within the savepoint, so Cancel undoes the purge,
    // too.
    definition.purge();
    if (!CalculationDialog(definition, false, this).run()) return;
    savepoint.keep();
    fill(place);
}

void DimensionCalculationPage::remove() {
    const int place = list_->currentRow();
    if (place < 0) return;
    ObjectSheet::of(*this)->beginStep();
    definitions_[static_cast<std::size_t>(place)].remove();
    // Every row below the removed one has moved up, so both lists are read again and nothing stays
    // selected.
    fill(-1);
}

}  // namespace windows
