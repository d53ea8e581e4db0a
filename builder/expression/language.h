// A language of expressions: what a text consists of, and what can stand where. The window knows nothing else of it.
#pragma once

#include <span>

#include "builder/expression/offer.h"
#include "builder/modelaccess/expression.h"

namespace expressions {

using modelaccess::ExpressionWord;
using Words = std::span<const ExpressionWord>;

// The forms that a function has, for the one whose arguments are being typed.
struct Signature {
    std::string name{};
    std::vector<std::vector<std::string>> forms{};  // their arguments
    std::size_t argument = 0;                       // that the caret is in
};

class ExpressionLanguage {
  public:
    virtual ~ExpressionLanguage() = default;

    virtual std::vector<ExpressionWord> read(std::string_view text) = 0;
    // What can stand at the caret: folders first, each part in the order of its labels.
    virtual std::vector<Offer> offers(Words words, std::size_t caret) = 0;
    // A title and what there is to say, in two lines; empty for nothing.
    virtual std::string tip(const ExpressionWord& word) = 0;
    // What users are told of a marked word: the same, with the reason below it.
    virtual std::string faultTip(const ExpressionWord& word);
    // Throws LwError with the reason when this can't be accepted.
    virtual void verify(std::string_view text) = 0;

    // It was accepted: what was only needed for writing it can go.
    virtual void finish(std::string_view /*text*/) {}

    // Does what names in the text ask for once they are complete, as making the set that one wants to name. True: the
    // model has changed, so the text is to be read again.
    virtual bool settle(std::string_view /*text*/, Words, std::size_t /*caret*/) { return false; }
    // What stands for an object that is dropped on the text; nothing to insert: it is refused.
    virtual Offer offerFor(const modelaccess::LwObject&) { return {}; }

    // For the small windows beside the caret. The builder's own language has neither.
    virtual std::vector<Offer> completions(Words, std::size_t /*caret*/) { return {}; }
    virtual Signature signature(Words, std::size_t /*caret*/) { return {}; }
};

// The word in whose place something would stand that is typed at the caret: the one behind it, but for an unfinished
// one that ends there.
const ExpressionWord& wordAt(Words words, std::size_t caret);

// What there is to say of an offer, like tip().
std::string tipOf(const Offer& offer);
std::string faultTip(const std::string& reason);

}  // namespace expressions
