/*
 * Collects rows in one buffer while a task sends the other to the cube, so that filling and
 * sending can overlap. add() swaps the two when the first is full, after waiting for the task
 * before. A failed send shows only at a later add() or at settle(), which has to come last, as it
 * sends the rest.
 */
#include "builder/engine/build/rowqueue.h"

#include <algorithm>
#include <utility>

namespace engine {
namespace {

constexpr std::size_t RowsAtOnce = 1 << 13;

}  // namespace

bool RowQueue::add(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values) {
    const Room room = add(height, head, 1);
    if (!room.categories) return false;
    std::copy_n(categories, categories_, room.categories);
    std::copy_n(values, values_, room.values);
    return true;
}

// The caller has to fill the room before the next add(), which can move or swap the buffers. It is
// empty when an earlier send failed.
RowQueue::Room RowQueue::add(std::uint16_t height, QmdsId head, std::size_t rows) {
    // Looks at the count before the new rows: 8000 and then 5000 more make one buffer of 13000.
    if (next_.count >= RowsAtOnce && !sendNext()) return {};
    const std::size_t first = next_.count;
    next_.count += rows;
    if (next_.categories.size() < next_.count * categories_ || next_.values.size() < next_.count * values_) {
        const std::size_t room = std::max(next_.count, RowsAtOnce);
        next_.categories.resize(room * categories_);
        next_.values.resize(room * values_);
    }
    if (next_.runs.empty() || next_.runs.back().head != head || next_.runs.back().height != height)
        next_.runs.push_back({height, head, 0});
    next_.runs.back().rows += static_cast<std::uint32_t>(rows);
    return {next_.categories.data() + first * categories_, next_.values.data() + first * values_};
}

bool RowQueue::settle() {
    const bool done = taken() && send(next_);
    clear(next_);
    return done;
}

bool RowQueue::sendNext() {
    if (!taken()) return false;
    std::swap(next_, sent_);
    clear(next_);
    sending_ = std::async(std::launch::async | std::launch::deferred, [this] { return send(sent_); });
    return true;
}

void RowQueue::clear(Rows& rows) {
    rows.runs.clear();
    rows.count = 0;
}

bool RowQueue::taken() {
    // get() empties the future, so a failure is told only once.
    return !sending_.valid() || sending_.get();
}

bool RowQueue::send(const Rows& rows) const {
    QmdsRows run{0, static_cast<std::uint16_t>(categories_), static_cast<std::uint16_t>(values_),
                 rows.categories.data(), rows.values.data()};
    for (const Rows::Run& one : rows.runs) {
        run.count = one.rows;
        if (qmdsInsertPartitionRows(cube_, one.height, one.head, &run) != qmds::StatusOk) return false;
        run.categories += run.count * categories_;
        run.values += run.count * values_;
    }
    return true;
}

}  // namespace engine
