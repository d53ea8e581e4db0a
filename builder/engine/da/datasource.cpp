/*
 * Opens, steps through and closes the one source session that all callers share, and reads typed
 * values from its current row. Opening turns the query into a source spec, picks a reader by the
 * kind of source and hands both to the session. The slot functions then go through readerAt and
 * read at the row and element where the last GetSourceRow left the session. So the order is open,
 * get a row, read slots, close; without an open source, reading and closing give an internal
 * error.
 */
#include "builder/engine/da/datasource.h"

#include <limits>
#include <utility>

#include "builder/engine/da/processreader.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "platform/text/text.h"

namespace engine {
namespace {

// Codes of the internal error for a kind of source that can't be read, by what was asked.
enum ProgramErrorCode {
    // The codes count up from 151 in this order, so ReadCode is 152 and CloseCode 159; a new one
    // in the middle would renumber those behind it.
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

// Stays set until CloseDataSource closes an open source, so many changed quotes give a single
// message.
bool changedQuotes = false;

// The reader of a value in the current row. Without an open source there is none.
std::optional<ColumnReader> readerAt(const SlotPlace& place, ProgramErrorCode code, MessageId& error, Status& status) {
    // Both results are set before the check: a caller that gets no reader sees status Null
    // together with the error.
    error = MessageId::None;
    status = Status::Null;
    if (openSource().isOpen()) return ColumnReader(openSource(), place);
    error = ProgramError(code);
    return {};
}

// The range of Integer goes to the reader, for 16 bits -32768 to 32767, since the cast itself
// checks nothing.
template <class Integer>
Integer wholeNumber(const SlotPlace& place, ProgramErrorCode code, MessageId& error, Status& status) {
    const auto reader = readerAt(place, code, error, status);
    using Limits = std::numeric_limits<Integer>;
    return reader ? static_cast<Integer>(reader->integer(openSource().row(), openSource().element(), Limits::min(),
                                                         Limits::max(), status))
                  : Integer{};
}

}  // namespace

// Made at the first call and kept until the program ends; opening a source therefore ends the one
// that another caller had open.
SourceSession& openSource() {
    static SourceSession source;
    return source;
}

// Tries again for as long as the user answers Retry. Only CannotOpenFile leads to the question;
// other results, success among them, go straight back.
MessageId openAsking(const std::string& path, const std::function<MessageId()>& open) {
    for (;;) {
        const MessageId error = open();
        if (error != MessageId::CannotOpenFile) return error;
        // Taken before the prompt, because calls made there may overwrite errno.
        const int reason = errno;
        const Answer answer = promptForFileError(path);
        if (answer == Answer::Retry) continue;
        language::Message_SetSubstitutionParameters(path, Message_errno_Text(reason));
        return answer == Answer::Cancel ? MessageId::SilentCancel : MessageId::CannotOpenFile;
    }
}

// An empty path stands for the query's own. The array fields keep their defaults unless the rows
// are read as time arrays.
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
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        if (!ColumnExpVal(column)) {
            // Slots is one more than the highest offset, not a count of columns: offsets 0, 2 and
            // 5 give 6.
            spec.columns.push_back({ColumnOffset(column), ColumnSourceSize(column)});
            spec.slots = std::max(spec.slots, ColumnOffset(column) + 1);
        }
    spec.columnsRange = QueryGetColumnsRange(query);
    spec.dataRange = QueryGetDataRange(query);
    return spec;
}

MessageId OpenDataSource(std::string_view path, Ref<Query> query, Processes processes, RecordRows rows) {
    openSource().close();
    const SourceSpec spec = sourceSpec(path, query, rows);
    // This reader is dropped at once; it only shows that the kind has one, so that the user is not
    // asked about a file that no reader could take.
    if (!makeReader(spec.kind)) return ProgramError(OpenCode);
    // A failure of the process reader is not reported. Control falls through to reading in this
    // process, where an error leads to the question or is returned.
    if (processes == Processes::AsQuerySays && SourceMultiProcess(query) && ProcessReader::serves(spec.kind) &&
        openSource().open(spec, std::make_unique<ProcessReader>()) == MessageId::None)
        return MessageId::None;
    // Each try needs a new reader, because the session takes ownership and destroys it when
    // opening fails.
    return openAsking(spec.path, [&spec] { return openSource().open(spec, makeReader(spec.kind)); });
}

bool GetSourceRow(Ref<Query>, bool& newRecord, MessageId& error) {
    // Needed because nextRow sets the error only when it fetches a new block.
    error = MessageId::None;
    if (openSource().isOpen()) return openSource().nextRow(newRecord, error);
    newRecord = false;
    error = ProgramError(ReadCode);
    return false;
}

void quotesChanged() {
    changedQuotes = true;
}

MessageId CloseDataSource(Ref<Query>) {
    if (!openSource().isOpen()) return ProgramError(CloseCode);
    const MessageId error = openSource().close();
    // The exchange reads and resets the mark in one step, so the next source starts without it.
    if (std::exchange(changedQuotes, false)) Message_PutMessage(MessageId::DoubleQuotesChanged);
    return error;
}

SlotPlace slotOf(Ref<Column> column) {
    if (!column) return {};
    const std::uint32_t width = ColumnSourceSize(column);
    // A database's numbers come with their decimals, which the column's scale only repeats.
    const SourceType kind = QuerySourceType(ColumnQuery(column));
    const bool hasDecimals = kind == SourceType::DataSource || kind == SourceType::KelvaneQuery;
    // With an input scale of 3 and a column scale of 2 the place gets 1, but 3 where the numbers
    // come with their decimals.
    return {.slot = static_cast<int>(ColumnOffset(column)),
            .width = width,
            .scale = ColumnInputScale(column) - (hasDecimals ? 0 : static_cast<int>(ColumnScale(column))),
            .stride = ColumnTimeArrayType(column) > TimeArray::Off ? width : 0,
            .format = ColumnFormat(column)};
}

std::int16_t GetSlotShort(const SlotPlace& place, MessageId& error, Status& status) {
    return wholeNumber<std::int16_t>(place, ShortCode, error, status);
}

std::int32_t GetSlotLong(const SlotPlace& place, MessageId& error, Status& status) {
    return wholeNumber<std::int32_t>(place, LongCode, error, status);
}

double GetSlotBigFloat(const SlotPlace& place, MessageId& error, Status& status) {
    const auto reader = readerAt(place, FloatCode, error, status);
    return reader ? reader->number(status) : 0;
}

std::uint32_t GetSlotDate(const SlotPlace& place, MessageId& error, Status& status) {
    // Checked before the source is looked at, so a wrong format gives this error and status Error
    // even when nothing is open.
    if (place.format > DateInput::Y) {
        error = ProgramError(DateFormatCode);
        status = Status::Error;
        return 0;
    }
    const auto reader = readerAt(place, DateCode, error, status);
    return reader ? reader->date(status, error) : 0;
}

std::string GetSlotAsciiValue(const SlotPlace& place, MessageId& error, Status& status, bool& truncated,
                              std::size_t longest) {
    truncated = false;
    const auto reader = readerAt(place, TextCode, error, status);
    if (!reader) return {};
    const std::string_view text = reader->text(status);
    const std::string_view kept = platform::cutAtCharacter(text, longest);
    // A text counts as truncated when it was cut to `longest` here, or when the reader says that
    // it had been trimmed before.
    truncated = kept.size() < text.size() || reader->trimmed(openSource().row(), openSource().element());
    return std::string(kept);
}

}  // namespace engine
