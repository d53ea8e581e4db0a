/*
 * Turns grid settings into XML attributes and back. Both directions begin with a default
 * `Settings`: writing compares with it, and reading fills in what is present, so a missing
 * attribute means the default. Changing a default therefore changes what existing reports without
 * that attribute mean. The yes-or-no settings share one table, which both directions walk.
 */
#include "client/grid/settingsxml.h"

#include <algorithm>
#include <string>
#include <string_view>

#include "client/support/xml.h"

namespace grid {

namespace {

// A flag has two states, so one text is enough. It must read as the opposite of the default in
// `Settings`: `zeroIsEmpty` is true by default, hence "0". If a default is turned round, its text
// has to be as well.
struct Flag {
    const char* attribute;
    bool Settings::*member;
    const char* text;  // where it isn't as usual
};
constexpr Flag flags[] = {
    {"SuppressZero", &Settings::zeroIsEmpty, "0"},
    {"SuppressDivideByZero", &Settings::divisionByZeroIsEmpty, "0"},
    {"SuppressMissing", &Settings::missingIsEmpty, "0"},
    {"SuppressOverflow", &Settings::overflowIsEmpty, "0"},
    {"CalculatedCategories", &Settings::calculatedCategories, "true"},
    {"AutoExceptions", &Settings::automaticExceptions, "true"},
    {"AutoData", &Settings::automaticData, "false"},
};

// By Directions.
constexpr std::string_view shareTexts[] = {"", "80-20", "80-20-suppress-rows", "80-20-suppress-cols"};

// The modes that a report may name; `readSettings` refuses others, so a new mode must be added
// here to be readable.
constexpr ValueMode valueModes[] = {ValueMode::Values,        ValueMode::RowTotal,   ValueMode::ColumnTotal,
                                    ValueMode::LayerTotal,    ValueMode::GrandTotal, ValueMode::RowSubtotal,
                                    ValueMode::ColumnSubtotal};

}  // namespace

void writeSettings(pugi::xml_node element, const Settings& settings) {
    const Settings usual;
    const auto writeNumber = [&](const char* attribute, auto Settings::*member) {
        // The cast lets enums and the byte of `showSummary` go through the same lambda as numbers.
        if (settings.*member != usual.*member) element.append_attribute(attribute) = static_cast<int>(settings.*member);
    };
    writeNumber("ValueMode", &Settings::valueMode);
    writeNumber("Suppress", &Settings::suppress);
    // The texts are views of whole literals, so `data()` ends in a zero as pugixml needs.
    if (settings.shares != usual.shares)
        element.append_attribute("Suppress8020") = shareTexts[static_cast<std::size_t>(settings.shares)].data();
    writeNumber("Sensitivity", &Settings::sensitivity);
    writeNumber("ShowSummary", &Settings::showSummary);
    for (const auto& [attribute, member, text] : flags)
        if (settings.*member != usual.*member) element.append_attribute(attribute) = text;
}

Settings readSettings(pugi::xml_node element) {
    Settings settings;
    const int mode = support::readNumber<int>(element, "ValueMode", 0);
    // A wrong mode stops the reading, whereas an unknown text for `Suppress8020` further down just
    // leaves the default.
    if (std::ranges::find(valueModes, ValueMode(mode)) == std::end(valueModes))
        throw support::ReadError("The report is damaged: there is no value mode " + std::to_string(mode) + ".");
    settings.valueMode = ValueMode(mode);
    settings.suppress =
        support::readChoice(element, "Suppress", settings.suppress, Directions::None, Directions::Columns);
    const auto shares = std::ranges::find(shareTexts, std::string_view(element.attribute("Suppress8020").value()));
    // The index in the table is the value: "80-20-suppress-rows" is at 2 and gives
    // `Directions(2)`.
    if (shares != std::end(shareTexts)) settings.shares = Directions(shares - std::begin(shareTexts));
    settings.sensitivity = static_cast<int>(support::readNumber(element, "Sensitivity", settings.sensitivity, 1, 10));
    // 7 is all three bits of `ShowSummary` together; 5 would be columns and rows.
    settings.showSummary =
        static_cast<std::uint8_t>(support::readNumber(element, "ShowSummary", settings.showSummary, 0, 7));
    // The current value is passed as the fallback for a missing attribute.
    for (const auto& [attribute, member, text] : flags)
        settings.*member = element.attribute(attribute).as_bool(settings.*member);
    return settings;
}

// Indexed by the number of the axis, so the texts must stay in the order of `AxisId`.
const char* identifierOf(AxisId axis) {
    constexpr const char* identifiers[] = {"row", "col", "layer"};
    return identifiers[static_cast<std::size_t>(axis)];
}

}  // namespace grid
