// Whether an Explorer report can calculate with the selected members. Menus only ask; who was told to calculate shows
// the message.
#pragma once

#include <optional>

#include "client/grid/grid.h"
#include "client/support/texts/texts.h"

namespace page {

struct Calculating {
    grid::CalculationRequest::Operation operation = grid::CalculationRequest::Operation::Add;
    bool overGroup = false;  // one calculation over all members of a group, which only Reporter reports have
};

// Why not; nothing when it can.
std::optional<support::TextId> refusal(const grid::Grid& report, const grid::Selection& selection,
                                       const Calculating& wanted);

}  // namespace page
