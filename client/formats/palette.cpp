#include "client/formats/palette.h"

#include <algorithm>

namespace formats {

namespace {

// By a hue from 0 to 360 and shares from 0 to 1.
constexpr Color colorOf(double hue, double saturation, double lightness) {
    const double reach = saturation * std::min(lightness, 1 - lightness);
    const auto shade = [&](double offset) {
        double place = offset + hue / 30;
        while (place >= 12) place -= 12;
        const double part = std::max(-1.0, std::min({place - 3, 9 - place, 1.0}));
        return static_cast<unsigned>((lightness - reach * part) * 255 + 0.5);
    };
    return rgb(shade(0), shade(8), shade(4));
}

// The hues go round in steps; the lightness changes with each.
constexpr Palette paletteOf(double firstHue, double step, double saturation) {
    constexpr double lightness[] = {0.3, 0.66, 0.42, 0.8};
    Palette colors{};
    double hue = firstHue;
    for (std::size_t i = 0; i < colors.size(); ++i) {
        colors[i] = colorOf(hue, saturation, lightness[i % std::size(lightness)]);
        hue += step;
        if (hue >= 360) hue -= 360;
    }
    return colors;
}

constexpr Palette palettes[PaletteCount] = {
    {0x000000, 0x000080, 0x008000, 0x008080, 0x800000, 0x800080, 0x808000, 0x808080, 0xC0C0C0, 0x0000FF, 0x00FF00,
     0x00FFFF, 0xFF0000, 0xFF00FF, 0xFFFF00, 0xFFFFFF},
    paletteOf(210, 67.5, 0.65),  // all round, strong
    paletteOf(210, 67.5, 0.35),  // the same, calm
    paletteOf(200, 4, 0.6),      // blues
    paletteOf(100, 4, 0.45),     // greens
    paletteOf(5, 3, 0.7),        // reds and oranges
    paletteOf(265, 5, 0.45),     // violets
    paletteOf(25, 2, 0.35),      // earth
    paletteOf(0, 180, 0.55),     // red against cyan
    paletteOf(0, 0, 0),          // greys
};

}  // namespace

const Palette& palette(int number) {
    return palettes[number > 0 && number < PaletteCount ? number : 0];
}

}  // namespace formats
