// The values of a chart's figures, as texts.
#include <algorithm>
#include <cmath>

#include "client/charts/layer/figures.h"

namespace charts {

namespace {

constexpr int Beside = 3;
constexpr std::size_t MostValues = 2000;  // more can't be read on any screen

using Spots = std::vector<Figures::Spot>;

// The largest and the smallest come first.
void putExtremesFirst(const ChartSpec& chart, Spots& spots) {
    const auto value = [&](const Figures::Spot& spot) { return chart.at(spot.series, spot.group); };
    std::ranges::iter_swap(spots.begin(), std::ranges::max_element(spots, {}, value));
    if (spots.size() > 1)
        std::ranges::iter_swap(spots.begin() + 1, std::ranges::min_element(spots.begin() + 1, spots.end(), {}, value));
    if (spots.size() > MostValues) spots.resize(MostValues);
}

page::Rect inside(const page::Rect& figure, page::Size text) {
    const int left = (figure.left + figure.right - text.width) / 2,
              top = (figure.top + figure.bottom - text.height) / 2;
    return {left, top, left + text.width, top + text.height};
}

page::Rect beside(const Figures::Spot& spot, page::Size text, bool isUpright, int gap) {
    const page::Rect middle = inside(spot.place, text);
    if (isUpright) {
        const int top = spot.isBack ? spot.place.bottom + gap : spot.place.top - text.height;
        return {middle.left, top, middle.right, top + text.height};
    }
    const int left = spot.isBack ? spot.place.left - gap - text.width : spot.place.right + gap;
    return {left, middle.top, left + text.width, middle.bottom};
}

}  // namespace

void labelValues(const ChartSpec& chart, const Texts& texts, const Figures& figures, page::Rect room, bool isUpright,
                 std::vector<Label>& labels) {
    if (chart.valuePlace == ChartSpec::ValuePlace::Nowhere || !chart.valueText) return;
    const bool isInside = chart.valuePlace == ChartSpec::ValuePlace::Middle;
    const formats::Font& font = chart.text(TextPart::Values).font;
    const int height = texts.height(font);
    Spots spots = figures.spots();
    if (spots.empty() || !chart.text(TextPart::Values).isShown) return;

    TakenRoom taken(room, 4 * height);
    for (const Label& label : labels) taken.take(label.bounds());
    if (!isInside)
        for (const Figures::Spot& spot : spots) taken.take(spot.place);
    putExtremesFirst(chart, spots);
    for (const Figures::Spot& spot : spots) {
        const bool isFilled = !std::holds_alternative<std::monostate>(spot.fill);  // lines and points have no room
        const std::string text = chart.valueText(spot.series, spot.group);
        const page::Size size{texts.width(text, font), height};
        const bool isWithin = isInside && isFilled;
        const page::Rect place = isWithin ? inside(spot.place, size) : beside(spot, size, isUpright, texts.px(Beside));
        if (text.empty() || (place & room) != place || !taken.isFree(place)) continue;
        if (isWithin && (place & spot.place) != place) continue;
        taken.take(place.inset(-texts.px(Beside), 0));
        const bool isPattern = std::holds_alternative<formats::Pattern>(spot.fill);
        Label label{.text = text, .place = place, .font = font, .node = {Element::Figure, spot.series, spot.group}};
        label.across = formats::Align::Center;
        label.tone = isWithin ? page::Tone::Text : page::Tone::Quiet;
        label.clearsGround = !isWithin || isPattern;
        if (isWithin && !isPattern) label.ground = spot.fill;
        labels.push_back(std::move(label));
    }
}

}  // namespace charts
