// The links that make a cube's categories a hierarchy: reading, adding, moving and removing them.
//
// Each category heads four lists of links: main and alternate children, main and alternate parents. A stored list runs
// from the last entry to the first, so that a new last one is put at its head; everything here speaks of the order
// that readers see. No walk takes more steps than the cube has links, or enters a category that is already on its
// path, so a damaged cube ends in an error and not in a loop.
#pragma once

#include <cstdint>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;
using qmds::Link;

class Links {
  public:
    explicit Links(CubeConnection& cube) : cube_(cube) {}

    Result<LinkRecord> get(std::uint32_t id);

    // Hidden links are left out when the cube says so.
    Result<std::vector<std::uint32_t>> children(const CategoryRecord& category, Link link);
    Result<std::vector<std::uint32_t>> parents(const CategoryRecord& category, Link link);

    // `next` is the entry before which the new or moved one goes; 0: it becomes the last. A link of the kind that is
    // there already gives AlreadyPresent. Whether a link makes sense is the caller's to check.
    Result<> add(std::uint32_t parent, std::uint32_t child, Link link, std::uint32_t next = 0);
    Result<> moveChild(std::uint32_t parent, std::uint32_t child, Link link, std::uint32_t next);
    Result<> moveParent(std::uint32_t child, std::uint32_t parent, Link link, std::uint32_t next);
    Result<> remove(std::uint32_t parent, std::uint32_t child, Link link);
    // Removes all links of a category, and its partition list.
    Result<> detach(std::uint32_t category);

    // The partitions that hold rows of a special category.
    Result<std::vector<std::uint16_t>> partitions(const CategoryRecord& special);
    Result<> addPartition(std::uint32_t special, std::uint16_t partition);

    // Whether `lower` is `upper` or hangs below it by main links.
    Result<bool> isBelow(std::uint32_t upper, std::uint32_t lower);
    // Whether main and alternate links lead from `upper` to `lower`, in whatever mixture.
    Result<bool> leadsTo(std::uint32_t upper, std::uint32_t lower);
    // As isBelow; a category without main parents is followed up its alternate ones.
    Result<bool> isBelowByAnyLink(std::uint32_t upper, std::uint32_t lower);
    // Whether something hangs below both by main links, the two themselves included.
    Result<bool> overlap(std::uint32_t one, std::uint32_t other);

  private:
    CubeConnection& cube_;
};

}  // namespace local
