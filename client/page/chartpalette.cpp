/*
 * Writes a chart palette as XML entries and reads it back. Both directions go by a
 * default-constructed ChartPalette: writing leaves out what equals it, reading begins with it.
 * Whoever changes those defaults also changes what existing files mean where they have no entry.
 */
#include "client/page/chartpalette.h"

#include "client/formats/pattern.h"

namespace page {

namespace {

constexpr char Colors[] = "CustomColor", Patterns[] = "PatternIDs", AsPatterns[] = "ColorsAsPatterns";
constexpr formats::Color LastColor = 0xFFFFFF;

template <class Table>
void writeTable(pugi::xml_node layout, const char* name, const Table& table, const Table& usual) {
    for (std::size_t i = 0; i < table.size(); ++i) {
        if (table[i] == usual[i]) continue;
        pugi::xml_node entry = layout.append_child(name);
        entry.append_attribute("Idx") = static_cast<unsigned>(i);
        entry.append_attribute("Value") = table[i];
    }
}

template <class Table, class Test>
void readTable(pugi::xml_node layout, const char* name, Table& table, Test&& isSound) {
    for (const pugi::xml_node& entry : layout.children(name)) {
        // A missing Idx gives table.size(), which the check below refuses, so it is not taken for
        // entry 0. A missing Value gives the largest unsigned number, far above LastColor. If an
        // index occurs twice, the later sound value wins.
        const unsigned index = entry.attribute("Idx").as_uint(static_cast<unsigned>(table.size()));
        const unsigned value = entry.attribute("Value").as_uint(~0u);
        if (index < table.size() && isSound(value)) table[index] = static_cast<typename Table::value_type>(value);
    }
}

}  // namespace

void ChartPalette::write(pugi::xml_node layout) const {
    const ChartPalette usual;
    writeTable(layout, Colors, colors, usual.colors);
    writeTable(layout, Patterns, patterns, usual.patterns);
    if (showsPatterns) layout.append_attribute(AsPatterns) = "true";
}

// The reset comes first because entries that are left out or refused keep what the table held
// before.
void ChartPalette::read(pugi::xml_node layout) {
    *this = {};
    readTable(layout, Colors, colors, [](unsigned color) { return color <= LastColor; });
    readTable(layout, Patterns, patterns, [](unsigned id) { return id > 0 && id <= formats::Pattern::Last; });
    showsPatterns = layout.attribute(AsPatterns).as_bool();
}

}  // namespace page
