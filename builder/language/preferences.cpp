/*
 * Keeps the settings, from their standard values through files, environment and command line to
 * the struct the engine reads. The constructor fills a list of entries from a fixed table;
 * LoadPreferences then looks up each entry, takes in the regional values and fills the engine's
 * struct, in that order. Each entry carries the source of its value, which decides whether later
 * changes and writes are accepted. Access by id or key goes through a small proxy that also serves
 * keys outside the table, straight from files and environment. Values assigned after loading don't
 * reach the struct until UpdatePreferencesStruct runs again.
 */
#include "builder/language/preferences.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <variant>

#include "builder/language/installation.h"
#include "builder/language/messages.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/text/separators.h"
#include "platform/text/text.h"

namespace language {
namespace {

// Save passes over the Private rows; they are written when one is assigned by itself. Fixed rows
// begin with a source of their own, for which write does nothing.
enum Keeping { Saved, Private, Fixed };
// A value of its own for "nothing given", since 0 and -1 are ordinary numbers in this table.
constexpr std::int32_t NotSet = std::numeric_limits<std::int32_t>::min();

// A preference is a text or a number by its default. Colours are blue * 65536 + green * 256 + red. The order is that of
// loading and saving.
struct Row {
    MessageId id;
    Keeping keeping;
    // The type held here settles whether the entry is a text or a number: "0" in quotes is a text,
    // 0 a number, and whatever is stored in a number entry later goes through numberOf.
    std::variant<std::int32_t, const char*> standard;
};
// The constructor copies the rows in this order, and isStandard finds the standard again by the
// entry's index. So entries_ must not be sorted, thinned out or inserted into.
const Row Table[] = {
    {MessageId::KeyMdcDebugOn, Private, 0},
    {MessageId::KeyCubeSaveDirectory, Saved, ""},
    {MessageId::KeyLoggingFrequency, Saved, -1},
    {MessageId::KeyCenturyBreak, Private, 50},
    {MessageId::KeyDataWorkDirectory, Saved, ""},
    {MessageId::KeyModelWorkDirectory, Saved, ""},
    {MessageId::KeyWindowsSortRule, Saved, 0},
    {MessageId::KeyWindowsDateFormat, Saved, 0},
    {MessageId::KeyChildRatioThreshold, Saved, 35},
    {MessageId::KeyRowCheckMax, Saved, 600},
    {MessageId::KeySampleMax, Saved, 300},
    {MessageId::KeyDetachDataSource, Saved, 0},
    {MessageId::KeyLunarFiscalLabeling, Saved, 0},
    {MessageId::KeyAutoAutoDesign, Saved, 1},
    {MessageId::KeyDlgTitle, Saved, 3},
    {MessageId::KeyMaxTransactionNum, Saved, 500000},
    {MessageId::KeyEnableDrillThrough, Saved, 0},
    {MessageId::KeyLogDetailLevel, Saved, 4},
    {MessageId::KeyLogFileDirectory, Saved, ""},
    {MessageId::KeyLogFileName, Saved, ""},
    {MessageId::KeyLogFileAppend, Saved, 0},
    {MessageId::KeySourceCharacterSet, Saved, 3},
    {MessageId::KeyIncMsgDisable, Saved, 1},
    {MessageId::KeyWorkFileMaxSize, Saved, 2000000000},
    {MessageId::KeyWorkFileCompress, Saved, 0},
    {MessageId::KeyPartitionSizeOverride, Saved, 0},
    {MessageId::KeyAutoPartitionOff, Saved, 0},
    {MessageId::KeyAutoEdit, Saved, 0},
    {MessageId::KeyDiagDefClrChng, Private, ""},
    {MessageId::KeyWinForGndClr, Saved, 0},
    {MessageId::KeyWinBacGndClr, Saved, 16777215},
    {MessageId::KeyLevelSClr, Saved, 12632256},
    {MessageId::KeyLevelRClr, Saved, 16777088},
    {MessageId::KeyCatSClr, Saved, 65280},
    {MessageId::KeyCatRClr, Saved, 12632256},
    {MessageId::KeyLineClr, Saved, 8421504},
    {MessageId::KeyMapLiteClr, Saved, 8454143},
    {MessageId::KeyMapDarkClr, Saved, 0x5BDAFF},
    {MessageId::KeyMapContstClr, Saved, 255},
    {MessageId::KeyMapAllocClr, Saved, 0xAEFFAE},
    {MessageId::KeyDiagScaleFont, Saved, 0},
    {MessageId::KeyDiagFont, Saved, ""},
    {MessageId::KeyDiagFontWeight, Saved, 0},
    {MessageId::KeyDiagFontCharset, Saved, 0},
    {MessageId::KeyModelPrivateHeap, Private, 1},
    {MessageId::SavedFirstWord, Private, 0},
    {MessageId::KeyModelSaveDirectory, Saved, ""},
    {MessageId::KeyFilenameVariables, Private, 0},
    {MessageId::KeyMaximize, Private, 1},
    {MessageId::KeyXOffset, Private, NotSet},
    {MessageId::KeyYOffset, Private, NotSet},
    {MessageId::KeyWidth, Private, NotSet},
    {MessageId::KeyHeight, Private, NotSet},
    {MessageId::KeyDataSourceDirectory, Saved, ""},
    {MessageId::KeyDatDebugOn, Private, 0},
    {MessageId::KeyMDLVerbOutput, Private, 0},
    {MessageId::KeyVerbOutput, Private, 0},
    {MessageId::KeyVerbOutput, Private, 0},
    {MessageId::KeyServerVerbOutput, Private, 0},
    {MessageId::KeyWorkFileOutput, Private, 0},
    {MessageId::KeyObjectIdOutput, Private, 1},
    {MessageId::KeyWarningLevel, Private, 0},
    {MessageId::KeyKeepDataFiles, Private, ""},
    {MessageId::KeyLoaderInterval, Private, ""},
    {MessageId::KeyLoaderTimeOut, Private, ""},
    {MessageId::KeyLoaderFileSize, Private, ""},
    {MessageId::KeyMeasureThreshold, Private, 10},
    {MessageId::KeyThreshold, Private, 5},
    {MessageId::KeyWtCandidate, Private, 10},
    {MessageId::KeyWtDecimal, Private, 10},
    {MessageId::KeyWtDecimal2, Private, 10},
    {MessageId::KeyWtNegative, Private, 20},
    {MessageId::KeyWtMeasure, Private, 200},
    {MessageId::KeyWtQualifier, Private, -100},
    {MessageId::KeyPatfile, Private, "loomwright.pat"},
    {MessageId::KeyIDate, Private, 0},
    {MessageId::KeyMetaChars, Private, "0"},
    {MessageId::KeySdecimal, Private, "."},
    {MessageId::KeySThousand, Private, ","},
    {MessageId::KeySlist, Private, ";"},
    {MessageId::KeySCurrency, Private, "$"},
    {MessageId::KeyLANGNAME, Private, "enu"},
    {MessageId::KeyDiagFontItalic, Saved, 0},
    {MessageId::KeyPatternPath, Private, "patpath"},
    {MessageId::KeyILdate, Private, 0},
    {MessageId::KeySdateSeparator, Private, ""},
    {MessageId::KeySShortDate, Private, ""},
    {MessageId::KeySLongDate, Private, ""},
    {MessageId::KeySMonDecimalSep, Private, "."},
    {MessageId::KeySMonThousandSep, Private, ","},
    {MessageId::KeySQLView, Fixed, 0},
    {MessageId::KeyQCAuto, Fixed, 0},
    {MessageId::KeyFullAnimation, Saved, 1},
    {MessageId::KeyMultiFileCubeThreshold, Saved, 0},
    {MessageId::KeyIntroductionOn, Saved, 1},
    {MessageId::KeyDsPreviewShowByDefault, Saved, 0},
    {MessageId::KeyDsPreviewSampleSize, Saved, 100},
    {MessageId::KeyDsPreviewColumnWidthRule, Saved, 34},
    {MessageId::KeyFlarelAutoDesign, Private, 1},
    {MessageId::KeyHaltOnSecurityError, Private, 0},
    {MessageId::KeyOrderCategoriesByDefault, Saved, 0},
    {MessageId::KeyWorkFileSortBufferSize, Saved, 8000000},
    {MessageId::KeyWorkCountOn, Saved, 0},
    {MessageId::KeyDumpCSVPath, Saved, ""},
    {MessageId::KeyEnablePCOptimizer, Saved, 0},
};

// Names of the regional values, by the preferences that take them.
constexpr struct {
    // Each id here needs a row in Table too, since UpdateLocaleFromOs uses the result of its
    // search without checking for the end.
    MessageId id;
    const char* name;
    bool fromHost;  // the host's locale is asked first
} LocaleRows[] = {
    {MessageId::KeyIDate, "iDate", false},
    {MessageId::KeyILdate, "iLDate", false},
    {MessageId::KeySdecimal, "SDecimal", true},
    {MessageId::KeySdateSeparator, "SDate", true},
    {MessageId::KeySThousand, "SThousand", true},
    {MessageId::KeySMonDecimalSep, "SMonDecimalSep", true},
    {MessageId::KeySMonThousandSep, "SMonThousandSep", true},
    {MessageId::KeySlist, "SList", true},
    {MessageId::KeySCurrency, "SCurrency", true},
    {MessageId::KeyLANGNAME, "sLanguage", false},
    {MessageId::KeySShortDate, "SShortDate", true},
    {MessageId::KeySLongDate, "SLongDate", true},
};

std::int32_t numberOf(std::string_view text) {
    // The copy gives strtol the closing zero that a string_view needn't have. Reading stops at the
    // first character that isn't part of the number: "35x" gives 35, and a text without a number
    // gives 0.
    return static_cast<std::int32_t>(std::strtol(std::string(text).c_str(), nullptr, 10));
}

std::string withSeparator(std::string path) {
    EnsureTrailingSeparator(path);
    return path;
}

PrefStruct& engineValues() {
    // Runs once, at the first call; later calls return the same struct. All six folders stand for
    // the temporary one until UpdatePreferencesStruct fills in the real ones.
    static PrefStruct values = [] {
        PrefStruct first;
        const std::string temporary = withSeparator(platform::temporaryFolder());
        first.modelSaveDirectory = first.dataWorkDirectories = first.modelWorkDirectory = first.temporaryDirectory =
            first.dataOutputDirectory = first.dataSourceDirectory = temporary;
        return first;
    }();
    return values;
}

}  // namespace

// The pointer stays good for the whole run. UpdatePreferencesStruct changes the values behind it
// in place, so a holder sees the new ones without asking again.
PrefStruct* GetPrefStructPtr() {
    return &engineValues();
}

// Made at the first call with the standard values; the files don't reach the entries before
// LoadPreferences.
LwUiPreferences& GetMainPreferences() {
    static LwUiPreferences preferences;
    return preferences;
}

LwUiPreferences::LwUiPreferences() {
    for (const Row& row : Table) {
        const auto* text = std::get_if<const char*>(&row.standard);
        entries_.push_back({row.id, text != nullptr, row.keeping == Private, text ? *text : "",
                            text ? 0 : std::get<std::int32_t>(row.standard),
                            row.keeping == Fixed ? PreferenceSource::Fixed : PreferenceSource::Default});
    }
}

// With check, a bare name is looked for in the home folder and then where IniFile puts it, and a
// file that isn't there is refused. Without check the name is taken as it is, so a file that
// doesn't exist yet can be listed. The order of calls counts: LoadEntry takes the first file that
// has a key, and write uses the first file alone.
bool LwUiPreferences::AddIniFileEntry(const std::string& name, bool check) {
    std::string file = name;
    if (check && platform::splitPath(name).folder.empty()) {
        const auto variable = [](MessageId id) {
            const char* value = std::getenv(LoadStringT(id).c_str());
            return std::string(value ? value : "");
        };
        std::string home = variable(MessageId::KeyHomeDrive) + variable(MessageId::KeyHomePath);
        // HOME counts only when the drive and path variables together give nothing.
        if (const char* unixHome = std::getenv("HOME"); home.empty() && unixHome) home = unixHome;
        file = platform::joinPath(home, name);
        if (!FileExists(file)) file = platform::IniFile(name).path();
    }
    if (check && !FileExists(file)) return false;
    // A file already listed keeps its place, so LoadPreferences can run again without listing its
    // two files twice.
    if (std::ranges::find(files_, file) == files_.end()) files_.push_back(file);
    return true;
}

// Leaves value alone when the key is found nowhere. An environment variable named like the key
// beats all files, even when it is empty.
PreferenceSource LwUiPreferences::LoadEntry(const std::string& key, std::string& value) const {
    PreferenceSource source = PreferenceSource::Default;
    for (const std::string& file : files_) {
        const auto found = platform::IniFile(file).get(LoadStringT(MessageId::SettingsSection), key);
        if (!found) continue;
        value = *found;
        source = PreferenceSource::IniFile;
        break;
    }
    if (const char* variable = std::getenv(key.c_str())) {
        value = variable;
        source = PreferenceSource::Environment;
    }
    return source;
}

void LwUiPreferences::LoadPreferences() {
    // Files added before this call stay ahead of these two, both for reading and as the target of
    // writes.
    AddIniFileEntry(GetLoomwrightIniFileName(), false);
    AddIniFileEntry(GetRenditionIniFileName(), false);
    for (Entry& entry : entries_) {
        std::string value;
        const PreferenceSource source = LoadEntry(LoadStringT(entry.id), value);
        // LoadEntry doesn't know the command line, so an entry from there keeps its source and, as
        // the comparison below then fails, its value. An entry that is found nowhere, or found
        // empty, also keeps the value it had, which in a fresh object is the standard.
        if (entry.source != PreferenceSource::CommandLine) entry.source = source;
        if (entry.source == source && source != PreferenceSource::Default && !value.empty()) store(entry, value);
    }
    // Comes after the loop so that a regional value replaces one from a file, and before the
    // struct is filled because GetYMDformat reads KeyIDate.
    UpdateLocaleFromOs();
    UpdatePreferencesStruct();
}

void LwUiPreferences::UpdateLocaleFromOs() {
    for (const auto& row : LocaleRows) {
        // The host is asked only for the rows marked so, and only if locale_ is set. Where it
        // gives nothing, the platform's value is taken.
        std::optional<std::string> value = row.fromHost && locale_ ? locale_(row.name) : std::nullopt;
        if (!value) value = platform::localeValue(row.name);
        if (value) set(*std::ranges::find(entries_, row.id, &Entry::id), *value);
    }
}

void LwUiPreferences::store(Entry& entry, std::string_view value) {
    if (entry.isText)
        entry.text = value;
    else
        entry.number = numberOf(value);
}

// The order of PreferenceSource matters here: a value whose source ranks above IniFile can't be
// replaced. An accepted value counts as coming from a file, whoever set it, unless the caller
// changes the source afterwards, as AddFromCommandLine and OverridePreference do.
bool LwUiPreferences::set(Entry& entry, std::string_view value) {
    if (entry.source > PreferenceSource::IniFile) return false;
    store(entry, value);
    entry.source = PreferenceSource::IniFile;
    return true;
}

std::string LwUiPreferences::textOf(const Entry& entry) {
    return entry.isText ? entry.text : std::to_string(entry.number);
}

// Compares with the name each id has in the text table, upper and lower case apart, and gives the
// index into entries_ or -1.
int LwUiPreferences::find(std::string_view key) const {
    for (std::size_t i = 0; i < entries_.size(); ++i)
        if (LoadStringT(entries_[i].id) == key) return static_cast<int>(i);
    return -1;
}

// An id outside the table gets the index -1 but keeps its key, so the result can still read and
// write the files by name.
LwUiPreferences::Selected LwUiPreferences::operator[](MessageId id) {
    const auto entry = std::ranges::find(entries_, id, &Entry::id);
    return {*this, entry == entries_.end() ? -1 : static_cast<int>(entry - entries_.begin()), LoadStringT(id)};
}
LwUiPreferences::Selected LwUiPreferences::operator[](std::string_view key) {
    return {*this, find(key), std::string(key)};
}

std::string LwUiPreferences::Selected::text() const {
    if (entry_ >= 0) return textOf(all_.entries_[static_cast<std::size_t>(entry_)]);
    std::string value;
    // Looked up afresh at each call. A key found nowhere gives an empty text, and thus the number
    // 0.
    all_.LoadEntry(key_, value);
    return value;
}
std::int32_t LwUiPreferences::Selected::number() const {
    return numberOf(text());
}

void LwUiPreferences::Selected::operator=(std::string_view value) {
    Entry* entry = entry_ < 0 ? nullptr : &all_.entries_[static_cast<std::size_t>(entry_)];
    if (entry) all_.set(*entry, value);
    // Writes what the entry holds after set, not what was passed in: "12x" for a number entry is
    // stored and written as 12, and when set refuses, the old value is handed on.
    all_.write(entry, key_, entry ? textOf(*entry) : value);
}
void LwUiPreferences::Selected::operator=(std::int32_t value) {
    *this = std::string_view(std::to_string(value));
}

bool LwUiPreferences::Selected::isStandard() const {
    if (entry_ < 0) return false;
    const Entry& entry = all_.entries_[static_cast<std::size_t>(entry_)];
    const auto& standard = Table[entry_].standard;
    const auto* text = std::get_if<const char*>(&standard);
    return text ? entry.text == *text : entry.number == std::get<std::int32_t>(standard);
}

PreferenceSource LwUiPreferences::Selected::GetModifable() const {
    return entry_ < 0 ? PreferenceSource::Default : all_.entries_[static_cast<std::size_t>(entry_)].source;
}
// Changes no value, only how set and write treat the entry from then on.
void LwUiPreferences::Selected::SetModifable(PreferenceSource source) {
    if (entry_ >= 0) all_.entries_[static_cast<std::size_t>(entry_)].source = source;
}

// A file that can't be written leaves the value for this run only.
void LwUiPreferences::write(const Entry* entry, const std::string& key, std::string_view value) {
    if (files_.empty() || key.empty()) return;
    if (entry && entry->source == PreferenceSource::Fixed) return;
    // Keeps a value whose source ranks above IniFile out of the file. Private entries are exempt,
    // and a key without an entry skips both source checks. The file written below is also the
    // first that LoadEntry asks, so the new value is the one found there next time.
    if (entry && !entry->isPrivate && entry->source > PreferenceSource::IniFile) return;
    (void)platform::IniFile(files_.front()).set(LoadStringT(MessageId::SettingsSection), key, value);
}

bool LwUiPreferences::Save() {
    // A single accepted value from the command line turns saving off for the whole object, and the
    // caller still gets true.
    if (fromCommandLine_) return true;
    for (const Entry& entry : entries_)
        if (!entry.isPrivate) write(&entry, LoadStringT(entry.id), textOf(entry));
    return true;
}

bool LwUiPreferences::AddFromCommandLine(std::string_view key, std::string_view value) {
    // An id without a text has an empty name, so an empty key would find its entry; it is turned
    // away first.
    const int found = key.empty() ? -1 : find(key);
    if (found < 0 || !set(entries_[static_cast<std::size_t>(found)], value)) return false;
    // set has just marked the entry as IniFile. This mark is what LoadPreferences looks for so as
    // not to overwrite the value, so arguments can be taken in before loading.
    entries_[static_cast<std::size_t>(found)].source = PreferenceSource::CommandLine;
    return fromCommandLine_ = true;
}

bool LwUiPreferences::OverridePreference(MessageId id, std::string_view value, PreferenceSource source) {
    const auto entry = std::ranges::find(entries_, id, &Entry::id);
    if (entry == entries_.end()) return false;
    set(*entry, value);
    // With Default as the source, the entry keeps the mark it has after set.
    if (source != PreferenceSource::Default) entry->source = source;
    return true;
}

char LwUiPreferences::first(MessageId id) {
    return platform::plainSign((*this)[id].text()).sign;
}

// KeyWindowsDateFormat 0, the standard, gives 1 whatever KeyIDate holds. Otherwise KeyIDate 0
// gives 4, 1 gives 3 and any other number 2.
int LwUiPreferences::GetYMDformat() {
    if ((*this)[MessageId::KeyWindowsDateFormat].number() == 0) return 1;
    const int order = (*this)[MessageId::KeyIDate].number();
    return order == 0 ? 4 : order == 1 ? 3 : 2;
}

// Read from the file at each call and not held as an entry, so Save and the command line have no
// part in it. Any number but 1 counts as 2.
int LwUiPreferences::GetPrefShowScope() const {
    return platform::IniFile(GetLoomwrightIniFileName()).number("MDBrowser", "ShowScope", 1) == 1 ? 1 : 2;
}

int LwUiPreferences::GetWindowSnapRange() const {
    const auto range = platform::IniFile(GetLoomwrightIniFileName()).number("Options", "WindowSnapRange", 20);
    // Limited above only: 250 gives 100, while -5 stays -5. The comparison is made in 64 bits,
    // before the cast to int, so a large number can't wrap first.
    return static_cast<int>(std::min<std::int64_t>(range, 100));
}

void LwUiPreferences::SetDateFormat(const std::string& key, std::string_view format) {
    // Without an entry, write skips its source checks. If the key does belong to an entry, the
    // value in memory doesn't change.
    write(nullptr, key, "<" + std::string(format) + ">");
}

std::string LwUiPreferences::GetDateFormatA(const std::string& key) const {
    std::string format;
    LoadEntry(key, format);
    // The size comes first because front and back need a text that isn't empty. "<d.M.>" gives
    // "d.M."; a text without both brackets, as an environment variable may hold, comes back
    // unchanged.
    if (format.size() >= 2 && format.front() == '<' && format.back() == '>') return format.substr(1, format.size() - 2);
    return format;
}

// Needs both separators: without locale_, or when either side gives none, the text comes back as
// it was. With "," from the host and "." from the system, toSystem looks for "," and puts ".";
// otherwise the two change places.
std::string LwUiPreferences::FixupDecimalSeparator(std::string text, bool toSystem) const {
    std::string from = locale_ ? locale_("SDecimal").value_or("") : "",
                to = platform::localeValue("sDecimal").value_or("");
    if (from.empty() || to.empty()) return text;
    if (!toSystem) std::swap(from, to);
    LwGMString result(std::move(text));
    if (from != to) result.FindReplace(from, to);
    return result.str();
}

// The first of the preferences that names a directory, else that of the user's data.
std::string LwUiPreferences::directory(std::initializer_list<MessageId> keys) {
    for (MessageId key : keys)
        if (const std::string path = (*this)[key].text(); !path.empty()) return path;
    return GetLocalRenditionDataPath(true);
}

namespace {

// What the engine takes as it is.
constexpr struct {
    // A further number reaches the engine with a row here and one in Table. Nothing is limited on
    // this way; the two sizes that need limits are handled by themselves in
    // UpdatePreferencesStruct.
    int PrefStruct::*field;
    MessageId key;
} NumberFields[] = {
    {&PrefStruct::incrementalMessages, MessageId::KeyIncMsgDisable},
    {&PrefStruct::lunarFiscalLabeling, MessageId::KeyLunarFiscalLabeling},
    {&PrefStruct::progressLogMinutes, MessageId::KeyLoggingFrequency},
    {&PrefStruct::fileNameVariables, MessageId::KeyFilenameVariables},
    {&PrefStruct::workFileCompress, MessageId::KeyWorkFileCompress},
    {&PrefStruct::partitionSizeOverride, MessageId::KeyPartitionSizeOverride},
    {&PrefStruct::autoPartitionOff, MessageId::KeyAutoPartitionOff},
    {&PrefStruct::localOptimizer, MessageId::KeyEnablePCOptimizer},
    {&PrefStruct::multiFileCubeThreshold, MessageId::KeyMultiFileCubeThreshold},
    {&PrefStruct::childRatioThreshold, MessageId::KeyChildRatioThreshold},
    {&PrefStruct::maxTransactionNumber, MessageId::KeyMaxTransactionNum},
    {&PrefStruct::windowsSortRule, MessageId::KeyWindowsSortRule},
    {&PrefStruct::sampleMax, MessageId::KeySampleMax},
    {&PrefStruct::rowCheckMax, MessageId::KeyRowCheckMax},
    {&PrefStruct::measureThreshold, MessageId::KeyMeasureThreshold},
    {&PrefStruct::threshold, MessageId::KeyThreshold},
    {&PrefStruct::candidateWeight, MessageId::KeyWtCandidate},
    {&PrefStruct::decimalWeight, MessageId::KeyWtDecimal},
    {&PrefStruct::decimal2Weight, MessageId::KeyWtDecimal2},
    {&PrefStruct::negativeWeight, MessageId::KeyWtNegative},
    {&PrefStruct::measureWeight, MessageId::KeyWtMeasure},
    {&PrefStruct::qualifierWeight, MessageId::KeyWtQualifier},
    {&PrefStruct::detachDataSource, MessageId::KeyDetachDataSource},
    {&PrefStruct::haltOnSecurityError, MessageId::KeyHaltOnSecurityError},
    {&PrefStruct::logDetailLevel, MessageId::KeyLogDetailLevel},
    {&PrefStruct::logFileAppend, MessageId::KeyLogFileAppend},
    {&PrefStruct::cubeWriterTrace, MessageId::KeyMdcDebugOn},
    {&PrefStruct::dataTrace, MessageId::KeyDatDebugOn},
    {&PrefStruct::modelTextTrace, MessageId::KeyMDLVerbOutput},
    {&PrefStruct::modelTextVerbose, MessageId::KeyVerbOutput},
    {&PrefStruct::serverTextVerbose, MessageId::KeyServerVerbOutput},
    {&PrefStruct::workFileTrace, MessageId::KeyWorkFileOutput},
    {&PrefStruct::uniqueIdOutput, MessageId::KeyObjectIdOutput},
    {&PrefStruct::warningLevel, MessageId::KeyWarningLevel},
    {&PrefStruct::centuryBreak, MessageId::KeyCenturyBreak},
    {&PrefStruct::orderCategoriesByDefault, MessageId::KeyOrderCategoriesByDefault},
    {&PrefStruct::workCount, MessageId::KeyWorkCountOn},
};

// A list of folders, each with its separator.
std::string foldersIn(const LwGMString& list) {
    std::string folders;
    for (int i = 0; i < list.GetFieldCount(';'); ++i) {
        LwGMString path = list.GetField(';', i);
        path.TrimRight();
        if (path.IsEmpty()) continue;
        if (!folders.empty()) folders += ';';
        folders += withSeparator(path.str());
    }
    return folders;
}

}  // namespace

void LwUiPreferences::UpdatePreferencesStruct() {
    PrefStruct& to = engineValues();
    for (const auto& row : NumberFields) to.*row.field = (*this)[row.key].number();

    const auto sortBuffer = static_cast<std::uint32_t>((*this)[MessageId::KeyWorkFileSortBufferSize].number());
    // 0 asks for the standard size, and other numbers are brought into the range. A negative one
    // has become a huge unsigned number by now and ends at the upper limit: -1 gives 65,000,000,
    // while 1 gives 512,000.
    to.workFileSortBufferSize = sortBuffer == 0 ? 8'000'000 : std::clamp(sortBuffer, 512'000u, 65'000'000u);
    const auto maxSize = static_cast<std::uint32_t>((*this)[MessageId::KeyWorkFileMaxSize].number());
    // 0 is no special case here and gives 10,000,000. The standard of 2,000,000,000 lies above the
    // limit, so an untouched entry gives 1,500,000,000.
    to.workFileMaxSize = std::clamp(maxSize, 10'000'000u, 1'500'000'000u);
    // Puts the limited sizes back into the entries, so that they and the engine agree. Where set
    // refuses because the source ranks above IniFile, the engine still has the limited size and
    // the entry keeps its own. Both ids must be in Table, as the search isn't checked.
    const auto writeBack = [this](MessageId id, std::uint32_t value) {
        set(*std::ranges::find(entries_, id, &Entry::id), std::to_string(value));
    };
    writeBack(MessageId::KeyWorkFileSortBufferSize, to.workFileSortBufferSize);
    writeBack(MessageId::KeyWorkFileMaxSize, to.workFileMaxSize);

    to.patternFile = (*this)[MessageId::KeyPatfile].text();
    std::string patterns;
    // KeyPatternPath holds not the path but the name of another key, "patpath" as standard, which
    // is looked up in files and environment. If that gives nothing, the path is put together from
    // patternFile, which must be set by then.
    LoadEntry((*this)[MessageId::KeyPatternPath].text(), patterns);
    to.patternPath = patterns.empty() ? GetLoomwrightFullPath(true) + to.patternFile : patterns;
    to.metaCharacters = (*this)[MessageId::KeyMetaChars].text();
    to.dateOrder = GetYMDformat();
    to.decimalPoint = GetWinDecimalPoint();
    to.listSeparator = GetListSeparator();
    to.thousandsSeparator = GetWinThousandSep();
    to.moneyDecimalPoint = GetWinMonDecimalPoint();
    to.moneyThousandsSeparator = GetWinMonThousandSep();
    to.logFileName = (*this)[MessageId::KeyLogFileName].text();
    to.logFileDirectory = (*this)[MessageId::KeyLogFileDirectory].text();
    to.dumpCsvPath = (*this)[MessageId::KeyDumpCSVPath].text();

    // Must be set before the work folders below, which fall back on it.
    to.temporaryDirectory = withSeparator(platform::temporaryFolder());
    to.modelSaveDirectory = withSeparator(directory({MessageId::KeyModelSaveDirectory}));
    to.dataOutputDirectory =
        withSeparator(directory({MessageId::KeyCubeSaveDirectory, MessageId::KeyModelSaveDirectory}));
    to.dataSourceDirectory = withSeparator(directory({MessageId::KeyDataSourceDirectory}));
    // A setting of blanks isn't empty to directory and comes back as if it named a folder.
    // Trimming uncovers it, and the temporary folder is used.
    const std::string work(
        platform::trim(directory({MessageId::KeyModelWorkDirectory, MessageId::KeyModelSaveDirectory})));
    to.modelWorkDirectory = work.empty() ? to.temporaryDirectory : withSeparator(work);

    // This is a list of folders, so it doesn't go through directory, and its fallback is the
    // temporary folder instead of the user's data.
    to.dataWorkDirectories = foldersIn((*this)[MessageId::KeyDataWorkDirectory].text());
    if (to.dataWorkDirectories.empty()) to.dataWorkDirectories = to.temporaryDirectory;
}

}  // namespace language
