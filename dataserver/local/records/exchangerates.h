// The exchange rates of a cube: one for each currency and period, or one for a currency that holds for all periods.
#pragma once

#include <cstdint>
#include <optional>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

class ExchangeRates {
  public:
    explicit ExchangeRates(CubeConnection& cube) : cube_(cube) {}

    struct Rate {
        double rate = 0;
        bool isDefault = false;  // the currency's own, not the period's: it can't be changed here
    };
    // `period` 0: the currency's own rate. NotFound at ExchangeRate when there is none; all below fail so.
    Result<Rate> get(std::uint32_t period, std::uint32_t currency);
    // The record itself.
    Result<ExchangeRateRecord> stored(std::uint32_t period, std::uint32_t currency);
    Result<> insert(const ExchangeRateRecord& rate);
    Result<> update(const ExchangeRateRecord& rate);
    Result<> remove(std::uint32_t period, std::uint32_t currency);

    // Whether every currency has its rates, as far as their number tells.
    Result<> check();
    // Gives summary periods the rate that all periods below them share. Once for each currency, until a rate changes.
    Result<> derive(std::uint32_t currency);
    // Takes such a rate away again. NotFound when there is none.
    Result<> removeDerived(std::uint32_t period, std::uint32_t currency);
    // After all of a currency's records were taken away like this: it has none of its own, either.
    Result<> noneLeft(std::uint32_t currency);

  private:
    Result<> count(std::uint32_t currency, int change);
    // Gives a summary period its derived rate; without one, takes away what an earlier derivation left.
    Result<> settle(std::uint32_t period, std::uint32_t currency, std::optional<double> rate);

    CubeConnection& cube_;
};

}  // namespace local
