#include "client/charts/layer/texts.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace charts {

namespace {

constexpr int LeastPoints = 7;
constexpr int SlantedBy = 45;
constexpr std::string_view Ellipsis = "…";

bool isLetterStart(char byte) {
    return (byte & 0xC0) != 0x80;
}

}  // namespace

formats::Font bold(formats::Font font) {
    font.weight = formats::Font::Bold;
    return font;
}

formats::Font smaller(formats::Font font) {
    const int points = font.points();
    if (points > LeastPoints) font.setPoints(std::max(LeastPoints, (points * 3 + 3) / 4));
    return font;
}

std::string Texts::shortened(const std::string& text, const formats::Font& font, int width) const {
    if (this->width(text, font) <= width) return text;
    std::vector<std::size_t> ends;  // where it can be cut
    for (std::size_t i = 1; i < text.size(); ++i)
        if (isLetterStart(text[i])) ends.push_back(i);
    const auto cutAt = [&](std::size_t end) {
        std::string cut = text.substr(0, end);
        while (!cut.empty() && cut.back() == ' ') cut.pop_back();
        return cut.append(Ellipsis);
    };
    const auto end =
        std::ranges::partition_point(ends, [&](std::size_t each) { return this->width(cutAt(each), font) <= width; });
    return end == ends.begin() ? std::string() : cutAt(*(end - 1));
}

Label Texts::label(const std::string& text, const formats::Font& font, page::Rect place, Node node) const {
    Label label{.text = shortened(text, font, place.width()), .place = place, .font = font, .node = node};
    if (label.text != text) label.whole = text;
    return label;
}

// ---- Labels

page::Rect Label::bounds() const {
    if (!isSlanted) return place;
    const double reach = (place.width() + place.height()) * std::numbers::sqrt2 / 4;
    const double x = (place.left + place.right) / 2.0, y = (place.top + place.bottom) / 2.0;
    return {static_cast<int>(std::floor(x - reach)), static_cast<int>(std::floor(y - reach)),
            static_cast<int>(std::ceil(x + reach)), static_cast<int>(std::ceil(y + reach))};
}

bool Label::has(page::Point point) const {
    if (!isSlanted) return place.has(point);
    const double x = point.x - (place.left + place.right) / 2.0, y = point.y - (place.top + place.bottom) / 2.0;
    const double along = (x - y) * std::numbers::sqrt2 / 2, across = (x + y) * std::numbers::sqrt2 / 2;
    return std::abs(along) * 2 <= place.width() && std::abs(across) * 2 <= place.height();
}

void draw(page::Surface& surface, const Label& label) {
    surface.setFont(label.font);
    const bool isPlain = label.font.color == formats::Black;
    if (!std::holds_alternative<std::monostate>(label.ground))
        surface.setTextOn(label.ground);
    else if (isPlain)
        surface.setTextColor(label.tone);
    page::Rect place = label.place;
    if (label.isSlanted) {  // as the surface turns places: what is long stands upright in them
        const int x = (place.left + place.right) / 2, y = (place.top + place.bottom) / 2;
        const int width = place.height() + 2, height = place.width() + 2;
        place = {x - width / 2, y - height / 2, x - width / 2 + width, y - height / 2 + height};
    }
    surface.text(place, label.text,
                 {.across = label.isSlanted ? formats::Align::Right : label.across,
                  .down = label.wraps ? page::Down::Top : page::Down::Middle,
                  .wraps = label.wraps,
                  .angle = label.isSlanted ? SlantedBy : 0});
}

// ---- Taken room

template <class Visitor>
bool TakenRoom::visitCells(page::Rect place, Visitor&& visit) const {
    const int across = room_.width() / cell_ + 1, down = room_.height() / cell_ + 1;
    if (cells_.empty()) cells_.resize(static_cast<std::size_t>(across) * static_cast<std::size_t>(down));
    const auto cell = [&](int at, int begin, int count) { return std::clamp((at - begin) / cell_, 0, count - 1); };
    for (int y = cell(place.top, room_.top, down); y <= cell(place.bottom, room_.top, down); ++y)
        for (int x = cell(place.left, room_.left, across); x <= cell(place.right, room_.left, across); ++x)
            if (!visit(cells_[static_cast<std::size_t>(y) * static_cast<std::size_t>(across) +
                              static_cast<std::size_t>(x)]))
                return false;
    return true;
}

void TakenRoom::take(page::Rect place) {
    visitCells(place, [&](std::vector<page::Rect>& cell) {
        cell.push_back(place);
        return true;
    });
}

bool TakenRoom::isFree(page::Rect place) const {
    return visitCells(place, [&](const std::vector<page::Rect>& cell) {
        return std::ranges::all_of(cell, [&](const page::Rect& taken) { return (taken & place).isEmpty(); });
    });
}

}  // namespace charts
