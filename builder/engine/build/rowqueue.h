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
    RowQueue(QmdsConnection cube, std::size_t categories, std::size_t values) : next_{cube, categories, values} {}

    // False: the data server has refused a row.
    bool add(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values);
    bool settle();

  private:
    // Both threads are quickest with memory of their own, so rows take along all that is needed to send them.
    struct Rows {
        QmdsConnection cube;
        std::size_t width, measures;  // categories and values of each
        std::vector<std::pair<std::uint16_t, QmdsId>> partitions{};
        std::vector<QmdsId> categories{};
        std::vector<QmdsValue> values{};

        bool send() const;
    };
    Rows takeNext();
    bool taken();  // those under way

    Rows next_;
    std::future<bool> sending_;
};

}  // namespace engine
