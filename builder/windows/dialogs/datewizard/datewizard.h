// Makes a time dimension from a few answers. Nothing is in the model before Finish.
#pragma once

#include "builder/windows/dialogs/datewizard/datechoices.h"
#include "desktop/sheets/wizard.h"

namespace windows {

class BuilderWindow;

class DateWizardDialog : private desktop::Subject, public desktop::Wizard {
  public:
    explicit DateWizardDialog(BuilderWindow& window);

    DateChoices choices;
    bool canFinish() const { return !choices.plan.name.empty() && !choices.source.label.empty(); }

  private:
    bool commit() override;

    BuilderWindow& window_;
    desktop::Page* range_ = nullptr;
};

// Asks for a range, and makes the categories of a time dimension in it.
void generateDatesOf(const LwDimension& dimension, BuilderWindow& window);

}  // namespace windows
