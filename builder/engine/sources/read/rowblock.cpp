/*
 * Keeps a block's rows as spans over pieces of fields that grow but never move, and kept texts in
 * byte pieces that are reused from one filling to the next.
 */
#include "builder/engine/sources/read/rowblock.h"

#include <algorithm>
#include <cstring>

namespace engine {

void RowBlock::clear() {
    rows_.clear();
    // Only the last and largest piece of fields stays; next_ goes back to its start, and end_
    // still fits.
    if (fields_.size() > 1) fields_.erase(fields_.begin(), fields_.end() - 1);
    next_ = fields_.empty() ? nullptr : fields_.back().get();
    piece_ = used_ = openQuotes = 0;
}

void RowBlock::grow(std::size_t count, std::size_t kept) {
    constexpr std::size_t FirstPiece = 1024;
    pieceSize_ = std::max({FirstPiece, pieceSize_ * 2, count});
    auto& piece = fields_.emplace_back(std::make_unique_for_overwrite<Field[]>(pieceSize_));
    // Only the unfinished row moves; ended rows keep pointing into the older pieces.
    std::copy_n(next_, kept, piece.get());
    next_ = piece.get();
    end_ = next_ + pieceSize_;
}

void RowBlock::dropLastRow() {
    // The row must lie in the newest piece, since end_ isn't set back.
    next_ = rows_.back().data();
    rows_.pop_back();
}

void RowBlock::append(const RowBlock& more) {
    rows_.insert(rows_.end(), more.rows_.begin(), more.rows_.end());
    openQuotes += more.openQuotes;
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
