/*
 * Opens the program's one data source, moves through its rows and reads single values of the
 * current row. OpenDataSource closes what was open, gathers a SourceSpec from the query, opens it
 * in a child process or here, and last hands over the calculated columns. GetSourceRow then goes
 * from row to row, and slotOf turns a column into the place that the GetSlot functions read. They
 * share the session behind openSource(), so a place for a calculated column must be asked for
 * after opening.
 */
#include "builder/engine/sources/datasource.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <utility>

#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/expr/calculatedcolumns.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/engine/sources/processreader.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

// Codes of the internal error for a kind of source that can't be read, by what was asked.
enum ProgramErrorCode {
    OpenCode = 151,
    ReadCode,
    ShortCode,
    LongCode,
    DateCode,
    DateFormatCode,
    FloatCode,
    TextCode,
    CloseCode,
};

constexpr int ServiceDetailLevel = 2;

// Set by quotesChanged and cleared only by CloseDataSource; the bare close() at the start of
// OpenDataSource leaves it as it is.
bool changedQuotes = false;
struct {
    std::uint32_t lastSet = 0, limit = 0;
} testBuild;

// The source of a model that closes is closed, too, with the process that may read it.
const FamilyRow closing{{.stop = [] { openSource().close(); }}};

// Replaced only after a successful opening and kept when the source closes, so slotOf checks
// isOpen() before it uses a position in it.
std::vector<Ref<Column>> calculatedColumns;  // of the open source, in the order of their slots

// A column's value as calculations take it.
SlotPlace inputPlace(Ref<Column> column) {
    // Gives the full input scale, which the inputs of calculations keep; slotOf takes the column's
    // own scale off where that is due. Without a time array the stride is 0.
    const std::uint32_t width = ColumnSourceSize(column);
    return {.slot = static_cast<int>(ColumnOffset(column)),
            .width = width,
            .scale = ColumnInputScale(column),
            .stride = ColumnTimeArrayType(column) > TimeArray::Off ? width : 0,
            .format = ColumnFormat(column)};
}

// The reader of a value in the current row. Without an open source there is none.
std::optional<ColumnReader> readerAt(const SlotPlace& place, ProgramErrorCode code, Outcome& error, Status& status) {
    // Both results are reset first, so a caller who gets no reader finds Status::Null beside the
    // program error with its own code.
    error = MessageId::None;
    status = Status::Null;
    if (openSource().isOpen()) return ColumnReader(openSource(), place);
    error = ProgramError(code);
    return {};
}

// Must come after the value is read, as it goes by the status and replaces what the reader put
// into `error`.
void noteCalculationError(const ColumnReader& reader, Status status, Outcome& error) {
    if (reader.isCalculated() && status == Status::Error) error = MessageId::ColumnInputError;
}

template <class Integer>
Integer wholeNumber(const SlotPlace& place, ProgramErrorCode code, Outcome& error, Status& status) {
    const auto reader = readerAt(place, code, error, status);
    if (!reader) return 0;
    using Limits = std::numeric_limits<Integer>;
    const SourceSession& source = openSource();
    // The limits go along, such as -32768 to 32767 for std::int16_t, because the cast below would
    // silently change a number beyond them.
    const std::int64_t value = reader->integer(source.row(), source.element(), Limits::min(), Limits::max(), status);
    noteCalculationError(*reader, status, error);
    return static_cast<Integer>(value);
}

// Opens it by a child process when the query wants that, else here; also when the process can't.
Outcome openHere(const SourceSpec& spec, bool byProcess) {
    // Only success or the user's cancelling ends it here. After another failure of the process the
    // source is opened again in this program, and the error of that second try is the one
    // returned.
    if (byProcess && ProcessReader::serves(spec.kind)) {
        const Outcome error = openSource().open(spec, std::make_unique<ProcessReader>());
        if (error == MessageId::None || error == MessageId::Cancelled) return error;
    }
    return openAsking(spec.path, [&spec] { return openSource().open(spec, makeReader(spec.kind)); });
}

// The user sees that a database takes its time, and can stop it, also where no work is shown otherwise.
bool waitForDatabase(const std::function<bool()>& isReady) {
    constexpr int Unnoticed = 10;  // moments
    std::optional<ErrorBar> bar;
    for (int moments = 0; !isReady(); ++moments) {
        // Asked in one round only, when isReady has said no eleven times (moments 0 to 10). If
        // other progress is shown just then, no bar comes later. The optional removes the bar on
        // both ways out.
        if (moments == Unnoticed && !isProgressShown()) bar.emplace(MessageId::ReadingSourceData, 0);
        if (CheckAbortRequest()) return false;
    }
    return true;
}

}  // namespace

SourceSession& openSource() {
    static SourceSession source;
    return source;
}

Outcome openAsking(const std::string& path, const std::function<Outcome()>& open) {
    for (;;) {
        const Outcome error = open();
        if (error != MessageId::CannotOpenFile) return error;
        // Taken before the prompt, which may set errno anew. `open` in turn must leave errno as
        // its failing call set it.
        const int reason = errno;
        const Answer answer = promptForFileError(path);
        if (answer == Answer::Retry) continue;
        if (answer == Answer::Cancel) return MessageId::SilentCancel;
        return {MessageId::CannotOpenFile, path, Message_errno_Text(reason)};
    }
}

SourceSpec sourceSpec(std::string_view path, Ref<Query> query, RecordRows rows) {
    SourceSpec spec;
    spec.kind = QuerySourceType(query);
    spec.name = QueryGetName(query);
    spec.path = SetFullSourcePathName(path.empty() ? QueryGetPath(query) : std::string(path));
    spec.characters = QueryCharacterType(query);
    spec.separator = QueryFieldSeparator(query);
    spec.thousands = QueryThousandPoint(query);
    spec.decimalPoint = QueryDecimalPoint(query);
    if (rows == RecordRows::TimeArray) {
        spec.arraySize = QueryTimeArraySize(query);
        spec.arrayStartMonth = QueryTimeArrayStartMonth(query);
    }
    // Starts with a null column to get the first one. Calculated columns are left out, as no
    // reader delivers them. Offsets 0, 3 and 1 make `slots` 4, the highest plus one, and slotOf
    // counts calculated columns from there.
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        if (!ColumnExpVal(column)) {
            spec.columns.push_back({ColumnOffset(column), ColumnSourceSize(column)});
            spec.slots = std::max(spec.slots, ColumnOffset(column) + 1);
        }
    spec.columnsRange = QueryGetColumnsRange(query);
    spec.dataRange = QueryGetDataRange(query);
    spec.tell = [](const std::string& text) {
        AddServiceMessage(text);
        BatchLogFile_LogMessage(text, ServiceDetailLevel);
    };
    spec.wait = waitForDatabase;
    return spec;
}

Outcome OpenDataSource(std::string_view path, Ref<Query> query, Processes processes, RecordRows rows) {
    openSource().close();
    ResetServiceMessages();
    SourceSpec spec = sourceSpec(path, query, rows);
    if (spec.kind == SourceType::Package) return MessageId::CannotConnectToPackage;  // its service never told how
    if (!makeReader(spec.kind)) return ProgramError(OpenCode);
    TRY(addDatabase(query, spec));

    CalculatedColumns columns{calc::ColumnSet(calc::today()), {}};
    ColumnsOfSet ofSet;
    // Comes before the opening, so that an error in the calculated columns is reported without any
    // signing on.
    TRY(columnSetOf(query, columns.set, ofSet));
    const bool byProcess = processes == Processes::AsQuerySays && SourceMultiProcess(query);
    // The inner `spec` hides the outer one: a user who signs on anew changes it between tries, and
    // each try must open with what it is given.
    const Outcome error = openSigningOn(query, spec, [=](const SourceSpec& spec) { return openHere(spec, byProcess); });
    if (error != MessageId::None) return error;
    calculatedColumns = std::move(ofSet.calculated);
    if (calculatedColumns.empty()) return MessageId::None;
    for (Ref<Column> input : ofSet.inputs) columns.inputs.push_back(inputPlace(input));
    openSource().calculate(std::move(columns));
    return MessageId::None;
}

bool GetSourceRow(Ref<Query>, bool& newRecord, Outcome& error) {
    error = MessageId::None;
    if (openSource().isOpen()) return openSource().nextRow(newRecord, error);
    newRecord = false;
    error = ProgramError(ReadCode);
    return false;
}

// After setting 500 and unsetting, testBuildRows() gives 0 but GetTestBuildRecNumber() still 500.
// Setting 0 means no limit.
void SetTestBuildRecNumber(std::uint32_t rows) {
    testBuild = {rows, rows};
}
void UnSetTestBuildRecNumber() {
    testBuild.limit = 0;
}
std::uint32_t GetTestBuildRecNumber() {
    return testBuild.lastSet;
}
std::uint32_t testBuildRows() {
    return testBuild.limit;
}

void quotesChanged() {
    changedQuotes = true;
}

Outcome CloseDataSource(Ref<Query>) {
    if (!openSource().isOpen()) return ProgramError(CloseCode);
    const Outcome error = openSource().close();
    // The flag is cleared as it is read, so the message comes once however many values were
    // changed, also when closing gave an error.
    if (std::exchange(changedQuotes, false)) Message_PutMessage(MessageId::DoubleQuotesChanged);
    return error;
}

SlotPlace slotOf(Ref<Column> column) {
    if (!column) return {};
    SlotPlace place = inputPlace(column);
    // A database's numbers come with their decimals, which the column's scale only repeats.
    const SourceType kind = QuerySourceType(ColumnQuery(column));
    const bool hasDecimals = kind == SourceType::DataSource || kind == SourceType::KelvaneQuery;
    const bool isCalculated = static_cast<bool>(ColumnExpVal(column));
    // With an input scale of 3 and a scale of 2 this leaves 1, so 1.5 is read as 15. Plain columns
    // of the two database kinds keep 3, calculated ones lose their scale there too.
    if (isCalculated || !hasDecimals) place.scale -= static_cast<int>(ColumnScale(column));
    if (isCalculated) {
        const auto found = std::ranges::find(calculatedColumns, column);
        if (!openSource().isOpen() || found == calculatedColumns.end()) return {};
        // Calculated values lie behind the source's own slots: with 5 of those, the second
        // calculated column gets slot 6.
        place.slot = static_cast<int>(openSource().spec().slots) + static_cast<int>(found - calculatedColumns.begin());
    }
    return place;
}

std::int16_t GetSlotShort(const SlotPlace& place, Outcome& error, Status& status) {
    return wholeNumber<std::int16_t>(place, ShortCode, error, status);
}

std::int32_t GetSlotLong(const SlotPlace& place, Outcome& error, Status& status) {
    return wholeNumber<std::int32_t>(place, LongCode, error, status);
}

double GetSlotBigFloat(const SlotPlace& place, Outcome& error, Status& status) {
    const auto reader = readerAt(place, FloatCode, error, status);
    if (!reader) return 0;
    const double value = reader->number(status);
    noteCalculationError(*reader, status, error);
    return value;
}

std::uint32_t GetSlotDate(const SlotPlace& place, Outcome& error, Status& status) {
    // Refused before a reader is made, so such a format gives DateFormatCode even when no source
    // is open.
    if (place.format > DateInput::Y) {
        error = ProgramError(DateFormatCode);
        status = Status::Error;
        return 0;
    }
    const auto reader = readerAt(place, DateCode, error, status);
    if (!reader) return 0;
    const std::uint32_t date = reader->date(status, error);
    noteCalculationError(*reader, status, error);
    return date;
}

std::string GetSlotAsciiValue(const SlotPlace& place, Outcome& error, Status& status, bool& truncated,
                              std::size_t longest) {
    truncated = false;
    const auto reader = readerAt(place, TextCode, error, status);
    if (!reader) return {};
    const std::string_view text = reader->text(status);
    noteCalculationError(*reader, status, error);
    // `kept` is only a view, hence the copy on return. With `longest` 10 a text of 12 bytes is cut
    // and reported as truncated.
    const std::string_view kept = platform::cutAtCharacter(text, longest);
    truncated = kept.size() < text.size() || reader->trimmed(openSource().row(), openSource().element());
    return std::string(kept);
}

}  // namespace engine
