/*
 * Changes the waiting rows of a partition in bulk: joins two buffers, lengthens or cuts one, or
 * picks out rows in a new order. A row is whatever stands at one index in all the vectors, so each
 * operation goes through every column and then sets rows_ to match.
 */
#include "dataserver/local/build/rowbuffer.h"

#include <algorithm>

#include "dataserver/cubestore/bitmaphead.h"

namespace local {
namespace {

constexpr std::size_t MostBlocks = 64;
constexpr std::size_t MostBytes = 256u << 20;

// Goes through a second vector because the rows may be named in any order: {7, 8, 9} with rows {2,
// 0} becomes {9, 7}.
template <class T>
void keepOnly(std::vector<T>& values, std::span<const std::uint32_t> rows) {
    std::vector<T> kept(rows.size());
    for (std::size_t i = 0; i < rows.size(); ++i) kept[i] = values[rows[i]];
    values.assign(kept.begin(), kept.end());  // the memory stays for the rows to come
}

}  // namespace

std::size_t RowBuffer::bestRows(std::size_t dimensions, std::size_t columns) {
    // With 10 dimensions and 5 columns a row counts 40 + 45 + 1 = 86 bytes. The result is a whole
    // number of blocks, at least one however wide the rows are.
    const std::size_t rowBytes = dimensions * sizeof(std::uint32_t) + columns * (sizeof(std::int64_t) + 1) + 1;
    return std::clamp<std::size_t>(MostBytes / (rowBytes * cubestore::BlockRows), 1, MostBlocks) * cubestore::BlockRows;
}

void RowBuffer::append(const RowBuffer& more) {
    const auto add = [](auto& values, const auto& others) {
        values.insert(values.end(), others.begin(), others.end());
    };
    for (std::size_t i = 0; i < categories_.size(); ++i) add(categories_[i], more.categories_[i]);
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        add(columns_[i].numbers, more.columns_[i].numbers);
        add(columns_[i].states, more.columns_[i].states);
    }
    rows_ += more.rows_;
}

void RowBuffer::resize(std::size_t rows) {
    for (auto& categories : categories_) categories.resize(rows);
    for (auto& column : columns_) {
        column.numbers.resize(rows);
        column.states.resize(rows);
    }
    rows_ = rows;
}

void RowBuffer::keep(std::span<const std::uint32_t> rows) {
    for (auto& categories : categories_) keepOnly(categories, rows);
    for (auto& column : columns_) {
        keepOnly(column.numbers, rows);
        keepOnly(column.states, rows);
    }
    rows_ = rows.size();
}

}  // namespace local
