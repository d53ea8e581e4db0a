// Currency tables, the model's currencies and their conversion rates by date.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Level;

enum class CurrencyTableKind : std::uint8_t { None, Base, Euro };

struct Currency;
struct CurrencyTable : Object {
    CurrencyTableKind kind = CurrencyTableKind::None;
    Ref<Currency> defaultCurrency;
    Links<CurrencyTable> links;
    RECORD(CurrencyTable, Object, kind, defaultCurrency, links)
};

struct ConversionRate : Object {
    bool byQuery = false;       // read from a source, not typed in
    ObjectId dateCategory = 0;  // 0: the default rate
    std::uint32_t date = 0;     // the category's, to find its successor after the dates were made anew
    Ref<CurrencyTable> table;
    double rate = 0;  // -1: not filled yet
    Links<ConversionRate> links;
    Ref<Currency> currency;
    RECORD(ConversionRate, Object, byQuery, dateCategory, date, table, rate, links, currency)
};

struct Currency : Object {
    bool formatOverride = false;
    bool inMonetaryUnion = false;
    std::uint8_t decimals = 2;
    Tag label;
    Tag countryCode;
    Tag countryLabel;
    Tag symbol;
    Ref<Level> dateLevel;
    Tag unionEntryDate;  // YYYYMMDD
    ObjectId unionEntryCategory = 0;
    Ref<ConversionRate> rates;
    Links<Currency> links;
    RECORD(Currency, Object, formatOverride, inMonetaryUnion, decimals, label, countryCode, countryLabel, symbol,
           dateLevel, unionEntryDate, unionEntryCategory, rates, links)
};
inline constexpr List ratesOf{&Currency::rates, &ConversionRate::links};
inline const Index<ConversionRate> ratesByDate([](Ref<ConversionRate> rate) {
    return Key(rate->currency, rate->dateCategory);
});

}  // namespace engine
