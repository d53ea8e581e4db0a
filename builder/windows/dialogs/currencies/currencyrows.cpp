/*
 * Supplies a tree of two levels: under the root the default currency of the table and then the
 * others that belong in a table of this kind, under a currency its rates for that table. Row ids
 * are the ids of model objects, so each call looks its object up anew and tells a currency from a
 * rate by which lookup isn't empty. Text typed for a rate goes through rateOf and is either stored
 * in the model or answered with a message.
 */
#include "builder/windows/dialogs/currencies/currencyrows.h"

#include <algorithm>

#include "builder/modelaccess/edit.h"
#include "builder/windows/dialogs/currencies/currencyrules.h"
#include "builder/windows/shell/messages.h"

namespace windows {

using desktop::RowId;

LwCurrencyRecord CurrencyRows::currency(RowId row) const {
    return model_.find(static_cast<std::uint32_t>(row)).as<LwCurrencyRecord>();
}
LwCurrencyRate CurrencyRows::rate(RowId row) const {
    return model_.find(static_cast<std::uint32_t>(row)).as<LwCurrencyRate>();
}

// The euro table has the currencies that are converted by way of the euro.
bool CurrencyRows::isShown(const LwCurrencyRecord& currency) const {
    // children() gives the default currency its row directly, so letting it through here would
    // list it twice.
    if (currency.isDefault() || currency.isEuro()) return false;
    // The base table lists a currency even while it has no rates; the euro table needs at least
    // one rate of its own.
    if (kind_ == CurrencyTableKind::Base) return true;
    const LwCurrencyTable its = table();
    const auto rates = currency.rates();
    return std::any_of(rates.begin(), rates.end(),
                       [&](const LwCurrencyRate& rate) { return Edit<LwCurrencyRate>(rate)->table == its; });
}

std::vector<RowId> CurrencyRows::children(RowId parent) {
    std::vector<RowId> rows;
    const LwCurrencyTable its = table();
    if (!its) return rows;
    if (parent != desktop::Root) {
        // placeholder
        for (const LwCurrencyRate& rate : currency(parent).rates())
            if (Edit<LwCurrencyRate>(rate)->table == its) rows.push_back(rate.id());
        return rows;
    }
    // The default currency comes first, whatever its place in the model.
    if (const LwCurrencyRecord first = its.defaultCurrency()) rows.push_back(first.id());
    for (const LwCurrencyRecord& each : model_.currencies())
        if (isShown(each)) rows.push_back(each.id());
    return rows;
}

bool CurrencyRows::hasChildren(RowId row) {
    const LwCurrencyRecord its = currency(row);
    return its && !its.rates().empty();
}

desktop::Look CurrencyRows::look(RowId row, int column) {
    if (const LwCurrencyRecord its = currency(row)) {
        if (column == Rate) return {};
        const Edit<LwCurrencyRecord> settings(its);
        return {.text = settings->label + "   (" + settings->countryCode + ")", .icon = "format-measure"};
    }
    const Edit<LwCurrencyRate> settings(rate(row));
    // Rates from a source are drawn quietly, the same ones that canEdit() refuses.
    if (column == Rate) return {.text = rateText(settings->rate, decimal_), .quiet = settings->bySource, .right = true};
    return {.text = settings->date ? settings->date.name() : std::string("All dates"), .icon = "current-period"};
}

// Rates that a source gives are its own to say.
bool CurrencyRows::canEdit(RowId row, int column) {
    const LwCurrencyRate its = rate(row);
    return column == Rate && its && !Edit<LwCurrencyRate>(its)->bySource;
}

bool CurrencyRows::edit(RowId row, int, const std::string& text) {
    // Only an empty optional is a refusal. The text for no rate gives 0, which is stored like any
    // other rate.
    const std::optional<double> typed = rateOf(text, decimal_);
    if (!typed) {
        ask(modelaccess::messageOf({MessageId::ConversionRateInvalid}));
        if (refused) refused();
        return false;
    }
    Edit<LwCurrencyRate> settings(rate(row));
    // A stored 0.12345678912 is shown as 0.123456789. Accepting that text unchanged must not cut
    // the stored rate down to nine decimals.
    if (rateText(settings->rate, decimal_) == text) return true;  // as it was, with decimals that aren't shown
    settings->rate = *typed;
    settings.update();
    return true;
}

}  // namespace windows
