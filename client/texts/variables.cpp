/*
 * Finds what stands in a text for a variable such as "Date(yyyy)". What is written is cut at the
 * first digit or opening bracket: the stem picks a row of the table, and the rest goes to the
 * function of that row, which may read it as a pattern or a number. The functions take the report,
 * the time and the sheet numbers from the Situation. They may return an empty string when there is
 * nothing to show, and valueOf then decides whether the name of the variable stands in for it.
 */
#include "client/texts/variables.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <optional>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/report/report.h"
#include "client/support/datetext.h"
#include "client/support/rendition.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace texts {

namespace {

using grid::AxisId;
using support::text;
using support::TextId;

// ---- Dates and times

// "yyyy" of "(yyyy)".
std::string_view patternOf(std::string_view behind) {
    // Reaches from the first opening bracket to the last closing one, so brackets inside a pattern
    // stay: "(h(mm))" gives "h(mm)". Without a proper pair the pattern is empty, just as for "()",
    // and the callers fall back to a form of the region.
    const std::size_t begin = behind.find('('), end = behind.rfind(')');
    return begin == behind.npos || end == behind.npos || end < begin ? std::string_view()
                                                                     : behind.substr(begin + 1, end - begin - 1);
}

std::string dateText(const Situation& situation, std::time_t when, std::string_view behind) {
    const support::Region& region = situation.report.options().region;
    const std::string_view pattern = patternOf(behind);
    // "Date" alone gives the long form of the region, "Date(yyyy)" the pattern between the
    // brackets.
    return pattern.empty() ? support::dateText(region, support::DateForm::Long, when)
                           : support::dateText(region, pattern, when);
}
std::string timeText(const Situation& situation, std::time_t when, std::string_view behind) {
    const support::Region& region = situation.report.options().region;
    const std::string_view pattern = patternOf(behind);
    return pattern.empty() ? support::timeText(region, when) : support::timeText(region, pattern, when);
}

using Show = std::string (*)(const Situation&, std::time_t, std::string_view);

// The way to show a time is a template argument, so that now<dateText> is a plain function that
// fits into the table. The same holds for ofCube and ofReport.
template <Show show>
std::string now(const Situation& situation, std::string_view behind) {
    // The moment comes from the situation and not from the clock, so all variables filled in with
    // one situation agree.
    return show(situation, situation.now, behind);
}
template <Show show>
std::string ofCube(const Situation& situation, std::string_view behind) {
    const auto when = situation.report.cube().written();
    // A cube need not know when it was written; the empty string then makes valueOf show the name
    // of the variable.
    return when ? show(situation, *when, behind) : std::string();
}
template <Show show>
std::string ofReport(const Situation& situation, std::string_view behind) {
    // With an error code the call reports a file that is missing or cannot be read instead of
    // throwing, and the value is empty.
    std::error_code error;
    const auto when = std::filesystem::last_write_time(situation.report.file().path(), error);
    return error ? std::string()
                 : show(situation, std::chrono::system_clock::to_time_t(std::chrono::file_clock::to_sys(when)), behind);
}

// ---- The report and its cube

std::string reportName(const Situation& situation, std::string_view) {
    const report::Report& report = situation.report;
    // A report that has no file yet goes by its own name.
    return report.file().empty() ? report.name() : report.file().name();
}
std::string cubeName(const Situation& situation, std::string_view) {
    const cube::Source& source = situation.report.cube().source();
    // A remote cube has a name of its own; for one in a file, the folders are left off and the
    // extension stays.
    if (source.isRemote()) return source.cubeName();
    const auto parts = platform::splitPath(source.path());
    return parts.name + parts.extension;
}
std::string cubeDescription(const Situation& situation, std::string_view) {
    return situation.report.cube().description();
}
std::string period(const Situation& situation, std::string_view) {
    const cube::Category period = situation.report.cube().currentPeriod();
    // Without a current period there is still something to read, so this value does not fall back
    // to the name of the variable.
    return period ? period.label() : std::string(text(TextId::NothingCurrent));
}
std::string measure(const Situation& situation, std::string_view) {
    return situation.report.cube().line().measure().label();
}
template <AxisId id>
std::string current(const Situation& situation, std::string_view) {
    const grid::Place place = situation.report.grid().current(id);
    const grid::Axis& axis = situation.report.grid().axis(id);
    // Layers are always asked for at level 0, whatever level the place names; rows and columns use
    // the level of the place. Member 0 means that nothing is current.
    const grid::MemberId member = axis.at(place.position, id == AxisId::Layers ? 0 : place.level);
    return member == 0 ? std::string(text(TextId::NothingCurrent)) : axis.label(member);
}

// Takes the number behind the stem, counted from 1: "Dimension3" shows the label at place 2. The
// places before the first measure are the only ones allowed; a number beyond them gives an empty
// string.
std::string dimension(const Situation& situation, std::string_view behind) {
    const cube::DimensionLine& line = situation.report.cube().line();
    std::size_t number = 0;
    // Reading stops at the first character that is no digit. If there is no number, or one too
    // large for the type, it stays 0, which the next line turns down.
    std::from_chars(behind.data(), behind.data() + behind.size(), number);
    return number >= 1 && number <= line.firstMeasurePlace() ? line.shown(number - 1).label() : std::string();
}
std::string dimensionLine(const Situation& situation, std::string_view) {
    const cube::DimensionLine& line = situation.report.cube().line();
    std::string whole;
    // Each label stands between the same two texts, and the measures at the end of the line are
    // left out.
    for (std::size_t place = 0; place < line.firstMeasurePlace(); ++place)
        whole.append(text(TextId::BeforeDimension))
            .append(line.shown(place).label())
            .append(text(TextId::BehindDimension));
    return whole;
}

// ---- The sheet

std::string numbered(TextId id, int number, int count) {
    // Number 0 means that the sheet has no such number, so the whole phrase falls away and not
    // just its digits.
    return number == 0 ? std::string() : text(id, {std::to_string(number), std::to_string(count)});
}
std::string page(const Situation& situation, std::string_view) {
    // The count is passed as 0 because the total has a variable of its own.
    return numbered(TextId::PageNumber, situation.sheet.page, 0);
}
std::string pages(const Situation& situation, std::string_view) {
    const page::SheetNumbers& sheet = situation.sheet;
    // Without a page there is no total either. Otherwise the total always stands, and the parts
    // for display and layer join it only if their numbers are not 0: with 12 pages, display 0 and
    // layer 2, it is "12" and the phrase for layers.
    if (sheet.page == 0) return {};
    return std::to_string(sheet.pages) + numbered(TextId::OfDisplays, sheet.display, sheet.displays) +
           numbered(TextId::OfLayers, sheet.layer, sheet.layers);
}
std::string layerNumber(const Situation& situation, std::string_view) {
    return numbered(TextId::LayerNumber, situation.sheet.layer, situation.sheet.layers);
}
std::string displayNumber(const Situation& situation, std::string_view) {
    return numbered(TextId::DisplayNumber, situation.sheet.display, situation.sheet.displays);
}

std::string user(const Situation&, std::string_view) {
    return support::registeredUser();
}
std::string company(const Situation&, std::string_view) {
    return support::registeredCompany();
}

using Menu = VariableMenu;
using Format = AskedFormat;

// A keyword must hold no digit and no opening bracket, since stemOf cuts there and the row would
// never be found by it. Whole stems are compared, so "DIMENSION LINE" and "DIMENSION" do not get
// in each other's way. Where two rows match, the first one wins.
constexpr Variable all[] = {
    {"REPORT FILE NAME", TextId::VariableReportName, Menu::Report, "File &Name", Format::None, reportName},
    {"REPORT FILE DATE", TextId::VariableReportDate, Menu::Report, "File &Date...", Format::Date, ofReport<dateText>},
    {"REPORT FILE TIME", TextId::VariableReportTime, Menu::Report, "File &Time...", Format::Time, ofReport<timeText>},
    {"MDC FILE NAME", TextId::VariableCubeName, Menu::Cube, "File &Name", Format::None, cubeName},
    {"MDC FILE DATE", TextId::VariableCubeDate, Menu::Cube, "File &Date...", Format::Date, ofCube<dateText>},
    {"MDC FILE TIME", TextId::VariableCubeTime, Menu::Cube, "File &Time...", Format::Time, ofCube<timeText>},
    {"MDC DESCRIPTION", TextId::VariableCubeDescription, Menu::Cube, "D&escription", Format::None, cubeDescription},
    {"DEFAULT MEASURE", TextId::VariableMeasure, Menu::Variable, "Current Default &Measure", Format::None, measure},
    {"CURRENT PERIOD", TextId::VariablePeriod, Menu::Variable, "Current &Period", Format::None, period},
    {"CURRENT ROW", TextId::VariableRow, Menu::Variable, "Current &Row", Format::None, current<AxisId::Rows>},
    {"CURRENT COLUMN", TextId::VariableColumn, Menu::Variable, "Current &Column", Format::None,
     current<AxisId::Columns>},
    {"CURRENT LAYER", TextId::VariableLayer, Menu::Variable, "Current &Layer", Format::None, current<AxisId::Layers>},
    {"USER NAME", TextId::VariableUser, Menu::Variable, "&User Name", Format::None, user, true, true},
    {"COMPANY NAME", TextId::VariableCompany, Menu::Variable, "C&ompany Name", Format::None, company, true},
    {"DATE", TextId::VariableDate, Menu::Variable, "Current &Date...", Format::Date, now<dateText>, false, true},
    {"TIME", TextId::VariableTime, Menu::Variable, "Current &Time...", Format::Time, now<timeText>},
    {"PAGE #", TextId::VariablePage, Menu::Numbers, "&Page Number", Format::None, page},
    {"DISPLAY#", TextId::VariableDisplayNumber, Menu::Numbers, "&Layer Display Reference", Format::None, displayNumber},
    {"LAYER#", TextId::VariableLayerNumber, Menu::Numbers, "&Report Layer Reference", Format::None, layerNumber},
    {"DIMENSION LINE", TextId::VariableDimensionLine, Menu::Dimension, "&Dimension Line", Format::None, dimensionLine},
    {"DIMENSION", TextId::VariableDimension, Menu::None, "", Format::None, dimension},
    {"# PAGES", TextId::VariablePages, Menu::None, "", Format::None, pages},
};

// "Date" of "Date(yyyy)".
std::string_view stemOf(std::string_view written) {
    // Blanks before the cut go too: "Date (yyyy)" gives "Date" and "Dimension12" gives
    // "Dimension". Without a digit or bracket the whole name is the stem.
    return platform::trim(written.substr(0, written.find_first_of("0123456789(")));
}
std::string_view behindStem(std::string_view written) {
    // The digit or bracket itself belongs to the rest: "Dimension12" leaves "12" and "Date(yyyy)"
    // leaves "(yyyy)". The result points into what was written and must not outlive it.
    const std::size_t end = written.find_first_of("0123456789(");
    return end == written.npos ? std::string_view() : written.substr(end);
}

}  // namespace

// Shows the table itself, in its order; the view stays valid as long as the program runs.
std::span<const Variable> variables() {
    return all;
}

// Accepts the fixed keyword as well as the name from text(), in capitals or not. Rows marked
// isText are passed over. The result points into the table, so nobody has to free it; it is null
// for an unknown name.
const Variable* findVariable(std::string_view written) {
    const std::string_view stem = stemOf(written);
    for (const Variable& each : all)
        if (!each.isText &&
            (platform::equalIgnoringCase(stem, each.keyword) || platform::equalIgnoringCase(stem, text(each.name))))
            return &each;
    return nullptr;
}

// Puts the name from text() in place of the keyword and keeps what stands behind it, though not
// the blanks between: "DATE (yyyy)" becomes that name followed by "(yyyy)". An unknown name comes
// back as it was written.
std::string shownName(std::string_view written) {
    const Variable* variable = findVariable(written);
    if (variable == nullptr) return std::string(written);
    return std::string(text(variable->name)).append(behindStem(written));
}

// What is not understood stays readable: an unknown name comes back as written, and so does a
// dimension without a number.
std::string valueOf(std::string_view written, const Situation& situation) {
    const Variable* variable = findVariable(written);
    if (variable == nullptr) return std::string(written);
    const std::string_view behind = behindStem(written);
    const bool isDimension = variable->name == TextId::VariableDimension;
    if (isDimension && behind.empty()) return std::string(written);
    std::string value = variable->value(situation, behind);
    // An empty value mostly gives way to the name of the variable, as for a page number while the
    // page is 0. A dimension beyond the last one and a cube without a description stay empty
    // instead.
    const bool maySayNothing = isDimension || variable->name == TextId::VariableCubeDescription;
    return value.empty() && !maySayNothing ? std::string(text(variable->name)) : value;
}

// Lists the numbered dimensions that may be put into a text. With a report there are as many as
// stand before its first measure, each with its label; without one, the name serves as the label
// too.
std::vector<DimensionVariable> dimensionVariables(const report::Report* report) {
    // How many to offer while no report tells the number.
    constexpr std::size_t Unknown = 100;
    const std::size_t count = report != nullptr ? report->cube().line().firstMeasurePlace() : Unknown;
    std::vector<DimensionVariable> variables;
    for (std::size_t i = 0; i < count; ++i) {
        // Names count from 1, as dimension() reads them, while places count from 0.
        const std::string name = std::string(text(TextId::VariableDimension)) + std::to_string(i + 1);
        variables.push_back({name, report != nullptr ? report->cube().line().dimension(i).label() : name});
    }
    return variables;
}

}  // namespace texts
