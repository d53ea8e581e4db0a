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

// All stand out 3 to 1 from a white or a nearly black ground.
constexpr Palette usual = {
    rgb(0x30, 0x64, 0xa3), rgb(0xdc, 0x7b, 0x22), rgb(0x30, 0x87, 0x7b), rgb(0xa0, 0x2b, 0x3d),
    rgb(0x48, 0x9d, 0xc4), rgb(0x82, 0x6a, 0xde), rgb(0x67, 0x34, 0x10), rgb(0x8b, 0x93, 0x9f),
    rgb(0xc4, 0x55, 0x79), rgb(0x22, 0x30, 0x7a), rgb(0x66, 0xa2, 0x65), rgb(0x45, 0x4a, 0x54),
    rgb(0x95, 0x74, 0x41), rgb(0x75, 0x46, 0x76), rgb(0xa1, 0x6a, 0x9f), rgb(0x07, 0x36, 0x2f),
};
constexpr Palette usualOnDark = {
    rgb(0x4f, 0x82, 0xbb), rgb(0xf0, 0x9b, 0x49), rgb(0x39, 0x9e, 0x8f), rgb(0xb1, 0x46, 0x5a),
    rgb(0x73, 0xc4, 0xe2), rgb(0xa2, 0x90, 0xf8), rgb(0xac, 0x7b, 0x59), rgb(0xaa, 0xae, 0xb6),
    rgb(0xd9, 0x75, 0x92), rgb(0x57, 0x61, 0xc1), rgb(0x7d, 0xc9, 0x89), rgb(0x64, 0x6c, 0x76),
    rgb(0xb2, 0x88, 0x38), rgb(0x8e, 0x56, 0x90), rgb(0xad, 0x8f, 0xb8), rgb(0x41, 0x7b, 0x67),
};

constexpr Palette palettes[PaletteCount] = {
    usual,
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

Color onDark(Color color) {
    const auto* found = std::ranges::find(usual, color);
    return found == usual.end() ? color : usualOnDark[static_cast<std::size_t>(found - usual.begin())];
}

}  // namespace formats
