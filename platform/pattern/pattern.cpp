/*
 * Turns search patterns into RE2 expressions and matches texts against them. Pattern::compile()
 * asks a cache shared by the whole process first; on a miss it translates the text as the options
 * say, compiles it and adds the result. A Pattern holds a shared pointer to a constant Compiled,
 * so copies in use outlive their place in the cache. Patterns that can't be read are reported and
 * not cached.
 */
#include "platform/pattern/pattern.h"

#include <algorithm>
#include <list>
#include <mutex>
#include <unordered_map>

#include <re2/re2.h>

#include "platform/text/text.h"

namespace platform {

struct Pattern::Compiled {
    Compiled(std::string_view pattern, std::uint32_t flags, const std::string& expression, const RE2::Options& how)
        : text(pattern), options(flags), expression(expression, how) {}

    std::string text;
    std::uint32_t options;
    RE2 expression;
};

namespace {

// What calculations compile again and again: the patterns used last.
constexpr std::size_t CachedPatterns = 256;

// As much as a pattern may need of memory while it matches; a larger one is refused.
constexpr std::int64_t LargestProgram = 8 << 20;

Failure unreadable(std::string_view text, const RE2& expression) {
    return {static_cast<int>(expression.error_code()),
            "The pattern \"" + std::string(text) + "\" can't be read: " + expression.error()};
}

}  // namespace

class Pattern::Cache {
  public:
    std::shared_ptr<const Compiled> find(const std::string& key) {
        const std::lock_guard lock(mutex_);
        const auto found = places_.find(key);
        if (found == places_.end()) return nullptr;
        // splice() moves the entry to the front without copying it, so the iterators in `places_`
        // stay valid.
        entries_.splice(entries_.begin(), entries_, found->second);
        return found->second->second;
    }

    void add(const std::string& key, std::shared_ptr<const Compiled> compiled) {
        const std::lock_guard lock(mutex_);
        // Compiling happens outside the lock, so another thread may have added the same key
        // meanwhile. Its entry stays, and the caller keeps using its own.
        if (places_.contains(key)) return;
        entries_.emplace_front(key, std::move(compiled));
        places_.emplace(key, entries_.begin());
        if (entries_.size() > CachedPatterns) {
            // The map entry goes first, because its key is read from the list entry that is
            // removed next.
            places_.erase(entries_.back().first);
            entries_.pop_back();
        }
    }

  private:
    using Entries = std::list<std::pair<std::string, std::shared_ptr<const Compiled>>>;
    std::mutex mutex_;
    Entries entries_;  // the one used last comes first
    std::unordered_map<std::string, Entries::iterator> places_;
};

std::string wildcardExpression(std::string_view wildcards) {
    // (?s) lets "." match line breaks too, and \A with \z demands the whole text. "a*.txt" becomes
    // (?s)\Aa.*\.txt\z.
    std::string expression = "(?s)\\A";
    while (!wildcards.empty()) {
        const std::size_t length = wildcards.find_first_of("*?");
        // Without a further wildcard `length` is npos, and min() takes all that is left.
        expression += RE2::QuoteMeta({wildcards.data(), std::min(length, wildcards.size())});
        if (length == wildcards.npos) break;
        expression += wildcards[length] == '*' ? ".*" : ".";
        wildcards.remove_prefix(length + 1);
    }
    return expression + "\\z";
}

Result<Pattern> Pattern::compile(std::string_view text, std::uint32_t options) {
    static Cache cache;
    Pattern pattern;
    // The same text means something else under other options, so they belong to the key. The space
    // ends the number: options 1 with "2" gives "1 2", not "12".
    std::string key = std::to_string(options) + ' ';
    key += text;
    if ((pattern.compiled_ = cache.find(key))) return pattern;
    RE2::Options how;
    how.set_log_errors(false);
    how.set_case_sensitive(options & PatternMatchCase);
    how.set_max_mem(LargestProgram);
    // Text that isn't valid UTF-8 is read as one character for each byte, where RE2 would
    // otherwise refuse it.
    if (!validUtf8(text)) how.set_encoding(RE2::Options::EncodingLatin1);
    // Wildcards win when the option for plain text is set as well.
    std::string expression = options & PatternWildcards   ? wildcardExpression(text)
                             : options & PatternPlainText ? RE2::QuoteMeta({text.data(), text.size()})
                                                          : std::string(text);
    if (options & (PatternAtStart | PatternAtEnd)) {
        // Alone first: "a)|(b" must not become readable by what is put around it.
        if (const RE2 alone(expression, how); !alone.ok()) return fail(unreadable(text, alone));
        // The group keeps alternatives together: "a|b" with both options becomes \A(?:a|b)\z,
        // while \Aa|b\z would bind each side at one end only.
        expression =
            (options & PatternAtStart ? "\\A(?:" : "(?:") + expression + (options & PatternAtEnd ? ")\\z" : ")");
    }
    auto compiled = std::make_shared<Compiled>(text, options, expression, how);
    if (!compiled->expression.ok()) return fail(unreadable(text, compiled->expression));
    pattern.compiled_ = std::move(compiled);
    cache.add(key, pattern.compiled_);
    return pattern;
}

bool Pattern::matches(std::string_view text) const {
    // Finds the pattern anywhere in the text, unless compile() has anchored it.
    return RE2::PartialMatch({text.data(), text.size()}, compiled_->expression);
}

const std::string& Pattern::text() const {
    return compiled_->text;
}

std::uint32_t Pattern::options() const {
    return compiled_->options;
}

}  // namespace platform
