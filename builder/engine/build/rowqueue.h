// Rows on their way to the data server: while it takes some in a thread of its own, the next ones come.
//
// Rows arrive in their order. One that is refused is told with a later one, or by settle(); none is sent after it.
// Until settle() was called, nobody else may ask the data server for anything.
#pragma once

#include <cstdint>
#include <future>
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

    // Room for many rows of one partition, to be filled before the next call.
    struct Room {
        QmdsId* categories = nullptr;  // null: the data server has refused a row
        QmdsValue* values = nullptr;
    };
    Room add(std::uint16_t height, QmdsId head, std::size_t rows);
    bool settle();

  private:
    struct Rows {
        struct Run {  // of one partition
            std::uint16_t height;
            QmdsId head;
            std::uint32_t rows;
        };
        std::vector<Run> runs{};
        std::size_t count = 0;
        std::vector<QmdsId> categories{};  // larger than needed: its memory is used again
        std::vector<QmdsValue> values{};
    };
    bool sendNext();
    bool taken();  // those under way
    static void clear(Rows& rows);
    bool send(const Rows& rows) const;

    QmdsConnection cube_;
    std::size_t categories_, values_;  // of each row
    Rows next_, sent_;                 // the other thread has the second one while `sending_` is valid
    std::future<bool> sending_;        // last: it waits for the thread
};

}  // namespace engine
