/*
 * Builds the steps of a wizard that gathers the answers for a model's first data source. A page
 * makes its controls once, on the first entry that isn't refused, and binds them to the one
 * source() that the pages share, so an answer given on one page can decide whether another is
 * asked and how it looks. enter() returns false for a page that isn't wanted, and proceed() can
 * hold Next back. Pages whose content depends on earlier answers or on files extend enter() to
 * bring it up to date each time. After a change, showButtons() matches the wizard's buttons to the
 * answers.
 */
#include "builder/windows/dialogs/modelwizard/wizardpages.h"

#include <algorithm>
#include <utility>

#include <QAbstractButton>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/modelaccess/packages.h"
#include "builder/modelaccess/textsigns.h"
#include "builder/windows/sheets/shared/choice.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/application.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

// Its help page; that of the file depends on the kind.
static int helpOf(WizardPage page, SourceType type) {
    // Indexed by the number of the WizardPage, so the order here must match the enumeration and a
    // new page needs its own entry. The file page never reads this table, as the switch below
    // answers for it.
    constexpr int Pages[] = {433, 338, 339, 0, 342, 3615, 435, 434};
    if (page != WizardPage::File) return Pages[static_cast<std::size_t>(page)];
    switch (type) {
        case SourceType::DelimitedWithNames:
        case SourceType::Delimited:
            return 3620;
        case SourceType::DataSource:
            return 3616;
        case SourceType::Access:
        case SourceType::AccessQuery:
        case SourceType::LotusDatabase:
        case SourceType::ExcelDatabase:
            return 3618;
        case SourceType::DBase:
        case SourceType::FoxPro:
        case SourceType::Clipper:
            return 3619;
        case SourceType::Paradox:
        case SourceType::LotusCrosstab:
        case SourceType::ExcelCrosstab:
            return 3617;
        default:
            return 3621;  // of fixed width
    }
}

// The order matters: a page that isn't asked returns before any control is made, and the buttons
// are set last, when the bindings of a first layout exist. Overrides call this first or last,
// according to whether they need the controls.
bool ModelWizardPage::enter() {
    if (!isAsked(which, source())) return false;
    desktop::setHelp(*this, helpOf(which, source().its().type));
    // exchange() gives back the old flag, so layOut() runs at the first entry only and later ones
    // keep the controls with their contents.
    if (!std::exchange(laidOut_, true)) layOut();
    models().showButtons(which);
    return true;
}

// ---- Introduction and name

void IntroductionPage::layOut() {
    Form form(*this);
    form.note("A model begins with its first data source.");
    form.note(
        "You will be asked for the model's name, for the kind of the source, and for the file that it reads. From the "
        "rows in it AutoDesign can then propose dimensions and measures.");
    bind(form.check("&Show this page in the future"), source().introduction);
}

// Without it the wizard begins with the name, from which Back still leads here.
bool IntroductionPage::enter() {
    // exchange() stands on the left of || so that it runs at every entry. With the introduction
    // switched off, the first call finds passed_ false and returns false; the second finds it true
    // and goes on to the base class.
    return (std::exchange(passed_, true) || source().introduction) && ModelWizardPage::enter();
}

void ModelNamePage::layOut() {
    Form form(*this);
    bind(form.edit("Mo&del name:"), source().modelName);
    bind(form.check("Include &security in this model"), source().security);
    follow();
}

// ---- Kind

void SourceKindPage::layOut() {
    Form form(*this);
    bind(form.edit("Data &source name:"), source().settings.name);
    std::vector<desktop::Option> kinds;
    // The value of an option is its index in source().kinds: size() is read before the element
    // goes in, so the first kind gets 0 and the second 1.
    for (const SourceKind* kind : source().kinds)
        kinds.push_back({textOf(kind->name), static_cast<std::int64_t>(kinds.size())});
    // The list writes to kind_, a copy, and the choice reaches the source through setKind() rather
    // than by a bare assignment. ownKind then records that the kind was picked here.
    bind(form.list("Source &type:", kinds), kind_).changed([this] {
        source().setKind(kind_);
        source().ownKind = true;
    });
    // Refreshes the copy whenever the page is shown, or the list would keep an old index after the
    // source's kind had changed elsewhere.
    bind.onShow([this] { kind_ = source().kind; });
    follow();
}

// ---- File

void SourceFilePage::layOut() {
    LwDataSource::Settings& settings = source().settings;
    // The form gets a function instead of a pointer to the kind, because the kind can change after
    // this single layout; each call looks up the current one.
    rows_ = std::make_unique<SourceForm>(*this, settings, [this] { return &source().its(); });
    Form form(*this);
    rows_->addFile(form, "F&ile name:");
    rows_->addReading(form);
    rows_->addSeparator(form, "Field &delimiter:");
    // The source follows the new file before a separator is proposed for it, and the buttons come
    // last, when both are settled.
    rows_->onFile([this] {
        source().followFile();
        source().proposeSeparator();
        models().showButtons(which);
    });
    rows_->onSeparator([this] { source().ownSeparator = true; });
    follow();
}

// The separator is proposed before the base class lays out or shows the page. The ranges have to
// wait until after it, since rows_ is null until layOut() has run.
bool SourceFilePage::enter() {
    source().proposeSeparator();
    if (!ModelWizardPage::enter()) return false;
    desktop::guarded([this] { rows_->readRanges(); });
    return true;
}

// Back leaves the page as it is.
bool SourceFilePage::proceed() {
    // The table comes first: while one is still asked for, the question about the first line isn't
    // put.
    return !rows_->asksForTable() && takesFirstLine();
}

// Returns true when Next may lead on. Only delimited files with names are looked at, and the test
// for an empty separator also guards the [0] below. An empty result from titlesBelow() means that
// there is nothing to ask.
bool SourceFilePage::takesFirstLine() {
    const LwDataSource::Settings& settings = source().settings;
    if (settings.type != SourceType::DelimitedWithNames || settings.fieldSeparator.empty()) return true;
    const std::string titles = titlesBelow(settings.path, settings.fieldSeparator[0]);
    if (titles.empty()) return true;
    // These follow the order of the buttons: OK is 0 and stays on the page, the second is 1 and
    // goes on. Escape counts as OK.
    enum { Stay, Read };
    return desktop::ask({.text = "The first line of this file doesn't seem to name its columns.",
                         .help = "A later one does, which begins with “" + titles +
                                 "”. Remove the lines above it in the file, then go on.",
                         .buttons = {"OK", "&Read It Anyway"},
                         .escape = Stay},
                        window()) == Read;
}
// Applying has to pass the same checks as Next, including the question.
bool SourceFilePage::apply() {
    return proceed();
}

// ---- Security

void SecurityPage::layOut() {
    Document& document = models().builder().document();
    const WindowHost::Quiet told(models().builder().host());  // the note says it when there is no directory
    const std::vector<std::string> spaces = document.application().namespaces();
    Form form(*this);
    form.group("Model Security");
    if (spaces.empty()) form.note("There is no security directory on this computer.");
    QComboBox* list = form.list("&Wardhold namespace:");
    for (const std::string& name : spaces) list->addItem(desktop::qt(name));
    std::string& chosen = source().directory;
    // The default fills in only for an empty choice. A name that isn't in the list then gives way
    // to the first: with "a" and "b" listed, "c" becomes "a". Without any namespace the choice is
    // left as it stands.
    if (chosen.empty()) chosen = document.application().defaultNamespace();
    if (!spaces.empty() && std::ranges::find(spaces, chosen) == spaces.end()) chosen = spaces[0];
    // The flag is captured by value because spaces is gone once layOut() returns, while the
    // binding lives on.
    bind(list, chosen).usable([any = !spaces.empty()] { return any; });
    bind(form.check("Include &user classes"), source().userClasses)
        .usable([this] { return !source().its().authentication; })
        .changed([this] {
            // The browser's box can't be used without user classes, so its answer is cleared too;
            // otherwise it would stay on with no way to switch it off.
            if (!source().userClasses) source().classBrowser = false;
        });
    bind(form.check("Use user c&lass browser"), source().classBrowser).usable([this] { return source().userClasses; });
    bind(form.check("Include auto-a&ccesses"), source().autoAccess);
}

// Until Next is pressed the answers are only kept in source(); here they are handed on.
bool SecurityPage::proceed() {
    models().applySecurity();
    return true;
}

// ---- Packages

void PackagePage::layOut() {
    LwDataSource::Settings& settings = source().settings;
    Form form(*this);
    models_ = form.list("Framewell &model:");
    bind(models_, settings.packageModel).changed([this] { listPackages(); });
    connect(form.button("Bro&wse..."), &QPushButton::clicked, this, desktop::guard([this] { browse(); }));
    packages_ = form.list("&Package:");
    bind(packages_, settings.package);
    failure_ = form.value("Framewell Model Error:");
    follow();
}

// The models are listed anew at each entry. A chosen model that is no longer among them is
// replaced by the first, or by an empty name when there are none.
bool PackagePage::enter() {
    if (!ModelWizardPage::enter()) return false;
    desktop::guarded([this] {
        const desktop::Busy busy;
        const std::vector<std::string> names = packageModels(models().builder().document().model());
        std::string& chosen = source().settings.packageModel;
        if (std::ranges::find(names, chosen) == names.end()) chosen = names.empty() ? std::string() : names[0];
        models_->clear();
        for (const std::string& name : names) models_->addItem(desktop::qt(name));
    });
    listPackages();
    // The base class has already set the buttons, but before the packages were read, so they are
    // set again.
    models().showButtons(which);
    return true;
}

// What keeps a package model from being read stands in place of its packages.
void PackagePage::listPackages() {
    // Ends in one of three states: packages to choose from; an empty, disabled list when no model
    // is chosen or it has no packages; or, after an LwError, the error's text with the list
    // hidden.
    const desktop::Busy busy;
    std::vector<std::string> names;
    std::string failure;
    try {
        const std::string& from = source().settings.packageModel;
        if (!from.empty()) names = packagesOf(models().builder().document().model(), from);
    } catch (const LwError& error) {
        failure = error.text;
    }
    std::string& chosen = source().settings.package;
    // Keeps the chosen package if the model still has it, so that coming back to the page doesn't
    // lose it.
    if (std::ranges::find(names, chosen) == names.end()) chosen = names.empty() ? std::string() : names[0];
    packages_->clear();
    for (const std::string& name : names) packages_->addItem(desktop::qt(name));
    packages_->setEnabled(!names.empty());
    setShown(*packages_, failure.empty());
    setShown(*failure_, !failure.empty());
    // The cast relies on failure_ having been made by form.value(), which gives a label.
    static_cast<QLabel*>(failure_)->setText(desktop::qt(failure));
}

void PackagePage::browse() {
    const std::string folder = language::GetMainPreferences()[MessageId::KeyDataSourceDirectory].text();
    const auto chosen = desktop::FileTypes::parse(textOf(MessageId::FilterFramewellModel))
                            .open(this, textOf(MessageId::FramewellFileCaption), folder);
    if (!chosen) return;
    // A file that is already listed isn't added twice. The item and its packages must be in the
    // lists before bind.show() brings the controls in line with the settings.
    if (models_->findText(desktop::qt(*chosen)) < 0) models_->addItem(desktop::qt(*chosen));
    source().settings.packageModel = *chosen;
    listPackages();
    bind.show();
    models().showButtons(which);
}

// ---- What follows

void FinishPage::layOut() {
    Form form(*this);
    form.note("The data source can be made now.");
    form.note("AutoDesign looks at its first rows and proposes dimensions, levels and measures, which you can change.");
    bind(form.check("Run Auto&Design"), source().design);
}

void FinishPackagePage::layOut() {
    Form form(*this);
    form.note("The metadata explorer opens next. Which items of the package is it to begin with?");
    // The choice is numbered the other way round from the flag: designPackage true gives 0, all
    // measures, and false gives 1. The handler below turns it back with way_ == 0.
    way_ = !source().designPackage;
    bind(form.choice("", {{"&All measures, with AutoDesign", 0}, {"Those that I &choose there", 1}}), way_)
        .changed([this] { source().designPackage = way_ == 0; });
    follow();
}

}  // namespace windows
