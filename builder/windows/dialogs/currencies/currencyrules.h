// The rules for currencies and their rates. No widget.
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/model.h"

namespace windows {

using namespace modelaccess;

// A rate as people read and type it, with the sign that their region has before decimals. 0 is "NA": there is none.
std::string rateText(double rate, std::string_view decimal);
std::optional<double> rateOf(std::string_view text, std::string_view decimal);  // none: it can't be read

// Those from which others are converted stay.
bool canDelete(const LwCurrencyRecord& currency);

// Rates can hold for the categories of these.
std::vector<LwLevel> dateLevels(const LwModel& model);

// What a changed currency means for rates that are there already.
enum class Reset { None, Own, Union, All };
struct CurrencyFacts {
    bool isBase = false, isEuro = false;  // the default currency of a table
    bool triangulated = false;            // there is a euro table
    std::vector<AssociationRole> fed{};   // what a source says of it
    bool isFedWith(AssociationRole role) const { return std::ranges::count(fed, role) > 0; }
};
CurrencyFacts factsOf(const LwModel& model, const LwCurrencyRecord& currency);
Reset resetFor(const CurrencySettings& before, const CurrencySettings& now, const CurrencyFacts& facts);

}  // namespace windows
