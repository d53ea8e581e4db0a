/*
 * Gathers the rows and columns of a block into lists of categories, then fills the block from the
 * cube. Side takes its places one by one and folds neighbours together as they arrive, so the
 * order of the add() calls decides how large its products get. readCells() then works in two
 * passes: products against products as whole vectors, and what involves a rollup as one small
 * program per cell. Both passes write to row place * width + column place, so places may come in
 * any order.
 */
#include "client/grid/coordinates.h"

#include <algorithm>

#include "client/support/bytes.h"
#include "dataserver/util/opcodes.h"

namespace grid {

// ---- Products

// One more innermost category with the same others.
bool Side::extendLast(std::span<const QmdsId> ids, std::uint32_t place) {
    // The last list varies fastest, so a category may join it only while the lists before it hold
    // one category each; otherwise the new place would stand for several combinations.
    if (products_.empty() || products_.back().lists.size() != ids.size()) return false;
    Product& last = products_.back();
    for (std::size_t i = 0; i + 1 < ids.size(); ++i)
        if (last.lists[i].size() != 1 || last.lists[i][0] != ids[i]) return false;
    last.lists.back().push_back(ids.back());
    last.places.push_back(place);
    return true;
}

// Two neighbours that differ in one list of a single category, with equal lists behind it, are one product.
void Side::joinLastTwo() {
    // Products {1}{10,11} and {2}{10,11} become {1,2}{10,11}, with the places of the second behind
    // those of the first.
    if (products_.size() < 2) return;
    Product& first = products_[products_.size() - 2];
    const Product& second = products_.back();
    if (first.lists.size() != second.lists.size()) return;
    std::size_t differing = 0;
    while (differing < first.lists.size() && first.lists[differing] == second.lists[differing]) ++differing;
    // A difference in the last list alone is left to extendLast(), which has had its chance
    // already.
    if (differing + 1 >= first.lists.size() || second.lists[differing].size() != 1) return;
    // With two categories in an earlier list the joined places would no longer follow the order in
    // which the lists vary.
    for (std::size_t i = 0; i < differing; ++i)
        if (first.lists[i].size() != 1) return;
    if (!std::equal(first.lists.begin() + differing + 1, first.lists.end(), second.lists.begin() + differing + 1))
        return;
    first.lists[differing].push_back(second.lists[differing][0]);
    first.places.insert(first.places.end(), second.places.begin(), second.places.end());
    products_.pop_back();
}

void Side::add(std::uint32_t place, std::span<const QmdsId> ids) {
    // Without ids there is no last list to extend; such a place gets a product without lists,
    // which adds no coordinates.
    if (!ids.empty() && extendLast(ids, place)) return;
    // The last product is complete only now that another one begins, so this is the first moment
    // to compare it with the one before.
    joinLastTwo();
    Product& product = products_.emplace_back();
    for (const QmdsId id : ids) product.lists.push_back({id});
    product.places.push_back(place);
}

void Side::add(std::uint32_t place, const Tuple& tuple) {
    if (tuple.rollups.empty())
        add(place, tuple.ids);
    else
        rollups_.push_back({place, tuple});
}

// ---- Programs

namespace {

void append(std::vector<std::uint8_t>& program, qmds::Opcode opcode, QmdsId id) {
    program.push_back(static_cast<std::uint8_t>(opcode));
    support::append(program, id);
}

// The coordinates of each place of a product.
template <class Visitor>
void forEachTuple(const Product& product, Visitor&& visit) {
    Tuple tuple;
    tuple.ids.resize(product.lists.size());
    // Reads i as a number whose digits index the lists, the last digit first. With lists of 2 and
    // 3 ids, i = 4 gives 4 % 3 = 1 and then 1 % 2 = 1: the second id of each. The tuple is reused,
    // so a visitor must not keep a reference to it.
    for (std::size_t i = 0; i < product.places.size(); ++i) {
        std::size_t rest = i;
        for (std::size_t list = product.lists.size(); list-- > 0;) {
            tuple.ids[list] = product.lists[list][rest % product.lists[list].size()];
            rest /= product.lists[list].size();
        }
        visit(product.places[i], tuple);
    }
}

template <class Visitor>
void forEachTuple(const Side& side, Visitor&& visit) {
    for (const Product& product : side.products()) forEachTuple(product, visit);
    for (const Side::Rollup& each : side.rollups()) visit(each.place, each.tuple);
}

}  // namespace

void appendCoordinates(std::vector<std::uint8_t>& program, const Tuple& tuple) {
    for (const QmdsId id : tuple.ids) append(program, qmds::Opcode::Domain, id);
    for (const auto& rollup : tuple.rollups) {
        for (const QmdsId id : rollup) append(program, qmds::Opcode::RollupGroup, id);
        program.push_back(static_cast<std::uint8_t>(qmds::Opcode::EndRollupGroup));
    }
}

void appendQuery(std::vector<std::uint8_t>& program) {
    program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Query));
    program.push_back(static_cast<std::uint8_t>(qmds::Opcode::End));
}

void readCells(const cube::Cube& cube, const Side& rows, const Side& columns, const Tuple& fixed, std::size_t width,
               std::span<QmdsValue> out) {
    // A rollup in the fixed part belongs to each cell, so then the whole block goes through
    // programs.
    const bool isPlain = fixed.rollups.empty();
    for (const Product& row : rows.products())
        for (const Product& column : columns.products()) {
            if (!isPlain) continue;
            cube::Cube::Lists lists;
            // By reference, because the list points to the id itself and a copy would be gone
            // before the query.
            for (const QmdsId& id : fixed.ids) lists.push_back({&id, 1});
            for (const Product* product : {&row, &column})
                lists.insert(lists.end(), product->lists.begin(), product->lists.end());
            const std::vector<QmdsValue> values = cube.values(lists);
            // Column lists come last and vary fastest, so the values arrive row by row, in the
            // order of these two loops.
            std::size_t next = 0;
            for (const std::uint32_t rowPlace : row.places)
                for (const std::uint32_t columnPlace : column.places)
                    out[rowPlace * width + columnPlace] = values[next++];
        }
    if (isPlain && rows.rollups().empty() && columns.rollups().empty()) return;

    std::vector<std::uint8_t> programs;
    // The index in out for each program, in the order in which the programs were appended.
    std::vector<std::size_t> cells;
    const auto ask = [&] {
        const std::vector<QmdsValue> values = cube.values(programs, static_cast<std::uint32_t>(cells.size()));
        for (std::size_t i = 0; i < cells.size(); ++i) out[cells[i]] = values[i];
        programs.clear();
        cells.clear();
    };
    constexpr std::size_t mostBytes = 1 << 26;  // a rollup can name a million categories, for each column again
    forEachTuple(rows, [&](std::uint32_t rowPlace, const Tuple& row) {
        forEachTuple(columns, [&](std::uint32_t columnPlace, const Tuple& column) {
            // These cells were filled by the first pass.
            if (isPlain && row.rollups.empty() && column.rollups.empty()) return;
            for (const Tuple* each : {&fixed, &row, &column}) appendCoordinates(programs, *each);
            appendQuery(programs);
            cells.push_back(rowPlace * width + columnPlace);
            // Tested after a whole cell was appended, so a query may exceed the limit by one
            // program but none is cut in two.
            if (programs.size() > mostBytes) ask();
        });
    });
    if (!cells.empty()) ask();
}

}  // namespace grid
