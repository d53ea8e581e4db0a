#include "builder/engine/sources/read/rowblock.h"

#include <algorithm>
#include <cstring>

namespace engine {

void RowBlock::clear() {
    starts_.resize(1);
    piece_ = used_ = openQuotes = 0;
}

void RowBlock::grow(std::size_t count, std::size_t kept) {
    const std::size_t used = starts_.back() + kept;
    const std::size_t capacity = std::max<std::size_t>({1024, capacity_ * 2, starts_.back() + count});
    auto larger = std::make_unique_for_overwrite<Field[]>(capacity);
    std::copy_n(fields_.get(), used, larger.get());
    fields_ = std::move(larger);
    capacity_ = capacity;
}

char* RowBlock::keep(std::size_t bytes) {
    constexpr std::size_t PieceSize = 65536;
    while (piece_ < pieces_.size() && pieces_[piece_].size - used_ < bytes) ++piece_, used_ = 0;
    if (piece_ == pieces_.size()) {
        const std::size_t size = std::max(PieceSize, bytes);
        pieces_.push_back({std::make_unique_for_overwrite<char[]>(size), size});
    }
    char* const place = pieces_[piece_].bytes.get() + used_;
    used_ += bytes;
    return place;
}

std::string_view RowBlock::keep(std::string_view text) {
    return {static_cast<char*>(std::memcpy(keep(text.size()), text.data(), text.size())), text.size()};
}

}  // namespace engine
