// What the parts of a grid share. Axis, Cells and the steps of a refresh read it; Editor and Grid write it, inside a
// change.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>

#include "client/cube/cube.h"
#include "client/grid/axis.h"
#include "client/grid/calculations.h"
#include "client/grid/cellformats.h"
#include "client/grid/expressions.h"
#include "client/grid/host.h"
#include "client/grid/membertable.h"
#include "client/grid/namepool.h"
#include "client/grid/settings.h"

namespace grid {

// What a change did. Tells which steps of a refresh have work, and what the views hear.
enum class Effect : std::uint32_t {
    Rows = 1,  // its members
    Columns = 2,
    Layers = 4,
    Hidden = 8,  // by the user
    Order = 16,  // how an axis shall be ordered
    Ranks = 32,
    Looks = 64,    // formats, labels, sizes
    Values = 128,  // what cells show
    Filter = 256,  // the dimension line
    Mode = 512,
    Place = 1024,  // another current place
    Drilled = 2048,
};
using Effects = Bits<Effect>;
constexpr Effect membersOf(AxisId axis) {
    return Effect{1u << static_cast<unsigned>(axis)};
}
inline const Effects anyMembers = Effects(Effect::Rows) | Effect::Columns | Effect::Layers;
// After these, members may stand elsewhere or be gone.
inline const Effects movingMembers = anyMembers | Effect::Hidden | Effect::Order | Effect::Ranks | Effect::Mode;

struct GridState {
    GridState(cube::Cube& cube, Host& host, Mode mode);
    GridState(const GridState&) = delete;

    cube::Cube& cube;
    Host& host;
    NamePool pool;
    PlainCalculations plainCalculations{pool};
    Calculations* calculations = &plainCalculations;
    CellFormats* formats = nullptr;  // null: nobody formats
    MemberTable members;

    Mode mode;
    Settings settings;
    std::array<Axis, 3> axes;
    std::array<Place, 3> current;

    Axis& axis(AxisId id) { return axes[static_cast<std::size_t>(id)]; }
    const Axis& axis(AxisId id) const { return axes[static_cast<std::size_t>(id)]; }
    Place& currentOn(AxisId id) { return current[static_cast<std::size_t>(id)]; }

    // ---- Of the change that is open
    // To be called before anything changes: the views hear of it while all is still as they know it.
    void about(Effects effects);
    // False, and nothing changes, when the axis would become too long.
    [[nodiscard]] bool replace(AxisId axis, AxisContent content, Effects effects = {});
    Effects effects;
};

}  // namespace grid
