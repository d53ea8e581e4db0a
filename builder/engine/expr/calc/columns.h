// The calculated columns of one open source, with the columns that they are made from. The engine and the process that
// reads sources for it run this same class.
//
// Columns are added with their types, then the programs come, then prepare() puts them in an order in which each finds
// what it uses. For every block of rows compute() fetches the inputs and keeps the results until the next block:
//
//     ColumnSet columns;
//     const std::uint16_t price = columns.addInput(ValueType::Number);
//     const std::uint16_t tax = columns.addCalculated("Tax", ValueType::Number);
//     columns.setProgram(tax, program);                        // names columns by these numbers
//     if (Outcome error = columns.prepare(); error != MessageId::None) ...
//     columns.compute(inputs, rows);
//     columns.number(tax, row, 0, status);
//
// A value that can't be read, as letters where a number is needed, makes all calculated columns of its row wrong; the
// row itself is delivered.
#pragma once

#include <string>
#include <vector>

#include "builder/engine/expr/calc/program.h"
#include "builder/engine/expr/calc/values.h"

namespace calc {

// Where the inputs come from: the reader of the source. `input` is the column's number, `first` the first row of those
// that are wanted, counted from the start of the block. A value that isn't Ok is not looked at.
class RowSource {
  public:
    virtual ~RowSource() = default;
    virtual void read(std::uint16_t input, std::size_t first, std::span<double> numbers, std::span<Status> states) = 0;
    virtual void read(std::uint16_t input, std::size_t first, std::span<Date> dates, std::span<Status> states) = 0;
    // Texts stay good until the next block is computed: those that don't are kept in `memory`.
    virtual void read(std::uint16_t input, std::size_t first, std::span<std::string_view> texts,
                      std::span<Status> states, Surroundings& memory) = 0;
};

class ColumnSet {
  public:
    // Dates are counted from `today`, which is the day on which the source is opened.
    explicit ColumnSet(std::uint32_t today);

    std::uint16_t addInput(ValueType type);
    std::uint16_t addCalculated(std::string name, ValueType type);
    void setProgram(std::uint16_t column, Program program);
    // Fails for a column without a program that fits, or one that needs itself, with its name as parameter.
    Outcome prepare();

    std::span<const ValueType> inputs() const { return inputs_; }
    std::size_t calculatedCount() const { return calculated_.size(); }
    static std::uint16_t calculatedColumn(std::size_t index) {
        return CalculatedColumn | static_cast<std::uint16_t>(index);
    }
    ValueType type(std::uint16_t column) const { return calculated(column).type; }
    const Program& program(std::uint16_t column) const { return calculated(column).evaluator->program(); }

    void compute(RowSource& source, std::size_t rows);

    // The results of the block as bytes, and back. Wrong bytes are refused.
    std::vector<std::byte> pack() const;
    bool unpack(std::span<const std::byte> bytes, std::size_t rows);

    // A calculated column's value as whoever asks wants it. `scale` is that of the column.
    double number(std::uint16_t column, std::size_t row, int scale, Status& status) const;
    std::int64_t integer(std::uint16_t column, std::size_t row, int scale, std::int64_t lowest, std::int64_t highest,
                         Status& status) const;
    std::uint32_t date(std::uint16_t column, std::size_t row, int scale, Status& status) const;
    std::string text(std::uint16_t column, std::size_t row, Status& status) const;

  private:
    struct Calculated {
        std::string name;
        ValueType type{};
        std::optional<Evaluator> evaluator;
        // Results, of which there is one kind.
        std::vector<double> numbers{};
        std::vector<Date> dates{};
        std::vector<std::string_view> texts{};
        std::vector<std::uint8_t> marks{};

        Values valuesFrom(std::size_t row);
        void resize(std::size_t rows);
    };
    struct Buffer {  // of an input
        std::unique_ptr<std::byte[]> memory;
        Values values;
    };

    const Calculated& calculated(std::uint16_t column) const { return calculated_[column & ~CalculatedColumn]; }
    bool place(std::size_t index, std::vector<std::uint8_t>& states, std::size_t& failed);
    void readInputs(RowSource& source, std::size_t first, std::size_t rows);
    Status statusOf(const Calculated& column, std::size_t row) const;

    std::vector<ValueType> inputs_;
    std::vector<Calculated> calculated_;
    std::vector<std::size_t> order_;  // of computing

    Surroundings around_;
    std::vector<Buffer> buffers_;
    std::vector<std::uint8_t> rowMarks_;  // Wrong for rows with a bad input
    std::vector<Status> states_;
    std::size_t rows_ = 0;
};

}  // namespace calc
