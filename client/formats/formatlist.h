// All looks of one report: the formats of its members with the atoms that they share, named styles, exceptions, and
// what applies where nothing is set.
//
//     Format format = formats.format(id);
//     format.parts[Format::ValueFont] = formats.add(bold);
//     editor.setFormat(members, formats.add(format));
//
// A format never changes: who wants another look makes another one. So members, undo texts and drawings can hold its
// number. What does change for all who use it are the atoms of styles; they go with their style, and what they set is
// then open again.
#pragma once

#include <map>
#include <set>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/cube.h"
#include "client/formats/atomtable.h"
#include "client/formats/exceptionrule.h"
#include "client/formats/style.h"
#include "client/grid/grid.h"
#include "client/grid/namepool.h"
#include "client/grid/terms.h"
#include "client/support/archive.h"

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
    // With the styles that every report has.
    explicit FormatList(const cube::Cube& cube, const Defaults& defaults = {});

    // ---- Formats and their atoms
    // Each time another one: where a row meets a column, what was chosen last goes first, and has the higher number.
    grid::FormatId add(const Format& format) { return grid::FormatBit | formats_.addNew(format); }
    // One that sets nothing, for a number without a format.
    const Format& format(grid::FormatId id) const;

    AtomReference add(const Font& font, int owner = OfAll) { return fonts_.add(font, owner); }
    AtomReference add(const Pattern& pattern, int owner = OfAll) { return patterns_.add(pattern, owner); }
    AtomReference add(const Alignment& alignment, int owner = OfAll) { return alignments_.add(alignment, owner); }
    AtomReference add(const NumberFormat& number, int owner = OfAll) { return numbers_.add(number, owner); }

    bool has(AtomReference reference) const;  // false: what it would set is open
    // The default one for what is open.
    const Font& font(AtomReference reference) const { return valueOf(fonts_, reference, defaults_.font); }
    const Pattern& pattern(AtomReference reference) const { return valueOf(patterns_, reference, defaults_.pattern); }
    const Alignment& alignment(AtomReference reference) const {
        return valueOf(alignments_, reference, defaults_.alignment);
    }
    // What a format sets for a measure, or else for all; null: nothing.
    const Atom<NumberFormat>* number(const Format& format, QmdsId measure) const;

    // ---- Defaults
    const Defaults& defaults() const { return defaults_; }
    void setDefaults(const Defaults& defaults);
    // How a measure's numbers are written where no format says it: as the user chose, else as the cube tells.
    NumberFormat numberOf(QmdsId measure) const;
    void setNumber(QmdsId measure, const NumberFormat& number) { measures_[measure] = number; }
    // The default font, slanted in Explorer reports: that of new calculations.
    AtomReference calculationFont() const { return calculationFont_; }
    void slantCalculations(bool on);

    // ---- Styles, by number. Numbers of removed ones stay empty.
    const std::map<int, Style>& styles() const { return styles_; }
    int findStyle(std::string_view name) const;  // whatever its case; 0: there is none
    StyleDefinition definition(int style) const;
    int styleOf(const Format& format) const;  // that was applied to it; 0 for none
    // Changes the style of exactly this name for all who use it, or makes one. Those for automatic exceptions never say
    // how numbers are written. False for an empty name.
    bool setStyle(std::string_view name, const StyleDefinition& definition, bool isShared = false);
    void removeStyle(int style);

    // ---- Exceptions, in the order in which they were made
    const std::vector<ExceptionRule>& rules() const { return rules_; }
    const ExceptionRule* findRule(std::string_view name) const;
    void setRule(const ExceptionRule& rule);  // in place of the one of this name
    void removeRule(std::string_view name);
    // What applies to all rows or all columns for a measure, besides what their members' formats say. Empty: nothing.
    std::string_view ruleOf(grid::AxisId axis, QmdsId measure) const;
    void applyRule(grid::AxisId axis, QmdsId measure, std::string_view name);
    void stopRule(std::string_view name);  // everywhere

    // ---- The stored form, an element of `ReportSettings`. Files get what the rest of the report, which is written
    // already, makes use of. Numbers stay as they are.
    enum class Which : bool { InUse, All };
    void write(pugi::xml_node settings, grid::NamePool& pool, Which which) const;
    // Throws support::ReadError, and then leaves all as it was.
    void read(pugi::xml_node settings, grid::NamePool& pool);
    // The same as a record of an archive; reading may also throw support::BytesError.
    void write(support::ArchiveWriter& archive, grid::Grid& report) const;
    void read(support::ArchiveReader& archive, grid::NamePool& pool);

  private:
    template <class Table, class Value>
    static const Value& valueOf(const Table& table, AtomReference reference, const Value& otherwise) {
        const Atom<Value>* found = table.find(reference);
        return found == nullptr ? otherwise : found->value;
    }

    struct Nothing {};
    FormatList(const cube::Cube& cube, Nothing) : cube_(&cube) {}
    void addWhatAllHave();  // of the styles, and the font of calculations

    struct Stored {
        std::vector<std::pair<std::uint32_t, Format>> formats;
        std::vector<int> styles;
        std::set<AtomReference> atoms;
    };
    // What a report's text names and what that needs in turn; all for no text.
    Stored toStore(pugi::xml_node report) const;
    Format withoutRemoved(Format format) const;
    void writeDefaults(pugi::xml_node list, grid::NamePool& pool) const;
    void readDefaults(pugi::xml_node element, const grid::NamePool& pool);
    void readAtoms(pugi::xml_node list);
    void readStyles(pugi::xml_node list, const grid::NamePool& pool);
    void writeTables(support::ArchiveWriter& archive, const Stored& stored, grid::NamePool& pool) const;
    void takeDefaults();
    // By the names that files have for them.
    template <class Visit>
    void forEachTable(Visit&& visit) {
        visit(patterns_, "pattern");
        visit(fonts_, "font");
        visit(alignments_, "alignment");
        visit(numbers_, "numberformat");
    }
    template <class Visit>
    void forEachTable(Visit&& visit) const {
        const_cast<FormatList*>(this)->forEachTable([&](const auto& table, const char* name) { visit(table, name); });
    }

    const cube::Cube* cube_;
    Defaults defaults_;
    std::map<QmdsId, NumberFormat> measures_;  // that the user has chosen
    AtomReference calculationFont_ = NoAtom;
    NumberedTable<Format> formats_;
    AtomTable<Font, FontAtom> fonts_;
    AtomTable<Pattern, PatternAtom> patterns_;
    AtomTable<Alignment, AlignmentAtom> alignments_;
    AtomTable<NumberFormat, NumberAtom> numbers_;
    std::map<int, Style> styles_;
    int nextStyle_ = 1;
    std::vector<ExceptionRule> rules_;
    std::map<std::pair<grid::AxisId, QmdsId>, std::string> wholeAxes_;
};

// A font of its own in an archive.
void write(support::ArchiveWriter& archive, const Font& font);
Font readFont(support::ArchiveReader& archive);

}  // namespace formats
