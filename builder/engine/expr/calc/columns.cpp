/*
 * Computes calculated columns for the rows of a source and serves the results by row or as packed
 * bytes. Inputs and calculated columns are declared first and then given their programs. prepare()
 * checks these, orders them by use and makes the input buffers on which compute() relies.
 * compute() goes block by block: it reads the inputs, runs the programs in that order and stores
 * values with marks. unpack() fills the same storage from bytes that pack() wrote, without running
 * a program. Both compute() and unpack() first drop the texts kept for the former rows.
 */
#include "builder/engine/expr/calc/columns.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/expr/calc/meanings.h"
#include "builder/language/outcome.h"

namespace calc {
namespace {

// A text view takes the most room per row, so a buffer of this width holds any type of input.
constexpr std::size_t LargestValue = sizeof(std::string_view);

// Whatever is neither Ok nor Null counts as wrong.
Mark markOf(Status status) {
    return status == Status::Ok ? Good : status == Status::Null ? Missing : Wrong;
}

}  // namespace

ColumnSet::ColumnSet(std::uint32_t today) {
    around_.today = Date(static_cast<std::int32_t>(today));
}

// Inputs are numbered from 0 in the order they are added, and the source is asked for them by the
// same number. Calculated columns have the CalculatedColumn bit in theirs, which keeps the two
// apart in a program's operands.
std::uint16_t ColumnSet::addInput(ValueType type) {
    inputs_.push_back(type);
    return static_cast<std::uint16_t>(inputs_.size() - 1);
}

std::uint16_t ColumnSet::addCalculated(std::string name, ValueType type) {
    calculated_.push_back({.name = std::move(name), .type = type, .evaluator = {}});
    return calculatedColumn(calculated_.size() - 1);
}

// The column must be a number that addCalculated() returned. As programs come after the
// declarations, columns may refer to each other in any order; prepare() sorts that out.
void ColumnSet::setProgram(std::uint16_t column, Program program) {
    calculated_[column - CalculatedColumn].evaluator.emplace(std::move(program));
}

// Must succeed before compute(). On failure the message names the column at fault, and the order
// may be only partly filled.
Outcome ColumnSet::prepare() {
    order_.clear();
    std::vector<std::uint8_t> states(calculated_.size());
    for (std::size_t index = 0, failed = 0; index < calculated_.size(); ++index) {
        if (place(index, states, failed)) continue;
        return Outcome(MessageId::ColumnNotCalculable, calculated_[failed].name);
    }
    buffers_.clear();
    for (std::size_t input = 0; input < inputs_.size(); ++input) {
        // One piece of memory holds the values and, behind them, one mark byte per row: with text
        // views of 16 bytes that is 1024 * 17 = 17408 bytes. The values come first so that they
        // are aligned.
        auto memory = std::make_unique_for_overwrite<std::byte[]>(BlockRows * (LargestValue + 1));
        const Values values{memory.get(), reinterpret_cast<std::uint8_t*>(memory.get() + BlockRows * LargestValue)};
        buffers_.push_back({std::move(memory), values});
    }
    return MessageId::None;
}

// Puts a column into the order of computing, behind those that it uses.
bool ColumnSet::place(std::size_t index, std::vector<std::uint8_t>& states, std::size_t& failed) {
    enum { New, Open, Placed };
    if (states[index] == Placed) return true;
    const Calculated& column = calculated_[index];
    failed = index;
    // Meeting an open column again means that it uses itself. If A uses B and B uses A, placing A
    // opens both, comes back to A and fails with A as the column named. A column without a program
    // or with another result type fails as well.
    if (states[index] == Open || !column.evaluator || column.evaluator->program().result() != column.type) return false;
    states[index] = Open;
    for (const Instruction& instruction : column.evaluator->program().instructions()) {
        if (instruction.code != TokenCode::Item) continue;
        const bool isCalculated = instruction.operand & CalculatedColumn;
        const std::size_t used = instruction.operand & ~CalculatedColumn;
        // An operand must name an existing column and expect just the type declared for it,
        // because the programs later read the memory by that type.
        if (used >= (isCalculated ? calculated_.size() : inputs_.size()) ||
            instruction.type != (isCalculated ? calculated_[used].type : inputs_[used]))
            return false;
        if (isCalculated && !place(used, states, failed)) return false;
        // Placing the used column has set this to that column; a later fault in this program must
        // be blamed on this one again.
        failed = index;
    }
    states[index] = Placed;
    order_.push_back(index);
    return true;
}

// ---- Computing

void ColumnSet::Calculated::resize(std::size_t rows) {
    // Only the vector of the column's own type is sized, beside the marks.
    marks.resize(rows);
    if (type == ValueType::Number) numbers.resize(rows);
    if (type == ValueType::Date) dates.resize(rows);
    if (type == ValueType::Text) texts.resize(rows);
}

// The pointers last until the next resize(), so compute() sizes all columns before it takes any.
Values ColumnSet::Calculated::valuesFrom(std::size_t row) {
    void* const data = type == ValueType::Number ? static_cast<void*>(numbers.data() + row)
                       : type == ValueType::Date ? static_cast<void*>(dates.data() + row)
                                                 : static_cast<void*>(texts.data() + row);
    return {data, marks.data() + row};
}

void ColumnSet::readInputs(RowSource& source, std::size_t first, std::size_t rows) {
    // These marks gather wrong inputs for the whole row and must start afresh for each block,
    // because the vector is used again.
    std::fill_n(rowMarks_.begin(), rows, Good);
    const std::span states(states_.data(), rows);
    for (std::uint16_t input = 0; input < inputs_.size(); ++input) {
        const Values& values = buffers_[input].values;
        // The states are shared by all inputs; without this a bad row of one input would carry
        // over to the next.
        std::fill(states.begin(), states.end(), Status::Ok);
        if (inputs_[input] == ValueType::Number)
            source.read(input, first, std::span(values.as<double>(), rows), states);
        else if (inputs_[input] == ValueType::Date)
            source.read(input, first, std::span(values.as<Date>(), rows), states);
        else
            source.read(input, first, std::span(values.as<std::string_view>(), rows), states, around_);
        for (std::size_t row = 0; row < rows; ++row) {
            values.marks[row] = markOf(states[row]);
            // Only Wrong is passed on to the row: Missing (1 & 2) gives 0, Wrong (2 & 2) gives 2.
            // A wrong input thus spoils each calculated column of its row, even one that does not
            // use it, while a missing one affects only programs that read it.
            rowMarks_[row] |= values.marks[row] & Wrong;
        }
    }
}

namespace {

// Takes over the results of a program; what is not good becomes 0 or an empty text.
template <class T>
void takeResults(const Values& from, const Values& to, const std::vector<std::uint8_t>& rowMarks, std::size_t rows) {
    for (std::size_t row = 0; row < rows; ++row) {
        // Both bits may be set, as when a missing result stands in a row with a wrong input: 1 | 2
        // = 3. Readers therefore test for Wrong before Missing.
        to.marks[row] = from.marks[row] | rowMarks[row];
        T value = to.marks[row] == Good ? from.as<T>()[row] : T{};
        if constexpr (std::is_same_v<T, std::string_view>) value = meaning::trimTrailing(value);
        to.as<T>()[row] = value;
    }
}

}  // namespace

void ColumnSet::compute(RowSource& source, std::size_t rows) {
    rows_ = rows;
    around_.forget();
    rowMarks_.resize(BlockRows);
    states_.resize(BlockRows);
    for (Calculated& column : calculated_) column.resize(rows);
    std::vector<Values> inputs, results(calculated_.size());
    for (const Buffer& buffer : buffers_) inputs.push_back(buffer.values);
    // 2500 rows make blocks of 1024, 1024 and 452. The input buffers are filled anew for each
    // block, while the results of all rows stay in the columns.
    for (std::size_t first = 0; first < rows; first += BlockRows) {
        const std::size_t count = std::min(rows - first, BlockRows);
        readInputs(source, first, count);
        for (const std::size_t index : order_) {
            Calculated& column = calculated_[index];
            // Points at this block's part of the column. As order_ puts used columns first, their
            // finished results, already trimmed and marked, lie in `results` when this program
            // runs.
            results[index] = column.valuesFrom(first);
            const Values values = column.evaluator->run(inputs, results, count, around_);
            if (column.type == ValueType::Number) takeResults<double>(values, results[index], rowMarks_, count);
            if (column.type == ValueType::Date) takeResults<Date>(values, results[index], rowMarks_, count);
            if (column.type == ValueType::Text) takeResults<std::string_view>(values, results[index], rowMarks_, count);
        }
    }
}

// ---- Packed results
//
// For each row and each calculated column: fill bytes, error byte, null byte, value. The value begins at the first
// offset that leaves room for the two bytes and is a multiple of its size: 8 for a number (f64), 4 for a date (i32), 2
// for a text (u16 length, then its bytes). Offsets count from the start of the block.

namespace {

std::size_t alignmentOf(ValueType type) {
    return type == ValueType::Number ? sizeof(double) : type == ValueType::Date ? sizeof(Date) : sizeof(std::uint16_t);
}
std::size_t valueOffset(std::size_t length, ValueType type) {
    const std::size_t alignment = alignmentOf(type);
    // Adds the two mark bytes and rounds up. A number at the very start gets (0 + 2 + 7) / 8 * 8 =
    // 8, with the marks at 6 and 7; a text after it gets (16 + 2 + 1) / 2 * 2 = 18, with the marks
    // at 16 and 17.
    return (length + 2 + alignment - 1) / alignment * alignment;
}

}  // namespace

std::vector<std::byte> ColumnSet::pack() const {
    std::vector<std::byte> bytes;
    const auto put = [&bytes](const void* data, std::size_t size) {
        const auto* begin = static_cast<const std::byte*>(data);
        bytes.insert(bytes.end(), begin, begin + size);
    };
    for (std::size_t row = 0; row < rows_; ++row)
        for (const Calculated& column : calculated_) {
            // Growing the vector fills with zeros, so the fill bytes are always 0, and its new end
            // is where the value goes. The marks are the last two bytes before it.
            bytes.resize(valueOffset(bytes.size(), column.type));
            const std::uint8_t mark = column.marks[row];
            // A wrong value has 1 in both bytes, a missing one 0 and 0xFF, a good one 0 and 0.
            bytes[bytes.size() - 2] = std::byte{mark & Wrong ? std::uint8_t{1} : std::uint8_t{0}};
            bytes[bytes.size() - 1] = std::byte{mark & Wrong ? std::uint8_t{1}
                                                : mark       ? std::uint8_t{0xFF}
                                                             : std::uint8_t{0}};
            if (column.type == ValueType::Number) put(&column.numbers[row], sizeof(double));
            if (column.type == ValueType::Date) put(&column.dates[row], sizeof(Date));
            if (column.type != ValueType::Text) continue;
            const auto length = static_cast<std::uint16_t>(column.texts[row].size());
            // Numbers, dates and lengths are written as they lie in memory, so the reader needs
            // the same byte order.
            put(&length, sizeof length);
            put(column.texts[row].data(), length);
        }
    return bytes;
}

bool ColumnSet::unpack(std::span<const std::byte> bytes, std::size_t rows) {
    // No rows count as present until the last one has been read.
    rows_ = 0;
    around_.forget();
    for (Calculated& column : calculated_) column.resize(rows);
    std::size_t at = 0;
    const auto get = [&](void* data, std::size_t size) {
        // The subtraction cannot wrap, because `at` is compared with the size after each step over
        // fill bytes.
        if (size > bytes.size() - at) return false;
        std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(at), size, static_cast<std::byte*>(data));
        at += size;
        return true;
    };
    for (std::size_t row = 0; row < rows; ++row)
        for (Calculated& column : calculated_) {
            at = valueOffset(at, column.type);
            if (at > bytes.size()) return false;
            // The error byte is tested first, since a wrong value has its null byte set as well.
            // Any value other than 0 counts as set.
            column.marks[row] = bytes[at - 2] != std::byte{} ? Wrong : bytes[at - 1] != std::byte{} ? Missing : Good;
            if (column.type == ValueType::Number && !get(&column.numbers[row], sizeof(double))) return false;
            if (column.type == ValueType::Date && !get(&column.dates[row], sizeof(Date))) return false;
            if (column.type != ValueType::Text) continue;
            std::uint16_t length = 0;
            if (!get(&length, sizeof length) || length > LongestText || length > bytes.size() - at) return false;
            const auto* text = reinterpret_cast<const char*>(bytes.data() + at);
            // The text is copied, because the bytes belong to the caller and may go before the
            // column does. Its length has been tested against LongestText already.
            column.texts[row] = around_.keep({text, length}).value;
            at += length;
        }
    rows_ = rows;
    // Bytes left over mean that they were packed for other rows or columns.
    return at == bytes.size();
}

// ---- Serving

Status ColumnSet::statusOf(const Calculated& column, std::size_t row) const {
    const std::uint8_t mark = column.marks[row];
    return mark == Good ? Status::Ok : mark & Wrong ? Status::Error : Status::Null;
}

// A date is served as its YYYYMMDD number and a text is parsed, so both can fail or be scaled like
// a plain number. What is not good gives 0, and the status tells why.
double ColumnSet::number(std::uint16_t number, std::size_t row, int scale, Status& status) const {
    const Calculated& column = calculated(number);
    status = statusOf(column, row);
    if (status != Status::Ok) return 0;
    switch (column.type) {
        case ValueType::Text:
            return ParseSourceNumber(column.texts[row], scale, status);
        case ValueType::Date:
            return ScaleDouble(static_cast<double>(column.dates[row]), scale, status);
        default:
            return ScaleDouble(column.numbers[row], scale, status);
    }
}

std::int64_t ColumnSet::integer(std::uint16_t column, std::size_t row, int scale, std::int64_t lowest,
                                std::int64_t highest, Status& status) const {
    // Scaling comes before the fraction is cut off towards zero: 1.9 becomes 1, and -0.7 becomes 0
    // and so passes a lowest value of 0.
    const double value = std::trunc(number(column, row, scale, status));
    if (status != Status::Ok) return 0;
    // A value that is not a number fails both comparisons and ends as an error.
    if (value >= static_cast<double>(lowest) && value <= static_cast<double>(highest))
        return static_cast<std::int64_t>(value);
    status = Status::Error;
    return 0;
}

std::uint32_t ColumnSet::date(std::uint16_t column, std::size_t row, int scale, Status& status) const {
    // Only the range is tested here, from 0 to the largest 32-bit signed value, not whether the
    // digits make a day of the calendar.
    return static_cast<std::uint32_t>(integer(column, row, scale, 0, std::numeric_limits<std::int32_t>::max(), status));
}

// Returns a copy, which stays valid when the next compute() drops the kept texts. A date comes out
// as its digits, such as 20240131, with no separators.
std::string ColumnSet::text(std::uint16_t number, std::size_t row, Status& status) const {
    const Calculated& column = calculated(number);
    status = statusOf(column, row);
    if (status != Status::Ok) return {};
    switch (column.type) {
        case ValueType::Text:
            return std::string(column.texts[row]);
        case ValueType::Date:
            return std::to_string(static_cast<std::int32_t>(column.dates[row]));
        default:
            return numberText(column.numbers[row]);
    }
}

}  // namespace calc
