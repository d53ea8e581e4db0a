/*
 * Loads currencies and their rates from the columns of data sources into the base and the euro
 * table. PopulateCurrency pairs each source with each loaded table and has a CurrencyLoad read the
 * rows; its take() finds or makes the currency, dateOf() finds the date category, and each step
 * leaves a Fate for the row. The counts of all loads lie in one shared Run, from which the closing
 * messages are made. Rates hang on categories of time levels, so those must exist before.
 */
#include "builder/engine/build/currencypopulation.h"

#include <array>
#include <optional>

#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/datasource.h"
#include "platform/result.h"

namespace engine {
namespace {

// What becomes of the rows of a run.
enum class Fate { Set, NoDate, Overwritten, NoCountryCode, DefaultCurrency, Incomplete, PassedOver };
// Must equal the number of values in Fate, because Run uses a Fate as an index without a check.
constexpr std::size_t Fates = 7;

// The counts needn't add up to read. A row without a country code, or one that overwrites a rate,
// is counted for that and again for its final fate, while a row with an unreadable text is counted
// in read alone.
struct Run {
    std::array<std::uint32_t, Fates> counts{};
    std::uint32_t read = 0;

    std::uint32_t& operator[](Fate fate) { return counts[static_cast<std::size_t>(fate)]; }
};

// The last level of a time dimension that is unique and has dates.
Ref<Level> lowestDateLevel() {
    // Each match replaces the one before, so with two time dimensions the later one gives the
    // level. Levels without categories don't count, as no rate could find its date there.
    Ref<Level> lowest;
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        if (!DimensionTime(dimension)) continue;
        const Ref<Category> drillPath = RootNextMapDrill(DimensionRoot(dimension), {});
        for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));)
            if (LevelUnique(level) && LevelCategoryCount(level) != 0) lowest = level;
    }
    return lowest;
}

class CurrencyLoad {
  public:
    CurrencyLoad(Ref<Query> query, CurrencyTableKind kind, Run& run)
        : query_(query),
          table_(ApplicationFindCurrencyTableByType(kind)),
          run_(run),
          standardLevel_(lowestDateLevel()) {
        // A role without an association for this source leaves its column null. The table itself
        // must exist: PopulateCurrency makes a load only for kinds that isLoaded accepted.
        for (const auto& [role, column] : {std::pair{AssociationRole::CurrencyDate, &date_},
                                           {AssociationRole::Label, &label_},
                                           {AssociationRole::CountryCode, &code_},
                                           {AssociationRole::Rate, &rate_}})
            if (const Ref<Association> source = CurrencyTableGetAssociationforDataSource(table_, query, role))
                *column = SourceFindElementByAssociation(query, source);
    }
    bool hasColumns() const { return date_ || label_ || code_ || rate_; }

    // The preconditions are checked before the source is opened, so once it is open each path
    // reaches CloseDataSource, also after a failure in the rows.
    Outcome run() {
        TRY(CurrencyChkDimension());
        if (!standardLevel_) return fail(MessageId::CurrencyNeedsDateCategories);
        const std::string name = QueryGetPath(query_).empty() ? QueryGetName(query_) : QueryGetPath(query_);
        logLine(MessageId::LogSourceStart, name);
        if (OpenDataSource({}, query_) != MessageId::None) return fail(MessageId::CurrencyPopulateFailed);
        // The count runs on over all sources; the difference gives the log this source's rows.
        const std::uint32_t before = run_.read;
        Outcome error = MessageId::None;
        // A source that names currencies but lacks a date or a rate column is opened and closed
        // without reading a row.
        if ((date_ && rate_) || (!label_ && !code_)) error = readRows();
        const Outcome closing = CloseDataSource(query_);
        logLine(MessageId::LogSourceEnd, std::int64_t{run_.read - before}, name);
        // A failure in the rows goes before one in closing, which may only follow from it.
        return error == MessageId::None ? closing : error;
    }

  private:
    Outcome readRows() {
        const ColumnReader date = columnReader(date_), label = columnReader(label_), code = columnReader(code_),
                           rate = columnReader(rate_);
        Outcome error = MessageId::None;
        // GetSourceRow gets the error to fill in, so what it leaves there when the rows end is
        // returned below.
        for (bool newRecord; GetSourceRow(query_, newRecord, error);) {
            ++run_.read;
            if (CheckAbortRequest()) return fail(MessageId::Cancelled);
            Status status;
            const double value = rate.number(status);
            // A rate of 0 passes; a negative, missing or unreadable one ends the row here, before
            // its names are looked at.
            if (status != Status::Ok || value < 0) {
                ++run_[Fate::Incomplete];
                continue;
            }
            const std::string country = NormalizeName(code.text(status));
            // Kept apart because reading the label overwrites the status of the country code.
            const bool readable = status != Status::Error;
            const std::string name = NormalizeName(label.text(status));
            if (!readable || status == Status::Error) {
                Message_PutMessage(MessageId::InputConversionError);
                continue;
            }
            Fate fate = Fate::Incomplete;
            // With neither a code nor a name the fate stays Incomplete.
            if (!country.empty() || !name.empty()) error = take(value, country, name, date, fate);
            ++run_[fate];
            if (error != MessageId::None) return error;
        }
        return error;
    }

    // The row's date as its level has it; none when the row has no good one, with its fate.
    std::optional<Ref<Category>> dateOf(Ref<Level> level, const ColumnReader& column, Fate& fate) {
        // An optional with an empty Ref in it isn't the same as nullopt. The first stands for a
        // row without a date, whose rate becomes the currency's general one; the second ends the
        // row.
        const Ref<Dimension> dimension = level->dimension;
        Status status;
        std::string value;
        // Without a date function the text itself is looked up; otherwise the date is turned into
        // the code of its period.
        if (level->dateFunction <= DateFunction::None) {
            value = NormalizeName(column.text(status));
        } else {
            Outcome reason = MessageId::None;
            const std::uint32_t date = column.date(status, reason);
            fate = Fate::Incomplete;
            if (status == Status::Error) return {};
            if (status == Status::Ok) {
                // A date is in range when it comes back unchanged. One outside leaves the row
                // Incomplete, not NoDate.
                if (calc::dateInRange(date, DimensionLowValue(dimension), DimensionHighValue(dimension)) != date)
                    return {};
                // Dates within one period get the same code and so find the same category.
                const calc::Calendar calendar(calendarSettings(LevelDrill(level)));
                value = std::to_string(calendar.period(level->dateFunction, date).code);
            }
        }
        if (value.empty()) return Ref<Category>();  // the default rate
        const Ref<Category> found = findInUniqueLevel(level, value);
        fate = Fate::NoDate;
        return found ? std::optional(found) : std::nullopt;
    }

    // Works out the currency, then the date, then sets the rate. The fate is set ahead of each
    // step that may return early, so readRows counts the right one.
    Outcome take(double value, const std::string& country, const std::string& name, const ColumnReader& dates,
                 Fate& fate) {
        Ref<Currency> currency = country.empty() ? Ref<Currency>() : CurrencyFindCurrencyByCntryCode(country);
        // The name is tried only when the code found nothing. Say CAD is unknown and the row is
        // called Dollar: a Dollar with the code USD is let go, so that CAD can get a currency of
        // its own below, while a Dollar without a code becomes CAD.
        if (!currency && !name.empty()) {
            currency = CurrencyFindCurrencyByLabel(name);
            std::string code;
            if (currency) CurrencyGetCountryCode(currency, code);
            if (country.empty())
                ++run_[Fate::NoCountryCode];
            else if (!code.empty())
                currency = {};  // another country's money of the same name
            else if (currency)
                TRY(CurrencySetCountryCode(currency, country));
        }
        const Ref<Currency> own = CurrencyTblGetDefaultCurrency(table_);
        fate = Fate::DefaultCurrency;
        if (currency && currency == own) return MessageId::None;
        const Ref<CurrencyTable> base = ApplicationFindCurrencyTableByType(CurrencyTableKind::Base);
        // This comes before the date is looked up, so even a row whose date finds no category
        // renames its currency. The base table's default currency keeps its label.
        if (currency && !country.empty() && !name.empty() && currency != CurrencyTblGetDefaultCurrency(base))
            TRY(CurrencySetLabel(currency, name));

        const Ref<Level> ofCurrency = currency ? CurrencyGetDateLvlId(currency) : Ref<Level>();
        const std::optional<Ref<Category>> date = dateOf(ofCurrency ? ofCurrency : standardLevel_, dates, fate);
        if (!date) return MessageId::None;
        fate = Fate::PassedOver;
        // A new currency needs a country code; an unknown name alone doesn't make one.
        if (!currency && country.empty()) return MessageId::None;
        if (!currency) {
            currency = CurrencyCreate();
            if (!currency) return fail(MessageId::CurrencyNotFound);
            // The same level that dateOf has just searched, since a currency that wasn't found has
            // none of its own.
            const CurrencySettings settings{.label = name, .countryCode = country, .dateLevel = standardLevel_};
            TRY(CurrencyOk(currency, settings));
            TRY(PopDefaultCurrencyRate(currency, true, false, true));
        }
        const Ref<ConversionRate> known = CurrencyGetConversionRatebyDate(currency, *date);
        // Counted only if the earlier rate had a value and came from a query.
        if (known && known->rate != NoRateYet && ConversionRateIsByQuery(known)) ++run_[Fate::Overwritten];
        fate = Fate::Set;
        return CurrencyAddConvRate(currency,
                                   {.date = *date, .rate = value, .byQuery = true, .table = table_, .quiet = true});
    }

    Ref<Query> query_;
    Ref<CurrencyTable> table_;
    Run& run_;
    Ref<Level> standardLevel_;
    Ref<Column> date_, label_, code_, rate_;
};

void tell(MessageId message, std::uint32_t count) {
    if (count != 0) Message_PutMessage({message, count});
}

// A table counts as loaded once it has at least one association, whichever source that belongs to.
bool isLoaded(CurrencyTableKind kind) {
    const Ref<CurrencyTable> table = ApplicationFindCurrencyTableByType(kind);
    return table && CurrencyTableNextAssociation(table, {});
}

}  // namespace

bool givesRates(Ref<Query> query) {
    for (const CurrencyTableKind kind : {CurrencyTableKind::Base, CurrencyTableKind::Euro}) {
        const Ref<CurrencyTable> table = ApplicationFindCurrencyTableByType(kind);
        if (table && CurrencyTableGetAssociationforDataSource(table, query, AssociationRole::Rate)) return true;
    }
    return false;
}

// With no association in either table it returns at once and leaves the model as it is.
Outcome PopulateCurrency(CurrencyReport report) {
    const bool base = isLoaded(CurrencyTableKind::Base), euro = isLoaded(CurrencyTableKind::Euro);
    if (!base && !euro) return MessageId::None;
    Run run;
    Outcome error = ConversionRateSynchronizeByDates(true);
    bool baseFound = false, euroFound = false;
    Ref<Query> last;
    for (Ref<Query> query; error == MessageId::None && (query = QueryNextQuery(query));)
        for (const auto& [kind, loaded, found] :
             {std::tuple{CurrencyTableKind::Base, base, &baseFound}, {CurrencyTableKind::Euro, euro, &euroFound}}) {
            // The error is checked here too, so the euro table isn't loaded from a source whose
            // base load has just failed.
            if (!loaded || error != MessageId::None) continue;
            CurrencyLoad load(query, kind, run);
            if (!load.hasColumns()) continue;
            *found = true;
            last = query;
            error = load.run();
        }
    if (error != MessageId::None) {
        // Before the first row the error stands as it is; later it is wrapped with the number of
        // rows read and the source that was in hand.
        if (run.read == 0) return error;
        const std::string reason = error.text();
        return fail(MessageId::CurrencyLoadStopped, std::int64_t{run.read}, QueryGetName(last), reason);
    }
    // When rows were read but none set a rate, one message replaces the single counts: 12 read and
    // 0 set gives only CurrencyRecordsMatchNoDate. With no rows at all that message is left out.
    if (run[Fate::Set] != 0 || run.read == 0) {
        if (report != CurrencyReport::Quiet && run[Fate::Overwritten] != 0)
            Message_PutMessage(MessageId::CurrencyRecordsOverwritten);
        if (report == CurrencyReport::All) tell(MessageId::CurrencyRowsWithoutDate, run[Fate::NoDate]);
        tell(MessageId::CurrencyRowsWithoutCountryCode, run[Fate::NoCountryCode]);
        tell(MessageId::CurrencyRowsOfDefaultCurrency, run[Fate::DefaultCurrency]);
        tell(MessageId::CurrencyRowsIncomplete, run[Fate::Incomplete]);
    } else {
        Message_PutMessage(MessageId::CurrencyRecordsMatchNoDate);
    }
    TRY(ConversionRateSynchronizeByDates(false));
    // Only a full report treats a table that no source feeds as a failure, and the base table is
    // named first.
    if (report != CurrencyReport::All) return MessageId::None;
    if (base && !baseFound) return fail(MessageId::NoSourceForBaseTable);
    return euro && !euroFound ? fail(MessageId::NoSourceForEuroTable) : MessageId::None;
}

}  // namespace engine
