/*
 * Builds pages whose widgets are bound to references into the shared PreferenceCopy, so input
 * lands there and not in the main preferences. Plain settings are rows of constant tables, which
 * addRow() turns into a check box, a number field or a list. Directories, titles and logging need
 * more than one value per widget or a check of their own, so their pages build themselves. A
 * setting that isFixed() reports stays visible but can't be edited. The copy must outlive the
 * pages, since bindings and callbacks keep references into it.
 */
#include "builder/windows/dialogs/preferences/preferencepages.h"

#include <filesystem>
#include <sstream>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

#include "builder/modelaccess/error.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {

using desktop::Form;
using modelaccess::messageOf;

namespace {

// The list of character sets counts from 1, the other two lists from 0. Number rows without limits
// of their own accept 0 to 2'147'483'647.
constexpr PreferenceRow general[] = {
    {.control = PreferenceRow::List,
     .caption = "Data &character set:",
     .key = MessageId::KeySourceCharacterSet,
     .entries = MessageId::ListCharacterType,
     .first = 1},
    {.control = PreferenceRow::List,
     .caption = "S&ort comparison rules:",
     .key = MessageId::KeyWindowsSortRule,
     .entries = MessageId::ListSortRule},
    {.control = PreferenceRow::List,
     .caption = "Default &date format:",
     .key = MessageId::KeyWindowsDateFormat,
     .entries = MessageId::ListDefaultDateFormat},
    {PreferenceRow::Number, "Child ratio &threshold:", MessageId::KeyChildRatioThreshold},
    {PreferenceRow::Number, "&Maximum number of transactions per commit:", MessageId::KeyMaxTransactionNum},
    {PreferenceRow::Check, "Enable lunar fiscal la&belling", MessageId::KeyLunarFiscalLabeling},
    {PreferenceRow::Check, "Enable automatic label ed&iting", MessageId::KeyAutoEdit},
    {PreferenceRow::Check, "Order cate&gories by default", MessageId::KeyOrderCategoriesByDefault},
    {PreferenceRow::Check, "Display incremental update &warnings", MessageId::KeyIncMsgDisable},
};
constexpr PreferenceRow design[] = {
    {PreferenceRow::Check, "&Run AutoDesign when creating a new model", MessageId::KeyAutoAutoDesign},
    {PreferenceRow::Number, "Number of rows chec&ked:", MessageId::KeyRowCheckMax},
    {PreferenceRow::Number, "Number of rows used as a sam&ple:", MessageId::KeySampleMax, 10, 1000},
};
constexpr PreferenceRow files[] = {
    {PreferenceRow::Check, "D&etach the data source after generating categories", MessageId::KeyDetachDataSource},
    {PreferenceRow::Number, "&Work file sort buffer size:", MessageId::KeyWorkFileSortBufferSize, 512'000, 65'000'000},
};
// showPreferences() picks these by place, 0 to 2, so a change of their order must be made there
// too. The number is the page's help topic.
constexpr PreferencePageRows pages[] = {{"General", 163, general}, {"AutoDesign", 161, design}, {"Files", 166, files}};

struct Directory {
    const char* caption;
    MessageId key;
    std::string language::PrefStruct::*used;  // also where the preference says nothing
    bool several = false;                     // parted by ";"
};
using Used = language::PrefStruct;
constexpr Directory directories[] = {
    {"Model tempo&rary files:", MessageId::KeyModelWorkDirectory, &Used::modelWorkDirectory},
    {"Data &source:", MessageId::KeyDataSourceDirectory, &Used::dataSourceDirectory},
    {"&Log files:", MessageId::KeyLogFileDirectory, &Used::logFileDirectory},
    {"&Models:", MessageId::KeyModelSaveDirectory, &Used::modelSaveDirectory},
    {"Data &temporary files (dir1;dir2):", MessageId::KeyDataWorkDirectory, &Used::dataWorkDirectories, true},
    {"&Dimvaults:", MessageId::KeyCubeSaveDirectory, &Used::dataOutputDirectory},
};

// A single directory is returned as it stands, even when empty. With several, "a; b;;" gives "a"
// and "b": parts are trimmed and blank ones dropped.
std::vector<std::string> listed(const Directory& directory, const std::string& text) {
    if (!directory.several) return {text};
    std::vector<std::string> folders;
    std::istringstream all(text);
    for (std::string folder; std::getline(all, folder, ';');)
        if (const std::string trimmed(platform::trim(folder)); !trimmed.empty()) folders.push_back(trimmed);
    return folders;
}

// The test for an empty result puts ";" between folders but not before the first. It needs folders
// that aren't empty, which listed() provides for directories with several.
std::string joined(const std::vector<std::string>& folders) {
    std::string all;
    for (const std::string& folder : folders) all += (all.empty() ? "" : ";") + folder;
    return all;
}

// False: it isn't there, and the user knows.
bool isThere(const std::string& folder) {
    // With an error code these calls report failure instead of throwing, so a path that can't be
    // examined is treated as one that isn't there.
    std::error_code error;
    // Empty text passes without a question: the preference then says nothing, and no folder must
    // be made for it.
    if (folder.empty() || std::filesystem::is_directory(folder, error)) return true;
    if (ask(messageOf({MessageId::CreateDirectory, folder}, Answer::Yes)) != Answer::Yes) return false;
    std::filesystem::create_directories(folder, error);
    // The error is tested, not the returned bool, because create_directories also returns false
    // when the folder exists already. Missing parents are made as well, so "new/logs" needs no
    // "new" beforehand.
    if (!error) return true;
    ask(messageOf({MessageId::CannotCreateDirectory, folder}));
    return false;
}

}  // namespace

std::span<const PreferencePageRows> preferencePages() {
    return pages;
}

void PreferencePage::build() {
    Form form(*this);
    for (const PreferenceRow& row : rows_) addRow(form, row);
}

void PreferencePage::addRow(Form& form, const PreferenceRow& row) {
    // The key is captured by value because the row may be a temporary, as those that
    // ViewerPreferencePage passes are.
    const auto usable = [key = row.key] { return !PreferenceCopy::isFixed(key); };
    if (row.control == PreferenceRow::Check) {
        bind(form.check(row.caption), copy_.flag(row.key)).usable(usable);
    } else if (row.control == PreferenceRow::Number) {
        bind(form.number(row.caption), copy_.number(row.key)).between(row.least, row.most).usable(usable);
    } else {
        std::vector<desktop::Option> entries = options(row.entries, row.first);
        const bool isDate = row.key == MessageId::KeyWindowsDateFormat;
        // The last entry gets a text of its own but keeps its value. The list must have at least
        // one entry, since back() of an empty vector is undefined.
        if (isDate) entries.back().text = "From the desktop";
        int& value = copy_.number(row.key);
        // The callback reads the value from the copy, not from the widget, so it counts on the
        // binding having written it first. A choice of 0 brings no message.
        bind(form.list(row.caption, entries), value).usable(usable).changed([isDate, &value] {
            if (isDate && value != 0) ask(messageOf({MessageId::RegionalSettingsLater}));
        });
    }
}

// ---- Directories

void DirectoryPage::build() {
    Form form(*this);
    for (const Directory& directory : directories) {
        QLineEdit* field = form.edit(directory.caption);
        // An empty field shows the directory that is in use now, as a hint and not as text, so the
        // copy stays empty.
        field->setPlaceholderText(desktop::qt(language::GetPrefStructPtr()->*directory.used));
        QPushButton* browse = form.button("Browse...");
        const std::string name = desktop::nameOf(directory.caption);
        // The prefix keeps the button's name apart from that of the field, which leave() looks up
        // by the bare caption.
        browse->setObjectName(desktop::qt("Browse " + name));
        const bool usable = !PreferenceCopy::isFixed(directory.key);
        bind(field, copy_.text(directory.key)).usable([usable] { return usable; });
        browse->setEnabled(usable);
        connect(browse, &QPushButton::clicked, this, desktop::guard([this, name, key = directory.key] {
                    std::string& value = copy_.text(key);
                    // The dialog starts from the value in the copy. When it returns nothing, the
                    // value stays as it was.
                    if (const auto folder = desktop::chooseFolder(this, name, value)) value = *folder;
                    // The value was changed behind the field's back, so the field must be told to
                    // show it.
                    bind.show();
                }));
    }
}

// What was typed stays, whatever becomes of it.
bool DirectoryPage::leave() {
    for (const Directory& directory : directories) {
        // Nobody could correct a fixed directory here, so a missing one must not hold the user on
        // this page.
        if (PreferenceCopy::isFixed(directory.key)) continue;
        std::string& text = copy_.text(directory.key);
        const std::vector<std::string> folders = listed(directory, text);
        // The tidied list goes back into the copy before the folders are checked, so it is kept
        // even if the page then refuses to be left. "a; ;b" becomes "a;b".
        if (directory.several) text = joined(folders);
        for (const std::string& folder : folders) {
            if (isThere(folder)) continue;
            // The first folder that is neither there nor made ends the check. Its field is found
            // by the name derived from the caption, then focused and selected so that typing
            // replaces the text.
            auto* field = findChild<QLineEdit*>(desktop::qt(desktop::nameOf(directory.caption)));
            field->setFocus();
            field->selectAll();
            return false;
        }
    }
    return true;
}

// ---- Titles

void TitlePage::build() {
    // The parts share one number, a bit for each. A value of 3 shows type and name, 11 adds the
    // category code.
    constexpr struct {
        const char* caption;
        int bit;
    } parts[] = {{"Object &type", 1},   {"Object &name", 2}, {"Object &identifier", 4},
                 {"Category &code", 8}, {"&Short name", 16}, {"Source &value", 32}};
    Form form(*this);
    form.note("Titles of windows with properties show:");
    int& all = copy_.number(MessageId::KeyDlgTitle);
    const bool usable = !PreferenceCopy::isFixed(MessageId::KeyDlgTitle);
    for (const auto& [caption, bit] : parts) {
        // The check box needs a bool to bind to, so the bit is unpacked into the map, whose nodes
        // stay in place while further parts are added.
        parts_[bit] = all & bit;
        bind(form.check(caption), parts_[bit]).usable([usable] { return usable; }).changed([&all, bit = bit] {
            // Flips this one bit and leaves the others as they are: 3 becomes 11 for bit 8, and 3
            // again at the next click. That holds as long as the callback runs once per change.
            all ^= bit;
        });
    }
}

// ---- Logging

void LoggingPage::build() {
    // Off serves both values: a level of -1 means no logging, and minutes of -1 mean no periodic
    // progress.
    constexpr int Off = -1, Informational = 4, Hourly = 60, MostMinutes = 100'000;
    Form form(*this);
    int& level = copy_.number(MessageId::KeyLogDetailLevel);
    int& minutes = copy_.number(MessageId::KeyLoggingFrequency);
    const bool usable = !PreferenceCopy::isFixed(MessageId::KeyLogDetailLevel);
    // The two check boxes have no preference of their own. Their state is derived from level and
    // minutes whenever the page is shown, so it follows changes made by the callbacks below.
    bind.onShow([this, &level, &minutes] {
        isOn_ = level != Off;
        isPeriodic_ = minutes >= 0;
    });
    bind(form.check("Enable &message logging"), isOn_).usable([usable] { return usable; }).changed([=, this, &level] {
        // Switching on starts at Informational, whatever level was set before it was switched off.
        level = isOn_ ? Informational : Off;
    });
    const auto isOn = [=, this] { return usable && isOn_; };
    bind(form.choice("Detail:", {{"&Severe errors", 1},
                                 {"&Errors and above", 2},
                                 {"&Warnings and above", 3},
                                 {"&Informational and above", Informational}}),
         level)
        .usable(isOn);
    bind(form.edit("Log &file name:"), copy_.text(MessageId::KeyLogFileName)).usable(isOn);
    bind(form.check("A&ppend logging information"), copy_.flag(MessageId::KeyLogFileAppend)).usable(isOn);
    const bool canBePeriodic = !PreferenceCopy::isFixed(MessageId::KeyLoggingFrequency);
    // Needs three things: a frequency that isn't fixed, logging switched on, and the Informational
    // level. Switching it on sets 60 minutes, switching it off -1.
    bind(form.check("Enable peri&odic progress logging"), isPeriodic_)
        .usable([=, this, &level] { return canBePeriodic && isOn_ && level >= Informational; })
        .changed([this, &minutes] { minutes = isPeriodic_ ? Hourly : Off; });
    // The range begins at -1 so that the field can hold the value for "off" while it is disabled.
    bind(form.number("Interval in mi&nutes:"), minutes).between(Off, MostMinutes).usable([=, this] {
        return canBePeriodic && isOn_ && isPeriodic_;
    });
    // Only with that detail there is any progress to be logged.
    bind.onChange([&level, &minutes] {
        if (level < Informational) minutes = Off;
    });
}

// ---- Viewer

void ViewerPreferencePage::build() {
    Form form(*this);
    addRow(form, {PreferenceRow::Check, "&Show data source viewer by default", MessageId::KeyDsPreviewShowByDefault});
    addRow(form,
           {PreferenceRow::Number, "Number of rows used as a sam&ple:", MessageId::KeyDsPreviewSampleSize, 10, 1000});
    const bool usable = !PreferenceCopy::isFixed(MessageId::KeyDsPreviewColumnWidthRule);
    // These numbers are themselves the stored values, so changing one would change the meaning of
    // preferences already saved.
    bind(form.choice("Width of columns:", {{"&Maximum of title and data widths", 49},
                                           {"Ma&ximum of the data widths", 33},
                                           {"&Average of the data widths", 34},
                                           {"&Width of the title", 17}}),
         copy_.number(MessageId::KeyDsPreviewColumnWidthRule))
        .usable([usable] { return usable; });
}

}  // namespace windows
