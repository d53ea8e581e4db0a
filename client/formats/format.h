// What somebody set for members of a report: fonts, patterns, alignment, number formats and exceptions. Each may be
// left open; it then comes from another format that meets this one in a cell, from the cube, or from the defaults.
//
// A format holds references to atoms, as the report's FormatList keeps them: many formats share a font, and all that
// were given a style change with it.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "dataserver/api/records.h"

namespace formats {

// An atom's place in the table of its kind, together with the bit of the kind.
using AtomReference = std::uint32_t;
enum AtomKind : AtomReference {
    PatternAtom = 0x08000000,
    AlignmentAtom = 0x10000000,
    NumberAtom = 0x20000000,
    FontAtom = 0x40000000,
};
inline constexpr AtomReference NoAtom = 0xFFFFFFFE;
constexpr AtomReference indexOf(AtomReference atom) {
    return atom & ~AtomReference{PatternAtom | AlignmentAtom | NumberAtom | FontAtom};
}
inline constexpr std::uint32_t LargestNumber = 0xFFFFFF;  // of formats, atoms and styles in files

// Who an atom belongs to. Numbers above 0 are those of styles, whose atoms change with them.
enum Owner : int {
    OfAll = -1,          // formats that set equal ones
    OfCalculation = -3,  // made for a new calculation: what the user chooses goes before it
    OfDefaults = 0,
};

// Where something belongs to one measure. 0: to all that have none of their own.
template <class What>
struct ForMeasure {
    QmdsId measure = 0;
    What what;
    auto operator<=>(const ForMeasure&) const = default;
};

struct Format {
    enum Part : std::uint8_t { ValueFont, LabelFont, ValuePattern, LabelPattern, Alignment, PartCount };

    std::array<AtomReference, PartCount> parts{NoAtom, NoAtom, NoAtom, NoAtom, NoAtom};
    std::vector<ForMeasure<AtomReference>> numbers;   // one for each measure at most
    std::vector<ForMeasure<std::string>> exceptions;  // the names of their rules; the same

    auto operator<=>(const Format&) const = default;
};

}  // namespace formats
