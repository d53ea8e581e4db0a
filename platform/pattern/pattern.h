// Patterns over texts, matched in time that grows with the text only, whatever the pattern.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "platform/result.h"

namespace platform {

enum PatternOption : std::uint32_t {
    PatternMatchCase = 1,
    PatternPlainText = 2,  // the text itself, not an expression
    PatternAtStart = 4,
    PatternAtEnd = 8,
    PatternWildcards = 16,  // as users write them: "*" stands for any characters, "?" for one; for the whole text
};

// The expression that stands for wildcards, for a matcher that doesn't know them.
std::string wildcardExpression(std::string_view wildcards);

// Immutable and cheap to copy: equal patterns share their compiled form, which a cache keeps.
class Pattern {
  public:
    static Result<Pattern> compile(std::string_view text, std::uint32_t options);
    bool matches(std::string_view text) const;

    const std::string& text() const;
    std::uint32_t options() const;

  private:
    struct Compiled;
    class Cache;
    Pattern() = default;
    std::shared_ptr<const Compiled> compiled_;
};

}  // namespace platform
