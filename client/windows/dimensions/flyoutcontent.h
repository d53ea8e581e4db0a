// What a flyout lists round a category: the way there from the root, the category itself, and what lies below it. For
// a lowest category the others below its parent take that place. Functions of category and drill path, without a
// widget.
//
//     FlyoutContent all = flyoutOf(shown, line.drillPath(place));
//     FlyoutContent years = listBehind(cube, all, 0);         // the list that opens from an arrow
#pragma once

#include <span>
#include <vector>

#include "client/cube/entities.h"

namespace windows {

struct FlyoutContent {
    static constexpr std::size_t None = static_cast<std::size_t>(-1);

    std::vector<QmdsId> ids;
    std::size_t own = None;           // the place of the category itself; before it stands the way there
    std::size_t alternate = None;     // from this place on they hang there by alternate links
    std::vector<QmdsId> above;        // the way to what lies below; empty when it has to be looked for
    std::vector<QmdsId> moreParents;  // of the category itself

    // Whether a list opens from its arrow.
    bool opens(std::size_t place) const {
        return own != None && (place < own || (place == own && !moreParents.empty()));
    }
};

FlyoutContent flyoutOf(const cube::Category& shown, std::span<const QmdsId> drillPath);
FlyoutContent listBehind(const cube::Cube& cube, const FlyoutContent& content, std::size_t place);

// How the user came to what he has chosen there, from the root: the drill path from then on.
std::vector<QmdsId> wayTo(const cube::Cube& cube, const FlyoutContent& content, std::size_t place);

}  // namespace windows
