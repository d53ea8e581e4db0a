// What each frame has of its own, whatever it shows, and how files keep it:
//
//   <Crosstab FrameVisible="false" FrameDrawborder="false">
//     <Rect T="0" B="400" L="0" R="600"/>          one for each view of the page, in their order
//     <DisplayPattern PatternIndex="3" UseDefaultSetting="false"> <Color background="255" foreground="0"/> ...
#pragma once

#include <array>

#include <pugixml.hpp>

#include "client/formats/pattern.h"
#include "client/page/geometry.h"

namespace page {

// How a page is shown: filling its window, or as it will be printed.
enum class View : std::uint8_t { Normal, Page, Third };
inline constexpr std::size_t ViewCount = 3;

struct FrameProperties {
    std::array<Rect, ViewCount> places{};
    bool isVisible = true, isSelected = false;
    bool drawsBorder = true, drawsGround = true;
    formats::Pattern pattern;
    bool hasOwnPattern = false;  // else it has the page's

    Rect& in(View view) { return places[static_cast<std::size_t>(view)]; }
    const Rect& in(View view) const { return places[static_cast<std::size_t>(view)]; }

    void write(pugi::xml_node element) const;
    // What is missing or damaged keeps its default.
    void read(pugi::xml_node element);

    bool operator==(const FrameProperties&) const = default;
};

// "DisplayPattern" of a frame or page.
void writePattern(pugi::xml_node element, const formats::Pattern& pattern);
bool readPattern(pugi::xml_node element, formats::Pattern& pattern);  // whether it is its own
void writePlace(pugi::xml_node rect, const Rect& place);
Rect readPlace(pugi::xml_node rect, const Rect& otherwise);

}  // namespace page
