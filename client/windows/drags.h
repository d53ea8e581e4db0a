// How members and categories travel as a drag or through the clipboard: the text of a grid's bundle in a QMimeData.
//
//     desktop::startDrag(*this, packed(report.grid().pack(categories, options)), label);      // by mouse
//     scene.page.carry({.what = report.grid().unpack(bundle)});                               // by keys
//     if (grid::Bundle bundle = unpacked(*event->mimeData(), report.grid())) ...
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "client/grid/bundle.h"
#include "client/page/actions/action.h"

class QMimeData;

namespace grid {
class Grid;
}

namespace windows {

std::unique_ptr<QMimeData> packed(const std::string& bundle);
// Empty when it holds none, or members of another cube.
grid::Bundle unpacked(const QMimeData& data, grid::Grid& grid);

// A saved subset. Its own report knows it by its key; another one on the same cube takes it over when it is dropped,
// and until then calls it ForeignSubset. Explorer reports have no use for one.
inline constexpr int ForeignSubset = -1;
std::unique_ptr<QMimeData> packedSubset(int key, const report::Report& report);
std::optional<int> unpackedSubset(const QMimeData& data, const report::Report& report);
// `put` places it, all in one step for undo.
grid::Outcome dropSubset(const QMimeData& data, const actions::Scene& scene,
                         const std::function<grid::Outcome(int key)>& put);

}  // namespace windows
