// One small record for every window of the builder that shows part of the model: where it is, and what it must redraw.
// The engine never draws. Saved with the model, so that a reopened one has its windows again.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

enum class VisualKind : std::uint8_t {
    None,
    ModelSheet,
    CubeGroupSheet,
    CategorySheet,
    ColumnList,
    ColumnSheet,
    CubeSheet,
    CubeList,
    DataSourceList,
    DataSourceSheet,
    Diagram,
    DiagramList,
    DimensionList,
    DimensionMap,
    DimensionSheet,
    LevelSheet,
    MeasureList,
    MeasureSheet,
    QuerySheet,
    QueryList,
    UserClassList,
    UserClassSheet,
    ViewList,
    WindowList,
    CrossReferenceSheet,
};

enum class Paint : std::uint8_t { None, Unchanged, NameChanged, StructureChanged, Killed };
enum class WindowState : std::uint8_t { Regular, Minimized, Maximized };

struct Visual {
    VisualKind kind = VisualKind::None;
    Paint paint = Paint::None;
    WindowState state = WindowState::Regular;
    std::uint32_t windowHandle = 0;
    std::int32_t x = 0, y = 0, width = 0, height = 0;
    Links<Visual> links;
    ROOT_RECORD(Visual, kind, paint, state, windowHandle, x, y, width, height, links)
};

}  // namespace engine
