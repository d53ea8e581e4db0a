// What the parts of a grid share. Axis, Cells and the steps of a refresh read it; Editor and Grid write it, inside a
// change.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>

#include "client/cube/cube.h"
#include "client/grid/axis.h"
#include "client/grid/calculations.h"
#include "client/grid/categoryset.h"
#include "client/grid/cellformats.h"
#include "client/grid/effects.h"
#include "client/grid/expressions.h"
#include "client/grid/host.h"
#include "client/grid/membertable.h"
#include "client/grid/namepool.h"
#include "client/grid/ranking.h"
#include "client/grid/settings.h"

namespace queries {
class Queries;
}

namespace grid {

struct GridState {
    GridState(cube::Cube& cube, Host& host, Mode mode);
    GridState(const GridState&) = delete;

    cube::Cube& cube;
    Host& host;
    const std::uint64_t stamp;  // tells this report from all others
    NamePool pool;
    PlainCalculations plainCalculations{pool};
    Calculations* calculations = &plainCalculations;
    CellFormats* formats = nullptr;       // null: nobody formats
    queries::Queries* queries = nullptr;  // null: no sets can be filled
    MemberTable members;

    Ranking ranking{*this};

    Mode mode;
    Settings settings;
    std::array<Axis, 3> axes;
    std::array<Place, 3> current;
    std::vector<CategorySet> sets;
    // By the numbers of sets that have a place in a report that was read, until these are filled. What stays are places
    // of sets that the report doesn't have.
    std::map<int, SetOrder> setOrders;
    // Orders that the user made once, for undo texts to name. Equal ones are kept once.
    std::vector<KeptOrder> orders;
    KeptOrder keep(std::vector<QmdsId> order);

    Axis& axis(AxisId id) { return axes[static_cast<std::size_t>(id)]; }
    const Axis& axis(AxisId id) const { return axes[static_cast<std::size_t>(id)]; }
    Place& currentOn(AxisId id) { return current[static_cast<std::size_t>(id)]; }
    std::uint32_t currentLayer() const { return axis(AxisId::Layers).key(current[2].position); }

    // ---- Of the change that is open
    // To be called before anything changes: the views hear of it while all is still as they know it.
    void about(Effects effects);
    // False, and nothing changes, when the axis would become too long: for its positions, or, unless the user drills,
    // for what an administrator allows.
    [[nodiscard]] bool replace(AxisId axis, AxisContent content, Effects effects = {});
    Effects effects;
    std::array<bool, 3> sortAsked{};  // of which axes
    std::uint32_t layerBefore = 0;    // what currentLayer() was

    bool isDataAsked = false;  // until the next change, although data isn't fetched automatically

    // Throws when the user pressed Escape. Asked in everything that may take long.
    void goOn() const;
};

// For long loops: asks that once in a while.
class Steps {
  public:
    explicit Steps(const GridState& state) : state_(state) {}
    void next() {
        constexpr std::size_t pause = 1 << 16;
        if (++done_ % pause == 0) state_.goOn();
    }

  private:
    const GridState& state_;
    std::size_t done_ = 0;
};

}  // namespace grid
