#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "installer/services/initext.h"
#include "installer/services/tests/testmachine.h"
#include "installer/services/textutilities.h"

namespace installer {
namespace {

TEST(IniFiles, ReadTheFirstOfEachName) {
    TestMachine test;
    const IniFiles& ini = test.machine.ini;
    const std::string file =
        test.put("a.ini",
                 "; comment\r\nfree=1\n[ Setup ]\nkey = a \nquoted=  \" b \"  \nhalf='c\"\nkey=second\n\n"
                 "empty=\n;off=1\nword\n[setup]\nkey=other case\n[Setup]\nkey=later\n"
                 "path=[Inner]\nin=2\n[Cut\nnumber= -12x");
    struct Case {
        const char *section, *key, *value;
    } const cases[] = {
        {"Setup", "key", " a "},        {" Setup", "quoted ", " b "}, {"Setup", "half", "'c\""},
        {"setup", "key", "other case"}, {"Setup", "empty", ""},       {"Setup", "missing", "standard"},
        {"Inner", "in", "2"},           {"None", "key", "standard"},  {"Inner", "number", " -12x"},
    };
    for (const Case& c : cases) EXPECT_EQ(ini.read(file, c.section, c.key, " standard "), c.value) << c.key;
    EXPECT_EQ(ini.readNumber(file, "Inner", "number", 5), -12);
    EXPECT_EQ(ini.readNumber(test.path("none.ini"), "Inner", "number", 5), 5);
    EXPECT_EQ(ini.readKeys(file, "Setup"), (std::vector<std::string>{"key", "quoted", "half", "key", "empty", "word"}));
    EXPECT_EQ(ini.readKeys(file, "Setup", false).size(), 5u);
    EXPECT_EQ(ini.readSection(file, "setup"), std::vector<std::string>{"key=other case"});
}

TEST(IniFiles, ChangeOnlyWhatWasAskedFor) {
    TestMachine test;
    const IniFiles& ini = test.machine.ini;
    const std::string file = test.path("deep/a.ini");
    EXPECT_TRUE(ini.write(file, " New ", "key", "1"));
    EXPECT_EQ(test.content("deep/a.ini"), "[New]\nkey=1\n");
    test.put("deep/a.ini", "x\r\n[A] ; note\r\na=1\r\nb=2\r\n[B]\r\nlast=3");
    EXPECT_TRUE(ini.write(file, "A", "a", "one"));
    EXPECT_TRUE(ini.write(file, "A", "b", ""));
    EXPECT_TRUE(ini.write(file, "B", "more", " 4"));
    EXPECT_EQ(test.content("deep/a.ini"), "x\r\n[A] ; note\r\na=one\n[B]\r\nlast=3\nmore= 4\n");
    EXPECT_TRUE(ini.writeComment(file, "B", "last", "why"));
    EXPECT_TRUE(ini.writeComment(file, "B", "last", "why"));
    EXPECT_TRUE(ini.writeComment(file, "B", "", "top"));
    EXPECT_TRUE(ini.writeSection(file, "A", std::vector<std::string>{"n=1", ""}));
    EXPECT_EQ(test.content("deep/a.ini"), "x\r\n[A] ; note\r\nn=1\n\n[B]\r\n;top\nlast=3\n;why\nmore= 4\n");
    EXPECT_TRUE(ini.writeNoSection(file, "last", "5"));
    EXPECT_TRUE(ini.write(file, "B", "", ""));
    EXPECT_EQ(test.content("deep/a.ini"), "x\r\n[A] ; note\r\nn=1\n\n");
    EXPECT_FALSE(ini.writeNoSection(test.path("none.ini"), "last", "5"));
    EXPECT_TRUE(ini.writeNoSection(test.put("keys.txt", "a=[x]\nb=1\n"), "a", "2"));
    EXPECT_EQ(test.content("keys.txt"), "a=2\nb=1\n");
    EXPECT_FALSE(ini.write(file, "A", "n", "1\n[C]"));
}

// Any text, edited at random, keeps all lines but the one that the edit is about.
TEST(IniFiles, RandomEditsKeepAllOtherLines) {
    std::minstd_rand random(11);
    const std::string pieces[] = {"[A]", "[B]", "a=1", "b = 2", ";c", "[", "]", "=", "\n", "\n", "\r\n", " ", "ä"};
    for (int round = 0; round < 3000; ++round) {
        std::string before;
        for (int count = random() % 20; count > 0; --count) before += pieces[random() % std::size(pieces)];
        IniText text(before);
        ASSERT_EQ(text.text(), before);
        const auto section = text.section("A");
        if (!section) continue;
        const bool wasThere = text.value(*section, "b").has_value();
        const std::string value = random() % 2 ? "new" : "";
        text.set(*section, "b", value);
        const std::string after = text.text();
        auto linesBefore = splitLines(before), linesAfter = splitLines(after);
        const std::ptrdiff_t grown = static_cast<std::ptrdiff_t>(linesAfter.size() - linesBefore.size());
        EXPECT_EQ(grown, !value.empty() - wasThere);
        // Without the changed line both are the same.
        const auto [first, second] = std::ranges::mismatch(linesBefore, linesAfter);
        if (wasThere && first != linesBefore.end()) linesBefore.erase(first);
        if (!value.empty() && second != linesAfter.end()) linesAfter.erase(second);
        EXPECT_EQ(linesBefore, linesAfter) << before << "|" << after;
        if (!value.empty()) {
            EXPECT_EQ(text.value(*text.section("A"), "b"), "new");
        }
    }
}

}  // namespace
}  // namespace installer
