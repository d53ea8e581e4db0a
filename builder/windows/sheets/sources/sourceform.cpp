/*
 * Provides the rows with which a page lets the user name a data file and say how to read it. The
 * add functions build the rows and tie them to the caller's settings; what is visible depends on
 * the kind, which is asked for again at each show. Naming a file, by typing or by browsing, leads
 * to readRanges(), which fills the list of tables and remembers the path and type it has read. The
 * flag tablesUnseen_ carries over to asksForTable() that there is a choice the user hasn't seen.
 */
#include "builder/windows/sheets/sources/sourceform.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include <QComboBox>
#include <QDir>
#include <QLineEdit>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/modelaccess/error.h"
#include "builder/modelaccess/source.h"
#include "builder/modelaccess/textsigns.h"
#include "builder/windows/sheets/shared/choice.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

constexpr char LastFolder[] = "Last folder";
// A backslash and the letter t, two characters, since a real tab can't be seen in the field.
constexpr char TypedTab[] = "\\t";

// Few people name the ranges of their spreadsheets; without any, whole sheets are the tables.
std::vector<std::string> tablesOf(const SourceSettings& source) {
    try {
        return dataRanges(source.path, source.type);
    } catch (const LwError& error) {
        // Only the error for missing ranges leads to the sheets; others go on to the caller. If
        // there are no sheets either, the original error is thrown again.
        if (error.number != MessageId::SpreadsheetWithoutRanges) throw;
        std::vector<std::string> sheets = sheetsOf(source.path, source.type);
        if (sheets.empty()) throw;
        return sheets;
    }
}

std::string typed(const std::string& separator) {
    return separator == "\t" ? TypedTab : separator;
}

// Where the file dialog starts: at the current file, else in the standard folder, else in the last
// one used, else at home. Appending an absolute path replaces the folder before it, so with
// "/data" as standard, "a.csv" gives "/data/a.csv" while "/x/a.csv" stays as it is.
std::string folderOf(const std::string& path) {
    const std::string standard = language::GetMainPreferences()[MessageId::KeyDataSourceDirectory].text();
    if (!path.empty()) return std::filesystem::path(standard) / path;
    if (!standard.empty()) return standard;
    const std::string last = desktop::Remembered("Sources").text(LastFolder);
    return last.empty() ? desktop::utf8(QDir::homePath()) : last;
}

}  // namespace

// The page and the settings are held by reference, and the handlers of the rows hold this object,
// so all three have to live as long as the rows are in use.
SourceForm::SourceForm(desktop::Page& page, SourceSettings& source, std::function<const SourceKind*()> kind)
    : page_(page), source_(source), kind_(std::move(kind)) {}

bool SourceForm::has(SourceOption option) const {
    const SourceKind* kind = kind_();
    return kind && kind->option == option;
}

void SourceForm::addFile(desktop::Form& form, const char* label) {
    QLineEdit* file = form.edit(label);
    file_ = file;
    page_.bind(file, source_.path).changed([this] { fileChanged(); });
    // Reading the tables of a file for each letter of its name would be in the way.
    QObject::connect(file, &QLineEdit::editingFinished, file, desktop::guard([this] { readRanges(); }));
    QObject::connect(form.button("Bro&wse..."), &QPushButton::clicked, file, desktop::guard([this] { browse(); }));
}

void SourceForm::addReading(desktop::Form& form) {
    QComboBox* characters = form.list(textOf(MessageId::CharacterSetLabel), options(MessageId::ListCharacterType));
    page_.bind(characters, source_.characterType);
    ranges_ = form.list(textOf(MessageId::TableOrRangeLabel));
    // Whoever has picked a table needn't be sent back to the list.
    page_.bind(ranges_, source_.dataRange).changed([this] { tablesUnseen_ = false; });
    QComboBox* levels = form.list(textOf(MessageId::IsolationLevelLabel), options(MessageId::ListIsolationLevel, 0));
    page_.bind(levels, source_.isolationLevel);
    page_.bind.onShow([=, this] {
        setShown(*characters, has(SourceOption::CharacterSet));
        setShown(*ranges_, has(SourceOption::DataRange));
        setShown(*levels, has(SourceOption::IsolationLevel));
    });
}

void SourceForm::addSeparator(desktop::Form& form, const char* label) {
    QLineEdit* separator = form.number(label);
    separator->setToolTip("\"\\t\" stands for a tab.");
    page_.bind(separator, separator_)
        .changed([this] {
            // Typing \t stores one tab, typing ; stores the semicolon. The rule below looks at the
            // stored text, so \t passes with a size of 1 and "ab" fails with 2.
            source_.fieldSeparator = separator_ == TypedTab ? "\t" : separator_;
            if (separatorTyped_) separatorTyped_();
        })
        .required()
        .rule([this] {
            return source_.fieldSeparator.size() == 1 ? std::string()
                                                      : "The field delimiter is one sign, such as a semicolon.";
        });
    page_.bind.onShow([=, this] {
        const SourceKind* kind = kind_();
        setShown(*separator, kind && kind->separator);
        separator->setEnabled(kind && kind->separator);
        // A separator of the wrong length isn't written back, so unfinished typing stays in the
        // field.
        if (source_.fieldSeparator.size() == 1) separator_ = typed(source_.fieldSeparator);
    });
}

void SourceForm::fileChanged() {
    if (fileNamed_) fileNamed_();
}

void SourceForm::browse() {
    const SourceKind* kind = kind_();
    if (!kind) return;
    std::vector<desktop::FileType> types = desktop::FileTypes::parse(textOf(kind->fileFilter)).types();
    for (desktop::FileType& type : types)
        if (std::ranges::find(type.extensions, "xls") != type.extensions.end()) type.extensions.push_back("xlsx");
    types.push_back({"All files", {}});
    const auto chosen = desktop::FileTypes(types).open(page_.window(), textOf(kind->name), folderOf(source_.path));
    if (!chosen) return;
    desktop::Remembered("Sources").setText(LastFolder, platform::splitPath(*chosen).folder);
    source_.path = *chosen;
    // The caller hears of the new file first, because what it does may change the type that
    // readRanges() goes by.
    fileChanged();
    readRanges();
    // readRanges() sets the flag for a file of several tables. After browsing it is taken back, so
    // asksForTable() doesn't stop the user for this file.
    tablesUnseen_ = false;
    page_.bind.show();
}

void SourceForm::readRanges() {
    if (!ranges_ || !has(SourceOption::DataRange) || source_.path.empty()) return;
    if (readPath_ == source_.path && readType_ == source_.type) return;
    // Has to be worked out before readPath_ is set: an empty readPath_ marks the first reading,
    // when the table comes from the stored source.
    const bool isStored = readPath_.empty() && !source_.dataRange.empty();
    // Noted before the file is opened, so a file that can't be read throws once and isn't tried
    // again until its path or type changes.
    readPath_ = source_.path;
    readType_ = source_.type;
    ranges_->clear();
    const desktop::Busy busy;
    std::vector<std::string> names = tablesOf(source_);
    // If the file has "A" and "B" and the source has "Old", the first reading lists Old, A, B and
    // keeps Old; after a change of file, A is chosen.
    if (std::ranges::find(names, source_.dataRange) == names.end()) {
        // What the source has stays until the user names another file.
        if (isStored)
            names.insert(names.begin(), source_.dataRange);
        else
            source_.dataRange = names.empty() ? std::string() : names[0];
    }
    for (const std::string& name : names) ranges_->addItem(desktop::qt(name));
    tablesUnseen_ = names.size() > 1;
    page_.bind.show();
}

bool SourceForm::asksForTable() {
    readRanges();
    // The exchange resets the flag even if the list already has the focus, which is why the
    // question comes only once. The flag is set only after readRanges() has found ranges_ present,
    // so the pointer can be used here.
    if (!std::exchange(tablesUnseen_, false) || ranges_->hasFocus()) return false;
    ranges_->setFocus();
    return true;
}

}  // namespace windows
