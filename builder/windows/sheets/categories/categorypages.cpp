/*
 * Lays out the pages of category and drill path sheets. Each build() makes a form on its page and
 * binds the form's fields to the settings of the edited copy, so a field needs no code of its own
 * to load or store its value. Rows that several category pages share come from Fields, which lives
 * just as long as the build() that made it. Conditions that stay the same while the sheet is open
 * are worked out once and captured by value; the others read the page through this.
 */
#include "builder/windows/sheets/categories/categorypages.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>

#include "builder/windows/diagram/diagrampopup.h"
#include "builder/windows/sheets/shared/calculationbutton.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/sheets/form.h"

namespace windows {

using desktop::Form;

namespace {

// What most categories have, with a member for the page on which it stands.
struct Fields {
    // These are references to what build() holds, so a callback that outlives build() must not
    // capture the Fields object itself.
    Form& form;
    desktop::Binder& bind;
    CategorySettings& settings;
    const Edit<LwCategory>& copy;

    void names() {
        bind(form.edit("&Code:"), settings.code);
        bind(form.edit("&Short name:"), settings.shortName);
    }
    // The list is passed in because special categories choose from a list of their own.
    void inclusion(MessageId list) { bind(form.list("&Inclusion:", options(list)), settings.inclusion); }
    // Dates are always shown.
    void hideValue() {
        // Worked out here and captured by value, because the callback stays with the binder after
        // Fields is gone.
        const bool usable = dimensionOf(copy).kind() != ObjectType::DateDimension;
        bind(form.check("Hi&de the value"), settings.hideValue).usable([usable] { return usable; });
    }
    // Adds a row for the category that this one shares, with its code and id, such as "Tea [42]".
    // Without one there is no row at all.
    void share() {
        if (!settings.shares) return;
        const std::string code = Edit<LwCategory>(settings.shares)->code;
        form.value("Shares:", code + " [" + std::to_string(settings.shares.id()) + "]");
    }
    void lastUse() {
        // A category that isn't in the model yet has no object to ask and is treated like one
        // never used: zero, and no row.
        const std::uint32_t date = copy.object() ? copy.object().lastUse() : 0;
        if (date != 0) form.value("Last used on:", desktop::dateText(static_cast<int>(date)));
    }
};

}  // namespace

void CategoryGeneralPage::build() {
    constexpr int HighestPartition = 15;
    Form form(*this);
    Fields fields{form, bind, *edit, edit.copy()};
    // A category without an object or without a level counts as manual. Its source value is then
    // locked and the orphanage box appears; under a level that isn't manual it is the other way
    // round.
    const LwLevel level = edit.object() ? edit.object().level() : LwLevel();
    const bool manual = !level || level.isManual();
    fields.names();
    bind(form.edit("Source &value:"), edit->sourceValue).usable([manual] { return !manual; });
    fields.inclusion(MessageId::ListCategoryInclusion);
    bind(form.number("&Partition number:"), edit->partition).between(0, HighestPartition);
    fields.share();
    bind(form.check("&Reverse the sign"), edit->reverseSign);
    fields.hideValue();
    if (manual) bind(form.check("Category is an orpha&nage"), edit->orphanage);
    fields.lastUse();
}

void RootGeneralPage::build() {
    Form form(*this);
    Fields fields{form, bind, *edit, edit.copy()};
    fields.names();
    fields.hideValue();
}

// Below the root a special category shows others; only deeper ones can leave their values out of those above.
void SpecialGeneralPage::build() {
    Form form(*this);
    Fields fields{form, bind, *edit, edit.copy()};
    // An existing category is judged by its first parent, a new one by the place where it will be
    // made. If that place is the dimension itself, the cast gives no category, which counts as
    // below the root and locks the rollup box.
    const auto parent = edit.object() ? edit.object().parents()[0] : edit.copy().place().as<LwCategory>();
    const bool belowRoot = !parent || parent.categoryKind() == CategoryKind::Root;
    fields.names();
    fields.inclusion(MessageId::ListSpecialInclusion);
    fields.share();
    bind(form.check("Category &rollup"), edit->rollup).usable([belowRoot] { return !belowRoot; });
    bind(form.check("Re&verse the sign"), edit->reverseSign);
    fields.lastUse();
}

void CalculatedGeneralPage::build() {
    constexpr int Lines = 4;
    Form form(*this);
    Fields fields{form, bind, *edit, edit.copy()};
    // The object must exist, for it is asked without a test. CategoryObject::pages() keeps to this
    // by choosing this page just for a category that says it is calculated.
    const LwCategory& category = edit.object();
    fields.names();
    fields.inclusion(category.isSpecial() ? MessageId::ListSpecialInclusion : MessageId::ListCategoryInclusion);
    if (category.isSpecial()) bind(form.check("Category is in &rollup list"), edit->rollup);
    QPlainTextEdit* calculation = form.text("C&alculation:", Lines);
    bind(calculation, edit->expression);
    // A calculation that can't be changed still shows its text, read-only, and its button displays
    // the calculation where the other branch adds the button for changing it.
    if (category.canChangeCalculation()) {
        addCalculationButton(form, bind, edit.copy(), MessageId::CategoryCalculation,
                             withDiagram(category.dimension(), BuilderWindow::of(*this)));
    } else {
        calculation->setReadOnly(true);
        connect(form.button("Calculation..."), &QPushButton::clicked, this,
                desktop::guard([this] { expressions::showCalculation(this, edit->label, edit->expression); }));
    }
    // A category made by a calculation definition names it: by its expression, or by its name if
    // the expression is empty.
    if (const LwCalcDef definition = category.calculation()) {
        const Edit<LwCalcDef> its(definition);
        form.value("Made by:", its->expression.empty() ? its->name : its->expression);
    }
    fields.lastUse();
}

void CategoryOrderPage::build() {
    Form form(*this);
    std::vector<desktop::Option> paths;
    for (const CategoryOrder& order : edit->orders)
        paths.push_back({Edit<LwDrillDown>(order.drillDown)->code, static_cast<int>(paths.size())});
    // With a single path there is nothing to pick, and path_ stays 0, the place of the one order
    // there is.
    if (paths.size() > 1) bind(form.list("&Drill-down:", paths), path_);
    // Looked up afresh at each call, since path_ changes with the list above. Null means that
    // there are no orders.
    const auto order = [this] { return edit->orders.empty() ? nullptr : &edit->orders[path_]; };
    // The field is bound to value_ because the order it stands for depends on path_. Showing
    // copies from orders[path_] to value_, and a change copies back: with path_ 1, typing "20"
    // ends up in orders[1]. The write doesn't test for null; it relies on the field being unusable
    // without an order.
    bind.onShow([this, order] { value_ = order() ? order()->value : std::string(); });
    bind(form.edit("&Order value:"), value_).usable([order] { return order() != nullptr; }).changed([this, order] {
        order()->value = value_;
    });
}

// ---- Drill paths

void DrillGeneralPage::build() {
    Form form(*this);
    // Remembers the state before editing. If the box asked edit->primary instead, ticking it would
    // lock it at once and the user couldn't take that back.
    wasPrimary_ = edit->primary;
    bind(form.edit("&Code:"), edit->code);
    bind(form.edit("&Short name:"), edit->shortName);
    bind(form.list("&Inclusion:", options(MessageId::ListDrillInclusion)), edit->inclusion);
    // One path always is: another one takes its place when that is made the primary one.
    bind(form.check("&Primary drill category"), edit->primary).usable([this] { return !wasPrimary_; });
    // A path without an object counts as outside time, so its value can be hidden.
    const bool inTime = edit.object() && edit.object().dimension().kind() == ObjectType::DateDimension;
    bind(form.check("Hi&de the value"), edit->hideValue).usable([inTime] { return !inTime; });
}

void DrillTimePage::build() {
    Form form(*this);
    // Refers into the edited copy, so the fields below change the path's own calendar settings.
    DrillCalendar& calendar = edit->calendar;
    auto* begin = new desktop::DateEdit(this);
    begin->showAsNumber();
    form.add("&Year begins:", begin);
    bind(begin, calendar.yearStart);
    bind(form.list("&Week begins on:", options(MessageId::ListWeekdays, 0)), calendar.weekStart);
    // Read once, as nothing on this page changes it. Of the next two fields exactly one is usable:
    // partial weeks without a lunar calendar, the extra week with one.
    const bool lunar = calendar.lunar;
    bind(form.list("&Partial weeks:", options(MessageId::ListPartialWeek)), calendar.partialWeek).usable([lunar] {
        return !lunar;
    });
    bind(form.list("&Add an extra week:", options(MessageId::ListExtraWeek)), calendar.extraWeek).usable([lunar] {
        return lunar;
    });
}

}  // namespace windows
