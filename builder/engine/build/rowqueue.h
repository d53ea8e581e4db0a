// Rows on their way to the data server: while it takes some in a thread of its own, the next ones come.
//
// Rows arrive in their order. One that is refused is told with a later one, or by settle(); none is sent after it.
// Until settle() was called, nobody else may ask the data server for anything.
#pragma once

#include <cstdint>
#include <future>
#include <utility>
#include <vector>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace engine {

class RowQueue {
  public:
    // Rows of so many categories, the 0 at their end included, and values.
    RowQueue(QmdsConnection cube, std::size_t categories, std::size_t values)
        : cube_(cube), categories_(categories), values_(values) {}

    // False: the data server has refused a row.
    bool add(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values);
    bool settle();

  private:
    struct Rows {
        std::vector<std::pair<std::uint16_t, QmdsId>> partitions;
        std::vector<QmdsId> categories;
        std::vector<QmdsValue> values;
    };
    bool send(const Rows& rows) const;
    bool taken();  // those under way

    const QmdsConnection cube_;
    const std::size_t categories_, values_;
    Rows next_, sent_;
    std::future<bool> sending_;  // last: it waits for the thread, which uses the others
};

}  // namespace engine
