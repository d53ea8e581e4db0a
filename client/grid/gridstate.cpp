/*
 * Holds the steps by which a change alters the shared state: views are told before anything moves,
 * and an axis is replaced whole or not at all.
 */
#include "client/grid/gridstate.h"

#include <algorithm>
#include <random>

#include "client/support/options.h"

namespace grid {

namespace {

std::uint64_t newStamp() {
    std::random_device random;
    return std::uint64_t{random()} << 32 | random();
}

}  // namespace

GridState::GridState(cube::Cube& cube, Host& host, Mode mode)
    : cube(cube),
      host(host),
      stamp(newStamp()),
      pool(cube),
      mode(mode),
      axes{Axis(AxisId::Rows, *this), Axis(AxisId::Columns, *this), Axis(AxisId::Layers, *this)} {
    for (const AxisId axis : allAxes) currentOn(axis).axis = axis;
}

// Effects add up over the change, and each hint goes out only when its effect is new. A second
// step that moves members thus tells nothing again.
void GridState::about(Effects coming) {
    const Effects before = effects;
    effects |= coming;
    if (coming.has(Effect::Rows) && !before.has(Effect::Rows)) host.tell(Hint::RowsChange);
    if (!(coming & movingMembers) || (before & movingMembers)) return;
    host.tell(Hint::PlaceMoves);
    host.tell(Hint::SelectionChanges);
}

KeptOrder GridState::keep(std::vector<QmdsId> order) {
    const auto known = std::ranges::find_if(orders, [&](const KeptOrder& each) { return *each == order; });
    if (known != orders.end()) return *known;
    return orders.emplace_back(std::make_shared<const std::vector<QmdsId>>(std::move(order)));
}

void GridState::goOn() const {
    if (host.cancelled()) throw cube::CubeError(cube::Cause::Cancelled, 0, "Cancelled.");
}

bool GridState::replace(AxisId axis, AxisContent content, Effects more) {
    const std::int64_t count = countPositions(content.blocks);
    // 0 or less sets no limit. With a limit of 300, an axis of 500 positions may shrink to 400,
    // but not grow to 600 unless the user drills.
    const std::int64_t allowed = support::reportOption("MaxAxisSize");
    const bool grows = count > this->axis(axis).count(List::Actual) && !more.has(Effect::Drilled);
    if (count > MostPositions || (allowed > 0 && grows && count > allowed)) return false;
    about(more | membersOf(axis));
    this->axis(axis).setContent(std::move(content));
    return true;
}

}  // namespace grid
