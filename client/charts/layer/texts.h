// What is asked of a surface while a chart is laid out, and the texts that result.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "client/charts/layer/scene.h"

namespace charts {

class Texts {
  public:
    explicit Texts(const page::Surface& surface) : surface_(surface) {}

    // From pixels at 96 dots an inch to coordinates.
    int px(int pixels) const { return surface_.scale()(pixels); }
    int line() const { return std::max(1, px(1)); }
    int height(const formats::Font& font) const { return surface_.lineHeight(font); }
    int width(std::string_view text, const formats::Font& font) const { return surface_.extent(text, font).width; }
    page::Size wrapped(std::string_view text, const formats::Font& font, int width) const {
        return surface_.extent(text, font, width);
    }
    // Its beginning with "…" where it is too long; empty where nothing of it can be read.
    std::string shortened(const std::string& text, const formats::Font& font, int width) const;
    // A label that stands on one line in a place, and is cut to it.
    Label label(const std::string& text, const formats::Font& font, page::Rect place, Node node) const;

  private:
    const page::Surface& surface_;
};

formats::Font bold(formats::Font font);
// A quarter smaller, but still to be read.
formats::Font smaller(formats::Font font);

void draw(page::Surface& surface, const Label& label);

// Room that is taken, so that texts never touch. Asked for thousands of places.
class TakenRoom {
  public:
    TakenRoom(page::Rect room, int cell) : room_(room), cell_(std::max(1, cell)) {}

    void take(page::Rect place);
    bool isFree(page::Rect place) const;

  private:
    template <class Visitor>
    bool visitCells(page::Rect place, Visitor&& visit) const;

    page::Rect room_;
    int cell_;
    mutable std::vector<std::vector<page::Rect>> cells_;
};

}  // namespace charts
