// One small record for every window of the builder that shows part of the model: where it is, and what it must redraw.
// The engine never draws and knows no window: a window remembers the number of its record. Saved with the model, so
// that a reopened one has its windows again.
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
    static constexpr std::string_view FormerFields[] = {"windowHandle"};
    VisualKind kind = VisualKind::None;
    Paint paint = Paint::None;
    WindowState state = WindowState::Regular;
    std::int32_t x = 0, y = 0, width = 0, height = 0;
    Links<Visual> links;
    ROOT_RECORD(Visual, kind, paint, state, x, y, width, height, links)
};

// Null gives the first visual of the model, the last one gives null.
Ref<Visual> VisualNextVisual(Ref<Visual> previous);
// The order of the builder's windows.
void VisualSetFirst(Ref<Visual> visual);
void VisualSetLast(Ref<Visual> visual);

VisualKind VisualType(Ref<Visual> visual);
Paint VisualPaint(Ref<Visual> visual);
WindowState VisualState(Ref<Visual> visual);
std::int32_t VisualXPos(Ref<Visual> visual);
std::int32_t VisualYPos(Ref<Visual> visual);
std::int32_t VisualXSize(Ref<Visual> visual);
std::int32_t VisualYSize(Ref<Visual> visual);

void VisualSetState(Ref<Visual> visual, WindowState state);
void VisualSetXPos(Ref<Visual> visual, std::int32_t x);
void VisualSetYPos(Ref<Visual> visual, std::int32_t y);
void VisualSetXSize(Ref<Visual> visual, std::int32_t width);
void VisualSetYSize(Ref<Visual> visual, std::int32_t height);
// A request never lowers one that is pending; only "unchanged" is always stored.
void VisualSetPaint(Ref<Visual> visual, Paint paint);

// The window of this kind: there is at most one in a model. Made when it is missing.
Ref<Visual> windowOf(VisualKind kind);
// Another list window, and its end.
Ref<Visual> addWindow(VisualKind kind);
void removeWindow(Ref<Visual> visual);
// Marks all windows of a kind.
void repaintVisuals(VisualKind kind, Paint paint);

}  // namespace engine
