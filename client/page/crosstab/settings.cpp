/*
 * Writes a user's choices for a crosstab as XML attributes and reads them back. One table ties
 * each attribute to a member, with limits for numbers, and both ways walk through it, so that they
 * can't differ in names or types. What equals a default-made object is left out, and reading
 * starts from such an object, so a missing attribute means the default. Fonts are child elements
 * instead, and are matched by their order.
 */
#include "client/page/crosstab/settings.h"

#include <algorithm>
#include <array>
#include <limits>
#include <utility>
#include <variant>

#include "client/formats/atomxml.h"

namespace page {

namespace {

using S = CrosstabSettings;

// The variant carries the member's type, by which std::visit picks the conversion. The limits are
// used by numberOf(), so they count for numbers and the layout, not for texts and switches.
struct Setting {
    const char* name;
    std::variant<bool S::*, int S::*, std::string S::*, CrosstabLayout S::*> member;
    int least = std::numeric_limits<int>::min(), most = std::numeric_limits<int>::max();
};

constexpr int Furthest = std::numeric_limits<int>::max();

// In the order in which archives keep them.
const Setting settings[] = {
    {"FloatingRowBoundary", &S::floatingRowBoundary, -1, Furthest},
    {"FirstRow", &S::firstRow, 0, Furthest},
    {"FirstCol", &S::firstColumn, 0, Furthest},
    {"ShowSummaryRow", &S::showRowSummary},
    {"ShowSummaryCol", &S::showColumnSummary},
    {"ShowSummaryBreakdown", &S::showNestedSummaries},
    {"LabelGridSettings", &S::headingLines},
    {"DataGridSettings", &S::cellLines},
    {"Layout", &S::layout, 0, 2},
    {"RowDetailGridSettings", &S::rowDetailLines},
    {"ColDetailGridSettings", &S::columnDetailLines},
    {"AutoIndent", &S::indentsLabels},
    {"UserSummaryRow", &S::ownRowSummary},
    {"UserSummaryCol", &S::ownColumnSummary},
    {"IndentSetting", &S::indent, 0, 2},
    {"SummaryRow", &S::rowSummaryText},
    {"SummaryCol", &S::columnSummaryText},
    {"ShowSets", &S::showSets},
    {"SetsPatternIndex", &S::setsPattern, 0, formats::Pattern::Last},
    {"StandardWordWrap", &S::wrapsRows},
    {"FinancialWordWrap", &S::wrapsIndentedRows},
};

// A number that a setting can't have is as none.
int numberOf(pugi::xml_attribute attribute, const Setting& setting, int otherwise) {
    const int number = attribute.as_int(otherwise);
    // A layout of 5 lies outside 0 to 2 and becomes 0; a pattern beyond the last one becomes what
    // the caller passed, its default. Nothing is clamped to the nearest limit.
    return number < setting.least || number > setting.most ? otherwise : number;
}

}  // namespace

// Fonts that differ from the usual one stand below, that of the rows first.
constexpr std::pair<const char*, formats::Font S::*> fonts[] = {{"RowFont", &S::rowSummaryFont},
                                                                {"ColFont", &S::columnSummaryFont}};

void CrosstabSettings::write(pugi::xml_node element) const {
    const CrosstabSettings usual;
    for (const auto& [name, member] : fonts) {
        // The attribute tells which font the next Font element belongs to, so both are written
        // together or not at all.
        if (this->*member == usual.*member) continue;
        element.append_attribute(name) = "true";
        formats::write(element.append_child("Font"), this->*member);
    }
    for (const Setting& setting : settings)
        std::visit(
            [&](auto member) {
                const auto& value = this->*member;
                if (value == usual.*member) return;
                pugi::xml_attribute attribute = element.append_attribute(setting.name);
                // The branches are chosen at compile time because one lambda is built for all
                // member types, and no single assignment would fit them all. An enum has to be
                // turned into its number first.
                if constexpr (std::is_same_v<decltype(member), std::string S::*>)
                    attribute = value.c_str();
                else if constexpr (std::is_same_v<decltype(member), CrosstabLayout S::*>)
                    attribute = static_cast<int>(value);
                else
                    attribute = value;
            },
            setting.member);
}

// Whatever was set before is dropped, so that attributes missing from the element don't leave old
// values behind.
void CrosstabSettings::read(pugi::xml_node element) {
    *this = {};
    pugi::xml_node font = element.child("Font");
    for (const auto& [name, member] : fonts) {
        // A font without its attribute uses up no element: if just ColFont is set, the first Font
        // is that of the columns. If the elements run out, the default font stays.
        if (!element.attribute(name).as_bool() || !font) continue;
        formats::read(font, this->*member);
        font = font.next_sibling("Font");
    }
    for (const Setting& setting : settings)
        std::visit(
            [&](auto member) {
                // Still the default here, as everything was reset above, so it also serves as the
                // fallback for a number that is out of range.
                auto& value = this->*member;
                const pugi::xml_attribute attribute = element.attribute(setting.name);
                if (!attribute) return;
                if constexpr (std::is_same_v<decltype(member), std::string S::*>)
                    value = attribute.as_string();
                else if constexpr (std::is_same_v<decltype(member), CrosstabLayout S::*>)
                    value = static_cast<CrosstabLayout>(numberOf(attribute, setting, 0));
                else if constexpr (std::is_same_v<decltype(member), bool S::*>)
                    value = attribute.as_bool(value);
                else
                    value = numberOf(attribute, setting, value);
            },
            setting.member);
}

}  // namespace page
