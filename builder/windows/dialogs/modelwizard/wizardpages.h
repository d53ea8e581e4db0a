// The pages of the model wizard. They fill its NewSource.
#pragma once

#include "builder/windows/dialogs/modelwizard/modelwizard.h"
#include "builder/windows/sheets/sources/sourceform.h"

namespace windows {

class ModelWizardPage : public desktop::Page {
  public:
    const WizardPage which;
    // Before Next leads on. False: stay.
    virtual bool proceed() { return true; }
    bool enter() override;

  protected:
    // Makes the controls, once a way leads here: the security page alone needs the directory.
    virtual void layOut() = 0;
    explicit ModelWizardPage(WizardPage which) : which(which) {}
    ModelWizard& models() const { return dynamic_cast<ModelWizard&>(*wizard()); }
    NewSource& source() const { return models().source; }
    // Buttons follow the answers.
    void follow() {
        bind.onChange([this] { models().showButtons(which); });
    }

  private:
    bool laidOut_ = false;
};

class IntroductionPage : public ModelWizardPage {
  public:
    IntroductionPage() : ModelWizardPage(WizardPage::Introduction) {}

  private:
    void layOut() override;
    bool enter() override;
    bool passed_ = false;
};

class ModelNamePage : public ModelWizardPage {
  public:
    ModelNamePage() : ModelWizardPage(WizardPage::Name) {}

  private:
    void layOut() override;
};

class SourceKindPage : public ModelWizardPage {
  public:
    SourceKindPage() : ModelWizardPage(WizardPage::Kind) {}

  private:
    void layOut() override;
    std::size_t kind_ = 0;
};

class SourceFilePage : public ModelWizardPage {
  public:
    SourceFilePage() : ModelWizardPage(WizardPage::File) {}

  private:
    void layOut() override;
    bool enter() override;
    bool proceed() override;
    bool apply() override;
    bool takesFirstLine();  // as the names of the columns; asks when it doesn't look like them
    std::unique_ptr<SourceForm> rows_;
};

class SecurityPage : public ModelWizardPage {
  public:
    SecurityPage() : ModelWizardPage(WizardPage::Security) {}
    bool proceed() override;

  private:
    void layOut() override;
};

class PackagePage : public ModelWizardPage {
  public:
    PackagePage() : ModelWizardPage(WizardPage::Package) {}

  private:
    void layOut() override;
    bool enter() override;
    void listPackages();
    void browse();
    QComboBox *models_ = nullptr, *packages_ = nullptr;
    QWidget* failure_ = nullptr;
};

class FinishPage : public ModelWizardPage {
  public:
    FinishPage() : ModelWizardPage(WizardPage::Finish) {}

  private:
    void layOut() override;
};

class FinishPackagePage : public ModelWizardPage {
  public:
    FinishPackagePage() : ModelWizardPage(WizardPage::FinishPackage) {}

  private:
    void layOut() override;
    int way_ = 0;
};

}  // namespace windows
