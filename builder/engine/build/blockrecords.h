// Makes a cube's records from the rows of a block, on all cores.
#pragma once

#include <functional>
#include <optional>

#include "builder/engine/build/cubeplan.h"
#include "builder/engine/build/rowplaces.h"

namespace engine {

class BlockRecords {
  public:
    // By row of the block; null for a measure that the source doesn't feed.
    using ValuesOf = std::function<const std::vector<double>*(Ref<Measure>)>;
    BlockRecords(CubePlan& plan, const RowPlaces& places, const ValuesOf& valuesOf);

    // Adds them in the order of the rows. Rows that the cube leaves out make none.
    void addTo(WorkSet& records);

  private:
    struct Column {
        std::size_t slot;
        const double* values;  // null: all are missing, likewise below
        int ownWeight;         // slot of the values' weights, if they have some
        bool weighs;           // else each weighs 1
        const double* weights;
    };

    std::optional<bool> takes(std::size_t row, bool mayFind);
    std::optional<std::size_t> write(const RowPiece& piece, std::byte* records, bool mayFind);
    void writeValues(std::byte* records, const std::vector<std::size_t>& rows) const;

    CubePlan& plan_;
    const RowPlaces& places_;
    std::vector<const CategoryNumber*> numbers_;  // by dimension of the plan and row; null where the source feeds none
    std::vector<Column> columns_;
};

}  // namespace engine
