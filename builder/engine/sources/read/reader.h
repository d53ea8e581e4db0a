// What every kind of source has in common: it is opened by a description that knows no model, gives its rows in
// blocks, and closes.
//
//     SourceSpec spec{.kind = SourceType::Delimited, .path = "sales.csv"};
//     const std::unique_ptr<SourceReader> reader = makeReader(spec.kind);
//     RowBlock rows;
//     if (Outcome error = reader->open(spec); error != MessageId::None) ...
//     while (reader->next(rows) == MessageId::None && rows.rows() > 0) ...
//
// A failure is a message whose parameters are set.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "builder/engine/expr/calc/sourcekinds.h"
#include "builder/engine/sources/read/rowblock.h"
#include "builder/language/outcome.h"

namespace engine {

using language::MessageId;
using language::Outcome;

inline constexpr std::uint32_t LongestText = 4000;    // with the zero that ends it
inline constexpr std::uint32_t LongestCharacter = 4;  // of a character in UTF-8
inline constexpr std::uint32_t LongestHeading = 256;
inline constexpr std::uint32_t LongestRow = 65535;
inline constexpr std::size_t RowsOfBlock = 4096;

struct SourceSpec {
    SourceType kind = SourceType::None;
    std::string name{};  // of the query, for messages
    std::string path{};  // of the file, or of the query definition
    CharacterType characters = CharacterType::Ansi;
    char separator = ',';
    char thousands = ',';
    char decimalPoint = '.';
    unsigned arraySize = 1;  // rows that a record makes: 1, 4 (quarters) or 12 (months)
    unsigned arrayStartMonth = 1;

    // The source's own columns. Offset: the field's number, or its first byte in rows of fixed width.
    struct Column {
        std::uint32_t offset = 0;
        std::uint32_t width = 0;
    };
    std::vector<Column> columns{};
    std::uint32_t slots = 0;  // of these columns; calculated ones follow

    // Spreadsheets: the ranges of names and data.
    std::string columnsRange{}, dataRange{};

    // Databases.
    struct Connection {
        std::string name, type, text;
    };
    std::vector<Connection> connections{};
    std::string sql{};
    int isolationLevel = 0;
    std::string userName{}, userClasses{};  // for SQL that asks for them, classes joined by ";"

    // Takes what a database or a file format says about a failure, beside the message.
    std::function<void(const std::string&)> tell{};
    // Waits for a database until `isReady`, which takes a moment to answer. False: nobody wants its answer any more.
    using Wait = std::function<bool(const std::function<bool()>& isReady)>;
    Wait wait = [](const std::function<bool()>& isReady) {
        while (!isReady()) {
        }
        return true;
    };
};

// What a database says that a column holds.
enum class SqlType : std::uint8_t {
    None,
    Char,
    VarChar,
    LongText,
    SmallInt,
    Integer,
    Decimal,
    Real,
    Float,
    BigInt = 11,
    Date,
    Time,
    Timestamp,
    Interval,
};
FieldKind fieldKind(SqlType type);  // of its values in rows

// What a source tells of one of its fields.
struct FieldDescription {
    std::string name{};
    std::string label{};       // what the user should read; the name when there is none
    std::uint32_t offset = 0;  // as in SourceSpec
    std::uint32_t width = 0;
    ColumnStorage storage = ColumnStorage::Default;
    DataClass dataClass = DataClass::Default;
    int inputScale = 0;  // numbers are multiplied by 10 to this power
    unsigned scale = 0;  // decimals that the source itself has
    SqlType sqlType = SqlType::None;
    bool nullable = true;

    bool operator==(const FieldDescription&) const = default;
};

struct RowLimits {
    std::size_t rows = RowsOfBlock;    // what comes in blocks already, from a database or a process, stays whole
    std::uint32_t text = LongestText;  // longer ones are cut, and end in a zero for those who want it
    bool lastEmpty = false;            // a separator at a line's end has an empty field behind it
    bool allAtHand = false;            // delimited text: takes as many rows as lie in memory, on all cores
};

struct CalculatedColumns;

class SourceReader {
  public:
    virtual ~SourceReader() = default;

    virtual Outcome open(const SourceSpec& spec) = 0;
    // Takes the next rows in place of those in the block. No rows: the end.
    virtual Outcome next(RowBlock& block, RowLimits limits = {}) = 0;
    // May be called at any time, and again.
    virtual Outcome close() = 0;
    // How much of the source was read, from 0 to 1; 0 where nobody knows.
    virtual double done() const { return 0; }

    // What the source tells of its fields; to be asked before the first row. Text files tell it in their first row,
    // which is then taken.
    virtual Outcome describe(std::vector<FieldDescription>&) { return MessageId::None; }

    // A reader in another process computes there: it takes the calculated columns over once the source is open, and
    // hands in their values for each block. False: whoever reads computes them.
    virtual bool takeOver(CalculatedColumns&) { return false; }
    virtual Outcome results(CalculatedColumns&) { return MessageId::None; }
};

using ReaderMaker = std::function<std::unique_ptr<SourceReader>()>;
// Registers the reader of some kinds while a library loads.
class ReaderRow {
  public:
    ReaderRow(std::initializer_list<SourceType> kinds, ReaderMaker maker);
};
// Null for a kind that can't be read.
std::unique_ptr<SourceReader> makeReader(SourceType kind);

}  // namespace engine
