// The rows of one partition that have no place in the cube yet, column by column: for each dimension the category at
// which the row is filed, for each value column a number with its state. Rows are appended as they come; BlockWriter
// orders them and gives them their places.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/util/value.h"

namespace local {

// A value as a column keeps it: an integer with the column's decimals. Only the state Number has one.
struct StoredValue {
    std::int64_t number = 0;
    qmds::State state = qmds::State::Missing;

    bool operator==(const StoredValue&) const = default;
    bool present() const { return qmds::isPresent(state); }
};

class RowBuffer {
  public:
    RowBuffer(std::size_t dimensions, std::size_t columns) : categories_(dimensions), columns_(columns) {}

    // Rows that should be written together: 64 blocks, fewer when rows are wide.
    static std::size_t bestRows(std::size_t dimensions, std::size_t columns);

    std::size_t rows() const { return rows_; }

    // One category for each dimension, named by its number in the table of categories, and one value for each column.
    void append(std::span<const std::uint32_t> categories, std::span<const StoredValue> values) {
        for (std::size_t i = 0; i < categories.size(); ++i) categories_[i].push_back(categories[i]);
        for (std::size_t i = 0; i < values.size(); ++i) {
            columns_[i].numbers.push_back(values[i].number);
            columns_[i].states.push_back(values[i].state);
        }
        ++rows_;
    }
    // The rows of another buffer of the same width.
    void append(const RowBuffer& more);
    // Rows that are added this way are to be filled in. Threads may do that side by side.
    void resize(std::size_t rows);
    void clear() { keep({}); }
    // Forgets all rows but these, which get the order given.
    void keep(std::span<const std::uint32_t> rows);

    std::size_t dimensions() const { return categories_.size(); }
    std::size_t columns() const { return columns_.size(); }
    const std::vector<std::uint32_t>& categories(std::size_t dimension) const { return categories_[dimension]; }
    std::vector<std::uint32_t>& categories(std::size_t dimension) { return categories_[dimension]; }
    const std::vector<std::int64_t>& numbers(std::size_t column) const { return columns_[column].numbers; }
    const std::vector<qmds::State>& states(std::size_t column) const { return columns_[column].states; }
    StoredValue value(std::size_t column, std::size_t row) const {
        return {columns_[column].numbers[row], columns_[column].states[row]};
    }
    void setValue(std::size_t column, std::size_t row, StoredValue value) {
        columns_[column].numbers[row] = value.number;
        columns_[column].states[row] = value.state;
    }

  private:
    struct Column {
        std::vector<std::int64_t> numbers;
        std::vector<qmds::State> states;
    };
    std::vector<std::vector<std::uint32_t>> categories_;
    std::vector<Column> columns_;
    std::size_t rows_ = 0;
};

}  // namespace local
