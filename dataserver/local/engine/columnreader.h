// Reads bitmaps from a cube into the engine's columns, a piece at a time and in the order of their keys.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "dataserver/local/engine/column.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

// 512 blocks of a partition, or what is left of it at its end.
struct Piece {
    std::uint16_t partition = 0;
    std::uint16_t number = 0;
    std::uint32_t rows = 0;

    std::uint16_t firstBlock() const { return static_cast<std::uint16_t>(number * PieceBlocks); }
    std::uint32_t blocks() const { return Bitmaps::blocksOf(rows); }
};

std::vector<Piece> piecesOf(const PartitionRecord& partition);

Result<Column> readRows(CubeConnection& cube, std::uint32_t owner, std::uint8_t plane, const Piece& piece);
// Reads what `columns`, the measure's of the piece, doesn't have yet of these blocks.
Result<> readMeasure(CubeConnection& cube, std::uint32_t owner, const Piece& piece,
                     std::span<const std::uint16_t> blocks, MeasureColumns& columns);

}  // namespace local
