/*
 * Computes page sizes from paper and margins, and stores the layout in two ways. The XML form
 * names its values and leaves out those equal to a new report's, so reading starts from the
 * defaults. The archive form holds every value by position behind a schema number. Tables of
 * member pointers drive both directions, which keeps writing and reading in step; the print choice
 * follows last in each.
 */
#include "client/report/pagelayout.h"

#include <cmath>

#include "client/support/xml.h"

namespace report {

namespace {

constexpr std::int32_t Schema = 3;

struct PaperNumber {
    const char* attribute;
    std::int16_t Paper::*member;
};
constexpr PaperNumber paperNumbers[] = {{"PageWidth", &Paper::width},
                                        {"PageHeight", &Paper::length},
                                        {"PageOrientation", &Paper::orientation},
                                        {"PageTypeID", &Paper::type},
                                        {"PaperSource", &Paper::source}};
// The order of the values in the archive, which holds no names: with another order, archives of
// the same Schema would be misread.
constexpr std::int16_t Paper::*archivedNumbers[] = {&Paper::type, &Paper::width, &Paper::length, &Paper::orientation,
                                                    &Paper::source};

struct Margin {
    const char* attribute;
    float Margins::*member;
};
constexpr Margin margins_[] = {
    {"L", &Margins::left}, {"R", &Margins::right}, {"T", &Margins::top}, {"B", &Margins::bottom}};

// Cuts off where rounded() rounds: a width of 2100 gives 826 here, but 827 there.
int hundredths(float tenths) {
    return static_cast<int>(tenths / TenthsInAnInch * 100);
}

int rounded(float inches) {
    return static_cast<int>(std::round(inches * 100));
}

}  // namespace

PageSize PageLayout::sheet() const {
    const int width = hundredths(paper.width), length = hundredths(paper.length);
    return paper.orientation == Paper::Portrait ? PageSize{width, length} : PageSize{length, width};
}

// Margins belong to the sides of the page as it is held, so turning it swaps only the paper's
// lengths. With the defaults, upright gives 8.5 - 1 by 11 - 2 inches, thus 750 by 900; landscape
// gives 11 - 1 by 8.5 - 2, thus 1000 by 650.
PageSize PageLayout::printable(Paper::Orientation orientation) const {
    const bool isUpright = orientation == Paper::Portrait;
    const float across = isUpright ? paper.width : paper.length, down = isUpright ? paper.length : paper.width;
    return {rounded(across / TenthsInAnInch - (margins.left + margins.right) / TenthsInAnInch),
            rounded(down / TenthsInAnInch - (margins.top + margins.bottom) / TenthsInAnInch)};
}

void PageLayout::write(pugi::xml_node report) const {
    const PageLayout usual;
    if (*this == usual) return;
    pugi::xml_node layout = report.child("ChartLayout");
    if (!layout) layout = report.append_child("ChartLayout");
    pugi::xml_node element = layout.append_child("PageLayout");
    pugi::xml_node marginInfo = element.append_child("MarginInfo"), pageInfo = element.append_child("PageInfo");
    // The XML holds whole tenths, without fractions; the archive keeps the float.
    for (const auto& [attribute, member] : margins_)
        if (margins.*member != usual.margins.*member)
            marginInfo.append_attribute(attribute) = static_cast<int>(margins.*member);
    // Written as unsigned 16 bits, so that -1 would stand there as 65535; read() casts it back to
    // -1.
    for (const auto& [attribute, member] : paperNumbers)
        if (paper.*member != usual.paper.*member)
            pageInfo.append_attribute(attribute) = static_cast<unsigned>(static_cast<std::uint16_t>(paper.*member));
    // An element without attributes says nothing that the defaults don't say on reading.
    for (const pugi::xml_node& info : {marginInfo, pageInfo})
        if (!info.first_attribute()) element.remove_child(info);
    printing.write(element);
}

void PageLayout::read(pugi::xml_node report) {
    *this = {};
    // Missing elements give null nodes in pugixml, and their attributes are missing in turn, so
    // the defaults set above remain.
    const pugi::xml_node element = report.child("ChartLayout").child("PageLayout");
    for (const auto& [attribute, member] : margins_)
        margins.*member = element.child("MarginInfo").attribute(attribute).as_float(margins.*member);
    for (const auto& [attribute, member] : paperNumbers)
        paper.*member = static_cast<std::int16_t>(support::readNumber<std::uint16_t>(
            element.child("PageInfo"), attribute, static_cast<std::uint16_t>(paper.*member)));
    printing.read(element);
}

void PageLayout::write(support::ArchiveWriter& archive) const {
    archive.putSchema(Schema);
    for (const auto member : archivedNumbers) archive.put<std::int16_t>(paper.*member);
    for (const auto& [attribute, member] : margins_) archive.put<float>(margins.*member);
    printing.write(archive);
}

void PageLayout::read(support::ArchiveReader& archive) {
    if (archive.getSchema() != Schema) archive.fail("The report's page layout was written by another version");
    for (const auto member : archivedNumbers) paper.*member = archive.get<std::int16_t>();
    for (const auto& [attribute, member] : margins_) margins.*member = archive.get<float>();
    printing.read(archive);
}

bool isMetric(const support::Region& region) {
    // Every value but "1" counts as metric.
    return region.value("iMeasure") != "1";
}

}  // namespace report
