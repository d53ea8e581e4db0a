// How members and categories travel as a drag or through the clipboard: the text of a grid's bundle in a QMimeData.
//
//     desktop::startDrag(*this, packed(report.grid().pack(categories, options)), label);      // by mouse
//     scene.page.carry({.what = report.grid().unpack(bundle)});                               // by keys
//     if (grid::Bundle bundle = unpacked(*event->mimeData(), report.grid())) ...
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "client/grid/bundle.h"

class QMimeData;

namespace grid {
class Grid;
}

namespace windows {

std::unique_ptr<QMimeData> packed(const std::string& bundle);
// Empty when it holds none, or members of another cube.
grid::Bundle unpacked(const QMimeData& data, grid::Grid& grid);

// A saved subset travels by its key, within its own report. Explorer reports have no use for one.
std::unique_ptr<QMimeData> packedSubset(int key, const grid::Grid& grid);
std::optional<int> unpackedSubset(const QMimeData& data, const grid::Grid& grid);

}  // namespace windows
