// Currency tables, currencies and their conversion rates.
#include "builder/engine/model/currency.h"

#include "builder/engine/dimension/level.h"
#include "builder/engine/model/change.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

// ---- Tables

constexpr FormKeywords TableKeywords{Keyword::CurrencyTable, Keyword::CurrencyTableMake, Keyword::CurrencyTableUpdate,
                                     Keyword::CurrencyTableAdd};

// The associations stand beside the settings because they go another way: readTable hands the
// settings part to CurrencyTableUpdate and the columns to applyAssociations.
struct TableText : CurrencyTableSettings {
    AssociationTexts associations;
};

// The source column of a role, given as a long text.
Property<TableText> column(Keyword keyword, AssociationRole role) {
    // A row that can be read but not written, as writeCurrencyTable leaves the columns to
    // writeAssociations. Columns add up; a second one does not replace the first.
    return {keyword, [role](Reader& reader, TableText& table) {
                table.associations.push_back({.role = role, .column = reader.longText()});
            }};
}

// Tables of another kind are none that the model can have: the word leaves the kind as it is.
Property<TableText> kind() {
    auto row = always(
        Rows<TableText>::choice(Keyword::CurrencyTableType, &TableText::kind, MessageId::KeywordsCurrencyTables));
    // The old reader is copied into the new one before the assignment replaces it; a reference to
    // row.read would make the function call itself.
    row.read = [read = row.read](Reader& reader, TableText& table) {
        if (!reader.take(Keyword::OtherTable)) read(reader, table);
    };
    return row;
}

const PropertyTable<TableText>& tableProperties() {
    static const PropertyTable<TableText> table{
        kind(),
        column(Keyword::CurrencyCountryCodeColumn, AssociationRole::CountryCode),
        column(Keyword::CurrencyDateColumn, AssociationRole::CurrencyDate),
        column(Keyword::CurrencyLabelColumn, AssociationRole::Label),
        column(Keyword::CurrencyRateColumn, AssociationRole::Rate),
    };
    return table;
}

// The whole statement is read before the table is made or changed. A found table is then updated
// in place. A new one gets its kind at once and the rest of its settings in a later step.
template <StatementForm Form>
void readTable(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Target::CurrencyTable);
    Ref<CurrencyTable> table = subject.as<CurrencyTable>();
    TableText text;
    // A statement that tells no type must pass the comparison of kinds below, so the text starts
    // with the kind the table has.
    if (table) text.kind = table->kind;
    // Without a name in the head a found table keeps its own, while a new one gets the empty name.
    text.name = subject.head.name.empty() && table ? table->name.str() : subject.head.name;
    tableProperties().read(reader, text);
    readAssociations(reader, text.associations);
    reader.complete();
    if (table && table->kind != text.kind) reader.refuse(MessageId::CurrencyTableTypeFixed);
    if (!table) {
        // There is one table of a kind at most, since the model looks tables up by kind. A
        // statement for a new table is refused if its kind is taken.
        const Ref<CurrencyTable> same = ApplicationFindCurrencyTableByType(text.kind);
        if (same) reader.refuse(MessageId::CurrencyTableTypeFixed);
        Outcome error = MessageId::None;
        table = ApplicationCreateCurrencyTable(CurrencyTableKind::None, reader.newId(subject.head), error);
        if (!table) reader.refuse(error);
        change(table, &CurrencyTable::kind, text.kind);
        // Its default currency comes with a statement of its own, or is made in the end.
        reader.later([table, settings = CurrencyTableSettings(text)] {
            return isA<CurrencyTable>(table.number) ? CurrencyTableUpdate(table, settings) : MessageId::None;
        });
    }
    applyAssociations(reader, table, text.associations, Form);
    changeName(table, &CurrencyTable::name, text.name);
}

// ---- Currencies

constexpr FormKeywords CurrencyKeywords{Keyword::Currency, Keyword::CurrencyMake, Keyword::CurrencyUpdate,
                                        Keyword::CurrencyAdd};

// The date stays a plain reference until applyRates binds it to a category, and the table is held
// by its kind and looked up only then.
struct RateText {
    Reference date{};  // none: the default rate
    CurrencyTableKind table = CurrencyTableKind::Base;
    bool byQuery = false;
    double rate = 0;
};

struct CurrencyText : CurrencySettings {
    bool base = false, euroBase = false;
    std::vector<RateText> rates;
    // Tells an empty list from none: an empty one takes all rates away, while without a list an
    // update leaves them as they are.
    bool ratesGiven = false;
};

using Row = Rows<CurrencyText>;

// Begins behind the word EffectiveDate, so the date comes first. The other words may follow in any
// order, and a repeated one overrides the earlier. The first word that belongs to no rate is left
// for the caller, which finds the next EffectiveDate or the end of the list there.
RateText readRate(Reader& reader) {
    RateText rate;
    rate.date = reader.reference();
    for (;;) {
        if (reader.take(Keyword::CurrencyTableType)) {
            // The word is only looked at until it proves to be a kind. If it is OtherTable it is
            // taken and the rate stays with the kind it had, at first Base; a word that is neither
            // stays unread.
            if (const auto kind = codeOf(MessageId::KeywordsCurrencyTables, reader.peekKeyword())) {
                rate.table = static_cast<CurrencyTableKind>(*kind);
                reader.take();
            } else {
                reader.take(Keyword::OtherTable);
            }
        } else if (reader.take(Keyword::RateIsBySource)) {
            rate.byQuery = reader.flag();
        } else if (reader.take(Keyword::ConversionRate)) {
            rate.rate = reader.real();
        } else {
            return rate;
        }
    }
}

// Two words set the same field: BaseCurrency as a mark and SetDefaultCurrency with a flag, which
// can also take it back. The latter has no writer, so it is understood but not written.
const PropertyTable<CurrencyText>& currencyProperties() {
    static const PropertyTable<CurrencyText> table{
        Row::text(Keyword::CountryCode, &CurrencyText::countryCode),
        Row::text(Keyword::CurrencyCountryLabel, &CurrencyText::countryLabel),
        Row::flag(Keyword::CurrencyFormatOverride, &CurrencyText::formatOverride),
        Row::text(Keyword::CurrencySymbol, &CurrencyText::symbol),
        {Keyword::CurrencyDecimals,
         [](Reader& reader, CurrencyText& currency) { currency.decimals = static_cast<unsigned>(reader.number()); },
         [](Writer& writer, Keyword word, const CurrencyText& currency) {
             writer.word(word);
             // The number of decimals is optional, and a currency without one writes 0 where this
             // row is written.
             writer.number(currency.decimals.value_or(0));
         }},
        Row::text(Keyword::EMUEntryDate, &CurrencyText::unionEntryDate),
        Row::flag(Keyword::CurrencyIsEMU, &CurrencyText::inMonetaryUnion),
        Row::mark(Keyword::EuroBaseCurrency, &CurrencyText::euroBase),
        Row::mark(Keyword::BaseCurrency, &CurrencyText::base),
        Row::ignored(Keyword::CurrencyIsEuro),
        {Keyword::SetDefaultCurrency, [](Reader& reader, CurrencyText& currency) { currency.base = reader.flag(); }},
        {Keyword::CurrencyRateList,
         [](Reader& reader, CurrencyText& currency) {
             // Set ahead of the loop, so that a list without a single rate counts as given.
             currency.ratesGiven = true;
             while (reader.take(Keyword::EffectiveDate)) currency.rates.push_back(readRate(reader));
             reader.expect(Keyword::EndList);
         },
         [](Writer& writer, Keyword word, const CurrencyText& currency) {
             writer.word(word);
             for (const RateText& rate : currency.rates) {
                 // The date must follow this word directly, because readRate takes a reference
                 // there before it looks for other words.
                 writer.word(Keyword::EffectiveDate);
                 writer.reference(rate.date.object);
                 writer.word(Keyword::CurrencyTableType);
                 writer.item(MessageId::KeywordsCurrencyTables, static_cast<unsigned>(rate.table));
                 writer.word(Keyword::RateIsBySource);
                 writer.flag(rate.byQuery);
                 writer.word(Keyword::ConversionRate);
                 writer.real(rate.rate);
             }
             writer.word(Keyword::EndList);
         }},
    };
    return table;
}

// Gives an update its starting values and the writer its contents. ratesGiven stays false although
// the rates are filled in, so an update that brings no list does not make them anew.
CurrencyText load(Ref<Currency> currency) {
    CurrencyText text;
    static_cast<CurrencySettings&>(text) = currencySettings(currency);
    text.base = CurrencyIsDefaultCurrency(currency);
    text.euroBase = CurrencyIsEuroBase(currency);
    for (Ref<ConversionRate> rate : ratesOf.of(currency)) {
        if (rate->rate == NoRateYet) continue;  // a placeholder
        // Without its date it would be taken for the currency's general rate.
        if (rate->dateCategory != 0 && !UniqueObject(rate->dateCategory)) continue;
        // A rate without a table counts as one of the base table, which is also what readRate
        // assumes when no type is told.
        const auto kind = rate->table ? rate->table->kind : CurrencyTableKind::Base;
        text.rates.push_back({UniqueObject(rate->dateCategory), kind, rate->byQuery, rate->rate});
    }
    return text;
}

// Replaces the rates as a whole: the old ones go first, then the list is added one by one. Rates
// that should stay must therefore be in the list.
void applyRates(Reader& reader, Ref<Currency> currency, const std::vector<RateText>& rates) {
    reader.check(CurrencyRemoveAllConvRate(currency));
    const TextContext before = reader.context;
    // Dates are looked up in the dimension of the currency's date level. The caller's context is
    // put back below, or later names in the file would be sought in the wrong dimension.
    if (currency->dateLevel) reader.context.dimension = currency->dateLevel->dimension;
    for (const RateText& rate : rates)
        reader.bind(rate.date, Target::Category, [currency, rate](Ref<Object> date) {
            // Currency and rate are captured by value, so this can run after the loop has ended.
            // The table is looked up at that moment.
            return CurrencyAddConvRate(currency, {.id = 0,
                                                  .date = as<Category>(date),
                                                  .rate = rate.rate,
                                                  .byQuery = rate.byQuery,
                                                  .table = ApplicationFindCurrencyTableByType(rate.table),
                                                  .quiet = true});
        });
    reader.context = before;
}

// The text starts from the present state for an update and from defaults otherwise; the words of
// the statement then override it. The model is changed only after complete() and the check for a
// currency table.
template <StatementForm Form>
void readCurrency(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Target::Currency);
    Ref<Currency> currency = subject.as<Currency>();
    CurrencyText text;
    if (Form == StatementForm::Update) text = load(currency);
    if (!subject.head.name.empty()) text.label = subject.head.name;
    const TextContext before = reader.context;
    // The drill path of an earlier statement must not narrow the search for the date level.
    // Dimension and path that are read here serve this one lookup, and the old context returns
    // before the properties are read.
    reader.context.drillPath = {};
    reader.readDimension();
    reader.readDrillPath();
    if (reader.take(Keyword::Levels)) {
        const Reference level = reader.singleReference();
        // An empty reference is no error: it takes the date level away.
        text.dateLevel = level ? reader.need<Level>(level, Target::Level) : Ref<Level>();
    }
    reader.context = before;
    currencyProperties().read(reader, text);
    reader.complete();
    // Comes before CurrencyCreate, so a refused statement leaves no half-made currency behind.
    if (!ApplicationHasCurrencyTable()) reader.refuse(MessageId::CurrencyTableNotFound);
    if (!currency) currency = reader.made(CurrencyCreate(reader.newId(subject.head)));
    reader.check(CurrencyOk(currency, text));
    // A set mark makes the currency the default of the table of that kind. A mark that is not set
    // takes nothing away, and without such a table nothing happens: euroBase has no effect here in
    // a model that has only a base table.
    for (const auto& [chosen, kind] :
         {std::pair(text.base, CurrencyTableKind::Base), std::pair(text.euroBase, CurrencyTableKind::Euro)})
        if (const Ref<CurrencyTable> table = ApplicationFindCurrencyTableByType(kind); chosen && table)
            change(table, &CurrencyTable::defaultCurrency, currency);
    // A given list wins, even an empty one. Without a list the default rate is filled in, except
    // for an update, which keeps the rates it has.
    if (text.ratesGiven)
        applyRates(reader, currency, text.rates);
    else if (Form != StatementForm::Update)
        reader.check(PopDefaultCurrencyRate(currency, false, false, true));
}

}  // namespace

// A statement holds a reader function that takes no form, hence one template instance for each
// form. The array is static because the span that is returned points into it.
std::span<const Statement> currencyStatements() {
    using enum StatementForm;
    static constexpr Statement Statements[] = {
        {TableKeywords.plain, readTable<Plain>, Section::Currencies},
        {TableKeywords.make, readTable<Make>},
        {TableKeywords.update, readTable<Update>},
        {TableKeywords.add, readTable<Add>},
        {CurrencyKeywords.plain, readCurrency<Plain>, Section::Currencies},
        {CurrencyKeywords.make, readCurrency<Make>},
        {CurrencyKeywords.update, readCurrency<Update>},
        {CurrencyKeywords.add, readCurrency<Add>},
    };
    return Statements;
}

// Only the kind goes through the property rows; the name stands in the head and the columns follow
// with the associations.
void writeCurrencyTable(Writer& writer, StatementForm form, Ref<CurrencyTable> table) {
    static const TableText Fresh;
    TableText text;
    text.kind = table->kind;
    writer.word(TableKeywords.of(form));
    writer.head(table->id, table->name.view());
    tableProperties().write(writer, form, text, Fresh);
    writeAssociations(writer, table);
    writer.endStatement();
}

void writeCurrency(Writer& writer, StatementForm form, Ref<Currency> currency) {
    static const CurrencyText Fresh;
    const CurrencyText text = load(currency);
    writer.word(CurrencyKeywords.of(form));
    writer.head(currency->id, text.label);
    // The level goes straight behind the head, since readCurrency looks for its words before it
    // turns to the property rows.
    if (text.dateLevel) writeLevel(writer, text.dateLevel);
    currencyProperties().write(writer, form, text, Fresh);
    writer.endStatement();
}

}  // namespace engine
