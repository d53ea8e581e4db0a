// Gives categories the rows of all below them: the bitmap of a parent is the union of its children's and of the rows
// filed at itself.
//
// The categories whose rows or children changed are marked, and with them all above. Then the marked parents are made
// from the lowest up: their children's blocks are read in runs, united on all cores, and written. Of bitmaps that only
// grew just the blocks with new rows are made.
#pragma once

#include <cstdint>
#include <set>
#include <span>
#include <unordered_map>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

class AncestorUnion {
  public:
    explicit AncestorUnion(CubeConnection& cube) : cube_(cube) {}

    // The category has new rows.
    Result<> markRows(std::uint32_t category);
    // The category has other children than before; its own bitmap holds only the rows filed at itself.
    Result<> markChildren(std::uint32_t category);
    // A bitmap that is the union of these categories' and belongs to none, in all partitions and blocks.
    void addUnion(std::uint32_t owner, std::vector<std::uint32_t> categories);

    bool empty() const { return parents_.empty(); }
    Result<> run();

  private:
    struct Parent {
        std::uint32_t id = 0;
        bool whole = false;      // all blocks are made, not only those with new rows
        bool isCategory = true;  // has rows of its own
        std::vector<std::uint32_t> children;
        std::vector<Parent*> above;  // the marked parents that have this one as a child
        std::size_t waitsFor = 0;    // children that must be made first
    };
    class Batch;

    Result<> mark(std::uint32_t category, bool whole);
    std::vector<Parent*> lowest();
    Result<> makeAll(std::span<const Parent* const> layer);
    Result<> unite(const PartitionRecord& partition, std::span<const Parent* const> parents, std::uint32_t firstBlock);

    CubeConnection& cube_;
    std::unordered_map<std::uint32_t, Parent> parents_;
};

// Takes the rows of their children out of the bitmaps of a category and all above it, and adds these to `separated`,
// whose members are so already.
Result<> separateOwnRows(CubeConnection& cube, std::uint32_t category, std::set<std::uint32_t>& separated);

// Adds the rows of a category to those of another.
Result<> addRows(CubeConnection& cube, std::uint32_t category, std::uint32_t to);

}  // namespace local
