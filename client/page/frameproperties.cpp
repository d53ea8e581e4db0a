/*
 * Converts a frame's places, flags and pattern to and from a pugixml element. Flags and colours
 * are written only where they differ from what the reader assumes when they are missing, so both
 * directions must agree on those values. Places carry no name in the file and are matched by order
 * alone.
 */
#include "client/page/frameproperties.h"

#include <algorithm>

namespace page {

namespace {

constexpr int FarthestPlace = 1 << 24;  // nothing on a page lies further away

// The bound applies to the fallback as well as to the attribute. With both edges within 1 << 24, a
// width is at most 1 << 25, which an int holds easily.
int placeOf(pugi::xml_attribute attribute, int otherwise) {
    return std::clamp(attribute.as_int(otherwise), -FarthestPlace, FarthestPlace);
}

struct Flag {
    const char* name;
    bool FrameProperties::*member;
};
constexpr Flag flags[] = {{"FrameSelected", &FrameProperties::isSelected},
                          {"FrameVisible", &FrameProperties::isVisible},
                          {"FrameDrawborder", &FrameProperties::drawsBorder},
                          {"FrameDrawBackground", &FrameProperties::drawsGround}};

}  // namespace

void writePlace(pugi::xml_node rect, const Rect& place) {
    rect.append_attribute("T") = place.top;
    rect.append_attribute("B") = place.bottom;
    rect.append_attribute("L") = place.left;
    rect.append_attribute("R") = place.right;
}

Rect readPlace(pugi::xml_node rect, const Rect& otherwise) {
    return {placeOf(rect.attribute("L"), otherwise.left), placeOf(rect.attribute("T"), otherwise.top),
            placeOf(rect.attribute("R"), otherwise.right), placeOf(rect.attribute("B"), otherwise.bottom)};
}

void writePattern(pugi::xml_node element, const formats::Pattern& pattern) {
    if (!pattern.isVisible()) return;
    pugi::xml_node display = element.append_child("DisplayPattern");
    display.append_attribute("PatternIndex") = pattern.style;
    if (pattern.background != formats::White || pattern.foreground != formats::Black) {
        pugi::xml_node color = display.append_child("Color");
        if (pattern.background != formats::White) color.append_attribute("background") = pattern.background;
        if (pattern.foreground != formats::Black) color.append_attribute("foreground") = pattern.foreground;
    }
}

bool readPattern(pugi::xml_node element, formats::Pattern& pattern) {
    const pugi::xml_node display = element.child("DisplayPattern");
    const int style = display.attribute("PatternIndex").as_int();
    // Reset before the range check, so a refused style leaves a default pattern behind and not the
    // previous one.
    pattern = {};
    if (style <= formats::Pattern::None || style > formats::Pattern::Last) return false;
    pattern.style = style;
    pattern.background = display.child("Color").attribute("background").as_uint(formats::White);
    pattern.foreground = display.child("Color").attribute("foreground").as_uint(formats::Black);
    // The pattern is filled in either way; a missing attribute counts as true, so the result is
    // then false.
    return !display.attribute("UseDefaultSetting").as_bool(true);
}

void FrameProperties::write(pugi::xml_node element) const {
    for (const Flag& flag : flags)
        if (!(this->*flag.member)) element.append_attribute(flag.name) = "false";
    for (const Rect& place : places) writePlace(element.append_child("Rect"), place);
    writePattern(element, pattern);
    // Relies on writePattern having just appended the child under the same visibility test.
    if (hasOwnPattern && pattern.isVisible())
        element.child("DisplayPattern").append_attribute("UseDefaultSetting") = "false";
}

void FrameProperties::read(pugi::xml_node element) {
    // Missing means true for each flag, whatever the member held before, because write puts down
    // only "false".
    for (const Flag& flag : flags) this->*flag.member = element.attribute(flag.name).as_bool(true);
    std::size_t next = 0;
    for (const pugi::xml_node& rect : element.children("Rect")) {
        // Surplus Rects are ignored; with too few, the remaining places stay as they were.
        if (next == places.size()) break;
        places[next] = readPlace(rect, places[next]);
        ++next;
    }
    hasOwnPattern = readPattern(element, pattern);
}

}  // namespace page
