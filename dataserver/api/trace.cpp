/*
 * Turns API calls into lines of text and writes them to a log file. The constructor reads the
 * settings and opens the file; an empty file handle is what marks the trace as off, from the start
 * or after a failed write. The show() functions append the arguments to a string, which a Call
 * keeps together with its start time. Call::end() adds name, connection and outcome and hands the
 * line to note(), the one place that writes. Secrets have to be starred while the text is built,
 * because note() writes what it gets.
 */
#include "dataserver/api/trace.h"

#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cstring>
#include <ctime>

#include "dataserver/util/configuration.h"
#include "dataserver/util/sourcetype.h"
#include "platform/cipher/cipher.h"
#include "platform/paths/paths.h"
#include "platform/stream/stream.h"

namespace qmds::api {

namespace {

struct OperationEntry {
    Operation operation;
    std::string_view name;
};
// The list of operations is included with a macro that keeps only the name, once as the enum value
// and once as text. An operation added to that list thus gets its name in the log without a change
// here.
constexpr OperationEntry operations[] = {
#define OPERATION(name, number) {Operation::name, #name},
#include "dataserver/api/operations.def"
#undef OPERATION
};

// Reads numbers wherever they stand and steps over one character when none begins there, so "12,
// x7" gives 12 and 7. A list without numbers gives an empty set, which isSelected() takes as no
// restriction.
std::set<int> numbersIn(std::string_view list) {
    std::set<int> numbers;
    for (const char* at = list.data(); at < list.data() + list.size();) {
        int number = 0;
        const auto read = std::from_chars(at, list.data() + list.size(), number);
        if (read.ec == std::errc{}) numbers.insert(number);
        at = read.ec == std::errc{} ? read.ptr : at + 1;
    }
    return numbers;
}

struct FlagWord {
    std::uint32_t flag;
    std::string_view word;
};

// Adds the word when at least one bit of the flag is set, so a mask of several bits gives one
// word. Bits that no entry covers don't show up in the line.
void showFlags(std::string& line, std::uint32_t flags, std::span<const FlagWord> words) {
    for (const auto& [flag, word] : words)
        if ((flags & flag) != 0) line.append(" ").append(word);
}

// A text as an item of a line: no line end or control character splits it.
void quote(std::string& line, std::string_view text) {
    // The cast matters where char is signed: bytes from 0x80 up, as in UTF-8 letters, would be
    // negative there and turn into blanks. Quotation marks inside the text are not escaped.
    line += " \"";
    for (const char c : text) line += static_cast<unsigned char>(c) < ' ' ? ' ' : c;
    line += '"';
}

}  // namespace

// Builds the logged name from the enum's spelling, with two short codes for the operations that
// insert data. A value that the table lacks is given as its number.
std::string operationName(Operation operation) {
    if (operation == Operation::InsertData) return "ID";
    if (operation == Operation::InsertPartitionData) return "IPD";
    for (const auto& entry : operations) {
        if (entry.operation != operation) continue;
        std::string name;
        for (std::size_t i = 0; i < entry.name.size(); ++i) {
            const auto isUpper = [&](std::size_t at) { return std::isupper(entry.name[at]) != 0; };
            // A capital begins a word after a character that isn't a capital, or as the last
            // capital of a run when a small letter follows. InsertCubeRecordToVCD becomes
            // Insert_Cube_Record_To_VCD: C and D follow capitals and no small letter comes after
            // them, so VCD stays whole.
            const bool wordBegins = i > 0 && isUpper(i) &&
                                    (!isUpper(i - 1) || (i + 1 < entry.name.size() && std::islower(entry.name[i + 1])));
            if (wordBegins) name += '_';
            name += entry.name[i];
        }
        return name;
    }
    return std::to_string(static_cast<int>(operation));
}

// Leaves early when no file is named; the other members then keep their defaults and on() is
// false.
Trace::Trace() {
    const auto settings = iniFile();
    const auto number = [&](const char* key, std::int64_t fallback = 0) {
        return settings.number(DataServerSection, key, fallback);
    };
    auto path = settings.get(DataServerSection, "queryLogFile");
    if (!path || path->empty()) return;
    path_ = platform::expandVariables(*path);
    level_ = static_cast<int>(number("LogLevel", Calls));
    // A negative depth becomes a very large unsigned number, so calls of every depth pass.
    depth_ = static_cast<unsigned>(number("LogDisplayDepth", 1));
    subset_ = numbersIn(settings.get(DataServerSection, "LogFunctionSubset").value_or(""));
    names_ = number("LogFunctionNames", 1) != 0;
    times_ = number("LogTiming") != 0;
    timesDrivers_ = number("LogTdrvFunctions") != 0;
    commits_ = (number("LogDisplayCodes") & 4) != 0;
    // The setting counts in KB: 2 gives 2048 bytes. With 0, the default, note() never starts the
    // file anew.
    maxBytes_ = number("maxLogSize") * 1024;

    const auto parts = platform::splitPath(path_);
    // Puts the suffix between name and extension, always starting from the configured path.
    // Suffixes therefore don't pile up: a numbered name tried after a dated one carries no date.
    const auto withSuffix = [&](const std::string& suffix) {
        return platform::joinPath(parts.folder, parts.name + "_" + suffix + parts.extension);
    };
    const bool annotate = number("AnnotateLog") != 0;
    if (annotate) {
        // Month, day, hour, minute and second make ten digits, so 16 bytes are enough for them and
        // the closing 0. localtime_r fills a local struct instead of the one that localtime shares
        // between threads.
        char time[16];
        const std::time_t now = std::time(nullptr);
        std::tm local{};
        std::strftime(time, sizeof time, "%m%d%H%M%S", localtime_r(&now, &local));
        path_ = withSuffix(time);
    }
    // A file with the time in its name is continued if it exists already; one without it is
    // emptied.
    file_ = open(path_, annotate);
    // If the file can't be opened, the suffixes _1 to _10 are tried in turn and the first that
    // works is kept in path_, where note() finds it when it starts the file anew. If all fail, the
    // trace stays off and the program goes on.
    constexpr int triedNames = 10;
    for (int counter = 1; !file_ && counter <= triedNames; ++counter) {
        path_ = withSuffix(std::to_string(counter));
        file_ = open(path_, false);
    }
    if (!file_) std::fprintf(stderr, "Error opening qmds log file %s\n", path->c_str());
}

// The "e" sets close-on-exec, so a program started from this process doesn't inherit the log. A
// failed fopen gives an empty pointer, for which the closer isn't called.
std::unique_ptr<std::FILE, Trace::Closer> Trace::open(const std::string& path, bool append) {
    return std::unique_ptr<std::FILE, Closer>(std::fopen(path.c_str(), append ? "ae" : "we"));
}

bool Trace::isSelected(Operation operation, unsigned depth) const {
    return depth <= depth_ && (subset_.empty() || subset_.contains(static_cast<int>(operation)));
}

// The size is tested before writing, so a file can exceed the limit by its last line. Starting
// anew empties the same file, and the earlier lines are gone. If that fails, the line is dropped
// and the trace is off from then on.
void Trace::note(std::string_view line) {
    if (!on()) return;
    if (maxBytes_ > 0 && std::ftell(file_.get()) > maxBytes_) {
        file_ = open(path_, false);
        if (!file_) return;
    }
    std::fwrite(line.data(), 1, line.size(), file_.get());
    std::fputc('\n', file_.get());
    // Flushing each line hands it to the system, so it outlives a crash of this process. A failed
    // flush closes the file, and the message appears once rather than for every further call.
    if (std::fflush(file_.get()) != 0) {
        std::fprintf(stderr, "Error writing qmds log file %s\n", path_.c_str());
        file_.reset();
        return;
    }
    // Waits until the disk has the line, so that it can survive a crash of the machine too. This
    // makes each logged line slow.
    if (commits_) fdatasync(fileno(file_.get()));
}

// Notes the clock and the driver time summed up so far; end() subtracts both. The arguments arrive
// as finished text, and the Trace must outlive the Call because only a reference is kept.
Trace::Call::Call(Trace& trace, Operation operation, QmdsConnection connection, std::string arguments)
    : trace_(trace),
      operation_(operation),
      connection_(connection),
      arguments_(std::move(arguments)),
      start_(std::chrono::steady_clock::now()),
      driverSeconds_(trace.driverSeconds_) {}

// At level Failures a successful call leaves no line of its own, but its timing line is still
// written if LogTiming is on. Deleting currency USD on connection 1 gives: Delete_Currency c1
// "USD". A failure adds => with the status, then the explanation.
void Trace::Call::end(QmdsStatus status, std::string_view failure) {
    const std::string name = trace_.names_ ? operationName(operation_) : std::to_string(static_cast<int>(operation_));
    const std::string connection = connection_ == 0 ? "" : " c" + std::to_string(connection_);
    if (status != StatusOk || trace_.level_ >= Calls) {
        std::string line = name + connection + arguments_;
        if (status != StatusOk) line += " => " + std::to_string(status);
        if (!failure.empty()) line.append(" ").append(failure);
        trace_.note(line);
    }
    if (!trace_.times_) return;
    const std::chrono::duration<double> elapsed = std::chrono::steady_clock::now() - start_;
    char times[160];
    int length =
        std::snprintf(times, sizeof times, "#*T* c%d %s() [%.4f sec]", connection_, name.c_str(), elapsed.count());
    // snprintf returns the length that the full text would have had, so the test ensures that the
    // second part starts inside the buffer. The driver's share is the growth of the running total:
    // 12.50 at the start and 12.75 now give 0.2500.
    if (trace_.timesDrivers_ && length > 0 && length < static_cast<int>(sizeof times))
        std::snprintf(times + length, sizeof times - static_cast<std::size_t>(length), " driver [%.4f sec]",
                      trace_.driverSeconds_ - driverSeconds_);
    trace_.note(times);
}

void show(std::string& line, long long number) {
    line.append(" ").append(std::to_string(number));
}

// A null text leaves no gap in the line, while an empty one shows as a pair of quotation marks.
void show(std::string& line, const char* text) {
    if (text != nullptr) quote(line, text);
}

void show(std::string& line, Labelled argument) {
    if (argument.text == nullptr) return;
    line.append(" ").append(argument.label);
    quote(line, argument.text);
}

// Looks at the text only to see whether there is one. The number of stars is fixed, so not even
// the length of the secret shows.
void show(std::string& line, Secret argument) {
    if (argument.text != nullptr) line.append(" ").append(argument.label).append(" \"*****\"");
}

void show(std::string& line, Source source) {
    if (source.text != nullptr) quote(line, SourceText::withoutSecrets(source.text));
}

// Runs until it meets a 0, which the caller has to supply; the 0 itself isn't shown.
void show(std::string& line, IdList list) {
    if (list.ids == nullptr) return;
    for (const QmdsId* id = list.ids; *id != 0; ++id) show(line, *id);
}

// Flags stand as words between the numbers and take no space when unset: a time dimension 20 with
// root 21 gives 20 TIME_DIMENSION 21.
void show(std::string& line, const QmdsDimension* record) {
    if (record == nullptr) return;
    static constexpr FlagWord words[] = {{FlagTimeDimension, "TIME_DIMENSION"}, {FlagMeasure, "MEASURE"}};
    show(line, record->id);
    showFlags(line, record->flags, words);
    show(line, record->rootCategory);
}

void show(std::string& line, const QmdsLevel* record) {
    if (record == nullptr) return;
    static constexpr FlagWord words[] = {{FlagUnique, "UNIQUE"}};
    show(line, record->id);
    show(line, record->dimension);
    showFlags(line, record->flags, words);
}

void show(std::string& line, const QmdsCategory* record) {
    if (record == nullptr) return;
    static constexpr FlagWord words[] = {{FlagTimeDimension, "TIME_DIMENSION"},
                                         {FlagMeasure, "MEASURE"},
                                         {FlagPartitionMask, "PARTITIONING"},
                                         {FlagCurrentPeriod, "CURRENT_PERIOD"},
                                         {FlagDebit, "DEBIT"},
                                         {FlagHidden, "HIDDEN"},
                                         {FlagUnique, "UNIQUE"},
                                         {FlagHideEmpty, "HIDE_EMPTY"}};
    show(line, record->id);
    show(line, record->level);
    show(line, record->dimension);
    showFlags(line, record->flags, words);
    show(line, record->related);
}

void show(std::string& line, const QmdsMeasure* record) {
    if (record == nullptr) return;
    static constexpr FlagWord words[] = {{FlagMeasure, "MEASURE"},       {FlagRollupBefore, "ROLLUP_BEFORE"},
                                         {FlagCalculated, "CALCULATED"}, {FlagMissing, "MISSING"},
                                         {FlagDebit, "DEBIT"},           {FlagHidden, "HIDDEN"},
                                         {FlagUnique, "UNIQUE"}};
    show(line, record->id);
    showFlags(line, record->flags, words);
    show(line, record->decimals);
    // A scale of 0 is written as -0, so two decimals without a scale read 2 -0.
    if (record->scale == 0)
        line += " -0";
    else
        show(line, record->scale);
    show(line, record->weight);
    show(line, record->rollup);
    show(line, record->timeStateRollup);
}

void show(std::string& line, const QmdsCurrency* record) {
    if (record == nullptr) return;
    static constexpr FlagWord words[] = {{CurrencyOverride, "OVERRIDE_FLAG"},
                                         {CurrencyIsEuro, "IS_EURO"},
                                         {CurrencyEuroTriangulated, "EURO_TRIANGULATED"}};
    // The code and the name are arrays of fixed size. strnlen stops at their end even if no 0
    // closes them.
    quote(line, std::string_view(record->code, strnlen(record->code, sizeof record->code)));
    show(line, record->id);
    showFlags(line, record->flags, words);
    show(line, record->decimals);
    quote(line, std::string_view(record->name, strnlen(record->name, sizeof record->name)));
}

void show(std::string& line, const QmdsExchangeRate* record) {
    if (record == nullptr) return;
    show(line, record->category);
    show(line, record->currency);
    // to_chars writes the shortest digits that read back as the same number, whatever the locale.
    // It adds no closing 0, so one byte is held back for it.
    char rate[32];
    *std::to_chars(rate, rate + sizeof rate - 1, record->rate).ptr = 0;
    line.append(" ").append(rate);
}

// Takes the length from the span, unlike IdList, so an id of 0 is shown and doesn't end the list.
std::string describeIds(std::span<const QmdsId> ids) {
    std::string line;
    for (const auto id : ids) show(line, id);
    return line;
}

// Walks through the message from its start and writes each token in brackets, followed by its
// values. With token 7 among the secret ones, 12 and a text behind it give [7] 12 "*****": only
// texts are starred, not numbers or truth values.
std::string describeMessage(const std::uint8_t* message, std::initializer_list<unsigned> secret) {
    using platform::StreamTag;
    if (message == nullptr) return {};
    auto stream = platform::StreamReader::fromPointer(message);
    std::string line;
    unsigned token = 0;
    for (stream.rewind(); stream.peekKind() != StreamTag::None && stream.peekKind() != StreamTag::End;) {
        std::string text;
        std::uint32_t number = 0;
        std::int32_t signedNumber = 0;
        bool flag = false;
        // The kind is noted before the value is read, since afterwards the stream stands at the
        // next item. The getters are then tried in turn, which needs one that doesn't fit to leave
        // the item in place.
        const auto kind = stream.peekKind();
        if (kind == StreamTag::Token) {
            token = stream.getToken();
            line += " [" + std::to_string(token) + "]";
        } else if (stream.getUnsigned(number) == platform::StreamStatus::Ok) {
            show(line, number);
        } else if (stream.getSigned(signedNumber) == platform::StreamStatus::Ok) {
            show(line, signedNumber);
        } else if (stream.getBool(flag) == platform::StreamStatus::Ok) {
            line += flag ? " true" : " false";
        } else if (stream.getString(text) == platform::StreamStatus::Ok) {
            const bool hidden = kind == StreamTag::Secret8 || kind == StreamTag::Secret16 ||
                                std::find(secret.begin(), secret.end(), token) != secret.end();
            quote(line, hidden ? "*****" : SourceText::withoutSecrets(text));
            // The string held the plain text even where the line shows stars, so it is wiped
            // before the next item.
            platform::wipe(text);
        } else {
            // No getter took the item, so the stream would never move on; the text gathered so far
            // is returned.
            break;
        }
    }
    return line;
}

// Writes each instruction as a semicolon, its name and its operands. Operands of 0 are left out,
// so the position of a number in the line doesn't tell which operand it is.
std::string describeProgram(std::span<const std::uint8_t> program, Kind kind) {
    std::string line;
    ProgramReader reader(program, kind);
    while (reader.next()) {
        const auto& instruction = reader.instruction();
        line.append("; ").append(instruction.info().name);
        // The operand description has one character for each operand, so its length is their
        // count. The loop is also bounded by the size of the numbers array.
        const std::size_t operands = std::string_view(instruction.info().operands).size();
        for (std::size_t i = 0; i < std::min(operands, instruction.numbers.size()); ++i)
            if (instruction.numbers[i] != 0) show(line, instruction.numbers[i]);
        if (!instruction.text.empty()) quote(line, instruction.text);
    }
    return line;
}

}  // namespace qmds::api
