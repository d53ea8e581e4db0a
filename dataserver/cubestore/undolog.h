// Takes back commits of a cube file: what a cube of several files needs when only some of them could be committed.
//
// The first change after mark() begins the log: from there on the file keeps how each row was that changes. restore()
// brings the rows back, after any number of commits and in another process too.
//
//     before_record, before_bitmap     the rows of `record` and `bitmap` as they were; `data` is null for a new row
//
// One more row of before_record, of kind 0, has the log's own number. It tells whether a commit reached the file: when
// a commit fails, nothing else does.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "platform/sqlite/sqlite.h"

namespace cubestore {

class UndoLog {
  public:
    // The statements that make its tables, in the order of their names.
    static const std::array<std::string, 2>& tables();

    // `wasThere`: the file came with its tables.
    explicit UndoLog(bool wasThere = false) : wasThere_(wasThere) {}

    // restore() shall return to the last commit.
    void mark() {
        isMarked_ = true;
        number_ = 0;
    }
    platform::Result<void> beforeChange(platform::Database& database) {
        return isMarked_ && number_ == 0 ? begin(database) : platform::Result<void>();
    }

    // Both belong to a transaction that has no changes yet.
    platform::Result<bool> holdsCommits(platform::Database& database) const;
    platform::Result<void> restore(platform::Database& database);
    // The file is as it was at the mark.
    void restored() { number_ = 0; }

  private:
    platform::Result<void> begin(platform::Database& database);

    bool wasThere_;
    bool isMarked_ = false;
    std::int64_t number_ = 0;  // 0: not begun
};

}  // namespace cubestore
