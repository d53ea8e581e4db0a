/*
 * Holds the currencies of a cube in a table in memory, stored as a chain in which each record
 * names the code of the next. Codes are unique, but several may share a number: one of them is
 * then the primary, with aliasOf 0 and the rates, and the others are aliases that name its code.
 * insert, update and remove keep these groups in order and mark the table as pending. load fills
 * the table from the chain, dropping what was there; write links the chain anew and stores the
 * records that changed.
 */
#include "dataserver/local/records/currencies.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "dataserver/local/context.h"

namespace local {

using cubestore::StorageOps;

namespace {

constexpr std::size_t MostCurrencies = 65535;
constexpr std::uint16_t BaseCurrency = 2;

}  // namespace

// Gives three characters in capitals, padded with blanks, and a zero byte, copied as they lie in
// memory: "eu" becomes 'E', 'U', ' ', 0. The result is never 0, which the chain uses as its end
// and aliasOf as the mark of a primary.
std::uint32_t Currencies::codeOf(std::string_view text) {
    char code[4] = {' ', ' ', ' ', '\0'};
    for (std::size_t i = 0; i < 3 && i < text.size() && text[i] != '\0'; ++i)
        code[i] = text[i] >= 'a' && text[i] <= 'z' ? static_cast<char>(text[i] - 'a' + 'A') : text[i];
    std::uint32_t word;
    std::memcpy(&word, code, sizeof word);
    return word;
}

CurrencyEntry* Currencies::find(std::uint32_t code) {
    const auto found =
        std::find_if(table_.begin(), table_.end(), [&](const auto& entry) { return entry.code == code; });
    // Points into the table, so it holds only until entries are added or removed.
    return found == table_.end() ? nullptr : &*found;
}

Result<CurrencyEntry*> Currencies::primary(std::uint32_t number) {
    for (CurrencyEntry& entry : table_)
        if (entry.number == number && entry.isPrimary()) return &entry;
    return fail(Error::NameNotFound, Location::Currency, number);
}

// Makes the first entry with this number the primary and the others its aliases. A primary found
// further down hands its rates to the first one before it becomes an alias. Entries whose aliasOf
// changes are marked for write().
void Currencies::regroup(std::uint32_t number) {
    CurrencyEntry* first = nullptr;
    for (CurrencyEntry& entry : table_) {
        if (entry.number != number) continue;
        if (!first) {
            first = &entry;
            continue;
        }
        if (entry.isPrimary()) {
            first->rate = std::exchange(entry.rate, 0);
            first->rates = std::exchange(entry.rates, 0);
            first->ratesDerived = std::exchange(entry.ratesDerived, false);
        }
        if (entry.aliasOf != first->code) {
            entry.aliasOf = first->code;
            entry.state.changed = true;
        }
    }
    if (first && !first->isPrimary()) {
        first->aliasOf = 0;
        first->state.changed = true;
    }
}

Result<> Currencies::insert(const CurrencyRecord& currency) {
    if (table_.size() >= MostCurrencies) return fail(Error::TooManyCurrencies, Location::Currency);
    if (find(currency.code)) return fail(Error::AlreadyPresent, Location::Currency, currency.number);
    CurrencyEntry entry;
    static_cast<CurrencyRecord&>(entry) = currency;
    entry.next = entry.rates = 0;
    entry.state.isNew = true;
    // The entry goes to the end of the table, behind the present primary, so no regrouping is
    // needed.
    if (auto same = primary(currency.number)) {
        entry.aliasOf = (*same)->code;
        entry.rate = 0;
    } else {
        entry.aliasOf = 0;
    }
    table_.push_back(entry);
    cube_.pending |= Pending::Currencies;
    return {};
}

Result<> Currencies::update(const CurrencyRecord& currency) {
    CurrencyEntry* entry = find(currency.code);
    if (!entry) return fail(Error::NotFound, Location::Currency);
    const std::uint32_t before = entry->number;
    if (before == currency.number) {
        if (entry->isPrimary()) entry->rate = currency.rate;
    } else {
        const auto shares = [&](const CurrencyEntry& other) { return other.number == before && &other != entry; };
        // The first other entry with the old number, the same one that regroup(before) will make
        // primary; it must have the rates before they are cleared below.
        const auto heir = std::find_if(table_.begin(), table_.end(), shares);
        if (heir != table_.end() && entry->isPrimary()) {
            heir->rate = entry->rate;
            heir->rates = entry->rates;
            heir->ratesDerived = entry->ratesDerived;
        } else if (entry->isPrimary() && entry->rates != 0) {
            // Nobody is left under the old number to take over its rates, so the number can't be
            // given up.
            return fail(Error::CurrencyNumberUsed, Location::Currency, before);
        }
        entry->number = currency.number;
        entry->aliasOf = entry->code;  // of itself, until regroup() has found its place
        entry->rate = entry->rates = 0;
        entry->ratesDerived = false;
        regroup(before);
        // The moved entry can become primary here. If AAA goes to number 9 and stands before CCC,
        // the primary of 9, it takes CCC's rates and CCC becomes its alias.
        regroup(currency.number);
    }
    entry->state.changed = true;
    cube_.pending |= Pending::Currencies;
    return {};
}

Result<OrphanedCurrency> Currencies::remove(std::uint32_t code) {
    const CurrencyEntry* found = find(code);
    if (!found) return fail(Error::NotFound, Location::Currency);
    // A copy, since erasing moves the entries behind it and the rates are still needed for the
    // heir.
    CurrencyEntry removed = *found;
    // A new entry has no stored record yet. Deleting comes before the erase, so a failure leaves
    // the table as it was.
    if (!removed.state.isNew && cube_.isStored())
        TRY(cube_.file.call(&StorageOps::DeleteCurrency, Location::Currency, static_cast<CurrencyRecord&>(removed)));
    table_.erase(table_.begin() + (found - table_.data()));
    cube_.pending |= Pending::Currencies;

    if (!removed.isPrimary()) return OrphanedCurrency{};
    regroup(removed.number);
    auto heir = primary(removed.number);
    // The last code of its number is gone; the caller gets the number, rate and flags. In the
    // other cases the result is empty.
    if (!heir) return OrphanedCurrency{removed.number, removed.rate, removed.flags};
    (*heir)->rate = removed.rate;
    (*heir)->rates = removed.rates;
    (*heir)->ratesDerived = removed.ratesDerived;
    return OrphanedCurrency{};
}

Result<> Currencies::load() {
    table_.clear();
    const auto isBase = [](const CurrencyEntry& entry) { return entry.isPrimary() && (entry.flags & BaseCurrency); };
    for (std::uint32_t code = cube_.main.firstCurrency; code != 0; code = table_.back().next) {
        // Also ends a damaged chain that runs in a circle.
        if (table_.size() == MostCurrencies) return fail(Error::WrongRecord, Location::Currency);
        CurrencyEntry entry;
        entry.code = code;
        TRY(existing(
            cube_.file.call(&StorageOps::GetCurrency, Location::Currency, static_cast<CurrencyRecord&>(entry))));
        table_.push_back(entry);
    }
    if (std::count_if(table_.begin(), table_.end(), isBase) > 1)
        return fail(Error::SecondBaseCurrency, Location::Currency);
    cube_.pending &= ~std::uint32_t{Pending::Currencies};
    return {};
}

Result<> Currencies::write() {
    if (!(cube_.pending & Pending::Currencies)) return {};
    std::uint32_t next = 0;
    // Goes backwards, so the code of the follower is known at each entry. After B is removed from
    // A, B, C, the entry C keeps its 0, A changes from B to C, and only A has to be written.
    for (auto entry = table_.rbegin(); entry != table_.rend(); ++entry) {
        if (entry->next != next) {
            entry->next = next;
            entry->state.changed = true;
        }
        next = entry->code;
    }
    for (CurrencyEntry& entry : table_) {
        if (!entry.state.isNew && !entry.state.changed) continue;
        TRY(cube_.file.call(entry.state.isNew ? &StorageOps::InsertCurrency : &StorageOps::UpdateCurrency,
                            Location::Currency, static_cast<CurrencyRecord&>(entry)));
        // Cleared record by record: if a later one fails, the table stays pending and the next
        // write() doesn't insert this one again.
        entry.state = {};
    }
    cube_.main.firstCurrency = next;
    cube_.pending &= ~std::uint32_t{Pending::Currencies};
    return {};
}

}  // namespace local
