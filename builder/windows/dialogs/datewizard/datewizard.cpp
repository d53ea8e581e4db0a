/*
 * Builds a time dimension from the answers of a wizard, and offers a small dialog that generates
 * dates for a dimension that exists already. The wizard gathers its answers in choices and leaves
 * the model alone until commit(), which settles them, creates the dimension and, if wanted, its
 * dates, all under one savepoint. The small dialog reaches the same generateDates() through a step
 * of its own.
 */
#include "builder/windows/dialogs/datewizard/datewizard.h"

#include "builder/modelaccess/datesof.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/dialogs/datewizard/datepages.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/sheets/shared/wizardpicture.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

class GenerateDatesDialog : public desktop::Dialog {
  public:
    GenerateDatesDialog(const LwDimension& dimension, QWidget* parent)
        : Dialog("Generate Date Categories", parent), dimension_(dimension) {
        const DimensionCalendar calendar = Edit<LwDimension>(dimension)->calendar;
        desktop::Form form(body());
        form.note(textOf(MessageId::GenerateForDimension) + " " + dimension.name());
        // The value is passed by reference and must be a member: agreed() reads it long after this
        // constructor has returned.
        const auto date = [&](const char* label, std::uint32_t& value, std::uint32_t standard) {
            value = standard;
            auto* picker = new desktop::DateEdit(&body());
            picker->setLimits(static_cast<int>(calendar.earliestDate), static_cast<int>(calendar.latestDate));
            form.add(label, picker);
            bind(picker, value);
        };
        date("&Starting:", from_, calendar.earliestDate);
        date("&Ending:", to_, calendar.latestDate);
        addOkCancel();
    }

  protected:
    // What is refused is shown, and the dialog stays.
    bool agreed() override {
        changeInOneStep(BuilderWindow::of(*this).document().model(), [this] { generateDates(dimension_, from_, to_); });
        return true;
    }

  private:
    const LwDimension dimension_;
    std::uint32_t from_ = 0, to_ = 0;
};

}  // namespace

DateWizardDialog::DateWizardDialog(BuilderWindow& window) : Wizard("Date Wizard", *this, &window), window_(window) {
    showPicture(new WizardPicture("date-wizard"));
    add(new DateNamePage);
    add(new DateSourcePage);
    const std::vector<DateQuestion>& questions = dateQuestions();
    // The last question is held back until the pages for the year's start and the work days are
    // in. With five questions the loop adds 0 to 3; the list must not be empty, because of back()
    // below.
    for (std::size_t i = 0; i + 1 < questions.size(); ++i) add(new DateQuestionPage(questions[i]));
    add(new DateYearStartPage);
    add(new DateWorkDaysPage);
    add(new DateQuestionPage(questions.back()));
    add(range_ = new DateRangePage);
}

bool DateWizardDialog::commit() {
    settleKinds(choices);
    settleYearStart(choices);
    // Finish can be pressed before the range was seen. Then the wizard goes to that page and stays
    // open, and the next Finish gets past this test.
    if (choices.generate && pages().current() != range_) {
        pages().go(pages().place(range_));
        return false;
    }
    const LwModel model = window_.document().model();
    // An exception from either call below leaves before keep(), so a dimension without its dates
    // is not kept.
    Savepoint whole(model);
    whole.beginStep();
    choices.plan.column = choices.source.label;
    const LwDimension made = createDateDimension(
        model, choices.plan,
        {.type = choices.source.type, .label = choices.source.label, .reference = choices.source.reference});
    if (choices.generate) generateDates(made, choices.from, choices.to);
    whole.keep();
    if (ModelView* view = window_.activeView()) view->reveal(made);
    return true;
}

void generateDatesOf(const LwDimension& dimension, BuilderWindow& window) {
    GenerateDatesDialog(dimension, &window).run();
}

void addDateWizard(Registry& registry) {
    registry.add({.id = DateWizard, .run = [](BuilderWindow& window) { DateWizardDialog(window).run(); }});
}

}  // namespace windows
