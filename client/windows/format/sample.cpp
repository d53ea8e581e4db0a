/*
 * Paints a preview of some looks, either of a given text or of an example number written in the
 * current number format. The looks belong to the caller and are read anew at each painting, so
 * they must outlive the widget, and update() is enough after a change.
 */
#include "client/windows/format/sample.h"

#include <utility>

#include <QPainter>

#include "client/formats/numberwriter.h"
#include "client/page/surface.h"

namespace windows {

using formats::Align;

namespace {

constexpr int Room = 8;

}  // namespace

Sample::Sample(const formats::Defaults& looks, QWidget* parent, std::string text)
    : QWidget(parent), looks_(looks), text_(std::move(text)) {
    constexpr int Lines = 3;
    setMinimumHeight(Lines * fontMetrics().height());
    setObjectName("sample");
    setAccessibleName("sample");
}

void Sample::paintEvent(QPaintEvent*) {
    // The picture is made in device pixels: a widget of 100 by 40 at ratio 2 gets 200 by 80. The
    // page's Surface works in these too, and the ratio set on the picture brings it back to widget
    // size when drawn.
    QImage picture(size() * devicePixelRatio(), QImage::Format_RGB32);
    picture.setDevicePixelRatio(devicePixelRatio());
    {
        const page::Theme theme(palette());
        page::Surface surface(picture, page::Target::Screen, theme, page::Scale::screen(devicePixelRatio()));
        const page::Rect all{0, 0, picture.width(), picture.height()};
        surface.fill(all, page::Tone::Ground);
        surface.setFont(looks_.font);
        surface.setPattern(looks_.pattern);
        surface.fill(all);
        surface.frame(all, {.ink = page::Tone::StrongLine});
        surface.text({Room, 0, all.right - Room, all.bottom}, text_.empty() ? number() : text_, {.across = across()});
    }
    QPainter(this).drawImage(0, 0, picture);
}

std::string Sample::number() const {
    constexpr double Amount = 1000000, LargeAmount = 1000 * Amount;
    constexpr int FirstInMillions = 35;
    // Masks numbered 35 or higher get 1,000,000,000 in place of 1,000,000.
    const bool isLarge = static_cast<int>(looks_.number.mask) >= FirstInMillions;
    return formats::NumberWriter(support::Region::user(), looks_.number)
        .text(QmdsValue::float64(isLarge ? LargeAmount : Amount));
}

Align Sample::across() const {
    if (!text_.empty()) return Align::Center;
    return looks_.alignment.numbers == Align::Default ? Align::Right : looks_.alignment.numbers;
}

}  // namespace windows
