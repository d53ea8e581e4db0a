// Conversion rates: one for each category of a currency's date level, and a default one without a date.
#include <algorithm>
#include <cmath>
#include <unordered_map>
#include <unordered_set>

#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/model/fields.h"
#include "platform/result.h"

namespace engine {
namespace {

Ref<CurrencyTable> tableOf(CurrencyTableKind kind) {
    return ApplicationFindCurrencyTableByType(kind);
}

// The categories of a date level in the order of its drill path, and how rates find theirs.
class Dates {
  public:
    explicit Dates(Ref<Level> level) : level_(level) {
        if (!level) return;
        CategoryWalk walk(level->dimension, drillPath(), level);
        while (const Ref<Category> category = walk.next()) {
            // The size is taken before the insertion, so places count 0, 1, 2 and match the
            // indexes in categories_. A category that the walk reaches twice keeps its first
            // place.
            if (!places_.try_emplace(category->id, places_.size()).second) continue;
            categories_.push_back(category);
            // Date 0 means no date and stays out, so at(0) finds nothing. Of several categories
            // with the same date the first one counts.
            if (category->date != 0) byDate_.try_emplace(category->date, category);
        }
    }

    const std::vector<Ref<Category>>& categories() const { return categories_; }
    bool has(ObjectId category) const { return places_.contains(category); }
    // Sort key of a rate: 0 for the default rate without a date, then the categories from 1, then
    // whatever the level doesn't have. With three categories these get 1 to 3, and a rate of an
    // unknown category gets 4.
    std::size_t place(Ref<ConversionRate> rate) const {
        if (rate->dateCategory == 0) return 0;
        const auto found = places_.find(rate->dateCategory);
        return found == places_.end() ? places_.size() + 1 : found->second + 1;
    }
    Ref<Category> at(std::uint32_t date) const {
        const auto found = byDate_.find(date);
        return found == byDate_.end() ? Ref<Category>() : found->second;
    }
    // The first category that doesn't lie before a date.
    Ref<Category> from(std::string_view date) const {
        if (!level_ || level_->dateFunction == DateFunction::None) return {};
        const std::uint32_t day = dateOfSourceValue(date);
        // The day goes through the calendar's code for the level's date function and back to a
        // date, so that the categories are compared with a date of the level's own grain and not
        // with the day itself.
        const std::uint32_t code = calc::Calendar(calendarSettings(drillPath())).code(level_->dateFunction, day);
        const std::uint32_t begin = dateOfSourceValue(std::to_string(code));
        // The search follows the drill path and not the dates, so it yields the first match in
        // that order. Categories without a date are passed over.
        const auto found = std::ranges::find_if(
            categories_, [begin](Ref<Category> category) { return category->date != 0 && category->date >= begin; });
        return found == categories_.end() ? Ref<Category>() : *found;
    }

  private:
    // Reads the level without a check: both callers have returned before this if there is none.
    Ref<Category> drillPath() const {
        const Ref<Category> primary = RootPrimaryDrill(level_->dimension->root);
        return membershipOf(level_, primary) ? primary : LevelDrill(level_);
    }

    Ref<Level> level_;
    std::vector<Ref<Category>> categories_;
    std::unordered_map<ObjectId, std::size_t> places_;
    std::unordered_map<std::uint32_t, Ref<Category>> byDate_;
};

// A rate with id 0 can't be noted as an object of its own, so its currency is noted as changed
// instead.
void noteRate(Ref<ConversionRate> rate) {
    noteChanged(rate->id != 0 ? Ref<Object>(rate) : Ref<Object>(rate->currency));
}

Ref<ConversionRate> addRate(Ref<Currency> currency, const NewRate& settings) {
    Ref<ConversionRate> rate;
    // A quiet rate doesn't go through createObject, so its type has to be set here. Only the other
    // way can fail, and then nothing has been linked yet.
    if (settings.quiet) {
        rate = make<ConversionRate>();
        edit(rate).type = ObjectType::ConversionRate;
    } else {
        rate = createObject<ConversionRate>(ObjectType::ConversionRate, settings.id);
        if (!rate) return {};
    }
    ConversionRate& fields = edit(rate);
    fields.currency = currency;
    fields.dateCategory = ObjectUniqueId(settings.date);
    // Kept beside the category's id, because followDates needs it to find the successor once that
    // category is gone.
    fields.date = settings.date ? settings.date->date : 0;
    fields.rate = settings.rate;
    fields.byQuery = settings.byQuery;
    fields.table = settings.table;
    // Linked only after the fields are set, since ratesByDate is searched by currency and date
    // category.
    ratesOf.addLast(currency, rate);
    ratesByDate.add(rate);
    return rate;
}

void removeRate(Ref<ConversionRate> rate) {
    // A rate with an id is noted as deleted. One without an id only touches its currency, and only
    // if it had a value: a placeholder goes without a note.
    if (rate->id != 0)
        ObjectNoteUpdate(rate, UpdateAction::Delete);
    else if (rate->rate != NoRateYet)
        noteChanged(rate->currency);
    // Both the index and the currency's list must let go of the rate before it is deleted.
    ratesByDate.remove(rate);
    ratesOf.remove(rate->currency, rate);
    deleteObject(rate);
}

// Date categories may have been made anew since the rates were given: these go to the new ones of their dates.
void followDates(Ref<Currency> currency, const Dates& dates) {
    for (Ref<ConversionRate> rate : ratesOf.of(currency)) {
        // The default rate has no category to lose, and a category that can still be found needs
        // no successor.
        if (rate->dateCategory == 0 || UniqueObject(rate->dateCategory)) continue;
        const Ref<Category> successor = dates.at(rate->date);
        if (!successor) {
            // A date that may come back; without one the rate belongs nowhere any more.
            if (rate->date == 0) removeRate(rate);
            continue;
        }
        // The successor may have a rate already, and a date can't have two. One with a value wins
        // over the old rate; a mere placeholder takes over the old rate's value, origin and table.
        if (const Ref<ConversionRate> other = ratesByDate.find({currency, successor->id})) {
            if (other->rate != NoRateYet) {
                removeRate(rate);
                continue;
            }
            // Not the one that the loop goes to next.
            edit(other).rate = rate->rate;
            edit(other).byQuery = rate->byQuery;
            edit(other).table = rate->table;
            removeRate(rate);
            continue;
        }
        // The category is part of what the index is searched by, so the rate leaves the index
        // before the change and returns after it. If category 12 is gone and 40 has its date, the
        // rate moves from {currency, 12} to {currency, 40}.
        ratesByDate.remove(rate);
        edit(rate).dateCategory = successor->id;
        ratesByDate.add(rate);
    }
}

// Dates that have a rate keep it, so a second call adds nothing. The default rate isn't among the
// level's categories and is not made here.
void addPlaceholders(Ref<Currency> currency, const Dates& dates, bool byQuery) {
    for (Ref<Category> date : dates.categories())
        if (!ratesByDate.find({currency, date->id}))
            addRate(
                currency,
                {.id = 0, .date = date, .byQuery = byQuery, .table = tableOf(CurrencyTableKind::Base), .quiet = true});
}

void arrangeRates(Ref<Currency> currency, const Dates& dates) {
    std::vector<Ref<ConversionRate>> order;
    for (Ref<ConversionRate> rate : ratesOf.of(currency)) order.push_back(rate);
    // Rates outside the level all share the last place, where their dates put them in order.
    std::ranges::stable_sort(order, {},
                             [&](Ref<ConversionRate> rate) { return std::pair(dates.place(rate), rate->date); });
    ratesOf.arrange(currency, order);
}

Ref<Category> unionEntry(Ref<Currency> currency) {
    // Only members of the union and the default currency have an entry; the others get no
    // category.
    if (!currency || !(currency->inMonetaryUnion || CurrencyIsDefaultCurrency(currency))) return {};
    // The euro base currency takes the date level of the base table's default currency instead of
    // its own.
    Ref<Level> level = currency->dateLevel;
    if (CurrencyIsEuroBase(currency))
        level = CurrencyGetDateLvlId(CurrencyTblGetDefaultCurrency(tableOf(CurrencyTableKind::Base)));
    return Dates(level).from(CurrencyGetEMUEntryDate(currency));
}

// Gives each date of the level a rate, and the table in which it counts.
void fillRates(Ref<Currency> currency, const Dates& dates) {
    // Needs addPlaceholders before it: the loop uses the rate of each date without asking whether
    // there is one.
    const Ref<CurrencyTable> base = tableOf(CurrencyTableKind::Base), euro = tableOf(CurrencyTableKind::Euro);
    const Ref<Category> entry = euro ? unionEntry(currency) : Ref<Category>();
    // There was no euro to convert the base currency to.
    const bool zeroBefore = euro && CurrencyIsDefaultCurrency(currency);
    bool entered = false;
    for (Ref<Category> date : dates.categories()) {
        // Stays true from the entry category on. Without a euro table, or without an entry
        // category, it never becomes true, and all dates stay with the base table.
        entered = entered || date == entry;
        const Ref<ConversionRate> rate = ratesByDate.find({currency, date->id});
        // With three dates and the entry at the second, a currency of the union gets the tables
        // base, euro, euro. The table is set even where the rate itself was given before.
        const Ref<CurrencyTable> table = entered && currency->inMonetaryUnion ? euro : base;
        if (rate->table != table) edit(rate).table = table;
        if (rate->rate != NoRateYet) continue;
        // With the entry at the second of three dates, the default currency's empty rates become
        // 0, 1, 1; those of other currencies become 1, 1, 1.
        edit(rate).rate = zeroBefore && !entered ? 0 : 1;
        noteRate(rate);
    }
}

// Zero has to pass, as fillRates gives it to the default currency itself. Infinities and NaN
// don't.
bool isRate(double value) {
    return std::isfinite(value) && value >= 0;
}

Outcome found(Ref<ConversionRate> rate) {
    return fail(rate ? MessageId::None : MessageId::ConversionRateNotFound);
}
Outcome found(Ref<Currency> currency) {
    return fail(currency ? MessageId::None : MessageId::CurrencyNotFound);
}

}  // namespace

ObjectId CurrencyGetEMUEntryCatUId(Ref<Currency> currency) {
    return ObjectUniqueId(unionEntry(currency));
}

Outcome CurrencyAddConvRate(Ref<Currency> currency, const NewRate& settings) {
    if (!currency) return found(currency);
    // A default currency may still get a placeholder, but no value. A quiet caller is told that
    // all is well, though nothing was added.
    if (CurrencyIsDefaultCurrency(currency) && settings.rate != NoRateYet)
        return settings.quiet ? MessageId::None : fail(MessageId::DefaultCurrencyRateFixed);
    if (settings.rate != NoRateYet && !isRate(settings.rate)) return fail(MessageId::ConversionRateInvalid);
    // A date has one rate.
    if (const Ref<ConversionRate> known = CurrencyGetConversionRatebyDate(currency, settings.date)) {
        // Asking for a placeholder must not wipe out a value that the date already has.
        if (settings.rate == NoRateYet) return MessageId::None;
        ConversionRateSetIsByQuery(known, settings.byQuery);
        ConversionRateSetTableType(known, settings.table);
        return ConversionRateSetRate(known, settings.rate);
    }
    const Ref<ConversionRate> rate = addRate(currency, settings);
    if (!rate) {
        // The reason is whatever error the session holds by now, so no message of its own replaces
        // it.
        session().backOut = true;
        return session().error;
    }
    if (settings.rate != NoRateYet && !settings.quiet) noteRate(rate);
    return MessageId::None;
}
// The rate knows its currency, so the one passed plays no part.
Outcome CurrencyRemoveConvRate(Ref<Currency>, Ref<ConversionRate> rate) {
    if (rate) removeRate(rate);
    return found(rate);
}
Outcome CurrencyRemoveAllConvRate(Ref<Currency> currency) {
    // Each removal unlinks the first rate, so the loop asks for the first again instead of
    // stepping on from a deleted one.
    if (!currency) return found(currency);
    while (const Ref<ConversionRate> rate = ratesOf.first(currency)) removeRate(rate);
    return MessageId::None;
}

Ref<ConversionRate> CurrencyNextConvRate(Ref<Currency> currency, Ref<ConversionRate> previous) {
    found(currency);
    return nextIn(ratesOf, currency, previous);
}
// No date means the default rate, which is searched for in the currency's list by its category 0.
Ref<ConversionRate> CurrencyGetConversionRatebyDate(Ref<Currency> currency, Ref<Category> date) {
    if (found(currency) != MessageId::None) return {};
    if (date) return ratesByDate.find({currency, date->id});
    for (Ref<ConversionRate> rate : ratesOf.of(currency))
        if (rate->dateCategory == 0) return rate;
    return {};
}

ObjectId ConversionRateGetDateUId(Ref<ConversionRate> rate) {
    found(rate);
    return fieldOf(rate, &ConversionRate::dateCategory);
}
Outcome ConversionRateGetRate(Ref<ConversionRate> rate, double& value) {
    value = fieldOf(rate, &ConversionRate::rate);
    return found(rate);
}
Outcome ConversionRateSetRate(Ref<ConversionRate> rate, double value) {
    if (!rate) return found(rate);
    if (!isRate(value)) return fail(MessageId::ConversionRateInvalid);
    // Setting the same value again is no change and leaves no note.
    if (rate->rate == value) return MessageId::None;
    edit(rate).rate = value;
    noteRate(rate);
    return MessageId::None;
}
bool ConversionRateIsByQuery(Ref<ConversionRate> rate) {
    return fieldOf(rate, &ConversionRate::byQuery, true);
}
Outcome ConversionRateSetIsByQuery(Ref<ConversionRate> rate, bool byQuery) {
    if (rate && rate->byQuery != byQuery) edit(rate).byQuery = byQuery;
    return found(rate);
}
Ref<CurrencyTable> ConversionRateGetTableType(Ref<ConversionRate> rate) {
    return fieldOf(rate, &ConversionRate::table);
}
Outcome ConversionRateSetTableType(Ref<ConversionRate> rate, Ref<CurrencyTable> table) {
    if (rate && rate->table != table) edit(rate).table = table;
    return found(rate);
}

// ---- For all dates

Outcome ConversionRateSynchronizeByDates(bool fill) {
    if (!root() || modelCurrencies.empty(root())) return MessageId::None;
    return allOrNothing([fill] {
        // try_emplace reads a level's categories only for the first currency that uses it.
        // References into an unordered_map outlast later insertions.
        std::unordered_map<Number, Dates> levels;  // most currencies share one
        for (Ref<Currency> currency : modelCurrencies.of(root())) {
            const Dates& dates = levels.try_emplace(currency->dateLevel.number, currency->dateLevel).first->second;
            // Surviving rates move to their new categories first, so that placeholders fill only
            // the dates still open. Arranging comes last because addRate puts new rates at the end
            // of the list.
            followDates(currency, dates);
            if (fill)
                addPlaceholders(currency, dates, true);
            else
                for (Ref<ConversionRate> rate : ratesOf.of(currency))
                    if (rate->rate == NoRateYet) removeRate(rate);
            arrangeRates(currency, dates);
        }
        return MessageId::None;
    });
}

Outcome PopDefaultCurrencyRate(Ref<Currency> currency, bool byQuery, bool removeOld, bool quiet) {
    if (!currency) return quiet ? MessageId::None : found(currency);
    const bool euro = bool(tableOf(CurrencyTableKind::Euro));
    // The euro base currency isn't filled at all, and the default currency only once there is a
    // euro table.
    if (CurrencyIsEuroBase(currency) || (!euro && CurrencyIsDefaultCurrency(currency))) return MessageId::None;
    return allOrNothing([&] {
        const Dates dates(currency->dateLevel);
        followDates(currency, dates);
        addPlaceholders(currency, dates, byQuery);
        fillRates(currency, dates);
        // The default rate is kept, and so is every rate of the level. Without `removeOld`, rates
        // of other categories stay and are sorted behind the level's own.
        if (removeOld)
            for (Ref<ConversionRate> rate : ratesOf.of(currency))
                if (rate->dateCategory != 0 && !dates.has(rate->dateCategory)) removeRate(rate);
        arrangeRates(currency, dates);
        return MessageId::None;
    });
}

// Without `only` this goes through all currencies; both conditions must hold if both are given.
Outcome CurrencyResetRates(Ref<Currency> only, bool onlyMonetaryUnion) {
    return allOrNothing([=]() -> Outcome {
        for (Ref<Currency> currency : modelCurrencies.of(root())) {
            if ((only && currency != only) || (onlyMonetaryUnion && !currency->inMonetaryUnion)) continue;
            // This takes the default rate along, and filling makes rates only for the categories
            // of the date level.
            CurrencyRemoveAllConvRate(currency);
            // The first failure ends the loop and becomes the outcome of the whole reset, which
            // runs under one allOrNothing.
            TRY(PopDefaultCurrencyRate(currency, false, true, false));
        }
        return MessageId::None;
    });
}

}  // namespace engine
