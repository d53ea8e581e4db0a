/*
 * Translates between words, keywords and the numeric codes of settings. The list of words and the
 * enum are generated from the same definitions, so a keyword's value is also its index in Words. A
 * hash table built at compile time leads from a spelling to that index, and codeOf uses the lists
 * that wordsOf loads and keeps to turn a keyword into a code.
 */
#include "builder/engine/text/keyword.h"

#include <algorithm>
#include <array>
#include <map>
#include <vector>

#include "builder/language/outcome.h"
#include "platform/text/text.h"

namespace engine {
namespace {

// For a further spelling of a keyword, meaning names another keyword than the one at its own
// index.
struct Word {
    std::string_view text;
    Keyword meaning;
};

// The order must match the enum entry by entry, with the empty word in the place of Unknown. A
// word added to only one of them would shift all behind it.
constexpr std::array Words{
    Word{"", Keyword::Unknown},
#define WORD(name) Word{#name, Keyword::name},
#define SPELLED(name, text) Word{text, Keyword::name},
#define SAME(name, text, keyword) Word{text, Keyword::keyword},
#include "builder/engine/text/keywords.def"
#undef WORD
#undef SPELLED
#undef SAME
};

constexpr char lower(char c) {
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 'a' - 'A') : c;
}

constexpr std::size_t Slots = 2048;
// Less than half of the slots are taken, so a search for an unknown word always comes to an empty
// one and ends.
static_assert(Words.size() * 2 < Slots);

constexpr std::size_t slotOf(std::string_view word) {
    std::uint32_t hash = 2166136261u;
    for (const char c : word) hash = (hash ^ static_cast<unsigned char>(lower(c))) * 16777619u;
    // The remainder keeps only the low 11 bits, so the high half is mixed in first. Case is folded
    // above, which puts "USE" and "use" in the same slot.
    return (hash ^ hash >> 16) % Slots;
}

constexpr auto Table = [] {
    std::array<std::uint16_t, Slots> table{};
    // Index 0 marks an empty slot, so the loop leaves out Unknown. Of two equal spellings the
    // earlier is found, since it lies first on the way.
    for (std::uint16_t i = 1; i < Words.size(); ++i) {
        std::size_t slot = slotOf(Words[i].text);
        while (table[slot] != 0) slot = (slot + 1) % Slots;
        table[slot] = i;
    }
    return table;
}();

// Words for which their lists have others today.
struct FormerWord {
    language::MessageId list;
    Keyword word, today;
};
// A replacement holds only for its own list: None becomes Unspecified among the date details and
// stays None elsewhere.
constexpr FormerWord FormerWords[] = {
    {language::MessageId::KeywordsColumnStorages, Keyword::LongText, Keyword::Text},
    {language::MessageId::KeywordsColumnStorages, Keyword::Character, Keyword::Text},
    {language::MessageId::KeywordsColumnStorages, Keyword::Int8, Keyword::Int16},
    {language::MessageId::KeywordsDateDetails, Keyword::None, Keyword::Unspecified},
    {language::MessageId::KeywordsDateGenerations, Keyword::Any, Keyword::Need},
    {language::MessageId::KeywordsMakeCubes, Keyword::Implicit, Keyword::Default},
    {language::MessageId::KeywordsCubeStatuses, Keyword::Inactive, Keyword::New},
};

}  // namespace

std::string_view spelling(Keyword keyword) {
    return Words[static_cast<std::size_t>(keyword)].text;
}
Keyword meaning(Keyword keyword) {
    return Words[static_cast<std::size_t>(keyword)].meaning;
}

Keyword findKeyword(std::string_view word) {
    const auto same = [](char a, char b) { return lower(a) == lower(b); };
    for (std::size_t slot = slotOf(word); Table[slot] != 0; slot = (slot + 1) % Slots)
        if (const Word& found = Words[Table[slot]]; std::ranges::equal(found.text, word, same)) return found.meaning;
    return Keyword::Unknown;
}

// A list is loaded at its first use and not changed afterwards. The nodes of a map stay in place,
// so spans handed out earlier remain valid when others are added.
std::span<const Keyword> wordsOf(language::MessageId list) {
    static std::map<language::MessageId, std::vector<Keyword>> known;
    const auto [place, isNew] = known.try_emplace(list);
    if (isNew) {
        const std::string text = language::LoadStringT(list);
        for (std::size_t at = 0; at <= text.size();) {
            const std::size_t end = std::min(text.find('\t', at), text.size());
            // A word that nobody knows is kept as Unknown, or the codes of all behind it would
            // move down by one.
            place->second.push_back(findKeyword(platform::trim(std::string_view(text).substr(at, end - at))));
            at = end + 1;
        }
    }
    return place->second;
}

std::optional<unsigned> codeOf(language::MessageId list, Keyword word) {
    word = meaning(word);
    for (const FormerWord& former : FormerWords)
        if (former.list == list && former.word == word) word = former.today;
    const std::span<const Keyword> words = wordsOf(list);
    const auto place = std::ranges::find(words, word);
    // Unknown may well stand in the list, but it has no code. For the others the first place gives
    // 1, so an empty result can't be mistaken for a code.
    if (word == Keyword::Unknown || place == words.end()) return {};
    return static_cast<unsigned>(place - words.begin()) + 1;
}

}  // namespace engine
