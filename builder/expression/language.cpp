/*
 * Finds the word that a caret position belongs to and builds the two-line texts shown for offers
 * and faults, which the languages share.
 */
#include "builder/expression/language.h"

#include <algorithm>

#include "builder/language/messages.h"

namespace expressions {

using modelaccess::Fault;

// With a finished word at 0 to 2 and another at 3 to 5, caret 2 gives the second; if the first is
// an unknown word, it gives the first. Behind the last word the last entry is returned, so `words`
// must not be empty. The reference points into the caller's words.
const ExpressionWord& wordAt(Words words, std::size_t caret) {
    const auto holds = [caret](const ExpressionWord& word) {
        const bool isUnfinished = word.fault == Fault::UnknownWord || word.fault == Fault::OpenQuote;
        return word.end() > caret || (isUnfinished && word.end() == caret);
    };
    const auto found = std::ranges::find_if(words, holds);
    return found == words.end() ? words.back() : *found;
}

std::string tipOf(const Offer& offer) {
    if (!offer.tip.empty() || !offer.object) return offer.tip;
    return offer.label + "\n" + offer.object.description();
}

std::string faultTip(const std::string& reason) {
    return language::LoadStringT(language::MessageId::TokenSyntaxError) + "\n" + reason;
}

// The value of the fault is the index, so the reasons must stay in the order of Fault. The call is
// qualified because this method hides the free function of that name.
std::string ExpressionLanguage::faultTip(const ExpressionWord& word) {
    constexpr const char* Reasons[]{"",
                                    "It is no word, number or date that is known here. Names stand in double quotes.",
                                    "Nothing that can stand here has this name.",
                                    "More than one category or level has this name.",
                                    "Its closing quote is missing.",
                                    "Something else must stand here.",
                                    "A value of another kind must stand here."};
    return expressions::faultTip(Reasons[static_cast<std::size_t>(word.fault)]);
}

}  // namespace expressions
