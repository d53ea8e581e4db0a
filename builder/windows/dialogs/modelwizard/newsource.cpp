/*
 * Keeps the answers of the wizard, and derives from them the way through its pages and the
 * finished source. A NewSource starts from the preferences; setKind, followFile and
 * proposeSeparator then improve its proposals, but give way to what the user has chosen or typed.
 * isAsked says which pages apply, and after() joins this with the answers to find the next page
 * and the buttons. makeSource finally writes everything into the model within one savepoint, where
 * begin() fills the source and refuses text files that can't be read.
 */
#include "builder/windows/dialogs/modelwizard/newsource.h"

#include <algorithm>
#include <filesystem>

#include "builder/document/objectlists.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/error.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/textsigns.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/dialogs/filetypes.h"

namespace windows {
namespace {

// Of new sources, as the preferences have them.
TextSigns preferredSigns() {
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    // A zero character means that the preferences name no separator; the comma then keeps the
    // field from holding a zero.
    const char separator = preferences.GetListSeparator();
    return {separator ? separator : ',', preferences.GetWinThousandSep(), preferences.GetWinDecimalPoint()};
}

bool isDelimited(SourceType type) {
    return type == SourceType::Delimited || type == SourceType::DelimitedWithNames;
}

// Files come from other systems, too.
std::string fileNameOf(const std::string& path) {
    // Cuts at both kinds of slash on every platform: "C:\data\sales.v2.csv" gives "sales.v2".
    const std::size_t folder = path.find_last_of("/\\");
    const std::string file = folder == path.npos ? path : path.substr(folder + 1);
    const std::size_t extension = file.rfind('.');
    // A name that only begins with a dot, such as ".csv", is kept whole rather than becoming
    // empty.
    return extension == file.npos || extension == 0 ? file : file.substr(0, extension);
}

// As crosstabs and tables of spreadsheets do.
bool haveSameExtension(const SourceKind& one, const SourceKind& other) {
    const auto types = [](const SourceKind& kind) {
        return desktop::FileTypes::parse(textOf(kind.fileFilter)).types();
    };
    constexpr auto extensions = &desktop::FileType::extensions;
    return std::ranges::equal(types(one), types(other), {}, extensions, extensions);
}

}  // namespace

// Reads the preferences, then settles the kind last, because setKind also fills in the type and
// the proposed name.
NewSource::NewSource(bool onlySource, SourceType last, std::vector<const SourceKind*> offered, bool withPackages)
    : onlySource(onlySource), kinds(std::move(offered)) {
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    introduction = preferences[MessageId::KeyIntroductionOn].number() != 0;
    design = preferences[MessageId::KeyAutoAutoDesign].number() != 0;
    designPackage = preferences[MessageId::KeyFlarelAutoDesign].number() != 0;
    modelName = textOf(MessageId::NewModel);
    // Zero stands for no preference and leaves the default of the settings.
    if (const int characters = preferences[MessageId::KeySourceCharacterSet].number())
        settings.characterType = static_cast<CharacterType>(characters);
    settings.fieldSeparator.assign(1, preferredSigns().separator);

    // The first kind is that of packages, or stands for it.
    const auto known = std::ranges::find(kinds, last, [](const SourceKind* each) { return each->type; });
    std::size_t standard = known == kinds.end() ? 0 : static_cast<std::size_t>(known - kinds.begin());
    // Without packages the first place is passed over. A list of package, query, text thus
    // proposes the query, and a list of query, text proposes the text. The list needs a second
    // entry for this, or at() throws.
    if (!withPackages && standard == 0) standard = 1;
    // Held as a pointer, because erasing the packages shifts the places in the list.
    const SourceKind* const chosen = kinds.at(standard);
    if (!withPackages) std::erase_if(kinds, [](const SourceKind* each) { return each->type == SourceType::Package; });
    setKind(static_cast<std::size_t>(std::ranges::find(kinds, chosen) - kinds.begin()));
}

void NewSource::setKind(std::size_t place) {
    // Must be found out before `kind` changes, as the name is compared with the proposal of the
    // old kind. "<New Data source>" gets replaced, "Mine" stays.
    const bool isOwnName = !settings.name.empty() && settings.name != textOf(its().newName);
    kind = place;
    settings.type = its().type;
    if (!isOwnName) settings.name = textOf(its().newName);
    if (its().authentication) userClasses = true;
}

void NewSource::followFile() {
    const SourceType told = sourceTypeOf(settings.path);
    std::error_code unreadable;
    // With the error code a path that can't be examined, such as one half typed, counts as no file
    // instead of throwing.
    if (ownKind || !std::filesystem::is_regular_file(settings.path, unreadable)) return;
    // What is taken for delimited text but isn't plain text is of unknown kind. It may replace
    // only the proposal of a query, not a more particular kind.
    const bool isUnknown = told == SourceType::DelimitedWithNames && !isPlainText(settings.path);
    if (isUnknown && its().type != SourceType::DataSource) return;
    const auto found = std::ranges::find(kinds, told, &SourceKind::type);
    // Kinds that share their extensions can't be told apart by the file name, so a crosstab that
    // is proposed stays when a spreadsheet is named.
    if (found != kinds.end() && !haveSameExtension(its(), **found))
        setKind(static_cast<std::size_t>(found - kinds.begin()));
}

void NewSource::proposeSeparator() {
    if (ownSeparator || !isDelimited(settings.type)) return;
    // The preferences go in as what to assume where the file doesn't tell.
    settings.fieldSeparator.assign(1, signsFor(settings.path, preferredSigns()).separator);
}

// ---- The way through the pages

bool isAsked(WizardPage page, const NewSource& source) {
    switch (page) {
        case WizardPage::Introduction:
        case WizardPage::Name:
            return !source.onlySource;
        case WizardPage::Kind:
            return true;
        case WizardPage::File:
            return !source.isPackage();
        case WizardPage::Security:
            // A kind with its own authentication leads over this page even for an added source or
            // a package. Otherwise the user must have asked for security, and packages are left
            // out.
            return source.its().authentication || (source.security && !source.isPackage());
        case WizardPage::Package:
        case WizardPage::FinishPackage:
            return source.isPackage();
        case WizardPage::Finish:
            return !source.isPackage() && !source.onlySource;
    }
    return false;
}

namespace {

// Looks only at whether something was entered; that a file exists or can be read shows later.
bool isAnswered(WizardPage page, const NewSource& source) {
    switch (page) {
        case WizardPage::Kind:
            return !source.settings.name.empty();
        case WizardPage::File:
            return !source.settings.path.empty();
        case WizardPage::Package:
            return !source.settings.packageModel.empty() && !source.settings.package.empty();
        default:
            return true;
    }
}

}  // namespace

WizardStep after(WizardPage page, const NewSource& source) {
    WizardStep step;
    // Goes by the numbers of the pages, so their order in the enumeration is the order of the
    // wizard, and FinishPackage has to stay last. For a new model without security, the file page
    // skips Security and Package and finds Finish.
    for (int each = 0; each <= static_cast<int>(WizardPage::FinishPackage); ++each) {
        const auto other = static_cast<WizardPage>(each);
        if (other == page || !isAsked(other, source)) continue;
        if (other < page) step.back = true;
        if (other > page && !step.next) step.next = other;
    }
    // The choices of a package go on with AutoDesign, which is one more step for the user.
    const bool goesOn = step.next || (page == WizardPage::FinishPackage && source.designPackage);
    // While an answer is missing, neither button works; otherwise exactly one of the two does.
    const bool answered = isAnswered(page, source);
    step.goOn = answered && goesOn;
    step.finish = answered && !goesOn;
    return step;
}

// ---- Finish

std::string standardName(const NewSource& source) {
    if (source.isPackage()) return source.settings.packageModel;
    const std::string name = fileNameOf(source.settings.path);
    if (source.its().option != SourceOption::DataRange) return name;
    const std::string& range = source.settings.dataRange;
    // "sales.xls" with "Export$A1:C9" becomes "sales_Export"; a range without "$" is taken whole.
    return name + "_" + range.substr(0, range.find('$'));  // which parts a sheet from its cells
}

namespace {

Edit<LwDataSource> begin(const LwModel& model, const NewSource& source) {
    const LwDataSource package = source.isPackage() ? document::packageSource(model) : LwDataSource();
    Edit<LwDataSource> edit = package ? Edit<LwDataSource>(package) : model.newSource(source.settings.type);
    const LwDataSource::Settings& given = source.settings;
    // Packages have no file, separators or character set, so they return before these are set.
    if (source.isPackage()) {
        edit->name = edit->packageModel = given.packageModel;
        edit->package = given.package;
        return edit;
    }
    const bool isNamed = given.name != textOf(source.its().newName);
    // An unchanged proposal gives way to the name of the file, altered if the model has that
    // already. A typed name is taken as it stands.
    edit->name = isNamed ? given.name : model.freeSourceName(standardName(source));
    edit->path = given.path;
    edit->characterType = given.characterType;
    edit->fieldSeparator = given.fieldSeparator;
    edit->isolationLevel = given.isolationLevel;
    if (source.its().option == SourceOption::DataRange) edit->dataRange = given.dataRange;
    TextSigns signs = preferredSigns();
    // Needs at least one character, which the constructor provides; at() throws on an empty
    // separator.
    signs.separator = given.fieldSeparator.at(0);
    if (isDelimited(given.type)) {
        // Refused before the source is updated. The exception leaves makeSource ahead of keep(),
        // so its savepoint takes back what was begun.
        if (!isPlainText(given.path)) {
            Message refusal = messageOf({MessageId::CannotReadDataSource});
            refusal.text += "\n" + given.path +
                            (isWideText(given.path)
                                 ? " has its characters in UTF-16. Save it as CSV in UTF-8."
                                 : " is no plain text. Choose the type that it has, or save it as CSV in UTF-8.");
            throw LwError(std::move(refusal));
        }
        signs = signsFor(given.path, signs);
    } else if (source.its().option == SourceOption::DataRange) {
        signs = signsFor(given, signs);
    }
    // Only these two signs come from the file; the separator stays the one in the answers.
    edit->thousandsSeparator = signs.thousands;
    edit->decimalPoint = signs.decimal;
    return edit;
}

}  // namespace

LwDataSource makeSource(const LwModel& model, const NewSource& source) {
    // Declared before the savepoint and so destroyed after it: it still stands while an undone
    // savepoint puts the model back.
    const ChangeGuard toldOnce;
    // Covers the name of the model as well, so a refused source doesn't leave a renamed model
    // behind.
    Savepoint whole(model);
    if (!source.onlySource && !source.modelName.empty()) {
        Edit<LwModel> settings(model);
        settings->name = source.modelName;
        settings.update();
    }
    const LwDataSource made = begin(model, source).update();
    // Concerns added sources only, as the first one has no others to follow. It still lies within
    // the savepoint, so a failure here removes the source too.
    if (source.onlySource) made.readDatesLikeOthers();
    whole.keep();
    return made;
}

}  // namespace windows
