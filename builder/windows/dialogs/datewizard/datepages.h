// The pages of the date wizard.
#pragma once

#include <array>

#include "builder/windows/dialogs/datewizard/datewizard.h"

class QButtonGroup;
class QLabel;

namespace windows {

class DateSource;

// Gives the pages their way to the dialog and its answers. They keep no plan of their own, so a
// change on one page is there for the next.
class DatePage : public desktop::Page {
  protected:
    // Throws std::bad_cast if the page is in a wizard of another kind.
    DateWizardDialog& dates() const { return dynamic_cast<DateWizardDialog&>(*wizard()); }
    DateChoices& choices() const { return dates().choices; }
    // Finish can be used as soon as there is something to make.
    bool enter() override;
};

class DateNamePage : public DatePage {
    void build() override;
    bool enter() override;
    bool leave() override;
};

class DateSourcePage : public DatePage {
    void build() override;
    bool enter() override;
    DateSource* source_ = nullptr;
};

class DateQuestionPage : public DatePage {
  public:
    explicit DateQuestionPage(const DateQuestion& question) : question_(question) {}

  private:
    void build() override;
    bool enter() override;
    // Has to be an element of dateQuestions(), not a copy, since enter() compares its address.
    const DateQuestion& question_;
    // The bound value of the buttons, fetched from the choices on each showing.
    int answer_ = 0;
};

class DateYearStartPage : public DatePage {
    void build() override;
    bool enter() override;
    bool leave() override;
};

class DateWorkDaysPage : public DatePage {
    void build() override;
    bool enter() override;
    // One flag for each box, Sunday first; the plan holds the same as bits.
    std::array<bool, 7> days_{};
};

class DateRangePage : public DatePage {
    void build() override;
    bool enter() override;
    // Null until build(), and enter() uses it unchecked.
    QLabel* title_ = nullptr;
};

}  // namespace windows
