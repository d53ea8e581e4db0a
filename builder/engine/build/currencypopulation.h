// Currencies and their rates from data sources.
#pragma once

#include "builder/engine/model/currency.h"
#include "builder/engine/model/source.h"

namespace engine {

enum class CurrencyReport : std::uint8_t {
    Quiet,       // no word of rates that were overwritten
    Overwrites,  //
    All,         // also rows without a date, and tables that no source feeds
};
// Whether a source has rates for one of the tables.
bool givesRates(Ref<Query> query);
// Loads each currency table whose columns a source has. After categories were made: rates belong to their dates.
Outcome PopulateCurrency(CurrencyReport report);

}  // namespace engine
