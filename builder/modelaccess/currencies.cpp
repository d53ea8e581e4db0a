// Currency tables, currencies and their rates: their fields, and how they are made.
#include "builder/engine/model/currency.h"

#include "builder/engine/model/application.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/ownedlists.h"

namespace modelaccess {

using engine::ConversionRate;
using engine::Currency;
using engine::CurrencyTable;
using engine::Ref;

// ---- Tables

template <>
struct EditedKind<LwCurrencyTable> {
    using Record = CurrencyTable;
    using Stored = engine::CurrencyTableSettings;
    static const std::vector<Field<CurrencyTableSettings, Record, Stored>> fields;
    // The braces fill the engine's struct by position, so name and kind must keep the order in
    // which that struct declares them.
    static Stored stored(Ref<Record> table) { return {table->name.str(), table->kind}; }
    static Outcome store(Ref<Record> table, const Stored& settings) { return engine::CurrencyTableOk(table, settings); }
    static constexpr Touches touches = Touches::Others;
};
using TableKind = EditedKind<LwCurrencyTable>;
using TableFields = FieldMaker<CurrencyTableSettings, CurrencyTable, engine::CurrencyTableSettings>;

// Name and type each pair a member of the settings with one of the stored form, and so reach
// store() together. The rows for associations and description are given no stored member, as the
// stored form that stored() fills has only the other two.
const std::vector<TableFields::Row> TableKind::fields{
    associationField<TableFields>(&CurrencyTableSettings::associations),
    TableFields::field("Name", &CurrencyTableSettings::name, &engine::CurrencyTableSettings::name),
    TableFields::description(&CurrencyTableSettings::description),
    TableFields::field("CurrencyTableType", &CurrencyTableSettings::kind, &engine::CurrencyTableSettings::kind),
};

// The explicit instantiation puts the code of Edit for tables into this file. It has to come after
// the EditedKind specialization, which must be declared before anything makes use of it. The same
// holds for the two further down.
template class Edit<LwCurrencyTable>;

LwCurrencyRecord LwCurrencyTable::defaultCurrency() const {
    return handleOf<LwCurrencyRecord>(recordOf<CurrencyTable>(*this)->defaultCurrency);
}

// ---- Currencies

template <>
struct EditedKind<LwCurrencyRecord> {
    using Record = Currency;
    using Stored = engine::CurrencySettings;
    static const std::vector<Field<CurrencySettings, Record, Stored>> fields;
    static Stored stored(Ref<Record> currency) { return engine::currencySettings(currency); }
    static Outcome store(Ref<Record> currency, const Stored& settings) {
        return engine::CurrencyOk(currency, settings);
    }
    static constexpr Touches touches = Touches::Others;
};

namespace {

using Kind = EditedKind<LwCurrencyRecord>;
using S = CurrencySettings;
using Stored = Kind::Stored;
using Maker = FieldMaker<S, Currency, Stored>;

// A new currency has the decimals of its country, unless others were chosen.
Maker::Row decimals() {
    // The row starts with only its name and its member of the settings, and gets its own read and
    // store, since the stored decimals can be unset while those of the settings always hold a
    // number.
    Maker::Row row = Maker::bare("CurrencyDecimals", &S::decimals);
    row.read = [](S& settings, Ref<Currency>, const Stored& from) {
        // Unset decimals show as the default of the settings. The store below compares with this
        // same default to see whether somebody chose a number, so both must use S().decimals.
        settings.decimals = from.decimals.value_or(S().decimals);
    };
    row.store = [](Stored& to, Ref<Currency> currency, const S& settings) {
        // The country code is that of the record, not the one being edited. While the record has
        // none, a number equal to the default counts as no choice, and `to.decimals` stays as it
        // was. If the default were 2, then 2 would be passed over and 3 stored; once the record
        // has a country code, 2 is stored too.
        if (currency->countryCode || settings.decimals != S().decimals) to.decimals = settings.decimals;
        return MessageId::None;
    };
    return row;
}

}  // namespace

// This table is filled when the program starts, as its rows are made by function calls. Code in
// other files that runs before main() can't count on finding it filled.
const std::vector<Maker::Row> Kind::fields{
    Maker::field("Label", &S::label, &Stored::label),
    Maker::field("CountryCode", &S::countryCode, &Stored::countryCode),
    Maker::field("CurrencyCountryLabel", &S::countryLabel, &Stored::countryLabel),
    Maker::field("CurrencySymbol", &S::symbol, &Stored::symbol),
    decimals(),
    Maker::field("CurrencyFormatOverride", &S::formatOverride, &Stored::formatOverride),
    Maker::field("CurrencyIsEMU", &S::inMonetaryUnion, &Stored::inMonetaryUnion),
    Maker::field("EMUEntryDate", &S::unionEntryDate, &Stored::unionEntryDate),
    Maker::field("DateLevel", &S::dateLevel, &Stored::dateLevel),
};

template class Edit<LwCurrencyRecord>;

bool LwCurrencyRecord::isDefault() const {
    return engine::CurrencyIsDefaultCurrency(recordOf<Currency>(*this));
}
bool LwCurrencyRecord::isEuro() const {
    return engine::CurrencyIsEuroBase(recordOf<Currency>(*this));
}
void LwCurrencyRecord::resetRates() const {
    const Ref<Currency> currency = recordOf<Currency>(*this);
    // The model's resetCurrencyRates() calls the same engine function without a currency; here the
    // flag for the monetary union stays false, as one currency is named.
    operate([&] { return engine::CurrencyResetRates(currency, false); });
}

// ---- Rates

struct StoredRate {
    // The other two kinds take their stored form from the engine; rates have this one, which holds
    // references to the records themselves, so that store() can compare them directly.
    double rate = 0;
    bool byQuery = false;
    Ref<Currency> currency{};
    Ref<CurrencyTable> table{};
    Ref<engine::Category> date{};
};

template <>
struct EditedKind<LwCurrencyRate> {
    using Record = ConversionRate;
    using Stored = StoredRate;
    static const std::vector<Field<CurrencyRateSettings, Record, Stored>> fields;
    static Stored stored(Ref<Record> rate);
    static Outcome store(Ref<Record> rate, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

StoredRate EditedKind<LwCurrencyRate>::stored(Ref<ConversionRate> rate) {
    // The date is kept in the record as a number and has to be looked up. A number that leads to
    // something other than a category gives an empty reference.
    return {.rate = rate->rate,
            .byQuery = rate->byQuery,
            .currency = rate->currency,
            .table = rate->table,
            .date = engine::as<engine::Category>(engine::UniqueObject(rate->dateCategory))};
}

// A rate belongs to its currency and date.
Outcome EditedKind<LwCurrencyRate>::store(Ref<ConversionRate> rate, const StoredRate& settings) {
    // The record is read afresh and compared before the first setter runs, so an edit that names
    // another currency or date is refused with the rate still untouched.
    const StoredRate before = stored(rate);
    if (settings.currency != before.currency || settings.date != before.date) return MessageId::OperationNotAllowed;
    // The rate itself comes last, and its outcome is that of the whole edit. The table and the
    // query flag are already set by then.
    engine::ConversionRateSetTableType(rate, settings.table);
    engine::ConversionRateSetIsByQuery(rate, settings.byQuery);
    return engine::ConversionRateSetRate(rate, settings.rate);
}

namespace {

using R = CurrencyRateSettings;
using RateFields = FieldMaker<R, ConversionRate, StoredRate>;

}  // namespace

// Currency and date can be read by name like the rest, but store() accepts them only with the
// values that the rate already has.
const std::vector<RateFields::Row> EditedKind<LwCurrencyRate>::fields{
    RateFields::field("Rate", &R::rate, &StoredRate::rate),
    RateFields::field("PopulateByDataSource", &R::bySource, &StoredRate::byQuery),
    RateFields::field("Category", &R::date, &StoredRate::date),
    RateFields::field("CurrencyRecord", &R::currency, &StoredRate::currency),
    RateFields::field("CurrencyTable", &R::table, &StoredRate::table),
};

template class Edit<LwCurrencyRate>;

// ---- Of the model

Edit<LwCurrencyTable> LwModel::newCurrencyTable() const {
    // The engine function below takes no model, so this call is the only place where the handle is
    // looked at. Its result isn't needed, but the call must stay in front; the other methods of
    // the model begin the same way.
    Record::of(*this);
    return EditState::begin<LwCurrencyTable>([]() -> Ref<engine::Object> {
        Outcome error = MessageId::None;
        return engine::ApplicationCreateCurrencyTable(CurrencyTableKind::None, 0, error);
    });
}
Edit<LwCurrencyRecord> LwModel::newCurrency() const {
    Record::of(*this);
    return EditState::begin<LwCurrencyRecord>([]() -> Ref<engine::Object> {
        // No text model with a currency but no table can be opened.
        if (!engine::ApplicationHasCurrencyTable()) raise(MessageId::CurrencyTableNotFound);
        // This is reached only when there is a table, as raise() leaves the function. The test
        // stands in the same step as the creation, so a refusal makes no currency record.
        return engine::CurrencyCreate();
    });
}

LwCurrencyTable LwModel::currencyTable(CurrencyTableKind kind) const {
    Record::of(*this);
    // A model without a table of this kind gives an empty handle, not an error.
    return handleOf<LwCurrencyTable>(engine::ApplicationFindCurrencyTableByType(kind));
}
Outcome LwModel::canHaveCurrencies() const {
    Record::of(*this);
    // The outcome goes back to the caller instead of being thrown, so that it can be asked for
    // before anything is attempted.
    return engine::CurrencyChkDimension();
}
void LwModel::resetCurrencyRates(bool onlyMonetaryUnion) const {
    Record::of(*this);
    // The empty braces stand where resetRates() names its one currency; the flag of the caller
    // goes through unchanged.
    operate([&] { return engine::CurrencyResetRates({}, onlyMonetaryUnion); });
}
void LwModel::synchronizeCurrencyRates() const {
    Record::of(*this);
    operate([] { return engine::ConversionRateSynchronizeByDates(false); });
}
void LwModel::removeCurrencies() const {
    Record::of(*this);
    operate([] { return engine::CurrencyDeleteAll(); });
}

}  // namespace modelaccess
