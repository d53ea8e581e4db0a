// What the builder's windows read and set of their records.
#pragma once

#include "builder/engine/model/visual.h"

namespace engine {

// Null gives the first visual of the model, the last one gives null.
Ref<Visual> VisualNextVisual(Ref<Visual> previous);
// The order of the builder's windows.
void VisualSetFirst(Ref<Visual> visual);
void VisualSetLast(Ref<Visual> visual);

VisualKind VisualType(Ref<Visual> visual);
std::uint32_t VisualWindowHandle(Ref<Visual> visual);
Paint VisualPaint(Ref<Visual> visual);
WindowState VisualState(Ref<Visual> visual);
std::int32_t VisualXPos(Ref<Visual> visual);
std::int32_t VisualYPos(Ref<Visual> visual);
std::int32_t VisualXSize(Ref<Visual> visual);
std::int32_t VisualYSize(Ref<Visual> visual);

void VisualSetWindowHandle(Ref<Visual> visual, std::uint32_t handle);
void VisualSetState(Ref<Visual> visual, WindowState state);
void VisualSetXPos(Ref<Visual> visual, std::int32_t x);
void VisualSetYPos(Ref<Visual> visual, std::int32_t y);
void VisualSetXSize(Ref<Visual> visual, std::int32_t width);
void VisualSetYSize(Ref<Visual> visual, std::int32_t height);
// A request never lowers one that is pending; only "unchanged" is always stored.
void VisualSetPaint(Ref<Visual> visual, Paint paint);

// The window of this kind: there is at most one in a model. Made when it is missing.
Ref<Visual> windowOf(VisualKind kind);
// Marks all windows of a kind.
void repaintVisuals(VisualKind kind, Paint paint);

}  // namespace engine
