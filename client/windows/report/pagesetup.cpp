/*
 * Edits a copy of the page layout, which the caller fetches after the user has agreed. Lengths are
 * stored in tenths of a millimetre, and margins are shown in centimeters or inches depending on
 * the region.
 */
#include "client/windows/report/pagesetup.h"

#include <algorithm>
#include <cmath>

#include "desktop/dialogs/ask.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

// By the numbers that reports keep; upright, in tenths of a millimetre.
struct PaperType {
    std::int16_t type;
    const char* name;
    std::int16_t width, length;
};
constexpr PaperType papers[] = {
    {9, "A4", 2100, 2970},      {8, "A3", 2970, 4200},    {11, "A5", 1480, 2100},       {1, "Letter", 2159, 2794},
    {3, "Tabloid", 2794, 4318}, {5, "Legal", 2159, 3556}, {7, "Executive", 1842, 2667},
};

constexpr double TenthsInACentimetre = 100;
constexpr int LeastPrintable = 100;  // hundredths of an inch

}  // namespace

PageSetupDialog::PageSetupDialog(const report::PageLayout& layout, const support::Region& region, QWidget* parent)
    : Dialog("Page Setup", parent),
      layout_(layout),
      unit_(report::isMetric(region) ? TenthsInACentimetre : report::TenthsInAnInch) {
    using report::Paper;
    desktop::Form form(body());
    std::vector<desktop::Option> types;
    for (const PaperType& each : papers) types.push_back({each.name, each.type});
    bind(form.list("&Paper type:", types), layout_.paper.type).changed([this] {
        // The result needs no test, because the list offers just the types of this table.
        const PaperType& chosen = *std::ranges::find(papers, layout_.paper.type, &PaperType::type);
        layout_.paper.width = chosen.width;
        // Width and length stay upright; landscape is kept in the orientation alone.
        layout_.paper.length = chosen.length;
    });
    bind(form.choice("Orientation:", {{"Portr&ait", Paper::Portrait}, {"Lan&dscape", Paper::Landscape}}),
         layout_.paper.orientation);
    form.group(report::isMetric(region) ? "Margins in centimeters" : "Margins in inches");
    for (Margin& margin : margins_) {
        const double exact = layout_.margins.*margin.side / unit_;
        // Rounds to two decimals for display: a stored 127.4 is 1.274 cm and shows as 1.27. The
        // stored value stays exact until the user changes the field.
        margin.shown = std::round(exact * 100) / 100;
        // The reference outlives this constructor, since the margin is a member of the dialog.
        bind(form.number(margin.label), margin.shown).between(0, 100).changed([this, &margin] {
            layout_.margins.*margin.side = static_cast<float>(margin.shown * unit_);
        });
    }
    addOkCancel();
}

bool PageSetupDialog::agreed() {
    const report::PageSize room = layout_.printable();
    // One inch each way is the least, and exactly 100 still passes.
    if (room.width >= LeastPrintable && room.height >= LeastPrintable) return true;
    desktop::ask({.text = "The margins leave no room on this page.", .help = "Choose smaller ones, or larger paper."},
                 this);
    return false;
}

}  // namespace windows
