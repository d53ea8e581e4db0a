// Leads from nothing to a model with its first source, or to one more source of the open model.
//
//     beginModel(window);    // "New"
//     addSource(window);     // "Insert" among the data sources
//
// It works in a savepoint: Cancel leaves the model as it was before the wizard, and a refused Finish as it was before
// Finish, with the reason shown and all answers still there.
#pragma once

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/dialogs/modelwizard/newsource.h"
#include "desktop/sheets/wizard.h"

namespace windows {

class BuilderWindow;

class ModelWizard : private desktop::Subject, public desktop::Wizard {
  public:
    ModelWizard(BuilderWindow& window, NewSource source);

    NewSource source;
    LwDataSource made;  // after Finish

    BuilderWindow& builder() const { return window_; }
    void showButtons(WizardPage page);
    void goNext() override;
    // Has the model take its user classes and rights from the security directory, in place of what was chosen before.
    void applySecurity();

  private:
    bool commit() override;
    void revert() override;

    BuilderWindow& window_;
    std::unique_ptr<Savepoint> savepoint_, security_;  // the second lies within the first
};

// Both run what follows a wizard, such as AutoDesign.
void beginModel(BuilderWindow& window);
LwDataSource addSource(BuilderWindow& window);  // empty: cancelled

}  // namespace windows
