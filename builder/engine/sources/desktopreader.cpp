/*
 * Reads desktop databases and spreadsheets through a driver chosen by the kind of source. The
 * table Kinds says for each kind which driver serves it, how it is opened and which messages its
 * failures give. DesktopReader opens a source, describes its fields and fills blocks row by row,
 * with driver_ and ended_ carrying the state between calls. Apart from the reader, dataRanges and
 * sheetNames open a file with a driver of their own just to list names. Failures go through
 * AdoErrorToMessage, which needs the driver while it still exists.
 */
#include "builder/engine/sources/desktopreader.h"

#include <algorithm>
#include <cstring>

#include "builder/engine/session/message.h"

namespace engine {
namespace {

enum ProgramErrorCode { KindCode = 151, ErrorCode = 261 };

// Only ByTable is told apart below: it passes the data range on opening and lets dataRanges list
// names. Crosstabs are recognized by their kind instead.
enum class Opens : std::uint8_t { ByFile, ByTable, AsCrosstab };

struct KindRow {
    SourceType kind;
    tables::DriverType driver;
    Opens opens;
    MessageId cannotOpen, noDriver;
};
// A kind needs a row here and a place in `readers` below; with the latter alone, open() ends with
// KindCode.
constexpr KindRow Kinds[] = {
    {SourceType::Access, tables::Access, Opens::ByTable, MessageId::CannotOpenAccess, MessageId::CannotOpenAccess},
    {SourceType::AccessQuery, tables::AccessQuery, Opens::ByTable, MessageId::CannotOpenAccess,
     MessageId::CannotOpenAccess},
    {SourceType::DBase, tables::DBase, Opens::ByFile, MessageId::CannotOpenDbase, MessageId::CannotOpenDbaseNoDriver},
    {SourceType::Clipper, tables::DBase, Opens::ByFile, MessageId::CannotOpenDbase, MessageId::CannotOpenDbaseNoDriver},
    {SourceType::FoxPro, tables::FoxPro, Opens::ByFile, MessageId::CannotOpenDbase, MessageId::CannotOpenDbaseNoDriver},
    {SourceType::Paradox, tables::Paradox, Opens::ByFile, MessageId::CannotOpenParadox,
     MessageId::CannotOpenParadoxNoDriver},
    {SourceType::LotusCrosstab, tables::LotusCrosstab, Opens::AsCrosstab, MessageId::CannotOpenSpreadsheet,
     MessageId::CannotOpenSpreadsheetNoDriver},
    {SourceType::ExcelCrosstab, tables::ExcelCrosstab, Opens::AsCrosstab, MessageId::CannotOpenSpreadsheet,
     MessageId::CannotOpenSpreadsheetNoDriver},
    {SourceType::LotusDatabase, tables::LotusDatabase, Opens::ByTable, MessageId::CannotOpenSpreadsheet,
     MessageId::CannotOpenSpreadsheetNoDriver},
    {SourceType::ExcelDatabase, tables::ExcelDatabase, Opens::ByTable, MessageId::CannotOpenSpreadsheet,
     MessageId::CannotOpenSpreadsheetNoDriver},
};
const KindRow* rowOf(SourceType kind) {
    const auto row = std::ranges::find(Kinds, kind, &KindRow::kind);
    return row == std::end(Kinds) ? nullptr : row;
}

const ReaderRow readers({SourceType::Access, SourceType::AccessQuery, SourceType::DBase, SourceType::Clipper,
                         SourceType::FoxPro, SourceType::Paradox, SourceType::LotusCrosstab, SourceType::ExcelCrosstab,
                         SourceType::LotusDatabase, SourceType::ExcelDatabase},
                        [] { return std::make_unique<DesktopReader>(); });

std::string driverText(LwAdoDriver* driver) {
    // Zeroed, so that the text is empty if the driver writes none; AdoErrorToMessage then puts a
    // general one in its place.
    char text[tables::NameSize] = {};
    HandleDaoException(driver, text, sizeof text);
    return text;
}

// Relies on the order of SourceType: a kind inserted between these two would count as a
// spreadsheet.
bool isSpreadsheet(SourceType kind) {
    return kind >= SourceType::LotusCrosstab && kind <= SourceType::ExcelDatabase;
}
bool isCrosstab(SourceType kind) {
    return kind == SourceType::LotusCrosstab || kind == SourceType::ExcelCrosstab;
}
// So "Sheet1$" is a whole sheet and "Sales" a named range.
bool isSheetName(const std::string& name) {
    return name.find_first_of("$:#") != name.npos;
}

// Of a spreadsheet the names of whole sheets, or all others.
void listNames(LwAdoDriver* driver, SourceType kind, bool sheets, std::vector<std::string>& names) {
    const std::int32_t count = GetTableCountFromDatabase(driver);
    for (std::int32_t i = 0; i < count; ++i) {
        char name[tables::NameSize];
        GetTableInfoFromDatabase(driver, name, i);
        // For kinds other than spreadsheets the left side is false, so they give all their names
        // when `sheets` is false and none when it is true. Empty names are skipped.
        if (*name && (isSpreadsheet(kind) && isSheetName(name)) == sheets) names.emplace_back(name);
    }
}

Outcome listRanges(LwAdoDriver* driver, SourceType kind, const std::string& path, std::vector<std::string>& names) {
    if (GetTableCountFromDatabase(driver) < 0) return AdoErrorToMessage(driver, DesktopError::CannotOpen, kind, path);
    listNames(driver, kind, false, names);
    // Judged by the whole vector, so the caller must pass it empty. An Access database without
    // tables is no error, a spreadsheet without ranges is.
    const bool hasNone = isSpreadsheet(kind) && names.empty();
    return hasNone ? AdoErrorToMessage(driver, DesktopError::NoRanges, kind, path) : MessageId::None;
}

}  // namespace

DesktopDriver makeDriver(SourceType kind) {
    const KindRow* const row = rowOf(kind);
    return DesktopDriver(row ? DoDAOInitialize(row->driver) : nullptr);
}

Outcome AdoErrorToMessage(LwAdoDriver* driver, DesktopError error, SourceType kind, const std::string& path) {
    constexpr std::pair<DesktopError, MessageId> Messages[] = {
        {DesktopError::NoRanges, MessageId::SpreadsheetWithoutRanges},
        {DesktopError::RangeNotFound, MessageId::SpreadsheetRangeNotFound},
        {DesktopError::NamesRangeInvalid, MessageId::SpreadsheetNamesRangeInvalid},
        {DesktopError::RangesDiffer, MessageId::SpreadsheetRangesDiffer},
        {DesktopError::RangeInvalid, MessageId::SpreadsheetRangeInvalid},
        {DesktopError::MixesTables, MessageId::SpreadsheetMixesTables},
        {DesktopError::ManyTables, MessageId::SpreadsheetManyTables},
        {DesktopError::ColumnNotFound, MessageId::SpreadsheetColumnNotFound},
        {DesktopError::TooManySheets, MessageId::SpreadsheetTooManySheets},
        {DesktopError::OneRange, MessageId::CrosstabWithOneRange},
    };
    // These errors explain themselves and go back without path or driver text. CannotOpen and
    // NoDriver aren't in the list and get both below.
    for (const auto& [code, message] : Messages)
        if (code == error) return message;
    const KindRow* const row = rowOf(kind);
    if (!row) return ProgramError(ErrorCode);
    std::string text = driverText(driver);
    if (text.empty()) text = language::Message(MessageId::FileDataCorrupted).text;
    return {error == DesktopError::NoDriver ? row->noDriver : row->cannotOpen, path, text};
}

Outcome DesktopReader::open(const SourceSpec& spec) {
    close();
    kind_ = spec.kind;
    path_ = spec.path;
    const KindRow* const row = rowOf(kind_);
    if (!row) return ProgramError(KindCode);
    driver_ = makeDriver(kind_);
    // All opening functions of a kind of opening are one.
    const std::int32_t result = row->opens == Opens::ByTable
                                    ? OpenDataSourceAccessDAO(driver_.get(), path_.c_str(), spec.dataRange.c_str())
                                    : OpenDataSourceXtabDAO(driver_.get(), path_.c_str());
    if (result != 0) {
        // The message must be made before close(), which gives up the driver that holds its text.
        const Outcome error = AdoErrorToMessage(driver_.get(), DesktopError::CannotOpen, kind_, path_);
        close();
        return error;
    }
    // For a crosstab this counts ranges instead of fields, which is why describe() wants at least
    // two.
    columns_ = isCrosstab(kind_) ? GetRealNumTables(driver_.get()) : GetTableFieldCount(driver_.get());
    return MessageId::None;
}

Outcome DesktopReader::describe(std::vector<FieldDescription>& fields) {
    if (isCrosstab(kind_) && columns_ < 2) {
        const DesktopError error = columns_ == 1 ? DesktopError::OneRange : DesktopError::NoRanges;
        return AdoErrorToMessage(driver_.get(), error, kind_, path_);
    }
    // Checked before the loop, so that on an error `fields` stays as it was.
    if (GetNumRecordsTable(driver_.get()) <= 0)
        return AdoErrorToMessage(driver_.get(), DesktopError::RangeInvalid, kind_, path_);
    for (std::int32_t i = 0; i < columns_; ++i) {
        char name[tables::NameSize] = {};
        GetTableFieldName(driver_.get(), name, i);
        // The match is exact, so a crosstab field named "dates" keeps the default class.
        constexpr std::string_view Dates[] = {"Dates", "DATES", "Years", "YEARS"};
        const bool isDate = isCrosstab(kind_) && std::ranges::find(Dates, name) != std::end(Dates);
        FieldDescription& field = fields.emplace_back();
        field.name = name;
        field.offset = static_cast<std::uint32_t>(i);
        field.dataClass = isDate ? DataClass::Date : DataClass::Default;
    }
    return MessageId::None;
}

Field DesktopReader::field(RowBlock& block, std::int32_t column, std::uint32_t longestText) {
    char text[tables::NameSize];
    std::int32_t status = 0, isText = 0, truncated = 0;
    // Tried as a number first. Only an empty field that isn't text ends as an empty Field;
    // whatever else fails as a number is fetched again as text.
    const double number = GetRecordsetFieldFloatValue(driver_.get(), text, column, &status, &isText);
    if (status == tables::FieldOk) return Field::ofReal(number);
    if (!isText && status == tables::FieldNull) return {};
    buffer_.resize(longestText);  // a text, or a date that is none: whoever reads it as a date hears of it
    GetRecordsetFieldAsciiValue(driver_.get(), buffer_.data(), static_cast<std::int32_t>(longestText), column,
                                &truncated);
    // Through c_str() the text ends at its first zero byte; the whole buffer_ would always be
    // `longestText` long. The next text field overwrites the buffer, so block.keep has to come
    // first.
    Field field = Field::of(block.keep(std::string_view(buffer_.c_str())));
    field.trimmed = truncated != 0;
    return field;
}

Outcome DesktopReader::next(RowBlock& block, RowLimits limits) {
    constexpr std::size_t MostFields = 1 << 20;  // of a block, as a spreadsheet can have thousands in each row
    block.clear();
    std::size_t fieldCount = 0;
    // The number of fields is checked between rows, so a row is never split and the last one may
    // go over the limit. With 16384 fields a row, a block ends after 64 rows. Without a driver the
    // block stays empty and no error is given.
    while (driver_ && !ended_ && block.rows() < limits.rows && fieldCount < MostFields) {
        std::int32_t status = 0;
        ended_ = MoveToNextDAORecordRow(driver_.get(), &status) != 0;
        if (status == tables::RowFailed) {
            // A further call then gives an empty block and doesn't move the driver again. Rows
            // read before the failure remain in the block.
            ended_ = true;
            return Outcome(MessageId::DataSourceReadError, driverText(driver_.get()));
        }
        if (ended_) break;
        // Asked anew for each row and not taken from columns_, since rows may be filled to
        // different lengths.
        const std::int32_t filled = GetFilledFieldCount(driver_.get());
        Field* const fields = block.room(static_cast<std::size_t>(filled));
        for (std::int32_t i = 0; i < filled; ++i) fields[i] = field(block, i, limits.text);
        block.endRow(static_cast<std::size_t>(filled));
        fieldCount += static_cast<std::size_t>(filled);
    }
    return MessageId::None;
}

Outcome DesktopReader::close() {
    // The source is closed before its driver is released. Without a driver only the counters are
    // reset, so open() can call this first and again after a failure.
    if (driver_) CloseDataSourceDAO(driver_.get());
    driver_.reset();
    columns_ = 0;
    ended_ = false;
    return MessageId::None;
}

Outcome dataRanges(const std::string& path, SourceType kind, std::vector<std::string>& names) {
    const KindRow* const row = rowOf(kind);
    // Kinds that aren't opened by table have no ranges to choose from: no error, and `names` stays
    // untouched.
    if (!row || row->opens != Opens::ByTable) return MessageId::None;
    const DesktopDriver driver = makeDriver(kind);
    if (OpenDatabaseForMetaData(driver.get(), path.c_str()) != 0)
        return AdoErrorToMessage(driver.get(), DesktopError::CannotOpen, kind, path);
    // The outcome is kept while the database is closed, because listRanges may still need the
    // driver for its message.
    const Outcome error = listRanges(driver.get(), kind, path, names);
    CloseDatabaseForMetaData(driver.get());
    return error;
}

std::vector<std::string> sheetNames(const std::string& path, SourceType kind) {
    std::vector<std::string> names;
    const DesktopDriver driver = isSpreadsheet(kind) ? makeDriver(kind) : nullptr;
    // A file that can't be opened gives an empty list, just like a kind that isn't a spreadsheet;
    // the caller can't tell them apart.
    if (!driver || OpenDatabaseForMetaData(driver.get(), path.c_str()) != 0) return names;
    listNames(driver.get(), kind, true, names);
    CloseDatabaseForMetaData(driver.get());
    return names;
}

}  // namespace engine
