// How the engine and the process that reads a source for it talk: over two pipes, in messages of parts.
//
//   part      length u32, then that many bytes
//   message   one or more parts, then a part of length 0
//
// The engine greets, the process answers; then the engine sends requests and the process a reply to each:
//
//   request   a LoomDARequest, and for some commands a second part
//   reply     the status i32, and a part with lines of text unless there are none
//
// The rows of command StreamRows come between a reply and a last one, as parts of one message: a block of rows
// (packedrows.h), followed by its calculated values (ColumnSet::pack) when there are any. After every fourth block the
// process waits for a message with a LoomDAControl.
//
// Numbers are little-endian. A pipe that is broken is an error, never a signal.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/expr/calc/sourcekinds.h"
#include "builder/language/outcome.h"

namespace engine {

using language::MessageId;
using language::Outcome;

inline constexpr std::string_view Greeting{"Loomwright calling", 19};  // with their zeros
inline constexpr std::string_view GreetingReply{"Data server is here", 20};
inline constexpr unsigned BlocksWithoutControl = 4;

enum class LoomDACommand : std::int32_t {
    Start = 1,
    Open,
    Close,
    StreamRows,
    ListColumns,
    DefineColumn = 14,
    AddConnection,
    LookUpSetting = 30,
    Quit = 99,
};

enum class LoomDAControl : std::int32_t { CloseSource = 3, Continue = 25, Stop, Quit = 99 };

// A status is one of these, or the number of a message.
enum class LoomDAStatus : std::int32_t {
    Ok,
    OutOfMemory,
    NotInitialized,
    LoginInvalid,
    CannotReadDatabase,
    ProcedureParameters,
    NoColumns,
    CannotReadSource,
    HasBlobs,
    DatabaseReadFailed,
    InvalidRecord,
    PipeWriteFailed,
};

// Kinds of a defined column's values.
inline constexpr std::uint8_t NumberValue = 2, TextValue = 3, DateValue = 4;

// The first part of every request; each command uses some of it. Texts end in a zero.
struct LoomDARequest {
    LoomDACommand command{};
    char logFile[264] = {};
    std::int32_t logLevel = 0;
    SourceType kind = SourceType::None;
    std::int32_t connection = 0;  // from 1, which begins a new list
    char connectionName[257] = {};
    char connectionType[257] = {};
    char connectionText[257] = {};
    std::int32_t isolationLevel = 0;
    char source[258] = {};  // path, or name of the query
    CharacterType characters = CharacterType::Ansi;
    char separator = 0;
    std::int32_t unused = 0;
    std::int32_t arrayStartMonth = 1;
    std::int32_t arraySize = 1;
    std::int32_t centuryBreak = 0;
    char thousands = 0;
    char decimalPoint = 0;
    std::uint16_t sourceSlots = 0;  // calculated columns follow from here

    // DefineColumn. The second part holds a calculated column's program.
    std::uint8_t valueKind = 0;
    std::int32_t valueSize = 0;
    std::int16_t slot = 0;
    std::int16_t width = 0;
    std::int16_t scale = 0;
    std::int16_t dateInput = 0;
    std::int32_t stride = 0;
    ColumnStorage storage = ColumnStorage::Default;
    std::uint8_t calculated = 0;
    std::int32_t programSize = 0;
    std::uint16_t index = 0;
};
static_assert(sizeof(LoomDARequest) == 1368 && offsetof(LoomDARequest, isolationLevel) == 1052 &&
              offsetof(LoomDARequest, valueKind) == 1336 && offsetof(LoomDARequest, index) == 1364);

// Copies a text into a field; false when it doesn't fit.
template <std::size_t Size>
bool setField(char (&field)[Size], std::string_view text) {
    const std::size_t length = text.copy(field, Size - 1);
    std::fill(field + length, field + Size, '\0');
    return length == text.size();
}
// Up to its zero, or to the field's end.
template <std::size_t Size>
std::string fieldText(const char (&field)[Size]) {
    return {field, strnlen(field, Size)};
}

// A record or number as a part of a message.
template <class T>
std::string_view bytesOf(const T& value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

// One side's ends of the pipes.
class Pipe {
  public:
    enum class Part { Data, End, Failed };
    using Bytes = std::vector<char>;

    Pipe(int input, int output) : input_(input), output_(output) {}
    ~Pipe() { close(); }
    Pipe(const Pipe&) = delete;
    Pipe& operator=(const Pipe&) = delete;

    // Asked again and again while the other side neither answers nor takes more, with how long that has lasted by now:
    // false gives it up. Without this a call waits until the other side answers or is gone.
    using WaitsOn = std::function<bool(std::chrono::milliseconds silence)>;
    void waitWhile(WaitsOn waitsOn) { waitsOn_ = std::move(waitsOn); }

    bool send(std::string_view part);
    bool endMessage();
    // One part and the end.
    bool sendMessage(std::string_view part) { return send(part) && endMessage(); }

    Part read(Bytes& part);
    // A message of one part; nothing more may follow.
    bool readMessage(Bytes& part) { return read(part) == Part::Data && read(rest_) == Part::End; }

    int input() const { return input_; }
    bool isAbandoned() const;  // the other side is gone, or says that nothing more will come
    const std::string& failure() const { return failure_; }  // the system's reason; none when the other side is gone
    void close();
    // Says that nothing more will come, and passes over what still comes until the other side has closed, too. False
    // when it is silent for longer than that.
    bool closeAndWait(int milliseconds);

  private:
    bool becomesReady(int end, short event);
    bool write(std::string_view bytes);
    std::size_t fill(char* to, std::size_t size);

    int input_, output_;
    Bytes rest_;
    std::string failure_;
    WaitsOn waitsOn_;
};

}  // namespace engine
