/*
 * Turns rates into text and back, and derives from the model what may be done with a currency.
 * rateText and rateOf share one text for a missing rate, so what one writes the other reads as 0.
 * factsOf gathers what the model says of a currency, and resetFor weighs these facts against the
 * settings before and after a change to say how far existing rates are affected.
 */
#include "builder/windows/dialogs/currencies/currencyrules.h"

#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "builder/windows/sheets/shared/texts.h"
#include "platform/text/separators.h"
#include "platform/text/text.h"

namespace windows {
namespace {

// The text for a missing rate is the last entry of a list kept in the messages.
std::string noRate() {
    return entries(MessageId::ListMissingValue).back();
}
bool isEuro(const CurrencySettings& settings) {
    return platform::equalIgnoringCase(settings.countryCode, textOf(MessageId::EuroCode));
}

}  // namespace

std::string rateText(double rate, std::string_view decimal) {
    if (rate == 0) return noRate();
    // The largest double has 309 digits before the point. With a minus, the point, nine decimals
    // and the closing zero that makes 321 characters, so 400 are enough.
    char digits[400];
    std::snprintf(digits, sizeof digits, "%.9f", rate);
    return platform::withDecimalSign(digits, decimal);
}

std::optional<double> rateOf(std::string_view typed, std::string_view decimal) {
    const std::string text(platform::trim(typed));
    if (platform::equalIgnoringCase(text, noRate())) return 0;
    bool hasDigit = false, hasSign = false;
    // Only digits and one decimal sign pass. This refuses "-1" and "1e5", which a general number
    // parser would take, and "1.2.3" at its second sign.
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] >= '0' && text[i] <= '9') {
            hasDigit = true;
        } else if (!hasSign && text.compare(i, decimal.size(), decimal) == 0) {
            hasSign = true;
            // The sign can be longer than one character; the loop's own ++i steps over the last of
            // them.
            i += decimal.size() - 1;
        } else {
            return {};
        }
    }
    const double rate = platform::numberFrom(text, decimal);
    // A sign alone, or no text at all, passes the loop but has no digit.
    return hasDigit && std::isfinite(rate) ? std::optional(rate) : std::nullopt;
}

bool canDelete(const LwCurrencyRecord& currency) {
    return currency && !currency.isDefault() && !currency.isEuro();
}

std::vector<LwLevel> dateLevels(const LwModel& model) {
    std::vector<LwLevel> levels;
    for (const LwDimension& dimension : model.dimensions())
        if (dimension.kind() == ObjectType::DateDimension)
            for (const LwLevel& level : dimension.levels())
                if (Edit<LwLevel>(level)->unique) levels.push_back(level);
    return levels;
}

CurrencyFacts factsOf(const LwModel& model, const LwCurrencyRecord& currency) {
    CurrencyFacts facts{.isBase = currency && currency.isDefault(),
                        .isEuro = currency && currency.isEuro(),
                        .triangulated = bool(model.currencyTable(CurrencyTableKind::Euro))};
    // The default currency and the euro are never reported as fed, even when the table has a
    // source.
    if (facts.isBase || facts.isEuro) return facts;
    const LwCurrencyTable base = model.currencyTable(CurrencyTableKind::Base);
    const auto isFed = [&] {
        const std::vector<LwCurrencyRate> rates = currency.rates().all();
        return std::ranges::any_of(rates,
                                   [](const LwCurrencyRate& rate) { return Edit<LwCurrencyRate>(rate)->bySource; });
    };
    // An empty currency stands for one about to be made and counts as fed if the base table has
    // associations. An existing one counts only if at least one of its rates came from the source.
    if (!base || (currency && !isFed())) return facts;
    const Edit<LwCurrencyTable> table(base);
    for (const Association& column : table->associations) facts.fed.push_back(column.role);
    return facts;
}

// The cases go from the widest reset to the narrowest, and the first that fits wins. A new entry
// date gives All for the default currency or the euro but Own for another currency; a new date
// level alone gives Own.
Reset resetFor(const CurrencySettings& before, const CurrencySettings& now, const CurrencyFacts& facts) {
    const bool joined = before.inMonetaryUnion != now.inMonetaryUnion;
    const bool moved = now.inMonetaryUnion && before.unionEntryDate != now.unionEntryDate;
    if ((joined && facts.isBase) || (moved && (facts.isBase || facts.isEuro))) return Reset::All;
    // Without a euro table, it matters whether the default currency itself is the euro, so
    // changing its country code to or from the euro's is a case of its own.
    if (facts.isBase && !facts.triangulated && isEuro(before) != isEuro(now)) return Reset::Union;
    return joined || moved || before.dateLevel != now.dateLevel ? Reset::Own : Reset::None;
}

}  // namespace windows
