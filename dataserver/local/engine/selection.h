// The rows of a piece that meet all coordinates of a cell.
#pragma once

#include <memory>
#include <vector>

#include "dataserver/local/engine/column.h"

namespace local {

// Rows that a user class may not see. Cells pass over them, or are denied when one is among their rows.
struct RowMask {
    std::shared_ptr<const Column> rows;
    bool denies = false;
};

class Selection {
  public:
    explicit Selection(std::uint32_t rows) : rows_(rows) {}

    void restrictTo(std::shared_ptr<const Column> rows) { within_.push_back(std::move(rows)); }
    void leaveOut(std::shared_ptr<const Column> rows) { without_.push_back(std::move(rows)); }
    void setMask(RowMask mask) { mask_ = std::move(mask); }

    bool mayDeny() const { return mask_.rows && mask_.denies; }

    // The blocks that may have selected rows.
    std::vector<std::uint16_t> blocks() const;
    // The selected rows of a block. `denied` is set when the mask denies one of them, else left alone.
    void select(unsigned block, RowSet& rows, bool& denied) const;

  private:
    std::uint32_t rows_;
    std::vector<std::shared_ptr<const Column>> within_, without_;
    RowMask mask_;
};

}  // namespace local
