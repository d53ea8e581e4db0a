// What names the cells on one side of a block, and how the cube is asked for a whole block of them at once.
//
// Positions that have one category from each of their groups are put together into full products, which the cube
// answers as vectors. Where several categories stand as one, for "Other" or a total, each cell has a program of its
// own; all of them go in one query.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "client/cube/cube.h"
#include "client/grid/terms.h"
#include "dataserver/util/value.h"

namespace grid {

// The coordinates of one row or column, in any order. Categories of a rollup count as one.
struct Tuple {
    std::vector<QmdsId> ids;
    std::vector<std::vector<QmdsId>> rollups;
    auto operator<=>(const Tuple&) const = default;
};

// One list of ids for each coordinate. The places take all their combinations, the last list varying fastest.
struct Product {
    std::vector<std::vector<QmdsId>> lists;
    std::vector<std::uint32_t> places;
};

class Side {
  public:
    // Neighbours should come one after the other. close() comes behind the last one.
    void add(std::uint32_t place, std::span<const QmdsId> ids);
    void add(std::uint32_t place, const Tuple& tuple);
    void close() { joinLastTwo(); }

    const std::vector<Product>& products() const { return products_; }
    struct Rollup {
        std::uint32_t place;
        Tuple tuple;
    };
    const std::vector<Rollup>& rollups() const { return rollups_; }

  private:
    bool extendLast(std::span<const QmdsId> ids, std::uint32_t place);
    void joinLastTwo();

    std::vector<Product> products_;
    std::vector<Rollup> rollups_;
};

// Fills the cells where the places of both sides meet: out[row place * width + column place].
void readCells(const cube::Cube& cube, const Side& rows, const Side& columns, const Tuple& fixed, std::size_t width,
               std::span<QmdsValue> out);

// Programs that ask for one cell each.
void appendCoordinates(std::vector<std::uint8_t>& program, const Tuple& tuple);
void appendQuery(std::vector<std::uint8_t>& program);

}  // namespace grid
