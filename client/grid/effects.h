// What a change did to a report. Tells which steps of a refresh have work, and what the views hear.
#pragma once

#include "client/grid/terms.h"

namespace grid {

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
    Layer = 1024,  // another current one
    Drilled = 2048,
    Conditions = 4096,  // what hides rows and columns
};
using Effects = Bits<Effect>;
constexpr Effect membersOf(AxisId axis) {
    return Effect{1u << static_cast<unsigned>(axis)};
}
inline const Effects anyMembers = Effects(Effect::Rows) | Effect::Columns | Effect::Layers;
// After these, members may stand elsewhere or be gone.
inline const Effects movingMembers = anyMembers | Effect::Hidden | Effect::Order | Effect::Ranks | Effect::Mode;

}  // namespace grid
