/*
 * Reads a data source through a separate process, with requests and rows passing over two pipes.
 * open() starts the process, exchanges greetings and describes the source; takeOver() may then
 * hand it calculated columns; next() fetches blocks until one comes back empty, and close() ends
 * the process. The methods share one request record, which is sent whole each time, so a field
 * keeps its value until something sets it again. While the pipe waits it calls waitsOn(), whose
 * flags decide how a broken exchange is reported and how the process is ended.
 */
#include "builder/engine/sources/processreader.h"

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <clocale>
#include <csignal>

#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/databasesource.h"
#include "builder/engine/sources/read/columnlist.h"
#include "builder/engine/sources/read/packedrows.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr int DetailLevel = 2;
// Used twice in closing: as the longest silence that stopRows accepts, and as the time terminate
// gives the process to end by itself.
constexpr std::chrono::milliseconds TimeToEnd{2000};

// The program for a kind of source; empty when there is none.
std::string programFor(SourceType kind) {
    if (kind != SourceType::KelvaneQuery) return language::GetLoomwrightFullPath(true) + "loomda";
    return language::GetPrivateProfileStringT(language::LoadStringT(MessageId::SettingsSection), "LoomDAB", "",
                                              language::GetLoomwrightIniFileName());
}

// Owns the four ends of two pipes, in each of which [0] is read and [1] is written. Both are
// close-on-exec, so a started program inherits only the ends that spawn() keeps open for it. Ends
// not handed over by take() are closed by the destructor.
class TwoPipes {
  public:
    TwoPipes() { ready_ = pipe2(toEngine_.data(), O_CLOEXEC) == 0 && pipe2(toProcess_.data(), O_CLOEXEC) == 0; }
    ~TwoPipes() {
        for (const int end : {toEngine_[0], toEngine_[1], toProcess_[0], toProcess_[1]})
            if (end >= 0) ::close(end);
    }
    bool ready() const { return ready_; }
    int processInput() const { return toProcess_[0]; }
    int processOutput() const { return toEngine_[1]; }
    void take(std::optional<Pipe>& pipe) {
        // The exchange with -1 gives ownership of these two ends to the Pipe, so the destructor
        // passes over them.
        pipe.emplace(std::exchange(toEngine_[0], -1), std::exchange(toProcess_[1], -1));
    }

  private:
    std::array<int, 2> toEngine_ = {-1, -1}, toProcess_ = {-1, -1};
    bool ready_ = false;
};

// Starts the program with its own two ends of the pipes; -1 when it can't be started.
pid_t spawn(const std::string& program, const TwoPipes& pipes) {
    // These strings must outlive posix_spawn, since `words` only points into them. The descriptor
    // numbers can be passed as text because the ends keep the same numbers in the new process.
    std::string arguments[] = {program, "/r=" + std::to_string(pipes.processInput()),
                               "/w=" + std::to_string(pipes.processOutput()),
                               "/l=\"" + std::string(std::setlocale(LC_MESSAGES, nullptr)) + "\""};
    // One element more than there are arguments: it stays null and marks the end of the list.
    std::array<char*, std::size(arguments) + 1> words{};
    for (std::size_t i = 0; i < std::size(arguments); ++i) words[i] = arguments[i].data();

    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // For posix_spawn, duplicating a descriptor onto itself clears its close-on-exec flag, so the
    // new process keeps these two ends while the engine's ends close.
    for (const int end : {pipes.processInput(), pipes.processOutput()})
        posix_spawn_file_actions_adddup2(&files, end, end);  // so that it stays open there
    pid_t process = -1;
    if (posix_spawn(&process, program.c_str(), &files, nullptr, words.data(), environ) != 0) process = -1;
    posix_spawn_file_actions_destroy(&files);
    return process;
}

// Whether no row of a database can have more text than packed rows hold.
bool fitsPipe(const std::vector<FieldDescription>& fields) {
    constexpr std::uint32_t LongestNumber = 400;
    std::size_t bytes = 0;
    for (const FieldDescription& field : fields) {
        const bool isText = fieldKind(field.sqlType) == FieldKind::Text;
        // Width 0 gives no limit, so it counts as the longest text. Dividing here, and not
        // multiplying the width, keeps a huge width from overflowing before it is compared.
        const bool isLong = field.width == 0 || field.width > LongestText / LongestCharacter;
        bytes += !isText ? LongestNumber : isLong ? LongestText : field.width * LongestCharacter;
    }
    return bytes <= LongestRow;
}

}  // namespace

bool ProcessReader::serves(SourceType kind) {
    return kind == SourceType::DelimitedWithNames || kind == SourceType::Delimited || isDatabase(kind);
}

// ---- Requests

bool ProcessReader::waitsOn(std::chrono::milliseconds silence) {
    cancelled_ = CheckAbortRequest();
    givenUp_ = cancelled_ || (!waitsForDatabase_ && silence >= patience_);
    return !givenUp_;
}

// A cancel comes first, since it breaks the exchange too and would otherwise look like a fault of
// the pipe. The pipe's own reason is used when it has one, else the general text that the process
// ended.
Outcome ProcessReader::brokenPipe(MessageId message) {
    if (cancelled_) return MessageId::Cancelled;
    const bool hasReason = pipe_ && !pipe_->failure().empty();
    return {message, hasReason ? pipe_->failure() : language::LoadStringT(MessageId::SourceProcessEnded)};
}

Outcome ProcessReader::messageOf(std::int32_t status) const {
    constexpr struct {
        LoomDAStatus status;
        MessageId message;
    } Messages[] = {
        {LoomDAStatus::OutOfMemory, MessageId::OutOfMemory},
        {LoomDAStatus::NotInitialized, MessageId::SqlServicesNotInitialized},
        {LoomDAStatus::LoginInvalid, MessageId::LoginInvalid},
        {LoomDAStatus::CannotReadDatabase, MessageId::CannotReadDatabaseOfFile},
        {LoomDAStatus::ProcedureParameters, MessageId::ProcedureParametersNotSupported},
        {LoomDAStatus::NoColumns, MessageId::DatabaseHasNoColumns},
        {LoomDAStatus::CannotReadSource, MessageId::CannotReadDataSource},
        {LoomDAStatus::HasBlobs, MessageId::QueryDefinitionHasBlobs},
        {LoomDAStatus::DatabaseReadFailed, MessageId::DatabaseReadFailed},
        {LoomDAStatus::InvalidRecord, MessageId::PipeRecordInvalid},
        {LoomDAStatus::PipeWriteFailed, MessageId::PipeWriteFailed},
    };
    if (status == 0) return MessageId::None;
    // Only this kind has its status translated, and the number may be either a LoomDAStatus or
    // already a MessageId. For the other kinds a status other than 0 gives the one general
    // message.
    if (spec_.kind == SourceType::KelvaneQuery)
        for (const auto& row : Messages)
            if (status == static_cast<std::int32_t>(row.status) || status == static_cast<std::int32_t>(row.message))
                return {row.message, spec_.name, spec_.path};
    return MessageId::DaServerReadFailed;
}

// A reply is a part of exactly four bytes with the status, optionally a part with text lines, and
// then the end of the message. A different shape counts as a broken pipe.
Outcome ProcessReader::readReply() {
    Pipe::Bytes part;
    std::int32_t status = 0;
    if (pipe_->read(part) != Pipe::Part::Data || part.size() != sizeof status)
        return brokenPipe(MessageId::PipeReadFailed);
    std::memcpy(&status, part.data(), sizeof status);
    const Pipe::Part second = pipe_->read(part);
    if (second == Pipe::Part::Data) {
        // The text stops at its first zero, if it has one. `lines` points into `part`, so it must
        // be used up before the next read overwrites that buffer.
        std::string_view lines(part.data(), strnlen(part.data(), part.size()));
        while (!lines.empty()) {
            const std::string_view line = lines.substr(0, lines.find('\n'));
            AddServiceMessage(std::string(line));
            BatchLogFile_LogMessage(line, DetailLevel);
            // The min covers a last line without a line feed: for "a\nb" the first round removes 2
            // characters, and the second removes 1 where 2 would be too many.
            lines.remove_prefix(std::min(line.size() + 1, lines.size()));
        }
    }
    if (second == Pipe::Part::Failed || (second == Pipe::Part::Data && pipe_->read(part) != Pipe::Part::End))
        return brokenPipe(MessageId::PipeReadFailed);
    return messageOf(status);
}

Outcome ProcessReader::request(LoomDACommand command, std::string_view extra) {
    if (!pipe_) return brokenPipe(MessageId::PipeReadFailed);
    request_.command = command;
    // Stays set until the next request, so the blocks read after StreamRows from a database have
    // no time limit either.
    waitsForDatabase_ =
        isDatabase(spec_.kind) && (command == LoomDACommand::Open || command == LoomDACommand::StreamRows);
    const bool sent = pipe_->send(bytesOf(request_)) && (extra.empty() || pipe_->send(extra)) && pipe_->endMessage();
    return sent ? readReply() : brokenPipe(MessageId::PipeWriteFailed);
}

// ---- Opening

Outcome ProcessReader::start() {
    const std::string program = programFor(spec_.kind);
    // On return the destructor closes the process's two ends on this side. If they stayed open
    // here, the engine would not see the end of the pipe when the process dies.
    TwoPipes pipes;
    if (!program.empty() && pipes.ready()) process_ = spawn(program, pipes);
    if (process_ < 0) return MessageId::PipeNotInitialized;
    pipes.take(pipe_);
    pipe_->waitWhile([this](std::chrono::milliseconds silence) { return waitsOn(silence); });
    return MessageId::None;
}

// Ends a process that is still running, then starts anew. After a failure nothing is left running
// and there is no pipe, so a later request fails at once.
Outcome ProcessReader::open(const SourceSpec& spec) {
    terminate();
    spec_ = spec;
    stream_ = Stream::NotBegun;
    blocks_ = 0;
    waitsForDatabase_ = cancelled_ = givenUp_ = false;
    Outcome error = start();
    Pipe::Bytes answer;
    if (error == MessageId::None) {
        // Both ends in this process are closed by now, so a process that dies is noticed.
        const bool greeted = pipe_->sendMessage(Greeting) && pipe_->readMessage(answer) &&
                             std::string_view(answer.data(), answer.size()) == GreetingReply;
        error = greeted ? openSource() : cancelled_ ? MessageId::Cancelled : MessageId::PipeNotInitialized;
    }
    if (error != MessageId::None) terminate();
    return error;
}

namespace {

// What a database is asked, by whom, and his user classes, each text with a zero at its end.
std::string databaseTexts(const SourceSpec& spec) {
    std::string texts = spec.sql + '\0' + spec.userName + '\0';
    for (std::string_view rest = spec.userClasses; !rest.empty();) {
        const std::string_view name = rest.substr(0, rest.find(';'));
        texts.append(name).push_back('\0');
        rest.remove_prefix(std::min(name.size() + 1, rest.size()));
    }
    return texts + '\0';
}

}  // namespace

Outcome ProcessReader::openSource() {
    request_ = {};
    // A log file name that doesn't fit is replaced by an empty one; unlike the source's name
    // below, it doesn't stop the opening.
    if (!setField(request_.logFile, GetBatchLogFileName())) setField(request_.logFile, "");
    request_.logLevel = GetBatchLogDetailLevel();
    request_.kind = spec_.kind;
    request_.characters = spec_.characters;
    request_.separator = spec_.separator;
    request_.thousands = spec_.thousands;
    request_.decimalPoint = spec_.decimalPoint;
    request_.arraySize = static_cast<std::int32_t>(spec_.arraySize);
    request_.arrayStartMonth = static_cast<std::int32_t>(spec_.arrayStartMonth);
    request_.centuryBreak = language::GetPrefStructPtr()->centuryBreak;
    request_.sourceSlots = static_cast<std::uint16_t>(spec_.slots);
    request_.isolationLevel = spec_.isolationLevel;
    if (!setField(request_.source, spec_.kind == SourceType::KelvaneQuery ? spec_.name : spec_.path))
        return MessageId::PipeNotInitialized;  // too long for the process
    TRY(request(LoomDACommand::Start));
    for (const SourceSpec::Connection& connection : spec_.connections) TRY(addConnection(connection));
    if (!isDatabase(spec_.kind)) return request(LoomDACommand::Open);
    TRY(request(LoomDACommand::Open, databaseTexts(spec_)));
    // A database is described straight away for two reasons: next() needs the kinds of its fields
    // to unpack rows, and a row that could be too long for the pipe must be refused before reading
    // begins.
    std::vector<FieldDescription> fields;
    TRY(describe(fields));
    return fitsPipe(fields) ? MessageId::None : MessageId::PipeNotInitialized;
}

Outcome ProcessReader::addConnection(const SourceSpec::Connection& connection) {
    ++request_.connection;
    const bool fits = setField(request_.connectionName, connection.name) &&
                      setField(request_.connectionType, connection.type) &&
                      setField(request_.connectionText, connection.text);
    const Outcome error = fits ? request(LoomDACommand::AddConnection) : MessageId::PipeNotInitialized;
    // The record is sent again with later requests, so the text is wiped to keep it out of them,
    // even after a failure. explicit_bzero is used because the compiler may not drop it as a
    // useless store.
    explicit_bzero(request_.connectionText, sizeof request_.connectionText);
    return error;
}

// Two replies frame the list: request() reads the one to the command, then comes one part for each
// column, and the reply after the end says whether the listing succeeded.
Outcome ProcessReader::describe(std::vector<FieldDescription>& fields) {
    TRY(request(LoomDACommand::ListColumns));
    kinds_.clear();
    Pipe::Bytes part;
    Pipe::Part kind;
    while ((kind = pipe_->read(part)) == Pipe::Part::Data) {
        auto field = unpackDescription(part);
        if (!field) return MessageId::PipeRecordInvalid;
        if (isDatabase(spec_.kind)) kinds_.push_back(fieldKind(field->sqlType));
        fields.push_back(std::move(*field));
    }
    return kind == Pipe::Part::End ? readReply() : brokenPipe(MessageId::PipeReadFailed);
}

// ---- Calculated columns

namespace {

std::uint8_t valueKind(calc::ValueType type) {
    return type == calc::ValueType::Text ? TextValue : type == calc::ValueType::Date ? DateValue : NumberValue;
}
std::int32_t valueSize(std::uint8_t kind) {
    constexpr std::int32_t TextSize = 4003;  // with its length and a zero
    return kind == TextValue ? TextSize : kind == DateValue ? 4 : 8;
}

}  // namespace

Outcome ProcessReader::defineColumn(const SlotPlace& place, calc::ValueType type) {
    request_.valueKind = valueKind(type);
    request_.valueSize = valueSize(request_.valueKind);
    request_.slot = static_cast<std::int16_t>(place.slot);
    request_.width = static_cast<std::int16_t>(place.width);
    request_.scale = static_cast<std::int16_t>(place.scale);
    request_.dateInput = static_cast<std::int16_t>(place.format);
    request_.stride = static_cast<std::int32_t>(place.stride);
    request_.storage = ColumnStorage::Float64;
    // Both fields are cleared explicitly because an earlier definition of a calculated column may
    // have left them set.
    request_.calculated = 0;
    request_.programSize = 0;
    return request(LoomDACommand::DefineColumn);
}

Outcome ProcessReader::defineColumn(const calc::ColumnSet& columns, std::size_t index) {
    const std::uint16_t column = calc::ColumnSet::calculatedColumn(index);
    // Kept in a local until request() returns, because the request sends the bytes from a view
    // into it.
    const std::vector<std::byte> program = columns.program(column).save();
    request_.valueKind = valueKind(columns.type(column));
    request_.valueSize = valueSize(request_.valueKind);
    request_.calculated = 1;
    request_.programSize = static_cast<std::int32_t>(program.size());
    request_.index = static_cast<std::uint16_t>(index);
    return request(LoomDACommand::DefineColumn, {reinterpret_cast<const char*>(program.data()), program.size()});
}

// Hands the calculation to the process: first the input columns, then the calculated ones,
// stopping at the first error. False means that the caller has to calculate for itself.
bool ProcessReader::takeOver(CalculatedColumns& columns) {
    if (spec_.kind == SourceType::KelvaneQuery) return false;
    Outcome error = MessageId::None;
    for (std::size_t i = 0; i < columns.inputs.size() && error == MessageId::None; ++i)
        error = defineColumn(columns.inputs[i], columns.set.inputs()[i]);
    for (std::size_t i = 0; i < columns.set.calculatedCount() && error == MessageId::None; ++i)
        error = defineColumn(columns.set, i);
    // From here on readBlock expects a part with values after each part with rows.
    calculates_ = error == MessageId::None;
    // Passes a copy, since open() assigns its argument to spec_.
    if (!calculates_) open(SourceSpec(spec_));  // a process that has heard of no columns; without one next() fails
    return calculates_;
}

// Unpacks the values that came with the last block, so it belongs between one next() and the
// following one. A row has arraySize sets of values: 100 rows with an arraySize of 12 give 1200.
Outcome ProcessReader::results(CalculatedColumns& columns) {
    const bool good = columns.set.unpack(std::as_bytes(std::span(values_)), rowCount_ * spec_.arraySize);
    return good ? MessageId::None : MessageId::PipeRecordInvalid;
}

// ---- Rows

// Says how to go on when the process waits for that.
Outcome ProcessReader::endBlock(LoomDAControl control) {
    // The first three blocks pass without a word; the fourth sends the control and starts the
    // count again. next() and stopRows() share the count, so it still agrees with the process when
    // reading is broken off midway.
    if (++blocks_ < BlocksWithoutControl) return MessageId::None;
    blocks_ = 0;
    return pipe_->sendMessage(bytesOf(control)) ? MessageId::None : brokenPipe(MessageId::PipeReadFailed);
}

// The next block, or the end of the rows.
Outcome ProcessReader::readBlock() {
    const Pipe::Part part = pipe_->read(rows_);
    if (part == Pipe::Part::End) {
        stream_ = Stream::Ended;
        // After the last block comes one more reply, which tells whether the reading ended well or
        // failed on the way.
        return readReply();
    }
    const bool complete = part == Pipe::Part::Data && (!calculates_ || pipe_->read(values_) == Pipe::Part::Data);
    return complete ? MessageId::None : brokenPipe(MessageId::PipeReadFailed);
}

// Gives the next block; an empty one without an error means the end. The first call sends
// StreamRows. An error is reported once and ends the process, and later calls then answer as they
// do at the end of the rows, so the caller must heed it when it comes.
Outcome ProcessReader::next(RowBlock& block, RowLimits) {
    block.clear();
    if (stream_ == Stream::Ended) return MessageId::None;
    Outcome error = MessageId::None;
    if (stream_ == Stream::NotBegun) error = request(LoomDACommand::StreamRows);
    if (error == MessageId::None) {
        stream_ = Stream::Running;
        error = readBlock();
    }
    // Checked again because readBlock may just have met the end, when there is nothing to unpack
    // and no control to send.
    if (error == MessageId::None && stream_ == Stream::Running) {
        if (!unpackRows(rows_, kinds_, block)) error = MessageId::PipeRecordInvalid;
        if (error == MessageId::None) error = endBlock(LoomDAControl::Continue);
    }
    rowCount_ = block.rows();
    if (error != MessageId::None) {
        block.clear();
        stream_ = Stream::Ended;
        terminate();
    }
    return error;
}

// ---- Closing

// The process listens after every fourth block only. One that still waits for its database hears nothing, and need not
// be waited for.
Outcome ProcessReader::stopRows() {
    // Replaces waitsOn, so from here silence has a limit for databases too and a cancel is no
    // longer asked for.
    pipe_->waitWhile([this](std::chrono::milliseconds silence) { return !(givenUp_ = silence >= TimeToEnd); });
    Outcome error = MessageId::None;
    // Blocks already under way must be read and dropped, or the replies to the requests below
    // would be mistaken for rows. Reading goes on until the process has heard Stop and ended the
    // stream.
    while (stream_ == Stream::Running && error == MessageId::None) {
        error = readBlock();
        if (stream_ == Stream::Running && error == MessageId::None) error = endBlock(LoomDAControl::Stop);
    }
    if (error == MessageId::None) error = request(LoomDACommand::Close);
    if (error == MessageId::None) request(LoomDACommand::Quit);
    // Running out of time while closing isn't an error for the caller; terminate() then deals with
    // the process.
    return givenUp_ ? MessageId::None : error;
}

Outcome ProcessReader::close() {
    Outcome error = MessageId::None;
    if (pipe_) error = stopRows();
    terminate();
    return error;
}

// May be called repeatedly: without a process it does nothing more. A process that fell silent is
// killed at once unless it serves a database; the others get up to 2000 ms to end after the pipe
// is closed.
void ProcessReader::terminate() {
    calculates_ = false;
    if (process_ < 0) return;
    // A database has to hear that nobody waits for it any more.
    const bool listens = pipe_ && (!givenUp_ || isDatabase(spec_.kind));
    if (!listens || !pipe_->closeAndWait(TimeToEnd.count())) kill(process_, SIGKILL);
    pipe_.reset();
    // Collects the ended process so that it doesn't remain as a zombie, and tries again when a
    // signal interrupts the wait. The kill above has to come first, because after this the number
    // may belong to another process.
    while (waitpid(process_, nullptr, 0) < 0 && errno == EINTR) {
    }
    process_ = -1;
}

}  // namespace engine
