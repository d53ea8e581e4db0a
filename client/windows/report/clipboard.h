// A report and the clipboard. What is copied can be pasted into any report on the same cube, as figures into a
// spreadsheet, or as a picture.
#pragma once

#include "client/page/actions/action.h"

class QImage;

namespace windows {

void copy(const actions::Scene& scene, const QImage& picture);
// In Reporter reports only.
void cut(const actions::Scene& scene, const QImage& picture);
actions::ActionState canCut(const actions::Scene& scene);
// At the current place, else at the end of the rows.
void paste(const actions::Scene& scene);
actions::ActionState canPaste(const actions::Scene& scene);

}  // namespace windows
