#include "builder/engine/build/rowqueue.h"

#include <utility>

namespace engine {
namespace {

constexpr std::size_t RowsAtOnce = 1 << 13;

}  // namespace

bool RowQueue::add(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values) {
    next_.partitions.emplace_back(height, head);
    next_.categories.insert(next_.categories.end(), categories, categories + next_.width);
    next_.values.insert(next_.values.end(), values, values + next_.measures);
    if (next_.partitions.size() < RowsAtOnce) return true;
    if (!taken()) return false;
    sending_ = std::async(std::launch::async | std::launch::deferred, [rows = takeNext()] { return rows.send(); });
    return true;
}

bool RowQueue::settle() {
    return taken() && takeNext().send();
}

RowQueue::Rows RowQueue::takeNext() {
    Rows rows = std::exchange(next_, {next_.cube, next_.width, next_.measures});
    next_.partitions.reserve(RowsAtOnce);
    next_.categories.reserve(RowsAtOnce * next_.width);
    next_.values.reserve(RowsAtOnce * next_.measures);
    return rows;
}

bool RowQueue::taken() {
    return !sending_.valid() || sending_.get();
}

bool RowQueue::Rows::send() const {
    for (std::size_t i = 0; i < partitions.size(); ++i) {
        const auto& [height, head] = partitions[i];
        if (qmdsInsertPartitionData(cube, height, head, &categories[i * width], values.data() + i * measures) !=
            qmds::StatusOk)
            return false;
    }
    return true;
}

}  // namespace engine
