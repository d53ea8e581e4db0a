/*
 * Ties the category sets of a calculation definition to the text that names them. While the text
 * is being written, makeNamed() adds sets to the model and offers() lists those that the text
 * names. At the end finish() drops the others. named() is the link between both sides: it finds
 * the sets whose objects the words refer to, so the words must come from a reading of the current
 * text.
 */
#include "builder/expression/categorysets.h"

#include <algorithm>

#include "builder/expression/modellanguage.h"
#include "builder/language/messages.h"
#include "builder/modelaccess/error.h"

namespace expressions {

using namespace modelaccess;

namespace {

Offer offerOf(const LwCategorySet& set, std::uint16_t kinds) {
    // Behind the word for a set stands its name alone.
    const bool isNameAlone = kinds & engine::maskOf(ValueKind::CategorySet) && !(kinds & engine::SetWord);
    // Holds the set itself and asks for its categories when the list opens, so members added
    // meanwhile show up.
    const auto members = [set] {
        std::vector<Offer> members;
        for (const LwCategory& category : set.categories())
            members.push_back({.label = category.name(), .icon = "category", .object = category, .holder = set});
        return members;
    };
    const std::string name = set.name();
    return {.label = name,
            .text = isNameAlone ? inQuotes(name) : inWord(TokenCode::Catset, name),
            .icon = "subset-advanced",
            .object = set,
            .members = members,
            .membersFor = static_cast<std::uint32_t>(set.categories().count())};
}

// Undoes inQuotes(): drops the outer quotes and takes a doubled one as one, so "a""b" gives a"b.
// Less than three characters give an empty name.
std::string withoutQuotes(std::string_view typed) {
    std::string name;
    for (std::size_t i = 1; i + 1 < typed.size(); ++i) {
        name += typed[i];
        if (typed[i] == '"') ++i;
    }
    return name;
}

}  // namespace

std::vector<LwCategorySet> CategorySets::named(Words words) const {
    std::vector<LwCategorySet> sets;
    for (const LwCategorySet& set : definition_.sets())
        if (std::ranges::find(words, LwObject(set), &ExpressionWord::object) != words.end()) sets.push_back(set);
    return sets;
}

std::vector<Offer> CategorySets::offers(Words words, std::uint16_t kinds) const {
    std::vector<Offer> offers;
    for (const LwCategorySet& set : named(words)) offers.push_back(offerOf(set, kinds));
    return offers;
}

// Listing this offer changes nothing: the set is added only when `make` runs.
Offer CategorySets::newSet(std::uint16_t kinds) const {
    return {.label = language::LoadStringT(language::MessageId::FolderCategorySet),
            .icon = "subset-advanced",
            .make = [definition = definition_, kinds] { return offerOf(definition.addSet(), kinds); }};
}

bool CategorySets::makeNamed(std::string_view text, Words words, std::size_t caret) const {
    constexpr std::size_t WordAndBracket = 2;
    bool hasMade = false;
    // A name stands two words behind Catset, with the bracket between them. Starting at 2 keeps
    // the index below from wrapping around.
    for (std::size_t i = WordAndBracket; i < words.size(); ++i) {
        const ExpressionWord& word = words[i];
        // A caret inside the word means that it is still being typed; at either edge it counts as
        // complete.
        const bool isComplete = caret <= word.begin || caret >= word.end();
        if (word.fault != Fault::UnknownName || words[i - WordAndBracket].code != TokenCode::Catset || !isComplete)
            continue;
        const std::string name = withoutQuotes(text.substr(word.begin, word.length));
        const bool isNew =
            std::ranges::none_of(definition_.sets().all(), [&](const auto& set) { return set.name() == name; });
        if (name.empty() || !isNew) continue;
        definition_.addSet(name);
        hasMade = true;
    }
    return hasMade;
}

void CategorySets::finish(Words words) const {
    const std::vector<LwCategorySet> kept = named(words);
    // All kept sets are checked before the first removal, so an exception leaves the others in the
    // model.
    for (const LwCategorySet& set : kept)
        if (set.categories().empty()) throw LwError(messageOf({language::MessageId::CategorySetEmpty}));
    for (const LwCategorySet& set : definition_.sets().all())
        if (std::ranges::find(kept, set) == kept.end()) set.remove();
}

}  // namespace expressions
