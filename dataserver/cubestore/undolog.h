// Takes back commits of a cube file: what a cube of several files needs when only some of them could be committed.
//
// From begin() on the file keeps how each row was that changes since. restore() brings the rows back, after any number
// of commits and in another process too.
//
//     before_record, before_bitmap     the rows of `record` and `bitmap` as they were; `data` is null for a new row
#pragma once

#include <array>
#include <string>

#include "platform/sqlite/sqlite.h"

namespace cubestore {

class UndoLog {
  public:
    // The statements that make its tables, in the order of their names.
    static const std::array<std::string, 2>& tables();

    // `wasThere`: the file came with its tables.
    explicit UndoLog(bool wasThere = false) : wasThere_(wasThere) {}

    // Both belong to the open transaction.
    platform::Result<void> begin(platform::Database& database);
    platform::Result<void> restore(platform::Database& database);

    // ---- What the owner tells of its transactions

    void committed() { committed_ = true; }
    bool isBegun() const { return begun_; }
    // Whether rolling back takes more than undoing the open transaction.
    bool holdsCommits() const { return begun_ ? committed_ : wasThere_; }

  private:
    bool wasThere_;
    bool begun_ = false, committed_ = false;  // since the last begin
};

}  // namespace cubestore
