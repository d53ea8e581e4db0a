// What a commit works out about the categories of each dimension whose tree has changed: whether they are regular or
// special, which partition their rows lie in, and which periods a time category begins and ends with.
#pragma once

#include <cstdint>
#include <span>
#include <unordered_map>
#include <vector>

#include "dataserver/local/context.h"

namespace local {

// To be called whenever categories or links of a dimension change.
void treeChanged(CubeConnection& cube, std::uint32_t dimension);
// The next commit walks the dimension.
void walkAtCommit(CubeConnection& cube, std::uint32_t dimension);

// All that can be reached from the root, special ones too.
Result<std::vector<CategoryRecord>> categoriesOf(CubeConnection& cube, const DimensionEntry& dimension);

class TreePass {
  public:
    explicit TreePass(CubeConnection& cube) : cube_(cube) {}

    // Walks each changed dimension once.
    Result<> run();

  private:
    friend Result<std::vector<CategoryRecord>> categoriesOf(CubeConnection&, const DimensionEntry&);

    // The nearest head above a category, and its partition.
    struct Place {
        std::uint32_t head = 0;
        std::uint16_t partition = 0, level = 0;
        std::uint32_t distance = UINT32_MAX;
    };
    struct Node {
        CategoryRecord record;
        CategoryRecord stored;
        std::vector<std::uint32_t> children;  // main links, as indices
        bool regular = false;                 // hangs below the dimension's root
        Place place;
    };

    Result<> walk(const DimensionEntry& dimension);
    // Adds the category and all below it by main links, children first.
    Result<> collect(std::uint32_t category, bool regular);
    Result<> collectSpecials();
    Result<> placeInPartitions();
    Result<std::uint16_t> partitionOf(const Node& head);
    Result<> placeSpecial(Node& special);
    Result<> checkOldRows(const Node& node);
    void findPeriods(Node& node) const;

    CubeConnection& cube_;
    std::vector<Node> nodes_;  // children before their parents
    std::unordered_map<std::uint32_t, std::uint32_t> places_;
    std::vector<std::uint32_t> dimensionOfLevel_;  // which dimension has heads of a level
};

}  // namespace local
