// The variables of texts: what they are called, and what they show.
//
//     valueOf("Date(yyyy)", {.report = report})       "2027"
//     valueOf("Dimension2", {.report = report})       "Europe"
//
// Behind a name may stand a number or a format in parentheses. A value that belongs to a sheet shows its name where
// there is none, and so does a name that nobody knows.
#pragma once

#include <ctime>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/page/frame.h"
#include "client/support/texts/texts.h"

namespace report {
class Report;
}

namespace texts {

struct Situation {
    const report::Report& report;
    page::SheetNumbers sheet = {};
    std::time_t now = std::time(nullptr);
};

// The menus from which they are chosen.
enum class VariableMenu : std::uint8_t { Report, Cube, Variable, Numbers, Dimension, None };
enum class AskedFormat : std::uint8_t { None, Date, Time };

struct Variable {
    const char* keyword;   // as scripts and older programs have it
    support::TextId name;  // as texts show and files keep it
    VariableMenu menu;
    const char* caption;  // there
    AskedFormat format = AskedFormat::None;
    std::string (*value)(const Situation& situation, std::string_view behind);
    bool isText = false;       // goes into a text as it is now, and is no variable there
    bool beginsGroup = false;  // of its menu
};

// In the order of their menus.
std::span<const Variable> variables();
const Variable* findVariable(std::string_view written);
// "DATE(yyyy)" is "Date(yyyy)" in texts.
std::string shownName(std::string_view written);
std::string valueOf(std::string_view written, const Situation& situation);

// A variable for each dimension but the measures'; without a report, for a hundred of them.
struct DimensionVariable {
    std::string name, label;
};
std::vector<DimensionVariable> dimensionVariables(const report::Report* report);

}  // namespace texts
