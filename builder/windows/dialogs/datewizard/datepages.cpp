/*
 * Builds the wizard's pages and ties their controls to the one DateChoices that the dialog holds.
 * build() makes the controls; enter() sets the buttons for the current answers and returns false
 * when those answers leave the page nothing to ask. Handlers of changed controls call enter()
 * again on some pages, so the buttons follow while the page is open. Pages for questions share one
 * class that works from the table of dateQuestions().
 */
#include "builder/windows/dialogs/datewizard/datepages.h"

#include <QAbstractButton>
#include <QButtonGroup>
#include <QLabel>
#include <QLineEdit>

#include "builder/windows/sheets/shared/datesource.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;
using desktop::Wizard;

bool DatePage::enter() {
    dates().enable(Wizard::Finish, dates().canFinish());
    return true;
}

// ---- Name and column

void DateNamePage::build() {
    Form form(*this);
    form.note("Please name this new dimension:");
    QLineEdit* name = form.edit("Na&me:");
    bind(name, choices().plan.name);
    connect(name, &QLineEdit::textChanged, this,
            [this](const QString& text) { dates().enable(Wizard::Next, !text.isEmpty()); });
}

// The handler in build() hears only changes, so a name that is there already has to be looked at
// here.
bool DateNamePage::enter() {
    DatePage::enter();
    dates().enable(Wizard::Next, !choices().plan.name.empty());
    return true;
}

// What the model says to a dimension of this name.
bool DateNamePage::leave() {
    // The new dimension is only verified and never updated. The result is true in any case, so
    // only an exception from verify() can keep this from finishing.
    Edit<LwDimension> tried = BuilderWindow::of(*this).document().model().newDimension();
    tried->name = choices().plan.name;
    tried.verify();
    return true;
}

void DateSourcePage::build() {
    Form form(*this);
    form.note("Please choose the source column (or attribute) containing the dates for this dimension.");
    source_ = new DateSource(BuilderWindow::of(*this).document().model(), choices().source, this);
    form.fill(source_);
    // Takes over what the control shows at the start, which no change would report.
    choices().source = source_->element();
    connect(source_, &DateSource::changed, this, [this] {
        choices().source = source_->element();
        enter();
    });
}

bool DateSourcePage::enter() {
    DatePage::enter();
    dates().enable(Wizard::Next, !choices().source.label.empty());
    return true;
}

// ---- Questions

void DateQuestionPage::build() {
    Form form(*this);
    form.note(question_.text);
    std::vector<desktop::Option> options;
    for (const DateAnswer& answer : question_.answers) options.push_back({answer.text, answer.value});
    QButtonGroup* buttons = form.choice("", options);
    // The answer goes into the choices first, because enter() settles the kinds and tests the
    // conditions from there.
    bind(buttons, answer_).changed([this] {
        question_.set(choices(), answer_);
        enter();
    });
    // Read on showing and not when built: earlier answers can have changed both the value and
    // which answers are possible. Buttons are found by the value of their answer.
    bind.onShow([this, buttons] {
        answer_ = question_.get(choices());
        for (const DateAnswer& answer : question_.answers)
            buttons->button(answer.value)->setEnabled(!answer.possible || answer.possible(choices()));
    });
}

bool DateQuestionPage::enter() {
    // Conditions ask for kinds such as lunar months, so the kinds have to agree before they are
    // tested.
    settleKinds(choices());
    if (question_.asked && !question_.asked(choices())) return false;
    DatePage::enter();
    // Compares addresses, which works because question_ refers to the element in the table itself.
    // After the last question Next leads on only if categories are to be generated.
    const bool isLast = &question_ == &dateQuestions().back();
    if (isLast) dates().enable(Wizard::Next, choices().generate);
    return true;
}

// ---- Days

void DateYearStartPage::build() {
    Form form(*this);
    form.note("Please enter the first day of one particular year (yyyymmdd):");
    auto* day = new desktop::DateEdit(this);
    day->showAsNumber();
    day->setLimits(static_cast<int>(choices().plan.earliestDate), static_cast<int>(choices().plan.latestDate));
    form.add("&Year begins:", day);
    bind(day, choices().plan.yearStart);
}

bool DateYearStartPage::enter() {
    // Moves the day on entering, so people see one that fits. They can still pick another, which
    // leave() then checks under the same condition.
    settleYearStart(choices());
    return DatePage::enter();
}

bool DateYearStartPage::leave() {
    if (choices().lunarYears() || choices().lunarQuarters())
        verifyYearStart(choices().plan.yearStart, choices().plan.weekStart);
    return true;
}

void DateWorkDaysPage::build() {
    Form form(*this);
    form.note("Please select the days that are in your week:");
    constexpr const char* Names[] = {"&Sunday",   "&Monday", "&Tuesday", "&Wednesday",
                                     "T&hursday", "F&riday", "S&aturday"};
    for (int day = 0; day < static_cast<int>(days_.size()); ++day) {
        // Bit 0 is Sunday and bit 6 Saturday. A value of 62, binary 0111110, ticks Monday to
        // Friday.
        days_[day] = choices().plan.workDays >> day & 1;
        // Flips the one bit, which is right as long as box and bit begin equal: ticking Saturday
        // turns 62 into 126.
        bind(form.check(Names[day]), days_[day]).changed([this, day] { choices().plan.workDays ^= 1u << day; });
    }
}

bool DateWorkDaysPage::enter() {
    return choices().plan.days && DatePage::enter();
}

void DateRangePage::build() {
    Form form(*this);
    title_ = form.note("");
    const int earliest = static_cast<int>(choices().plan.earliestDate),
              latest = static_cast<int>(choices().plan.latestDate);
    const auto date = [&](const char* label, std::uint32_t& value, int standard) {
        // 0 means that no date was chosen yet, so the range begins as wide as the plan allows.
        if (value == 0) value = static_cast<std::uint32_t>(standard);
        auto* picker = new desktop::DateEdit(this);
        picker->showAsNumber();
        picker->setLimits(earliest, latest);
        form.add(label, picker);
        bind(picker, value);
    };
    date("&Starting:", choices().from, earliest);
    date("&Ending:", choices().to, latest);
}

bool DateRangePage::enter() {
    // The name can have changed since the page was built, so the title is set on each entry.
    title_->setText(desktop::qt(textOf(MessageId::GenerateForDimension) + " " + choices().plan.name));
    return choices().generate && DatePage::enter();
}

}  // namespace windows
