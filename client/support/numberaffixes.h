// What stands around the digits of a number, in the order of a region: sign, currency and scale.
#pragma once

#include <string>

#include "client/support/region.h"

namespace support {

struct AffixSymbols {
    std::string negativeSign, currency;
    std::string scaleBefore = {}, scaleAfter = {};  // one of them is empty
    bool isPercent = false;                         // the scale's symbol then stands outside the sign
};

struct NumberAffixes {
    std::string before, after;
};

class AffixRules {
  public:
    AffixRules(const Region& region, bool isCurrency);

    NumberAffixes positive(const AffixSymbols& symbols) const;
    NumberAffixes negative(const AffixSymbols& symbols) const;

  private:
    struct Place {
        bool first = true, spaced = false;
    };
    static NumberAffixes currencyAt(Place place, const std::string& currency);
    NumberAffixes negativeCurrency(const AffixSymbols& symbols) const;
    NumberAffixes negativePlain(const AffixSymbols& symbols) const;

    bool isCurrency_;
    int negativeForm_;
    Place ofPositive_, ofNegative_;  // where the currency stands
};

}  // namespace support
