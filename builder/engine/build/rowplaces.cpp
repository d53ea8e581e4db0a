/*
 * Finds the categories of a block's rows in two steps. After begin() has set the size, lookUp runs
 * for each piece, on several threads, and lists the rows that it couldn't finish. settle() then
 * works alone: it asks for those rows in order, copies the answers to equal rows, and changes to
 * asking row by row as soon as an answer may upset later ones. The places are complete only after
 * that.
 */
#include "builder/engine/build/rowplaces.h"

#include <algorithm>

#include "builder/engine/build/cubeplan.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr std::size_t PieceRecords = 1024;

std::size_t pieceRows() {
    return PieceRecords * openSource().spec().arraySize;
}

}  // namespace

RowPlaces::RowPlaces(Ref<Query> query, BuildCategories& categories, PassFindings& findings) : findings_(findings) {
    for (CategoryNumbers& numbers : categories.all()) {
        dimensions_.push_back({DimensionFeed(query, numbers, findings)});
        if (!dimensions_.back().feed.hasLevels()) dimensions_.pop_back();
    }
}

void RowPlaces::begin(std::size_t rows) {
    rows_ = rows;
    // Rounded up: 2500 rows in pieces of 1024 make 3, the last from 2048 to 2500. Lists that are
    // already there keep their rows until lookUp clears them, so no piece may be skipped.
    open_.resize((rows + pieceRows() - 1) / pieceRows());
    discarded_.assign(rows, false);
    for (Dimension& dimension : dimensions_) {
        dimension.places.resize(rows);
        dimension.forgot = false;
    }
}

RowPiece RowPlaces::piece(std::size_t number) const {
    return {number, number * pieceRows(), std::min(rows_, (number + 1) * pieceRows())};
}

const CategoryNumber* RowPlaces::of(const CategoryNumbers& categories) const {
    for (const Dimension& dimension : dimensions_)
        if (&dimension.feed.categories() == &categories) return dimension.places.data();
    return nullptr;
}

void RowPlaces::lookUp(const RowPiece& piece, unsigned worker) {
    // Threads don't get in each other's way here: each writes to the list and the places of its
    // own piece.
    std::vector<std::uint32_t>& open = open_[piece.number];
    open.clear();
    for (Dimension& dimension : dimensions_)
        dimension.feed.lookUp(piece.first, std::span(dimension.places).subspan(piece.first, piece.end - piece.first),
                              open, worker);
    std::ranges::sort(open);
    open.erase(std::ranges::unique(open).begin(), open.end());
}

Outcome RowPlaces::settle() {
    const std::uint32_t before = findings_.row;
    std::size_t next = rows_;  // from here on all rows are asked for
    for (std::size_t piece = 0; piece < pieces() && next == rows_; ++piece)
        for (const std::uint32_t row : open_[piece]) {
            findings_.row = before + row + 1;
            bool inOrder = false;
            TRY(ask(row, inOrder));
            if (!inOrder) continue;
            // If row 40 of 100 is the first to upset others, next becomes 41: rows up to 40 can
            // rely on lookUp, and 41 to 99 are asked for one by one.
            next = row + 1;
            break;
        }
    for (std::size_t number = 0; number < pieces(); ++number) settleRepeated(piece(number), next);
    for (std::size_t row = next; row < rows_; ++row) {
        findings_.row = before + static_cast<std::uint32_t>(row) + 1;
        bool inOrder = true;
        TRY(ask(row, inOrder));
    }
    findings_.row = before + static_cast<std::uint32_t>(rows_);
    return MessageId::None;
}

// Asks for what isn't known of a row. `inOrder` becomes true when later rows can't rely on what lookUp found: this one
// has changed answers, or has one that is its own, or fell away before all its dimensions were asked.
Outcome RowPlaces::ask(std::size_t row, bool& inOrder) {
    bool isDiscarded = false;
    for (Dimension& dimension : dimensions_) {
        CategoryNumber& place = dimension.places[row];
        const bool isOpen = place == UnknownRow || (inOrder && isRepeated(place));
        if (isDiscarded) {
            // A place skipped here stays open, so equal rows that point to it would have nothing
            // to copy.
            inOrder |= isOpen;
            continue;
        }
        // Once forgot is set, even places that lookUp found are asked for again, until the next
        // block begins.
        if (isOpen || dimension.forgot) {
            const DimensionFeed::Answer answer = dimension.feed.ask(row, place);
            if (answer == DimensionFeed::Answer::Failed) return session().error;
            dimension.forgot |= answer == DimensionFeed::Answer::ChangesOthers;
            inOrder |= answer != DimensionFeed::Answer::Lasting || place == DiscardedRow;
        }
        if (place == DiscardedRow) discarded_[row] = isDiscarded = true;
    }
    return MessageId::None;
}

// Gives rows before `end` what the first of their kind got.
void RowPlaces::settleRepeated(const RowPiece& piece, std::size_t end) {
    // A repeated row points to an open one in its own piece, so without open rows there is nothing
    // to copy.
    if (open_[piece.number].empty()) return;
    for (Dimension& dimension : dimensions_)
        for (std::size_t row = piece.first; row < std::min(piece.end, end); ++row)
            if (const CategoryNumber place = dimension.places[row]; isRepeated(place))
                dimension.places[row] = dimension.places[place & ~RepeatedRow];
}

}  // namespace engine
