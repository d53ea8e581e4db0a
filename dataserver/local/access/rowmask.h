// The rows that the user classes in force may not see. A class leaves out the rows below its filter's categories; a row
// is hidden when every class in force leaves it out, so a class without a filter hides nothing.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dataserver/local/engine/column.h"
#include "dataserver/local/engine/selection.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;
struct Piece;

class HiddenRows {
  public:
    explicit HiddenRows(CubeConnection& cube) : cube_(cube) {}

    // To be called when other classes come into force. From now on cells pass over hidden rows, or are denied when the
    // cube says so. `all`: the classes may see no row at all.
    void followClasses(bool all = false);
    // Whether some rows may be hidden.
    bool any() const { return all_ || !classes_.empty(); }

    // Whether a category lies at or below a filter of every class: nothing can be seen of it.
    Result<bool> hides(const CategoryRecord& category);

  private:
    Result<RowMask> maskOf(const Piece& piece);
    Result<std::shared_ptr<const Column>> common(const Piece& piece);

    CubeConnection& cube_;
    bool all_ = false;
    std::vector<std::uint16_t> classes_;  // numbers of those in force, when all have a filter
    std::map<std::pair<std::uint16_t, std::uint16_t>, std::shared_ptr<const Column>> columns_;  // by partition, piece
    std::unordered_map<std::uint32_t, bool> hidden_;                                            // categories
};

HiddenRows& hiddenRows(CubeConnection& cube);

}  // namespace local
