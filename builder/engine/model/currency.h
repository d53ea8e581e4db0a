// Currency tables, the model's currencies and their conversion rates by date.
#pragma once

#include <optional>

#include "builder/engine/model/object.h"

namespace engine {

struct Association;
struct Category;
struct Level;
struct Source;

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
    Ref<ConversionRate> rates;
    Links<Currency> links;
    RECORD(Currency, Object, formatOverride, inMonetaryUnion, decimals, label, countryCode, countryLabel, symbol,
           dateLevel, unionEntryDate, rates, links)
};
inline constexpr List ratesOf{&Currency::rates, &ConversionRate::links};
inline const Index<ConversionRate> ratesByDate([](Ref<ConversionRate> rate) {
    return Key(rate->currency, rate->dateCategory);
});

// ---- Currency tables: the base table and the euro table

// Gives the table of this kind, made with its default currency when it is missing. A table without a kind gets its
// default currency when CurrencyTableUpdate gives it one.
Ref<CurrencyTable> ApplicationCreateCurrencyTable(CurrencyTableKind kind, ObjectId id, Outcome& error);
bool ApplicationHasCurrencyTable();
Outcome ApplicationRemoveCurrencyTable(Ref<CurrencyTable> table);
std::uint32_t CurrencyTableCount();  // currencies of the model
Ref<Currency> CurrencyTblGetDefaultCurrency(Ref<CurrencyTable> table);
bool CurrencyTableIsFlarelCurrencyTable(Ref<CurrencyTable> table);
void CurrencyTableAddAssociation(Ref<CurrencyTable> table, Ref<Association> association);
void CurrencyTableRemoveAssociation(Ref<CurrencyTable> table, Ref<Association> association);
Ref<Association> CurrencyTableNextAssociation(Ref<CurrencyTable> table, Ref<Association> previous);
Ref<Association> CurrencyTableGetAssociationforDataSource(Ref<CurrencyTable> table, Ref<Source> source,
                                                          AssociationRole role);

struct CurrencyTableSettings {
    std::string name{};  // none: that of its kind
    CurrencyTableKind kind = CurrencyTableKind::Base;
};
Outcome CurrencyTableVerify(Ref<CurrencyTable> table, const CurrencyTableSettings& settings, bool nameOnly = false);
Outcome CurrencyTableUpdate(Ref<CurrencyTable> table, const CurrencyTableSettings& settings);
Outcome CurrencyTableOk(Ref<CurrencyTable> table, const CurrencyTableSettings& settings);

// ---- Currencies

Ref<Currency> CurrencyCreate(ObjectId id = 0);  // in the model's list
Outcome CurrencyRemoveCurrency(Ref<Currency> currency);
Outcome CurrencyDeleteAll();  // tables, currencies and rates
void CurrencyDeletedLevel(Ref<Level> level);
Ref<Currency> CurrencyFindCurrencyByLabel(std::string_view label);
Ref<Currency> CurrencyFindCurrencyByCntryCode(std::string_view code);
bool CurrencyIsEuroBase(Ref<Currency> currency);
bool CurrencyIsDefaultCurrency(Ref<Currency> currency);
Outcome CurrencyChkDimension();  // whether the model's time dimension will do

Outcome CurrencyGetLabel(Ref<Currency> currency, std::string& label);
Outcome CurrencySetLabel(Ref<Currency> currency, std::string_view label);
Outcome CurrencyGetCountryCode(Ref<Currency> currency, std::string& code);
Outcome CurrencySetCountryCode(Ref<Currency> currency, std::string_view code);
Outcome CurrencyGetCountryLabel(Ref<Currency> currency, std::string& label);
Outcome CurrencyGetSymbol(Ref<Currency> currency, std::string& symbol);
Outcome CurrencySetSymbol(Ref<Currency> currency, std::string_view symbol);
Ref<Level> CurrencyGetDateLvlId(Ref<Currency> currency);
Outcome CurrencySetDateLvlId(Ref<Currency> currency, Ref<Level> level);
unsigned CurrencyGetDecimal(Ref<Currency> currency);
Outcome CurrencySetDecimal(Ref<Currency> currency, unsigned decimals);
bool CurrencyGetFormatOverride(Ref<Currency> currency);
bool CurrencyGetIsEMU(Ref<Currency> currency);
std::string CurrencyGetEMUEntryDate(Ref<Currency> currency);  // YYYYMMDD
// The first date category in which the currency belongs to the union; 0 for none.
ObjectId CurrencyGetEMUEntryCatUId(Ref<Currency> currency);

struct CurrencySettings {
    std::string label{}, countryCode{};
    // Where one of these isn't given, the country's own is taken.
    std::string countryLabel{}, symbol{};
    std::optional<unsigned> decimals{};
    bool formatOverride = false;
    bool inMonetaryUnion = false;
    std::string unionEntryDate{};  // YYYYMMDD
    Ref<Level> dateLevel{};
};
CurrencySettings currencySettings(Ref<Currency> currency);
Outcome CurrencyVerify(Ref<Currency> currency, const CurrencySettings& settings);
Outcome CurrencyUpdate(Ref<Currency> currency, const CurrencySettings& settings);
Outcome CurrencyOk(Ref<Currency> currency, const CurrencySettings& settings);

// ---- Conversion rates, one for each category of the date level, and a default one without a date

inline constexpr double NoRateYet = -1;

struct NewRate {
    ObjectId id = 0;       // 0 draws one
    Ref<Category> date{};  // none: the default rate
    double rate = NoRateYet;
    bool byQuery = false;
    Ref<CurrencyTable> table{};
    bool quiet = false;  // no id, no note, no refusal
};
Outcome CurrencyAddConvRate(Ref<Currency> currency, const NewRate& rate);
Outcome CurrencyRemoveConvRate(Ref<Currency> currency, Ref<ConversionRate> rate);
Outcome CurrencyRemoveAllConvRate(Ref<Currency> currency);
Ref<ConversionRate> CurrencyNextConvRate(Ref<Currency> currency, Ref<ConversionRate> previous);
Ref<ConversionRate> CurrencyGetConversionRatebyDate(Ref<Currency> currency, Ref<Category> date);
ObjectId ConversionRateGetDateUId(Ref<ConversionRate> rate);
Outcome ConversionRateGetRate(Ref<ConversionRate> rate, double& value);
Outcome ConversionRateSetRate(Ref<ConversionRate> rate, double value);
bool ConversionRateIsByQuery(Ref<ConversionRate> rate);
Outcome ConversionRateSetIsByQuery(Ref<ConversionRate> rate, bool byQuery);
Ref<CurrencyTable> ConversionRateGetTableType(Ref<ConversionRate> rate);
Outcome ConversionRateSetTableType(Ref<ConversionRate> rate, Ref<CurrencyTable> table);
// With `fill` a placeholder for each date without a rate. Else the rates find their dates again, after these were
// made anew.
Outcome ConversionRateSynchronizeByDates(bool fill);
Outcome PopDefaultCurrencyRate(Ref<Currency> currency, bool byQuery, bool removeOld, bool quiet);
Outcome CurrencyResetRates(Ref<Currency> currency, bool onlyMonetaryUnion);  // null: of all currencies

}  // namespace engine
