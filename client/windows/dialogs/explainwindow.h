// The one window that explains things in words: a cell, a calculation, why a drill-through failed. Whoever explains
// calls explain(); the window opens, or shows the new text.
#pragma once

#include <string>

class QWidget;

namespace windows {

// Lines like "Cell:<tab>Notebooks" get their values below each other.
void explain(const std::string& title, const std::string& text, QWidget* parent = nullptr);
bool isExplaining();
void closeExplanation();

}  // namespace windows
