/*
 * Runs Pattern::compile and matches over a table of cases, some expressions that must be refused,
 * and long texts. Each accepted pattern also has to give back its text and options as they were
 * passed in. Case is ignored unless PatternMatchCase is set, and a match may lie anywhere unless
 * an anchor or the wildcards tie it down.
 */
#include "platform/pattern/pattern.h"

#include <gmock/gmock.h>

namespace platform {
namespace {

TEST(Pattern, OptionsSayHowAndWhere) {
    struct Case {
        const char* pattern;
        std::uint32_t options;
        const char* text;
        bool matches;
    };
    // An anchor binds the whole alternation: "a|b" at the start refuses "xb", which ^a|b would
    // accept. With both anchors, "a|ab" must take its second branch to cover "ab". In wildcards
    // the dot and the parentheses stand for themselves, and "*" crosses line breaks.
    for (const auto& [pattern, options, text, matches] : {
             Case{"b+", 0, "aBBc", true},
             Case{"b+", PatternMatchCase, "aBBc", false},
             Case{"a.c", PatternPlainText, "abc", false},
             Case{"a.c", PatternPlainText, "xA.Cx", true},
             Case{"\xC3\x84", 0, "\xC3\xA4pfel", true},  // upper and lower case of an umlaut
             Case{"^.$", 0, "\xC3\xA4", true},
             Case{"a|b", PatternAtStart, "xb", false},
             Case{"a|b", PatternAtStart, "bx", true},
             Case{"a|b", PatternAtEnd, "ax", false},
             Case{"a|b", PatternAtEnd, "xa", true},
             Case{"a|ab", PatternAtStart | PatternAtEnd, "ab", true},
             Case{"a|ab", PatternAtStart | PatternAtEnd, "abb", false},
             Case{"", PatternPlainText, "", true},
             Case{"\xFF", PatternPlainText | PatternMatchCase, "a\xFF", true},
             Case{"T*", PatternWildcards, "tea\n(hot)", true},
             Case{"T*", PatternWildcards, "Hot tea", false},
             Case{"*.(?)", PatternWildcards, "a.(\xC3\xA4)", true},
             Case{"*.(?)", PatternWildcards, "ab(c)", false},
             Case{"\xFF?", PatternWildcards, "\xFF\xFE", true},
         }) {
        const auto compiled = Pattern::compile(pattern, options);
        ASSERT_TRUE(compiled) << compiled.error().text;
        EXPECT_EQ(compiled->matches(text), matches) << pattern << " " << options << " on " << text;
        EXPECT_EQ(compiled->text(), pattern);
        EXPECT_EQ(compiled->options(), options);
    }
}

TEST(Pattern, UnreadableOnesAreRefused) {
    // "a)|(b" would turn valid if it were merely wrapped in a group to anchor it, so it must be
    // judged alone.
    for (const char* pattern : {"(", "a)|(b", "[a", "(a{1000}){1000}"}) {
        const auto compiled = Pattern::compile(pattern, PatternAtStart);
        ASSERT_FALSE(compiled) << pattern;
        EXPECT_THAT(compiled.error().text, testing::HasSubstr(pattern));
    }
}

TEST(Pattern, ExplodingOnesTakeLinearTime) {
    // A matcher that goes back would need 2 to the power of 200,000 steps.
    const std::string text(200'000, 'a');
    EXPECT_FALSE(Pattern::compile("^(a+)+$", 0)->matches(text + "b"));
    EXPECT_FALSE(Pattern::compile("^(a|aa)*$", 0)->matches(text + "b"));
    // All fifty optional a's must stay empty here, so that a{50} gets the whole text.
    EXPECT_TRUE(Pattern::compile("^(a?){50}a{50}$", 0)->matches(std::string(50, 'a')));
}

}  // namespace
}  // namespace platform
