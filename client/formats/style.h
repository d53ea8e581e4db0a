// A named look that users give to members, and that exceptions give to cells.
#pragma once

#include <optional>
#include <string>

#include "client/formats/alignment.h"
#include "client/formats/font.h"
#include "client/formats/format.h"
#include "client/formats/numberformat.h"
#include "client/formats/pattern.h"

namespace formats {

// What a style sets. The rest stays as it was where the style is applied.
struct StyleDefinition {
    std::optional<Font> font = {};
    std::optional<Pattern> pattern = {};
    std::optional<Alignment> alignment = {};
    std::optional<NumberFormat> number = {};

    bool operator==(const StyleDefinition&) const = default;
};

// Some names have a meaning.
enum class StyleKind : int { Named = 0, Hidden = 1, LowExceptions = 2, HighExceptions = 3 };
StyleKind kindOfStyle(std::string_view name);

struct Style {
    std::string name;
    bool isShared = false;  // with all reports of the user
    Format format;          // of atoms that belong to it
};

}  // namespace formats
