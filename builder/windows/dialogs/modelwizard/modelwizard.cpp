/*
 * Runs the wizard for a new model or a further data source, and then what follows it. The pages
 * write their answers into `source`; after() tells from these which buttons work and whether Next
 * turns the page or finishes. Changes to the model happen within savepoint_, those from the
 * security directory in security_ inside it; commit keeps both and revert drops both. When the
 * wizard has finished, run() opens the views of what is new and starts AutoDesign or the explorer
 * of the package.
 */
#include "builder/windows/dialogs/modelwizard/modelwizard.h"

#include "builder/document/objectlists.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/directoryclasses.h"
#include "builder/windows/dialogs/modelwizard/wizardpages.h"
#include "builder/windows/dialogs/userclasses/userclasses.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/wizardpicture.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/views/explorer/explorer.h"
#include "desktop/guard.h"

namespace windows {

// The title is read from `begun` before it is moved from, as base classes are initialised before
// members. In the body `source` is the member.
ModelWizard::ModelWizard(BuilderWindow& window, NewSource begun)
    : Wizard(begun.onlySource ? "New Data Source" : "New Model", *this, &window),
      source(std::move(begun)),
      window_(window),
      savepoint_(std::make_unique<Savepoint>(window.document().model())) {
    showPicture(new WizardPicture("model-wizard"));
    if (!source.onlySource) {
        add(new IntroductionPage);
        add(new ModelNamePage);
    }
    // These pages are added whatever the answers are, since the kind that decides between them is
    // chosen only on the way.
    add(new SourceKindPage);
    add(new SourceFilePage);
    add(new SecurityPage);
    add(new PackagePage);
    add(new FinishPage);
    add(new FinishPackagePage);
}

void ModelWizard::showButtons(WizardPage page) {
    const WizardStep step = after(page, source);
    enable(Back, step.back);
    enable(Finish, step.finish);
    enable(Next, step.goOn);
}

void ModelWizard::goNext() {
    auto& page = dynamic_cast<ModelWizardPage&>(*pages().current());
    // Stays false when proceed() ends in an exception, which keeps the user on the page.
    bool goesOn = false;
    desktop::guarded([&] { goesOn = page.proceed(); });
    if (!goesOn) return;
    // Asked after proceed(), so that answers it has changed count. The last page of a package
    // comes here with Next enabled but no page behind it, and finishes.
    if (after(page.which, source).next)
        Wizard::goNext();
    else
        accept();
}

// Drops the step of an earlier visit first, so going back and choosing again doesn't pile up. With
// neither user classes nor automatic access wanted, that is all.
void ModelWizard::applySecurity() {
    security_.reset();
    if (!source.userClasses && !source.autoAccess) return;
    const LwModel model = window_.document().model();
    // Becomes security_ only at the end; an exception before that discards it, and security_ stays
    // empty.
    auto step = std::make_unique<Savepoint>(model);
    if (source.onlySource) step->beginStep();  // Undo takes them back together with the source
    Edit<LwModel> settings(model);
    settings->directoryNamespace = source.directory;
    settings->useDirectory = source.autoAccess;
    settings->includeUserClasses = source.userClasses;
    settings->useUserClassBrowser = source.classBrowser;
    settings.update();
    // Without the browser the directory's classes are taken as they are. If the browser isn't
    // completed, only the user classes are switched off again; the namespace and automatic access
    // stay.
    if (!source.classBrowser) {
        updateFromDirectory(model);
    } else if (!browseUserClasses(window_)) {
        settings->includeUserClasses = false;
        settings.update();
    }
    security_ = std::move(step);
}

bool ModelWizard::commit() {
    // The user may have fetched user classes, gone back and chosen a way without the security
    // page; they must not stay in the model then.
    if (!isAsked(WizardPage::Security, source)) security_.reset();
    const LwModel model = window_.document().model();
    const auto make = [&] { made = makeSource(model, source); };
    // A security step for an added source has begun an undo step already, which the source joins.
    // Otherwise it gets one of its own, so that one Undo is enough. If making fails, nothing below
    // runs and both savepoints still stand.
    if (source.onlySource && !security_)
        changeInOneStep(model, make);
    else
        make();
    if (security_) security_->keep();
    security_.reset();
    savepoint_->keep();
    savepoint_.reset();  // no run can begin while one lives

    window_.document().lastSource = source.its().type;
    const auto keep = [](MessageId key, bool value) {
        auto preference = language::GetMainPreferences()[key];
        // Compares as yes or no, so a stored number other than 0 or 1 counts as on and isn't
        // rewritten.
        if ((preference.number() != 0) != value) preference = value;
    };
    if (!source.onlySource) keep(MessageId::KeyIntroductionOn, source.introduction);
    if (source.isPackage()) keep(MessageId::KeyFlarelAutoDesign, source.designPackage);
    return true;
}

// The inner savepoint goes first, as it lies within the other.
void ModelWizard::revert() {
    security_.reset();
    savepoint_.reset();
}

namespace {

// The views of what the wizard has brought into the model beside the source.
void showNews(BuilderWindow& window, std::size_t signOnsBefore) {
    const LwModel model = window.document().model();
    const std::size_t signOns = model.signOns().count();
    if (Edit<LwModel>(model)->includeUserClasses) window.showView(UserClassesView);
    // Going from 2 sign-ons to 3 opens the view; staying at 2, or ending with none, doesn't.
    if (signOns != 0 && signOns != signOnsBefore) window.showView(SignOnsView);
}

LwDataSource run(BuilderWindow& window, bool onlySource) {
    const LwModel model = window.document().model();
    const std::size_t signOns = model.signOns().count();
    // An added source may be a package only while the model has no package source yet.
    const bool withPackages = !onlySource || !document::packageSource(model);
    ModelWizard wizard(window, NewSource(onlySource, window.document().lastSource, offeredKinds(), withPackages));
    if (!wizard.run()) return {};
    showNews(window, signOns);
    // A package is followed up even when it was only added; another source is designed only in a
    // new model.
    if (wizard.source.isPackage())
        explorePackage(window, wizard.source.designPackage);
    else if (!onlySource && wizard.source.design)
        designModel(model);
    return wizard.made;
}

}  // namespace

void beginModel(BuilderWindow& window) {
    if (window.startNew()) run(window, false);
}

LwDataSource addSource(BuilderWindow& window) {
    return run(window, true);
}

void addModelWizard(Registry& registry) {
    registry.add({.id = NewModel, .run = beginModel, .withoutModel = true});
}

}  // namespace windows
