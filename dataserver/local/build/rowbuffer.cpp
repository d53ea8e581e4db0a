#include "dataserver/local/build/rowbuffer.h"

#include <algorithm>

#include "dataserver/cubestore/bitmaphead.h"

namespace local {
namespace {

constexpr std::size_t MostBlocks = 64;
constexpr std::size_t MostBytes = 256u << 20;

template <class T>
void dropFront(std::vector<T>& values, std::size_t count) {
    values.erase(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(count));
}

}  // namespace

RowBuffer::RowBuffer(std::size_t dimensions, std::size_t columns) : categories_(dimensions), columns_(columns) {
    const std::size_t rowBytes = dimensions * sizeof(std::uint32_t) + columns * (sizeof(std::int64_t) + 1) + 1;
    const std::size_t blocks = std::clamp<std::size_t>(MostBytes / (rowBytes * cubestore::BlockRows), 1, MostBlocks);
    capacity_ = blocks * cubestore::BlockRows;
}

void RowBuffer::drop(std::size_t rows) {
    for (auto& categories : categories_) dropFront(categories, rows);
    for (auto& column : columns_) {
        dropFront(column.numbers, rows);
        dropFront(column.states, rows);
    }
    rows_ -= rows;
}

}  // namespace local
