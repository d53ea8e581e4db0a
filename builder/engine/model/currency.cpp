// Currencies and their tables.
#include "builder/engine/model/currency.h"

#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

// Manages the model's currency tables, at most one of the base kind and one of the euro kind, and
// the currencies they build on. Settings travel as a whole: a setter copies the current ones,
// changes one and hands them to CurrencyOk, which verifies first and then stores. The Update
// functions store without checking, so a caller with unchecked input needs the Ok functions.
// Giving a table its kind also finds or makes its default currency, and removing the last table
// removes all currencies too. Deletions clear what refers to an object before the object itself
// goes.
constexpr std::size_t CountryCodeLength = 3;
// The limit is tested in CurrencyVerify, and it also keeps the value within the 8-bit field that
// update stores it in.
constexpr unsigned MostDecimals = 9;
// Serves twice: as the entry date of a euro currency made here, and as the answer for a currency
// that has no date stored.
constexpr std::string_view UnionBegins = "19990101";
constexpr std::string_view EuroSign = "€", UnknownSymbol = "*";

std::string text(MessageId id) {
    return language::LoadStringT(id);
}
// Cuts the normalized code to three characters, counted as characters and not as bytes: "USDX"
// becomes "USD", while three two-byte characters keep six bytes. A shorter code relies on
// characterLength giving 0 at the end of the text.
std::string keptCode(std::string_view code) {
    std::string kept = NormalizeName(code);
    std::size_t end = 0;
    for (std::size_t i = 0; i < CountryCodeLength; ++i) end += platform::characterLength(kept, end);
    kept.resize(end);
    return kept;
}

Outcome found(Ref<Currency> currency) {
    return fail(currency ? MessageId::None : MessageId::CurrencyNotFound);
}
template <class Matches>
Ref<Currency> findCurrency(Matches matches) {
    for (Ref<Currency> currency : modelCurrencies.of(root()))
        if (matches(currency)) return currency;
    return {};
}
// An empty code matches nothing, so several currencies without a code can stand side by side.
bool hasCode(Ref<Currency> currency, std::string_view code) {
    return !code.empty() && platform::equalIgnoringCase(currency->countryCode.view(), code);
}

// What the system knows about the money of a country.
struct Money {
    // These defaults are also the answer for an unknown code: "*", no country name and two
    // decimals.
    std::string symbol{UnknownSymbol}, country;
    unsigned decimals = 2;
};
// The system's country table is asked first and the euro code second. An unknown code leaves the
// country name empty, which makes update use the currency's label instead.
Money moneyOf(std::string_view code) {
    if (const platform::Country* country = platform::findCountry(code))
        return {country->symbol, country->name, country->digits};
    if (platform::equalIgnoringCase(code, text(MessageId::EuroCode)))
        return {std::string(EuroSign), text(MessageId::EuroCountry)};
    return {};
}

// Expects a label already passed through cleanName, as the stored ones are, because the comparison
// is exact. An empty label clashes with nothing, since a currency may have just a code.
Outcome checkLabel(Ref<Currency> currency, const std::string& label) {
    const auto taken = [&](Ref<Currency> other) { return other != currency && other->label.view() == label; };
    return !label.empty() && findCurrency(taken) ? MessageId::CurrencyLabelTaken : MessageId::None;
}
// No level at all is accepted; a level that is given must be unique.
Outcome checkLevel(Ref<Level> level) {
    return level && !level->unique ? MessageId::CurrencyLevelNotUnique : MessageId::None;
}

Outcome update(Ref<Currency> currency, const CurrencySettings& settings) {
    const std::string code = keptCode(settings.countryCode), label = cleanName(settings.label);
    // Compared with the shortened code, so a longer input that comes down to the stored code
    // doesn't count as a new country.
    const bool recoded = currency->countryCode.view() != code;
    // What stood there for the old country gives way to what the new one has.
    Money money{settings.symbol, settings.countryLabel, settings.decimals.value_or(currency->decimals)};
    if (recoded) {
        const Money standard = moneyOf(code);
        // Read before the first change below, because it must still show the old country's values.
        const CurrencySettings before = currencySettings(currency);
        // A value that is empty or equal to the stored one counts as untouched and follows the
        // country. Going from "$" with 2 decimals to a country with 0, a caller that passes "$"
        // and 3 gets the new symbol but keeps the 3.
        if (money.symbol.empty() || money.symbol == before.symbol) money.symbol = standard.symbol;
        if (money.country.empty() || money.country == before.countryLabel) money.country = standard.country;
        if (!settings.decimals || settings.decimals == before.decimals) money.decimals = standard.decimals;
    }
    changeName(currency, &Currency::label, label);
    changeName(currency, &Currency::countryCode, code);
    // Without a country name the label stands in, as for a currency with an unknown code or none.
    changeName(currency, &Currency::countryLabel, money.country.empty() ? label : money.country);
    changeName(currency, &Currency::symbol, money.symbol);
    // The cast loses nothing for values that passed CurrencyVerify, which allows at most 9; this
    // function doesn't test it again.
    change(currency, &Currency::decimals, static_cast<std::uint8_t>(money.decimals));
    change(currency, &Currency::formatOverride, settings.formatOverride);
    change(currency, &Currency::inMonetaryUnion, settings.inMonetaryUnion);
    changeName(currency, &Currency::unionEntryDate, settings.unionEntryDate);
    change(currency, &Currency::dateLevel, settings.dateLevel);
    return MessageId::None;
}

// The value is written before the check, so the caller's string is overwritten even when the
// outcome is CurrencyNotFound.
Outcome read(Ref<Currency> currency, Tag Currency::*field, std::string& value) {
    value = textOf(currency, field);
    return found(currency);
}
// Changes some of a currency's settings, checked with the others.
Outcome set(Ref<Currency> currency, const std::function<void(CurrencySettings&)>& change) {
    if (!currency) return found(currency);
    // Starting from the stored settings keeps the others as they are, but they are verified again
    // too, so a setter can fail over a setting it doesn't touch.
    CurrencySettings settings = currencySettings(currency);
    change(settings);
    return CurrencyOk(currency, settings);
}

// An empty name gives the text for the kind, where all but the euro kind get that of the base
// table; checkTable has turned other kinds away before it asks.
std::string nameOf(const CurrencyTableSettings& settings) {
    if (!settings.name.empty()) return cleanName(settings.name);
    return text(settings.kind == CurrencyTableKind::Euro ? MessageId::EuroCurrencyTable : MessageId::BaseCurrencyTable);
}

Outcome checkTable(Ref<CurrencyTable> table, const CurrencyTableSettings& settings) {
    if (settings.kind != CurrencyTableKind::Base && settings.kind != CurrencyTableKind::Euro)
        return MessageId::CurrencyTableTypeInvalid;
    const std::string name = nameOf(settings);
    for (Ref<CurrencyTable> other : modelCurrencyTables.of(root())) {
        // The table itself is passed over, so storing it again under its own kind and name is no
        // clash.
        if (other == table) continue;
        if (other->kind == settings.kind) return MessageId::CurrencyTableTypeTaken;
        if (other->name.view() == name) return MessageId::CurrencyTableNameTaken;
    }
    return MessageId::None;
}

Outcome makeDefaultCurrency(Ref<CurrencyTable> table) {
    const bool euro = table->kind == CurrencyTableKind::Euro;
    CurrencySettings settings;
    settings.label = text(euro ? MessageId::EuroDefaultCurrency : MessageId::BaseDefaultCurrency);
    const platform::Country* country = platform::defaultCountry();
    // Where the system names no default country the code stays empty. The search below then finds
    // nothing, and a currency with just a label is made.
    settings.countryCode = euro ? text(MessageId::EuroCode) : country ? country->code : std::string();
    settings.inMonetaryUnion = euro;
    // CurrencyVerify refuses a member of the union without an entry date.
    if (euro) settings.unionEntryDate = UnionBegins;
    // A currency that already has this code is shared and keeps its own label, symbol and
    // decimals; the settings above apply to a new one.
    Ref<Currency> currency = findCurrency([&](Ref<Currency> known) { return hasCode(known, settings.countryCode); });
    if (!currency) {
        currency = CurrencyCreate();
        if (!currency) return session().error;
        TRY(CurrencyOk(currency, settings));
    }
    edit(table).defaultCurrency = currency;
    return MessageId::None;
}

// Without its associations.
void eraseTable(Ref<CurrencyTable> table) {
    while (const Ref<Association> column = CurrencyTableNextAssociation(table, {})) AssociationDelete(column, false);
    // The associations are gone by now, and the note goes out while the table still exists. Rates
    // that point to the table aren't touched here: callers must remove them, before or after,
    // within the same step.
    if (modelCurrencyTables.contains(table)) modelCurrencyTables.remove(root(), table);
    ObjectNoteUpdate(table, UpdateAction::Delete);
    deleteObject(table);
}
// Rates go first, then the tables let go of the currency, so that none keeps a reference to a
// deleted object. A table left without a default gets one at its next CurrencyTableUpdate. Callers
// wrap this in allOrNothing.
Outcome eraseCurrency(Ref<Currency> currency) {
    CurrencyRemoveAllConvRate(currency);
    for (Ref<CurrencyTable> table : modelCurrencyTables.of(root()))
        if (table->defaultCurrency == currency) edit(table).defaultCurrency = nullptr;
    modelCurrencies.remove(root(), currency);
    ObjectNoteUpdate(currency, UpdateAction::Delete);
    deleteObject(currency);
    return MessageId::None;
}

const FamilyRow currencyTables{{
    .types = {ObjectType::CurrencyTable},
    .name = [](Ref<Object> object) { return object->name.str(); },
    .removeAssociation =
        [](Ref<Object> owner, Ref<Association> column) {
            CurrencyTableRemoveAssociation(as<CurrencyTable>(owner), column);
        },
}};
// A currency shows its label as its name, not the name field of Object.
const FamilyRow currencies{{
    .types = {ObjectType::Currency},
    .name = [](Ref<Object> object) { return as<Currency>(object)->label.str(); },
    .objectLeaves =
        [](Ref<Object> object) {
            // Other kinds of objects fail the cast and are ignored.
            if (const Ref<Level> level = as<Level>(object)) CurrencyDeletedLevel(level);
        },
}};

}  // namespace

// ---- Tables

Ref<CurrencyTable> ApplicationCreateCurrencyTable(CurrencyTableKind kind, ObjectId id, Outcome& error) {
    error = MessageId::None;
    // An existing table of the kind is returned as it is, and `id` is then unused. Without a kind
    // a new table is made on each call.
    if (kind != CurrencyTableKind::None)
        if (const Ref<CurrencyTable> known = ApplicationFindCurrencyTableByType(kind)) return known;
    const Ref<CurrencyTable> made = madeOrNothing<CurrencyTable>([=](Ref<CurrencyTable>& table) -> Outcome {
        table = createObject<CurrencyTable>(ObjectType::CurrencyTable, id);
        if (!table) return session().error;
        // In the model's list before it is filled, so that lookups made during the update can find
        // it.
        modelCurrencyTables.addLast(root(), table);
        noteChanged(table);
        if (kind == CurrencyTableKind::None) return MessageId::None;
        // The empty name becomes the text for the kind, and the default currency is found or made
        // in the same call, so a failure there fails the creation as well.
        return CurrencyTableUpdate(table, {.name = {}, .kind = kind});
    });
    // The result is just a table or null, so the reason has to be fetched from the session.
    if (!made) error = session().error;
    return made;
}
bool ApplicationHasCurrencyTable() {
    return root() && !modelCurrencyTables.empty(root());
}
Outcome ApplicationRemoveCurrencyTable(Ref<CurrencyTable> table) {
    if (!table) return MessageId::None;
    // Without a table the currencies have no use.
    if (modelCurrencyTables.first(root()) == modelCurrencyTables.last(root())) return CurrencyDeleteAll();
    return allOrNothing([table] {
        for (Ref<Currency> currency : modelCurrencies.of(root()))
            for (Ref<ConversionRate> rate : ratesOf.of(currency))
                if (rate->table == table) CurrencyRemoveConvRate(currency, rate);
        // Remembered now, because the table is deleted on the next line.
        const Ref<Currency> standard = table->defaultCurrency;
        eraseTable(table);
        // Asked after the table is erased, so that just the remaining one can claim the currency.
        // Asked earlier, the erased table would itself count as a user and its currency would stay
        // behind.
        const bool shared = CurrencyIsDefaultCurrency(standard) || CurrencyIsEuroBase(standard);
        return standard && !shared ? eraseCurrency(standard) : MessageId::None;
    });
}
std::uint32_t CurrencyTableCount() {
    std::uint32_t count = 0;
    for (Ref<Currency> currency; (currency = ApplicationNextCurrency(currency));) ++count;
    return count;
}
Ref<Currency> CurrencyTblGetDefaultCurrency(Ref<CurrencyTable> table) {
    return fieldOf(table, &CurrencyTable::defaultCurrency);
}

bool CurrencyTableIsFlarelCurrencyTable(Ref<CurrencyTable> table) {
    return table && UniqueNextAssociationFiltered(table->id, {}, AssociationRole::None, AssociationType::PackageItem);
}
// Moves the association over from its former owner. One that is already here isn't linked again,
// yet the table still counts as changed.
void CurrencyTableAddAssociation(Ref<CurrencyTable> table, Ref<Association> association) {
    if (association->owner != table->id) {
        UniqueRemoveAssociation(association->owner, association);
        UniqueLinkAssociation(table->id, association);
    }
    noteChanged(table);
}
// Takes the association off the table's list but doesn't delete it, unlike eraseTable.
void CurrencyTableRemoveAssociation(Ref<CurrencyTable> table, Ref<Association> association) {
    UniqueRemoveAssociation(table->id, association);
    noteChanged(table);
}
Ref<Association> CurrencyTableNextAssociation(Ref<CurrencyTable> table, Ref<Association> previous) {
    return table ? UniqueNextAssociationFiltered(table->id, previous) : Ref<Association>();
}
Ref<Association> CurrencyTableGetAssociationforDataSource(Ref<CurrencyTable> table, Ref<Source> source,
                                                          AssociationRole role) {
    // Walks the associations of the given role in order and stops at the first one for which the
    // source has an element; no match gives null.
    if (table)
        for (Ref<Association> column; (column = UniqueNextAssociationFiltered(table->id, column, role));)
            if (SourceFindElementByAssociation(source, column)) return column;
    return {};
}

Outcome CurrencyTableVerify(Ref<CurrencyTable> table, const CurrencyTableSettings& settings, bool nameOnly) {
    if (const Outcome error = checkTable(table, settings); error != MessageId::None) {
        // Set for a refused table alone; the column check further down leaves it as it was.
        session().backOut = true;
        return fail(error);
    }
    // A caller interested in kind and name stops here and is spared the message about columns.
    if (nameOnly) return MessageId::None;
    // The sources can still get the column.
    for (Ref<Association> column; (column = CurrencyTableNextAssociation(table, column));)
        if (!column->boundTo || columnsNamed.empty(column->boundTo)) {
            // One message is enough, however many columns lack a source, and the outcome stays
            // None: this warns but doesn't refuse.
            Message_PutMessage(MessageId::CurrencyColumnNotInSources, table);
            break;
        }
    return MessageId::None;
}
Outcome CurrencyTableUpdate(Ref<CurrencyTable> table, const CurrencyTableSettings& settings) {
    return storeSettings([&] {
        changeName(table, &CurrencyTable::name, nameOf(settings));
        // Must come before makeDefaultCurrency, which reads the kind from the table to choose
        // between the euro and the system's own currency.
        change(table, &CurrencyTable::kind, settings.kind);
        return table->defaultCurrency ? MessageId::None : makeDefaultCurrency(table);
    });
}
Outcome CurrencyTableOk(Ref<CurrencyTable> table, const CurrencyTableSettings& settings) {
    const Outcome error = CurrencyTableVerify(table, settings);
    return error == MessageId::None ? CurrencyTableUpdate(table, settings) : error;
}

// ---- Currencies

Ref<Currency> CurrencyCreate(ObjectId id) {
    // The new currency has neither label nor code, a state CurrencyVerify would refuse, so callers
    // go on to fill it with CurrencyOk. Null means failure, with the reason in the session.
    const Ref<Currency> currency = createObject<Currency>(ObjectType::Currency, id);
    if (!currency) return {};
    modelCurrencies.addLast(root(), currency);
    noteChanged(currency);
    return currency;
}
Outcome CurrencyRemoveCurrency(Ref<Currency> currency) {
    if (!currency) return found(currency);
    return allOrNothing([currency] { return eraseCurrency(currency); });
}
Outcome CurrencyDeleteAll() {
    // Tables go before currencies, so eraseCurrency finds no defaults left to clear. Each pass
    // takes the first entry anew, since the one before it is gone.
    return allOrNothing([] {
        while (const Ref<CurrencyTable> table = modelCurrencyTables.first(root())) eraseTable(table);
        while (const Ref<Currency> currency = modelCurrencies.first(root())) eraseCurrency(currency);
        return MessageId::None;
    });
}
// Written directly and not through CurrencyOk, so clearing the level can't be refused because of
// another setting.
void CurrencyDeletedLevel(Ref<Level> level) {
    for (Ref<Currency> currency : modelCurrencies.of(root()))
        if (currency->dateLevel == level) change(currency, &Currency::dateLevel, Ref<Level>());
}

Ref<Currency> CurrencyFindCurrencyByLabel(std::string_view text) {
    const std::string label = cleanName(text);
    // Reports an error for an empty label alone; a label that no currency has gives null with
    // None.
    fail(label.empty() ? MessageId::CurrencyLabelNotFound : MessageId::None);
    return label.empty() ? Ref<Currency>()
                         : findCurrency([&](Ref<Currency> currency) { return currency->label.view() == label; });
}
Ref<Currency> CurrencyFindCurrencyByCntryCode(std::string_view text) {
    // Shortened in the same way as stored codes, so "USDX" finds the currency kept as "USD".
    const std::string code = keptCode(text);
    fail(code.empty() ? MessageId::CurrencyCountryNotFound : MessageId::None);
    return findCurrency([&](Ref<Currency> currency) { return hasCode(currency, code); });
}
// The null test matters: without a euro table the right side is null as well, and a null currency
// would count as its default.
bool CurrencyIsEuroBase(Ref<Currency> currency) {
    return currency &&
           CurrencyTblGetDefaultCurrency(ApplicationFindCurrencyTableByType(CurrencyTableKind::Euro)) == currency;
}
bool CurrencyIsDefaultCurrency(Ref<Currency> currency) {
    return currency &&
           CurrencyTblGetDefaultCurrency(ApplicationFindCurrencyTableByType(CurrencyTableKind::Base)) == currency;
}

// Passes with exactly one time dimension that has at least one unique level, the kind of level
// checkLevel accepts for a currency.
Outcome CurrencyChkDimension() {
    Ref<Dimension> time;
    for (Ref<Dimension> dimension : modelDimensions.of(root())) {
        if (!dimension->time) continue;
        // A second time dimension ends the search at once, as the dates would be ambiguous.
        if (time) return fail(MessageId::CurrencyNeedsOneTimeDimension);
        time = dimension;
    }
    if (!time) return fail(MessageId::CurrencyNeedsTimeDimension);
    for (Ref<Level> level; (level = DimensionNextLevel(time, level));)
        if (level->unique) return MessageId::None;
    return fail(MessageId::CurrencyNeedsUniqueLevel);
}

Outcome CurrencyGetLabel(Ref<Currency> currency, std::string& label) {
    return read(currency, &Currency::label, label);
}
Outcome CurrencySetLabel(Ref<Currency> currency, std::string_view label) {
    return set(currency, [=](CurrencySettings& settings) { settings.label = label; });
}
Outcome CurrencyGetCountryCode(Ref<Currency> currency, std::string& code) {
    return read(currency, &Currency::countryCode, code);
}
// The other settings go along unchanged, so update takes them as untouched: symbol, country label
// and decimals all change to those of the new country.
Outcome CurrencySetCountryCode(Ref<Currency> currency, std::string_view code) {
    return set(currency, [=](CurrencySettings& settings) { settings.countryCode = code; });
}
Outcome CurrencyGetCountryLabel(Ref<Currency> currency, std::string& label) {
    return read(currency, &Currency::countryLabel, label);
}
Outcome CurrencyGetSymbol(Ref<Currency> currency, std::string& symbol) {
    return read(currency, &Currency::symbol, symbol);
}
Outcome CurrencySetSymbol(Ref<Currency> currency, std::string_view symbol) {
    return set(currency, [=](CurrencySettings& settings) { settings.symbol = symbol; });
}
Ref<Level> CurrencyGetDateLvlId(Ref<Currency> currency) {
    return fieldOf(currency, &Currency::dateLevel);
}
// Null clears the level; one that isn't unique is refused.
Outcome CurrencySetDateLvlId(Ref<Currency> currency, Ref<Level> level) {
    return set(currency, [=](CurrencySettings& settings) { settings.dateLevel = level; });
}
unsigned CurrencyGetDecimal(Ref<Currency> currency) {
    return fieldOf(currency, &Currency::decimals);
}
// 9 is accepted and 10 refused, with the stored value left as it was.
Outcome CurrencySetDecimal(Ref<Currency> currency, unsigned decimals) {
    return set(currency, [=](CurrencySettings& settings) { settings.decimals = decimals; });
}
bool CurrencyGetFormatOverride(Ref<Currency> currency) {
    // Called for what it reports: the plain bool below can't tell a missing currency from one
    // without the override.
    found(currency);
    return fieldOf(currency, &Currency::formatOverride);
}
bool CurrencyGetIsEMU(Ref<Currency> currency) {
    return fieldOf(currency, &Currency::inMonetaryUnion);
}
// The fallback doesn't depend on membership, so a currency outside the union also answers 19990101
// when it has no date. CurrencyGetIsEMU has to be asked for membership.
std::string CurrencyGetEMUEntryDate(Ref<Currency> currency) {
    const std::string date = textOf(currency, &Currency::unionEntryDate);
    return date.empty() ? std::string(UnionBegins) : date;
}

CurrencySettings currencySettings(Ref<Currency> currency) {
    CurrencySettings settings;
    if (!currency) return settings;
    settings.label = currency->label.str();
    settings.countryCode = currency->countryCode.str();
    settings.countryLabel = currency->countryLabel.str();
    settings.symbol = currency->symbol.str();
    // Left out while there is no code, so that update can tell a given value from the default. A
    // new currency holds 2, and a caller who passes 2 along with its first code would otherwise
    // seem to have left it untouched.
    if (currency->countryCode) settings.decimals = currency->decimals;
    settings.formatOverride = currency->formatOverride;
    settings.inMonetaryUnion = currency->inMonetaryUnion;
    settings.unionEntryDate = currency->unionEntryDate.str();
    settings.dateLevel = currency->dateLevel;
    return settings;
}

Outcome CurrencyVerify(Ref<Currency> currency, const CurrencySettings& settings) {
    // Checks the same cleaned forms that update stores, so two inputs that differ but end up equal
    // are caught as a clash.
    const std::string label = cleanName(settings.label), code = keptCode(settings.countryCode);
    // Either one is enough to tell the currency by.
    if (label.empty() && code.empty()) return fail(MessageId::CurrencyLabelOrCodeNeeded);
    if (findCurrency([&](Ref<Currency> other) { return other != currency && hasCode(other, code); }))
        return fail(MessageId::CountryCodeTaken);
    if (const Outcome error = checkLabel(currency, label); error != MessageId::None) return fail(error);
    // Decimals that aren't given count as 0 here and pass; update then fills them in.
    if (settings.decimals.value_or(0) > MostDecimals) return fail(MessageId::CurrencyDecimalsInvalid);
    if (settings.inMonetaryUnion && settings.unionEntryDate.empty()) return fail(MessageId::UnionEntryDateNeeded);
    if (const Outcome error = checkLevel(settings.dateLevel); error != MessageId::None) return fail(error);
    return MessageId::None;
}
// All changes are stored as one step. Nothing is verified here, so the settings must have passed
// CurrencyVerify.
Outcome CurrencyUpdate(Ref<Currency> currency, const CurrencySettings& settings) {
    if (!currency) return found(currency);
    return allOrNothing([&] { return update(currency, settings); });
}
Outcome CurrencyOk(Ref<Currency> currency, const CurrencySettings& settings) {
    const Outcome error = CurrencyVerify(currency, settings);
    return error == MessageId::None ? CurrencyUpdate(currency, settings) : error;
}

}  // namespace engine
