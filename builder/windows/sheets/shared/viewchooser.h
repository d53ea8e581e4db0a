// Asks for one of a dimension's views.
#pragma once

#include <optional>

#include "builder/modelaccess/dimension.h"

class QWidget;

namespace windows {

// `current` is selected, if there is one. None: cancelled.
std::optional<modelaccess::LwView> chooseView(const modelaccess::LwDimension& dimension,
                                              const modelaccess::LwView& current, QWidget& parent);

}  // namespace windows
