/*
 * Offers the report's measures as ticks and the cube's currencies as a single choice, and hands
 * both back through measures() and currency() without changing the report. The constructor works
 * out the initial ticks and currency from the selection. The currency list and names_ are filled
 * in step, so that chosen_ serves as an index into names_.
 */
#include "client/windows/format/currencydialog.h"

#include <algorithm>

#include <QPushButton>

#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/report/currencychoices.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

std::vector<QmdsId> selectedMeasures(const actions::Scene& scene) {
    const report::CurrencyChoices& choices = scene.report.currencies();
    std::vector<QmdsId> measures;
    // Selected members for which the report keeps no currency, such as those of other dimensions,
    // are passed over.
    for (const grid::MemberRef& each : scene.page.selection().members())
        if (const QmdsId id = actions::axis(scene, each.axis).category(each.member); choices.find(id) != nullptr)
            measures.push_back(id);
    if (measures.empty()) measures.push_back(scene.report.grid().currentMeasure());
    return measures;
}

}  // namespace

CurrencyDialog::CurrencyDialog(const actions::Scene& scene, QWidget* parent)
    : Dialog("Currency Conversion", parent), measures_(new desktop::CheckList) {
    const report::CurrencyChoices& choices = scene.report.currencies();
    const std::vector<QmdsId> selected = selectedMeasures(scene);
    std::vector<desktop::CheckItem> items;
    // The usual currency stands unless a selected measure has its own; with several selected, the
    // last in the order of choices decides.
    std::string now = choices.usual().name();
    for (const auto& [measure, currency] : choices) {
        const bool isSelected = std::ranges::find(selected, measure.id()) != selected.end();
        if (isSelected) now = currency.name();
        items.push_back({measure.label(), static_cast<std::int64_t>(measure.id()),
                         isSelected ? desktop::Tick::All : desktop::Tick::None});
    }
    measures_->setItems(std::move(items));

    std::vector<desktop::Option> currencies;
    for (const cube::Currency& each : scene.report.cube().currencies()) {
        std::string text = each.shownText();
        std::ranges::replace(text, '\t', ' ');
        // The size before the push is the index of this currency: for the third one it is 2.
        // Without a match chosen_ stays 0, the first.
        if (each.name() == now) chosen_ = static_cast<int>(names_.size());
        currencies.push_back({std::move(text), static_cast<std::int64_t>(names_.size())});
        names_.push_back(each.name());
    }
    desktop::Form form(body());
    form.add("&Measures:", measures_);
    bind(form.list("&Currency:", currencies), chosen_);
    QPushButton* ok = addButton("OK", [this] { accept(); });
    addButton("Cancel", [this] { reject(); });
    const auto follow = [this, ok] { ok->setEnabled(!measures().empty()); };
    connect(measures_, &desktop::CheckList::ticked, this, follow);
    // Called once by hand, since the initial ticks were set before the connection.
    follow();
}

std::vector<QmdsId> CurrencyDialog::measures() const {
    std::vector<QmdsId> measures;
    for (const desktop::CheckItem& item : measures_->items())
        if (item.tick == desktop::Tick::All) measures.push_back(static_cast<QmdsId>(item.value));
    return measures;
}

}  // namespace windows
