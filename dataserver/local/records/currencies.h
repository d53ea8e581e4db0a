// The currencies of a cube. Codes (countries) with the same currency number are one currency: the first in the table
// is its primary code, which holds the currency's values, the others are its aliases. Storage chains the records.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"
#include "dataserver/local/records/table.h"

namespace local {

class CubeConnection;

struct CurrencyEntry : CurrencyRecord {
    EntryState state;
    bool ratesDerived = false;  // summary periods have their exchange rates

    bool isPrimary() const { return aliasOf == 0; }
};

// What a deleted code leaves behind when it was its currency's last.
struct OrphanedCurrency {
    std::uint32_t number = 0;  // 0: the currency lives on
    std::uint32_t rate = 0;
    std::uint16_t flags = 0;
};

class Currencies {
  public:
    explicit Currencies(CubeConnection& cube) : cube_(cube) {}

    // "eu" -> "EU \0", as codes are stored and compared.
    static std::uint32_t codeOf(std::string_view text);

    // In the order of the chain. Pointers are good until the table changes.
    std::vector<CurrencyEntry>& table() { return table_; }
    CurrencyEntry* find(std::uint32_t code);
    // The primary code of a currency number; NameNotFound at Currency when there is none.
    Result<CurrencyEntry*> primary(std::uint32_t number);

    Result<> insert(const CurrencyRecord& currency);
    // Changes the rate, or moves the code to another currency.
    Result<> update(const CurrencyRecord& currency);
    Result<OrphanedCurrency> remove(std::uint32_t code);

    Result<> load();
    Result<> write();

  private:
    // Makes the first code of a number its primary one, which takes over the values of the old one.
    void regroup(std::uint32_t number);

    CubeConnection& cube_;
    std::vector<CurrencyEntry> table_;
};

}  // namespace local
