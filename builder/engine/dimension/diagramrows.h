// Which child of an unfolded node stands on which row. Worked out from the tree when it is asked for, a few bits for
// each child, and forgotten when the tree changes: nothing of it is stored with the model.
#pragma once

#include <unordered_map>

#include "builder/engine/dimension/diagram.h"

namespace engine {

class DiagramRows {
  public:
    struct Place {
        Ref<CategoryLink> link;  // none: past the last child
        std::uint32_t row = 0;
    };

    std::uint32_t count(Ref<CategoryNode> parent);  // that all its children take
    // A child on this row, or one that stands a few before it.
    Place before(Ref<CategoryNode> parent, std::uint32_t row);
    std::uint32_t firstRow(Ref<CategoryNode> parent, Ref<CategoryLink> child);
    std::uint32_t& columns(Ref<CategoryNode> parent);  // kept for columnsBelow(); 0: not worked out yet

    void forget();
    // A node was folded or unfolded, and takes so many rows more: what stands below it moves.
    void widen(Ref<CategoryNode> node, int rows);

  private:
    // Every few children one is known with its row; those behind it are counted from there.
    struct Branch {
        std::vector<Ref<CategoryLink>> links;
        std::vector<std::uint32_t> rows;
        std::uint32_t count = 0;
        std::uint32_t columns = 0;
    };
    void follow();  // forgets when the tree has changed
    Branch& branchOf(Ref<CategoryNode> parent);
    // The first known child that isn't before `link`, and the rows from `link` up to it.
    static std::pair<std::size_t, std::uint32_t> knownFrom(const Branch& branch, Ref<CategoryNode> parent,
                                                           Ref<CategoryLink> link);

    std::unordered_map<recordstore::Number, Branch> branches_;
    std::uint64_t changes_ = 0;
};

// One set, like the model.
DiagramRows& diagramRows();

}  // namespace engine
