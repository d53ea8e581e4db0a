#include "builder/engine/build/rowqueue.h"

#include <utility>

namespace engine {

bool RowQueue::add(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values) {
    constexpr std::size_t AtOnce = 1 << 13;
    next_.partitions.emplace_back(height, head);
    next_.categories.insert(next_.categories.end(), categories, categories + categories_);
    next_.values.insert(next_.values.end(), values, values + values_);
    if (next_.partitions.size() < AtOnce) return true;
    if (!taken()) return false;
    std::swap(next_, sent_);
    next_.partitions.clear();
    next_.categories.clear();
    next_.values.clear();
    sending_ = std::async(std::launch::async | std::launch::deferred, [this] { return send(sent_); });
    return true;
}

bool RowQueue::settle() {
    return taken() && send(std::exchange(next_, {}));
}

bool RowQueue::taken() {
    return !sending_.valid() || sending_.get();
}

bool RowQueue::send(const Rows& rows) const {
    for (std::size_t i = 0; i < rows.partitions.size(); ++i) {
        const auto& [height, head] = rows.partitions[i];
        if (qmdsInsertPartitionData(cube_, height, head, &rows.categories[i * categories_],
                                    rows.values.data() + i * values_) != qmds::StatusOk)
            return false;
    }
    return true;
}

}  // namespace engine
