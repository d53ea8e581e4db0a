// The font of a text, with its colour and the lines over and under it.
#pragma once

#include <cstdint>
#include <string>

#include "client/formats/color.h"

namespace formats {

enum class TextLines : std::uint8_t { None, Over, Under, DoubleUnder, OverAndUnder, OverAndDoubleUnder };

struct Font {
    static constexpr int Normal = 400, Bold = 700;  // weights

    std::string face = "Arial";
    int height = -13;  // in dots, 96 an inch; below 0 it is that of the letters, without the room above them
    int width = 0;     // 0: as the face has it
    int weight = Normal;
    bool italic = false;
    bool strikeOut = false;
    int characterSet = 0;
    TextLines lines = TextLines::None;
    Color color = Black;

    int points() const;
    void setPoints(int points);
    bool isBold() const { return weight == Bold; }
    auto operator<=>(const Font&) const = default;
};

}  // namespace formats
