// The words of text models.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "builder/language/outcome.h"

namespace engine {

enum class Keyword : std::uint16_t {
    Unknown,
#define WORD(name) name,
#define SPELLED(name, text) name,
#define SAME(name, text, keyword) name,
#include "builder/engine/text/keywords.def"
#undef WORD
#undef SPELLED
#undef SAME
    KeywordCount
};

// As the writer writes it.
std::string_view spelling(Keyword keyword);
// The keyword that all spellings of one stand for.
Keyword meaning(Keyword keyword);
// What a word means, in whatever case; Unknown when it is none.
Keyword findKeyword(std::string_view word);

// The words of a setting, in the order of its codes from 1 on; a list of the table of texts.
std::span<const Keyword> wordsOf(language::MessageId list);
// The code that a word stands for in a list.
std::optional<unsigned> codeOf(language::MessageId list, Keyword word);

}  // namespace engine
