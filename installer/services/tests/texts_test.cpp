/*
 * Checks text formatting, splitting and wrapping, numbers and dates by region, version strings and
 * the loading of catalogues, by comparing results with fixed strings. Tests that need a machine
 * build their own TestMachine and put catalogue files into it through `put`. LC_ALL belongs to the
 * whole process, so the tests that set it unset it again before those that follow can see it. The
 * last test expects no particular result: it passes when damaged catalogues are read without a
 * crash or an exception.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <random>

#include <re2/re2.h>

#include "installer/services/helpers.h"
#include "installer/services/tests/testmachine.h"
#include "installer/services/textutilities.h"
#include "testfiles/sourcefolder.h"

namespace installer {
namespace {

// A numbered place is filled once, so the second "%1s" of a text stays as it is. A number above
// the count of places stays too: with "%3s" and "%1s" there are two places, and 3 is beyond them.
// Places without numbers take the values in order, and those left when the values run out remain.
TEST(Format, FillsPlacesByNumberOrInOrder) {
    struct Case {
        const char *text, *result;
    } const cases[] = {
        {"%2s before %1s", "second before first"},
        {"%1s\\%1s %2d", "first\\%1s second"},
        {"%1x stays, %3s too, %1s", "%1x stays, %3s too, first"},  // three values, but only two places
        {"%s of %d%%, %s, %s", "first of second%, third, %s"},
        {"%n%x%99s %s", "%n%x%99s first"},
        {"no place", "no place"},
    };
    for (const Case& c : cases) EXPECT_EQ(format(c.text, {"first", "second", "third"}), c.result);
    EXPECT_EQ(format("%1s%2ld", {"%2s", 5}), "%2s5");  // what was put in is no place
}

TEST(TextUtilities, SplitAndReplace) {
    EXPECT_EQ(splitString("a,b,,c", ','), (std::vector<std::string>{"a", "b", "", "c"}));
    EXPECT_EQ(splitString(",a,", ','), (std::vector<std::string>{"", "a"}));
    std::string key, value = "before";
    // Only the first "=" separates, so the second one stays in the value. In the next call nothing
    // follows the separator: the result is false and the key is already replaced, but the value is
    // still that of the call before.
    EXPECT_TRUE(splitAt(" name = a=b ", key, value, "="));
    EXPECT_EQ(key + "|" + value, "name|a=b");
    EXPECT_FALSE(splitAt("key=", key, value, "="));
    EXPECT_EQ(key + "|" + value, "key|a=b");
    // The text is searched again from its start after each replacement: "aaaab", "aaab", "aab",
    // "ab". In the next line the replacement holds what is sought, so the search goes on behind it
    // instead.
    EXPECT_EQ(replaceSubstrings("aaaab", "aa", "a"), "ab");
    EXPECT_EQ(replaceSubstrings("a.a", "a", "<a>"), "<a>.<a>");
    EXPECT_EQ(normalizeLineEnds("\na\nb\r\n"), "\na\r\nb\r\n");
}

TEST(TextUtilities, WrapWithoutLosingWords) {
    const TestMachine test;
    const auto wrapped = [&](std::string_view text, std::size_t width) {
        const Wrapped result = wrapText(test.machine, text, width);
        return result.text + "|" + std::to_string(result.lines);
    };
    EXPECT_EQ(wrapped("alpha beta gamma", 10), "alpha beta\ngamma|2");
    // Index 10 is the "m" and index 9 the slash, so the line breaks in front of the slash, which
    // opens the next line.
    EXPECT_EQ(wrapped("usr/share/mirvane", 10), "usr/share\n/mirvane|2");
    EXPECT_EQ(wrapped("abcdefghijkl\nm", 5), "abcde\nfghij\nkl\nm|4");
    // The width counts bytes. Each of these letters takes two, so five bytes have room for two
    // whole letters and the fifth stays unused.
    EXPECT_EQ(wrapped("äöüß", 5), "äö\nüß|2");
    EXPECT_EQ(wrapped("", 5), "|0");
}

TEST(Helpers, WriteNumbersAsTheRegionDoes) {
    const TestMachine test;
    setenv("LC_ALL", "C", 1);
    // Units step by 1024 and end with GB, so 5 * 2^40 bytes give 5,120 GB. Digits past the second
    // decimal are cut, not rounded: 2^30 - 1 bytes are just under 1,024 MB and show as 1,023.99.
    struct Case {
        std::int64_t bytes;
        const char* text;
    } const cases[] = {{1023, "1,023.00 bytes"}, {1536, "1.50 KB"},   {(1 << 30) - 1, "1,023.99 MB"},
                       {1999 << 10, "1.95 MB"},  {-5, "-5.00 bytes"}, {std::int64_t{5} << 40, "5,120.00 GB"}};
    for (const Case& c : cases) EXPECT_EQ(sizeText(test.machine, c.bytes), c.text);
    EXPECT_EQ(numberText("x"), "");
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    EXPECT_EQ(numberText("1234.5"), "1.234,50");
    unsetenv("LC_ALL");
}

TEST(Helpers, WriteDatesInTheLanguageOfTheTexts) {
    TestMachine test;
    std::tm time{};
    // std::tm counts years from 1900, months from 0 and weekdays from Sunday as 0, so this is
    // Tuesday, 2 March 2027. The weekday is set by hand, as nothing here derives it from the date.
    time.tm_year = 127, time.tm_mon = 2, time.tm_mday = 2, time.tm_wday = 2;
    EXPECT_EQ(timeText(test.machine, "%a %A %d %b %B %Y", time), "Tue Tuesday 02 Mar March 2027");
    const std::string file = test.put("de.txt", "//\nLANGUAGE=German\nCODE=DE\nCODE_SET=DE\nWRAP=LATIN\nIDS_A \"a\"\n");
    test.machine.texts.initCatalogs({file});
    // Under a system locale that isn't German, initCatalogs finds neither that language nor
    // English among the files and loads nothing, so German is asked for by name. The file has no
    // day or month names; the language alone must be enough to get them.
    test.machine.texts.loadCatalog("German");
    EXPECT_EQ(timeText(test.machine, "%A, %d. %B", time), "Dienstag, 02. März");
}

TEST(Helpers, ReadVersions) {
    // Only a name without a hyphen, followed by three numbers and a build number, counts as a
    // version string here. The other two functions are more lenient: they still get 7 and {7, 0,
    // 3, 1} from "setup-7..3-1", where the empty number becomes 0.
    struct Case {
        const char* text;
        bool isVersion;
        int major;
        std::vector<int> numbers;
    } const cases[] = {
        {"product-8.3.1-22", true, 8, {8, 3, 1, 22}},
        {"pro-duct-8.3", false, 8, {8, 3}},
        {"setup-7.3", false, 7, {7, 3}},
        {"setup-7..3-1", false, 7, {7, 0, 3, 1}},
        {"setup-7.3.0-12", true, 7, {7, 3, 0, 12}},
        {"7.5.2008.20270101", false, 0, {7, 5, 2008, 20270101}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        EXPECT_EQ(isVersionString(c.text), c.isVersion);
        EXPECT_EQ(majorVersion(c.text), c.major);
        EXPECT_EQ(parseVersionNumbers(c.text), c.numbers);
    }
    EXPECT_TRUE(sameMajorVersion("a-8.1-1", "b-8.4-7"));
    EXPECT_FALSE(sameMajorVersion("a-8.1-1", "c-10.0-1"));
    // An empty version agrees with any major version that it is compared with here.
    EXPECT_TRUE(sameMajorVersion("", "c-10.0-1"));
}

// Every key that the sources name has a text, whose numbered places all have a value.
TEST(Texts, HaveAllKeysOfTheSources) {
    const TestMachine test;
    const re2::RE2 key("\"(IDS_[A-Z0-9_]+)\""), emptyPlace("%[0-9]s");
    for (const auto& entry : std::filesystem::recursive_directory_iterator(MIRVANE_SOURCE_DIR "/installer")) {
        if (entry.path().extension() != ".cpp" || entry.path().parent_path().filename() == "tests") continue;
        const std::string source = *platform::readFile(entry.path());
        std::string name;
        // FindAndConsume moves `rest` behind each match, so the loop goes through the quoted keys
        // of a source and ends at the last one. A key put together at run time isn't found this
        // way.
        for (re2::StringPiece rest(source); re2::RE2::FindAndConsume(&rest, key, &name);) {
            const std::string text = test.machine.texts.text(name);
            // A key without a text comes back as itself, so equality means that the text is
            // missing.
            EXPECT_NE(text, name) << entry.path();
            const std::string filled = format(text, {1, 2, 3, 4, 5, 6, 7, 8, 9});
            EXPECT_FALSE(re2::RE2::PartialMatch(filled, emptyPlace)) << name << ": " << filled;
        }
    }
}

TEST(Texts, ComeInTheLanguageOfTheSystem) {
    TestMachine test;
    Texts& texts = test.machine.texts;
    const auto catalogue = [&](const std::string& file, const std::string& name, const std::string& code,
                               const std::string& text) {
        return test.put(file, "// " + name + "\nLANGUAGE=" + name + "\nLANGUAGE_LIST=EN=Englisch|DE=Deutsch\nCODE=" +
                                  code + "\nCODE_SET=" + code + "\nWRAP=LATIN\nSTRINGTABLE\nIDS_A \"" + text + "\"\n");
    };
    // The files are given out of order to show that they are sorted by path: English comes first
    // in the codes, and "Again" comes last and is refused, as German already holds DE. The
    // lower-case "de" also shows that codes are turned to upper case.
    const std::vector<std::string> files = {catalogue("b.txt", "German", "de", "Zeile\\n\\\"a\\\"\\tb"),
                                            catalogue("a.txt", "English", "EN", "line"),
                                            catalogue("c.txt", "Again", "DE", "refused")};
    setenv("LC_ALL", "de_DE.UTF-8", 1);
    texts.initCatalogs(files);
    unsetenv("LC_ALL");
    EXPECT_EQ(texts.text("IDS_A"), "Zeile\n\"a\"\tb");
    EXPECT_EQ(texts.text("IDS_MSG_RSC_FILE_LOADED").substr(0, 6), "Loaded");  // from the standard ones
    EXPECT_EQ(texts.text("IDS_NONE"), "IDS_NONE");
    EXPECT_EQ(texts.codes(), (std::vector<std::string>{"EN", "DE"}));
    // "Englisch" comes from the LANGUAGE_LIST of the German catalogue, which was chosen by the
    // system's locale.
    EXPECT_EQ(texts.codeValue("DE") + texts.ownName("English") + texts.systemLocale(), "GermanEnglischde_DE");
    EXPECT_TRUE(texts.loadCatalog("English"));
    EXPECT_EQ(texts.text("IDS_A") + texts.languageCode(), "lineEN");
    EXPECT_FALSE(texts.loadCatalog("Again"));
}

TEST(Texts, TakeAnyFile) {
    TestMachine test;
    // The fixed seed gives the same damaged files on every run, so a failure can be repeated.
    std::minstd_rand random(1);
    const std::string sound = *platform::readFile(platform::programDirectory() + "/resource/dw_en_rc.txt");
    for (int round = 0; round < 200; ++round) {
        std::string damaged = sound.substr(0, random() % 2000);
        // Up to twenty bytes are overwritten with ones that matter to the parser, such as quotes,
        // backslashes, line ends, a zero or the first byte of a byte-order mark. A cut at length 0
        // leaves an empty file, where there is nothing to change.
        for (int change = 0; change < 20 && !damaged.empty(); ++change)
            damaged[random() % damaged.size()] = "\"\\\n= \xEF\0n"[random() % 8];
        test.put("damaged.txt", damaged);
        // A new object for each round, since initCatalogs does nothing once it has run on the same
        // one.
        Texts texts(test.machine);
        texts.initCatalogs({test.path("damaged.txt")});
        texts.loadDefault(test.path("damaged.txt"));
        (void)texts.format("IDS_LOG_HEADER", {"only one"});
    }
}

}  // namespace
}  // namespace installer
