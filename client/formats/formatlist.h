// All looks of one report: the formats of its members, the atoms that these share, and what applies where nothing is
// set.
//
//     Format format = formats.format(members.front().format);
//     format.parts[Format::ValueFont] = formats.add(bold);
//     editor.setFormat(members, formats.add(format));
//
// Formats never change: who wants another look makes another format. So each member, undo text and drawing can hold
// numbers without asking what became of them.
#pragma once

#include <map>

#include "client/cube/cube.h"
#include "client/formats/alignment.h"
#include "client/formats/font.h"
#include "client/formats/format.h"
#include "client/formats/numberedtable.h"
#include "client/formats/numberformat.h"
#include "client/formats/pattern.h"
#include "client/grid/terms.h"

namespace formats {

// How all looks that nobody has given another one.
struct Defaults {
    Font font;
    Pattern pattern;
    Alignment alignment;
    NumberFormat number;

    bool operator==(const Defaults&) const = default;
};

class FormatList {
  public:
    explicit FormatList(const cube::Cube& cube, const Defaults& defaults = {}) : cube_(cube), defaults_(defaults) {}

    grid::FormatId add(const Format& format) { return grid::FormatBit | formats_.add(format); }
    // One that sets nothing, for a number without a format.
    const Format& format(grid::FormatId id) const;

    AtomReference add(const Font& font, int owner = OfAll) { return FontAtom | fonts_.add({font, owner}); }
    AtomReference add(const Pattern& pattern, int owner = OfAll) {
        return PatternAtom | patterns_.add({pattern, owner});
    }
    AtomReference add(const Alignment& alignment, int owner = OfAll) {
        return AlignmentAtom | alignments_.add({alignment, owner});
    }
    AtomReference add(const NumberFormat& number, int owner = OfAll) {
        return NumberAtom | numbers_.add({number, owner});
    }

    template <class Value>
    struct Owned {
        Value value;
        int owner = OfAll;
        auto operator<=>(const Owned&) const = default;
    };
    // The default one for NoAtom and for what isn't there.
    const Font& font(AtomReference reference) const { return valueOf(fonts_, reference, FontAtom, defaults_.font); }
    const Pattern& pattern(AtomReference reference) const {
        return valueOf(patterns_, reference, PatternAtom, defaults_.pattern);
    }
    const Alignment& alignment(AtomReference reference) const {
        return valueOf(alignments_, reference, AlignmentAtom, defaults_.alignment);
    }
    // What a format sets for a measure, or for all; null: nothing.
    const Owned<NumberFormat>* number(const Format& format, QmdsId measure) const;

    const Defaults& defaults() const { return defaults_; }
    // How a measure's numbers are written where no format says it: as the user chose, else as the cube tells.
    NumberFormat numberOf(QmdsId measure) const;
    void setNumber(QmdsId measure, const NumberFormat& number) { measures_[measure] = number; }

  private:
    template <class Value>
    static const Value& valueOf(const NumberedTable<Owned<Value>>& table, AtomReference reference, AtomKind kind,
                                const Value& otherwise) {
        const Owned<Value>* found = table.find(reference & ~AtomReference{kind});
        return found == nullptr ? otherwise : found->value;
    }

    const cube::Cube& cube_;
    Defaults defaults_;
    std::map<QmdsId, NumberFormat> measures_;  // that the user has chosen
    NumberedTable<Format> formats_;
    NumberedTable<Owned<Font>> fonts_;
    NumberedTable<Owned<Pattern>> patterns_;
    NumberedTable<Owned<Alignment>> alignments_;
    NumberedTable<Owned<NumberFormat>> numbers_;
};

}  // namespace formats
