/*
 * Builds the text before and after a number's digits from the region's rules and the symbols of
 * the caller. The constructor reads the rules once; positive() and negative() then combine them
 * with whatever symbols they are given, so one set of rules can serve several sets of symbols.
 * Currency comes first, then the sign, and the scale goes in last, next to the digits, except for
 * percentages among plain negative numbers.
 */
#include "client/support/numberaffixes.h"

#include <cstdlib>

namespace support {

namespace {

void addScale(NumberAffixes& affixes, const AffixSymbols& symbols) {
    // Appending in front and inserting behind both put the scale next to the digits: " €" behind
    // becomes "K €".
    affixes.before += symbols.scaleBefore;
    affixes.after.insert(0, symbols.scaleAfter);
}

}  // namespace

AffixRules::AffixRules(const Region& region, bool isCurrency)
    : isCurrency_(isCurrency),
      negativeForm_(std::atoi(region.value(isCurrency ? "iNegSignPosn" : "iNegNumber").c_str())) {
    if (!isCurrency) return;
    ofPositive_ = {region.value("iPosSymPrecedes", "1") == "1", region.value("iPosSepBySpace") == "1"};
    ofNegative_ = {region.value("iNegSymPrecedes", "1") == "1", region.value("iNegSepBySpace") == "1"};
}

NumberAffixes AffixRules::currencyAt(Place place, const std::string& currency) {
    // Without a currency no lonely space is left beside the digits.
    const std::string space = place.spaced && !currency.empty() ? " " : "";
    return place.first ? NumberAffixes{currency + space, ""} : NumberAffixes{"", space + currency};
}

NumberAffixes AffixRules::positive(const AffixSymbols& symbols) const {
    NumberAffixes affixes = currencyAt(ofPositive_, isCurrency_ ? symbols.currency : "");
    addScale(affixes, symbols);
    return affixes;
}

NumberAffixes AffixRules::negative(const AffixSymbols& symbols) const {
    return isCurrency_ ? negativeCurrency(symbols) : negativePlain(symbols);
}

NumberAffixes AffixRules::negativeCurrency(const AffixSymbols& symbols) const {
    NumberAffixes affixes = currencyAt(ofNegative_, symbols.currency);
    auto& [before, after] = affixes;
    // A reference into `affixes`, so forms 3 and 4 put the sign beside the currency on whichever
    // side it stands. Forms 1 and 3 differ only with the currency behind: "-5€" and "5-€".
    std::string& ofSymbol = ofNegative_.first ? before : after;
    switch (negativeForm_) {
        case 0:
            before.insert(0, "(");
            after += ")";
            break;
        case 1:
            before.insert(0, symbols.negativeSign);
            break;
        case 2:
            after += symbols.negativeSign;
            break;
        case 3:
            ofSymbol.insert(0, symbols.negativeSign);
            break;
        default:
            ofSymbol += symbols.negativeSign;
    }
    addScale(affixes, symbols);
    return affixes;
}

NumberAffixes AffixRules::negativePlain(const AffixSymbols& symbols) const {
    const std::string& sign = symbols.negativeSign;
    const NumberAffixes forms[] = {{"(", ")"}, {sign, ""}, {sign + " ", ""}, {"", sign}, {"", " " + sign}};
    const bool isKnown = negativeForm_ >= 0 && negativeForm_ < static_cast<int>(std::size(forms));
    // An unknown form falls back to the sign directly in front.
    NumberAffixes affixes = forms[isKnown ? negativeForm_ : 1];
    // In form 0 a percentage becomes "(5)%", while another scale stays inside, as in "(5K)".
    if (symbols.isPercent) return {symbols.scaleBefore + affixes.before, affixes.after + symbols.scaleAfter};
    addScale(affixes, symbols);
    return affixes;
}

}  // namespace support
