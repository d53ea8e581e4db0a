/*
 * Turns what a colour is for into the colour to draw with. A theme holds one colour for each tone,
 * filled from the desktop's palette or, for paper, from the light colours with fixed ones set over
 * them. Inks are told apart by the kind they hold: tones are looked up, chosen colours stay or
 * give way to the ground, and figures get a variant for dark grounds. Where something must stand
 * out, contrast() measures it and lightened() mixes in white until it is enough.
 */
#include "client/page/theme.h"

#include <cmath>

#include <QPalette>

#include "client/formats/palette.h"
#include "desktop/palette.h"

namespace page {

namespace {

constexpr double LeastContrast = 4.5;
constexpr double LeastFigureContrast = 3;
constexpr double SelectionShare = 0.18;  // as desktop::Tone::Selected
constexpr double LightenStep = 0.02;

QColor chosen(formats::Color color) {
    return {formats::redOf(color), formats::greenOf(color), formats::blueOf(color)};
}

// How bright a colour looks, from 0 to 1.
double luminance(const QColor& color) {
    // Takes the gamma of sRGB out of a channel, as the weights below hold for linear light.
    const auto linear = [](double part) {
        return part <= 0.04045 ? part / 12.92 : std::pow((part + 0.055) / 1.055, 2.4);
    };
    return 0.2126 * linear(color.redF()) + 0.7152 * linear(color.greenF()) + 0.0722 * linear(color.blueF());
}

// On a dark ground: as much of white as the contrast needs.
QColor lightened(const QColor& told, const QColor& ground, double least) {
    QColor color = told;
    // Each step mixes from the colour told, not from the last result, so that the shares don't add
    // up. The search ends near white even where the contrast isn't reached.
    for (double share = 0; contrast(color, ground) < least && share < 1; share += LightenStep)
        color = desktop::mixed(told, Qt::white, share);
    return color;
}

}  // namespace

double contrast(const QColor& a, const QColor& b) {
    // The 0.05 keeps the divisor above 0; white on black gives 1.05 / 0.05 = 21.
    const double first = luminance(a) + 0.05, second = luminance(b) + 0.05;
    return std::max(first, second) / std::min(first, second);
}

Theme::Theme(const QPalette& palette) {
    QColor selection = palette.color(QPalette::Highlight);
    selection.setAlphaF(SelectionShare);
    // In the order of Tone, which is the index; a new tone needs its colour at the same place
    // here.
    tones_ = {palette.color(QPalette::Base),
              palette.color(QPalette::Text),
              desktop::tone(palette, desktop::Tone::Heading),
              desktop::tone(palette, desktop::Tone::ThinLine),
              desktop::tone(palette, desktop::Tone::StrongLine),
              selection,
              palette.color(QPalette::Highlight),
              desktop::tone(palette, desktop::Tone::Quiet)};
}

Theme Theme::paper() {
    // Selection and Mark aren't set below and stay as the light colours have them.
    Theme theme{desktop::lightColours()};
    const auto set = [&](Tone tone, QRgb color) { theme.tones_[static_cast<std::size_t>(tone)] = color; };
    set(Tone::Ground, 0xffffff);
    set(Tone::Text, 0x000000);
    set(Tone::Heading, 0xf5f5f5);
    set(Tone::ThinLine, 0xc0c0c0);
    set(Tone::StrongLine, 0x606060);
    set(Tone::Quiet, 0x505050);
    return theme;
}

QColor Theme::figure(const FigureColor& figure) const {
    QColor color = chosen(figure.color);
    if (isDark()) {
        const formats::Color twin = formats::onDark(figure.color);
        // A twin equal to the colour means that it has none, so it is lightened instead.
        color = twin != figure.color ? chosen(twin) : lightened(color, this->color(Tone::Ground), LeastFigureContrast);
    }
    // Shade comes after the change for dark grounds: -25 mixes in a quarter of black.
    const double share = std::abs(figure.shade) / 100.0;
    color = desktop::mixed(color, figure.shade < 0 ? Qt::black : Qt::white, share);
    color.setAlphaF(static_cast<float>(figure.cover) / 100);
    return color;
}

QColor Theme::textOn(const QColor& ground) {
    return contrast(Qt::white, ground) >= contrast(Qt::black, ground) ? Qt::white : Qt::black;
}

QColor Theme::color(Ink ink) const {
    if (const Tone* tone = std::get_if<Tone>(&ink)) return color(*tone);
    if (const FigureColor* figure = std::get_if<FigureColor>(&ink)) return this->figure(*figure);
    const formats::Color color = std::get<formats::Color>(ink);
    return color == formats::White ? this->color(Tone::Ground) : chosen(color);
}

QColor Theme::color(const formats::Pattern& pattern, formats::Color part) const {
    // Just in the usual pair does white become the theme's ground.
    const bool isUsual = pattern.foreground == formats::Black && pattern.background == formats::White;
    return isUsual ? color(Ink(part)) : chosen(part);
}

QColor Theme::text(Ink ink, const QColor& ground) const {
    if (!std::holds_alternative<formats::Color>(ink)) return color(ink);
    const formats::Color told = std::get<formats::Color>(ink);
    // On a light cell of a dark desktop the theme's light text would fail this, and black stays
    // black by the next line.
    if (told == formats::Black && contrast(color(Tone::Text), ground) >= LeastContrast) return color(Tone::Text);
    return ground.lightness() >= 128 ? chosen(told) : lightened(chosen(told), ground, LeastContrast);
}

}  // namespace page
