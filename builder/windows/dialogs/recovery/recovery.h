// What becomes of models whose program ended before they were saved.
#pragma once

#include "builder/document/document.h"

class QWidget;

namespace windows {

class BuilderWindow;

// At the start: offers them. False: the user ends the program.
bool offerSuspendedModels(BuilderWindow& window);
// The list of them, from which one can be opened.
void showSuspendedModels(BuilderWindow& window);
// For a model that is opened and has such a copy: what to do with it. None: cancelled.
std::optional<document::WorkCopy> askForRecovery(QWidget* parent);

}  // namespace windows
