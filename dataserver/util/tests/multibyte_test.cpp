/*
 * Checks character counting, searching and comparing on UTF-8 text, the same with multibyte
 * support switched off, and the backslash escapes of data-source strings.
 */
#include "dataserver/util/multibyte.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

using namespace qmds;

namespace {

TEST(Multibyte, CountsAndComparesWholeCharacters) {
    const platform::SettingsFolder settings;
    const std::string text = "Käse;Öl";
    // Nine bytes but seven characters: "ä" fills bytes 1 and 2, so the next character starts at 3,
    // and "Ö" starts at 6.
    EXPECT_EQ(countCharacters(text), 7u);
    EXPECT_EQ(nextCharacter(text, 1), 3u);
    EXPECT_EQ(findCharacter(text, 0xC396), 6u);  // Ö
    // A character that isn't there gives the length of the text, not npos.
    EXPECT_EQ(findCharacter(text, 0), text.size());
    EXPECT_EQ(compareStarts("käfer", "käse", 2), 0);
    EXPECT_NE(compareStarts("käfer", "käse", 3), 0);
    EXPECT_EQ(compareStarts("KÄSE", "käfer", 2, true), 0);
    EXPECT_EQ(compareTextsIgnoringCase("ÖL", "öl"), 0);
    // Only the plain letter is lowered; "Ö" stays.
    EXPECT_EQ(lowerLetters("ÖL"), "Öl");
}

// A process asks for the setting once, so this takes one of its own, which runs the test from its start.
TEST(Multibyte, CountsBytesWhenSwitchedOff) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const platform::SettingsFolder settings;
    ASSERT_TRUE(platform::IniFile("MBX.INI").set("NLS INFO", "MULTIBYTE", "off"));
    // By bytes, "ä" counts twice and "Ö" no longer matches "ö".
    const auto bytesCount = [] { return countCharacters("Käse") == 5 && compareTextsIgnoringCase("ÖL", "öl") != 0; };
    EXPECT_EXIT(std::_Exit(bytesCount() ? 0 : 1), testing::ExitedWithCode(0), "");
}

TEST(Multibyte, KnowsEscapedCharacters) {
    EXPECT_EQ(findUnescaped(R"(a\;b;c)", ';'), 4u);
    // The first backslash escapes the second, so the ";" at 3 is a real separator.
    EXPECT_EQ(findUnescaped(R"(a\\;b)", ';'), 3u);
    EXPECT_EQ(findUnescaped(R"(a\;)", ';'), std::string::npos);
    char buffer[4] = "xyz";
    // A size of 0 must leave the buffer untouched. With 4 there is room for three characters and
    // the zero, so the "b" is cut off.
    copyUnescaped(R"(a\;\\b)", buffer, 0);
    EXPECT_STREQ(buffer, "xyz");
    copyUnescaped(R"(a\;\\b)", buffer, sizeof buffer);
    EXPECT_STREQ(buffer, R"(a;\)");
}

}  // namespace
