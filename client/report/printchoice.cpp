/*
 * Turns print choices into two stored forms and back: XML attributes below a page layout, and a
 * fixed sequence of archive values. The XML holds just what differs from the defaults, so reading
 * resets everything first and lets absent attributes keep their default. The archive has no names:
 * writer and reader must take the same values in the same order, and a schema number before each
 * group stops a reader that expects another layout.
 */
#include "client/report/printchoice.h"

#include <algorithm>
#include <numeric>
#include <string>
#include <string_view>

#include "client/support/xml.h"

namespace report {

namespace {

// The writers put these numbers and require() demands exactly the same ones, so a group whose
// values change in order or count needs a new number.
constexpr std::int32_t StyleSchema = 3, RangeSchema = 4, PdfSchema = 1;

struct Flag {
    const char* attribute;
    bool PrintStyle::*member;
};
// Shared by write() and read() for XML, so that both agree. A renamed attribute isn't found in
// reports stored before, and its field then gets the default without any message.
constexpr Flag flags[] = {
    {"PageLayout", &PrintStyle::isPageLayout},
    {"EntireReport", &PrintStyle::entireReport},
    {"AxesAllPages", &PrintStyle::axesOnAllPages},
    {"SummaryRowAllPages", &PrintStyle::summaryRowOnAllPages},
    {"SummaryColAllPages", &PrintStyle::summaryColumnOnAllPages},
    {"TitleAllPages", &PrintStyle::titleOnAllPages},
    {"IncludeLegends", &PrintStyle::withLegends},
    {"ColorsAsPatterns", &PrintStyle::colorsAsPatterns},
    {"UseFontSubstitution", &PrintStyle::substitutesFonts},
};

// ---- Lists of positions: `LayerCount` and `Layer0`, `Layer1`, ... No count means the one position 0.

void writeList(pugi::xml_node range, const std::string& name, const std::vector<std::int32_t>& positions) {
    // The list {0} is left out, as readList() gives it back where the count is absent. An empty
    // list does get a count of 0, which keeps it apart from {0}.
    if (positions == std::vector<std::int32_t>{0}) return;
    range.append_attribute((name + "Count").c_str()) = positions.size();
    for (std::size_t i = 0; i < positions.size(); ++i)
        range.append_attribute((name + std::to_string(i)).c_str()) = positions[i];
}

std::vector<std::int32_t> readList(pugi::xml_node range, const std::string& name) {
    if (!range.attribute((name + "Count").c_str())) return {0};
    std::vector<std::int32_t> positions;
    // The count's value isn't used, only its presence: the list grows whenever the next expected
    // number comes by, so entries have to stand in rising order. After Layer0 comes Layer1; a
    // Layer2 in its place is passed over. LayerCount doesn't match, as its ending is no number.
    for (const pugi::xml_attribute& attribute : range.attributes()) {
        const std::string_view entry = attribute.name();
        if (entry.starts_with(name) && entry.substr(name.size()) == std::to_string(positions.size()))
            positions.push_back(std::max(attribute.as_int(), 0));
    }
    return positions;
}

void putList(support::ArchiveWriter& archive, const std::vector<std::int32_t>& positions) {
    archive.put<std::int32_t>(static_cast<std::int32_t>(positions.size()));
    for (const std::int32_t position : positions) archive.put<std::int32_t>(position);
}

std::vector<std::int32_t> getList(support::ArchiveReader& archive) {
    const auto count = archive.get<std::uint32_t>();
    // Checked before memory is taken: with 8 bytes left, 2 positions pass and 3 fail. Read as
    // unsigned, a negative count becomes a huge one and fails as well.
    if (count > archive.left() / sizeof(std::int32_t)) archive.fail("A list of pages is longer than the report");
    std::vector<std::int32_t> positions(count);
    for (std::int32_t& position : positions) position = archive.get<std::int32_t>();
    return positions;
}

void require(support::ArchiveReader& archive, std::int32_t schema) {
    if (archive.getSchema() != schema) archive.fail("The report's print settings were written by another version");
}

// The flags as archives have them, one behind the other.
constexpr bool PrintStyle::*archived[] = {&PrintStyle::entireReport,         &PrintStyle::axesOnAllPages,
                                          &PrintStyle::summaryRowOnAllPages, &PrintStyle::summaryColumnOnAllPages,
                                          &PrintStyle::titleOnAllPages,      &PrintStyle::withLegends,
                                          &PrintStyle::colorsAsPatterns};

}  // namespace

std::vector<std::int32_t> PrintRange::allOf(std::int32_t count) {
    std::vector<std::int32_t> positions(static_cast<std::size_t>(std::max(count, 0)));
    std::iota(positions.begin(), positions.end(), 0);
    return positions;
}

void PrintChoice::write(pugi::xml_node pageLayout) const {
    if (const PrintStyle usual; style != usual) {
        pugi::xml_node element = pageLayout.append_child("ReportStyle");
        for (const auto& [attribute, member] : flags)
            if (style.*member != usual.*member) element.append_attribute(attribute) = style.*member;
    }
    if (range == PrintRange()) return;
    pugi::xml_node element = pageLayout.append_child("ReportRange");
    for (const auto& [attribute, number] : {std::pair{"Type", range.type},
                                            {"PrintOptionsType", range.optionsType},
                                            {"AllRows", std::int32_t{range.allRows}},
                                            {"AllLayers", std::int32_t{range.allLayers}}})
        if (number != 0) element.append_attribute(attribute) = number;
    writeList(element, "Layer", range.layers);
    writeList(element, "Row", range.rows);
}

void PrintChoice::read(pugi::xml_node pageLayout) {
    *this = {};
    const pugi::xml_node styleElement = pageLayout.child("ReportStyle"), element = pageLayout.child("ReportRange");
    for (const auto& [attribute, member] : flags)
        style.*member = styleElement.attribute(attribute).as_bool(style.*member);
    // Without the element the range stays as in a new report, with empty lists; with it, a list
    // that has no count is {0}.
    if (!element) return;
    range.type = support::readNumber<std::int32_t>(element, "Type", 0);
    range.optionsType = support::readNumber<std::int32_t>(element, "PrintOptionsType", 0);
    range.allRows = support::readNumber<std::int32_t>(element, "AllRows", 0) != 0;
    range.allLayers = support::readNumber<std::int32_t>(element, "AllLayers", 0) != 0;
    range.layers = readList(element, "Layer");
    range.rows = readList(element, "Row");
}

void PrintChoice::write(support::ArchiveWriter& archive) const {
    archive.putSchema(StyleSchema);
    // Stored the other way round: 0 stands for the page layout, and read() compares with 0 to
    // match.
    archive.put<std::int32_t>(!style.isPageLayout);
    for (const auto member : archived) archive.put<std::int32_t>(style.*member);
    archive.putSchema(RangeSchema);
    archive.put<std::int32_t>(range.allRows);
    archive.put<std::int32_t>(range.allLayers);
    putList(archive, range.layers);
    putList(archive, range.rows);
    archive.put<std::int32_t>(range.type);
    archive.put<std::int32_t>(range.optionsType);
}

void PrintChoice::read(support::ArchiveReader& archive) {
    *this = {};
    require(archive, StyleSchema);
    style.isPageLayout = archive.get<std::int32_t>() == 0;
    for (const auto member : archived) style.*member = archive.get<std::int32_t>() != 0;
    require(archive, RangeSchema);
    range.allRows = archive.get<std::int32_t>() != 0;
    range.allLayers = archive.get<std::int32_t>() != 0;
    range.layers = getList(archive);
    range.rows = getList(archive);
    range.type = archive.get<std::int32_t>();
    range.optionsType = archive.get<std::int32_t>();
}

void PdfChoice::write(support::ArchiveWriter& archive) const {
    archive.putSchema(PdfSchema);
    archive.put<std::int32_t>(allLayers);
    archive.put<std::int32_t>(allRows);
    PrintChoice::write(archive);
}

void PdfChoice::read(support::ArchiveReader& archive) {
    require(archive, PdfSchema);
    // Kept aside until PrintChoice::read() has come through, so a failure there leaves these two
    // fields as they were. They are apart from the fields of the same name in `range`.
    const bool withAllLayers = archive.get<std::int32_t>() != 0, withAllRows = archive.get<std::int32_t>() != 0;
    PrintChoice::read(archive);
    allLayers = withAllLayers;
    allRows = withAllRows;
}

}  // namespace report
