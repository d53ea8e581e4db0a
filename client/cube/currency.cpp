/*
 * Looks a currency up by its id in the list that the open cube keeps, anew for each question, and
 * words it for the user. One test chooses the source of the texts: the cube's own where it
 * overrides them or its code belongs to no known country, else the platform's table of countries.
 */
#include "client/cube/currency.h"

#include <algorithm>

#include "client/cube/state.h"
#include "platform/text/text.h"

namespace cube {

// An empty record answers for id 0 and for an id that the list lacks.
const QmdsCurrency& Currency::record() const {
    static constexpr QmdsCurrency None{};
    if (id_ == 0) return None;
    const auto& all = cube_->state_->opened.currencies;
    const auto found = std::ranges::find_if(all, [this](const QmdsCurrency& each) { return each.id == id_; });
    return found == all.end() ? None : *found;
}

// False also promises that findCountry(name()) isn't null, so country() and symbol() may
// dereference it.
bool Currency::usesOwnTexts() const {
    return (record().flags & qmds::CurrencyOverride) != 0 || platform::findCountry(name()) == nullptr;
}

std::string Currency::name() const {
    return record().code;
}

std::string Currency::country() const {
    return usesOwnTexts() ? record().name : platform::findCountry(name())->name;
}

std::string Currency::symbol() const {
    if (!usesOwnTexts()) return platform::findCountry(name())->symbol;
    const std::string own = text(Text::ShortName);
    return own.empty() ? name() : own;
}

std::string Currency::shownText() const {
    std::string shown = usesOwnTexts() ? text(Text::LongName) : std::string();
    if (shown.empty()) shown = country();
    // Closes an open bracket: "<Euro" becomes "<Euro>".
    if (shown.starts_with('<') && !shown.ends_with('>')) shown += '>';
    return shown + '\t' + symbol();
}

support::Region Currency::region() const {
    const platform::Country* country = platform::findCountry(name());
    if (country == nullptr) return support::Region::user();
    const auto languageOf = [](const std::string& locale) { return locale.substr(0, locale.find('-')); };
    const std::string language = languageOf(platform::Locale::user().name());
    std::string best;
    for (const std::string& each : platform::Locale::names()) {
        const auto locale = platform::Locale::find(each);
        if (!locale || locale->country() != country) continue;
        const bool isOwnLanguage = languageOf(locale->name()) == language;
        // The country's first locale is kept in reserve; one in the user's language replaces it
        // and ends the search.
        if (best.empty() || isOwnLanguage) best = each;
        if (isOwnLanguage) break;
    }
    return support::Region::find(best).value_or(support::Region::user());
}

int Currency::decimals() const {
    return id_ != 0 && usesOwnTexts() ? record().decimals : -1;
}

bool Currency::isDefault() const {
    QmdsId currency = 0;
    return id_ != 0 && cube_->state_->connection.ask(qmdsGetDefaultCurrency, &currency) && currency == id_;
}

}  // namespace cube
