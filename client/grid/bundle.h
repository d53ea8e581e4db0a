// Members on their way through the clipboard or a drag, to another place, report or program:
//
//     const std::string text = grid.pack(selection.members());
//     if (const Bundle bundle = other.unpack(text))
//         if (other.edit().allowed(place, bundle.categories).has(Insert::After))
//             other.edit().insert(place, bundle, Insert::After, Editor::Take::Copy);
//
// The text has names of its own, so any report on the same cube can read it.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

#include "client/grid/terms.h"

namespace grid {

struct Bundle {
    AxisId source = AxisId::Rows;      // where the first member stood
    std::vector<QmdsId> categories;    // of the plain members: what a drop is judged by
    std::vector<MemberRef> originals;  // of a bundle from this very report: what can be moved
    AddOptions options;                // what categories that stood on no report become
    std::shared_ptr<const pugi::xml_document> text;

    explicit operator bool() const { return text != nullptr; }
};

struct GridState;

// What Grid::pack and Grid::unpack do.
std::string pack(GridState& state, std::span<const MemberRef> members);
std::string pack(GridState& state, std::span<const QmdsId> categories, AddOptions options);
Bundle unpack(GridState& state, std::string_view text);

}  // namespace grid
