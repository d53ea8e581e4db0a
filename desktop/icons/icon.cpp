#include "desktop/icons/icon.h"

#include <array>

#include <QIcon>
#include <QPalette>

namespace desktop {
namespace {

constexpr std::uint32_t SystemColour = 0x80000000;

// In the order of their numbers: scroll bar, desk, titles of active and other windows, menu, ground of data, window
// frame, menu text, text, title text, borders, area of child windows, highlight, its text, button, its shade, grey
// text, button text, inactive title text, and the shades and tips after them.
constexpr std::array Roles{
    QPalette::Midlight,
    QPalette::Dark,
    QPalette::Highlight,
    QPalette::Mid,
    QPalette::Window,
    QPalette::Base,
    QPalette::Shadow,
    QPalette::WindowText,
    QPalette::Text,
    QPalette::WindowText,
    QPalette::Mid,
    QPalette::Mid,
    QPalette::Dark,
    QPalette::Highlight,
    QPalette::HighlightedText,
    QPalette::Button,
    QPalette::Mid,
    QPalette::PlaceholderText,
    QPalette::ButtonText,
    QPalette::PlaceholderText,
    QPalette::Light,
    QPalette::Shadow,
    QPalette::Midlight,
    QPalette::ToolTipText,
    QPalette::ToolTipBase,
};

}  // namespace

QIcon icon(const char* name) {
    return name && *name ? QIcon::fromTheme(QString::fromLatin1(name)) : QIcon();
}

QColor colour(std::uint32_t number, const QPalette& palette) {
    if (!(number & SystemColour)) return QColor(number & 0xff, number >> 8 & 0xff, number >> 16 & 0xff);
    const std::uint32_t index = number & ~SystemColour;
    return palette.color(index < Roles.size() ? Roles[index] : QPalette::Text);
}

std::uint32_t colourNumber(const QColor& colour) {
    return static_cast<std::uint32_t>(colour.red() | colour.green() << 8 | colour.blue() << 16);
}

}  // namespace desktop
