// Our icons come in two kinds, for light and for dark grounds.
#pragma once

#include <QIcon>

#include "desktop/palette.h"

namespace desktop {

inline void chooseIcons(const QPalette& ground) {
    QIcon::setThemeName(isDark(ground) ? QStringLiteral("mirvane-dark") : QStringLiteral("mirvane"));
}

}  // namespace desktop
