/*
 * Tests the lookup of texts by locale, the filling of places and the conversion of decimal signs.
 * The lookup reads real files, which the first test writes into the program directory and removes
 * at its end. Its checks are EXPECT, not ASSERT, so that a failed one still reaches the removal.
 */
#include "platform/text/resourcetexts.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include <gtest/gtest.h>

#include "platform/paths/paths.h"
#include "platform/text/separators.h"
#include "platform/text/substitute.h"

namespace platform {
namespace {

TEST(ResourceTexts, ComeFromTheNearestLocale) {
    const std::vector<std::pair<const char*, const char*>> files = {{"TTResource.tsv", "1\tplain\n2\tline\\nbreak\n"},
                                                                    {"TTResourcede.tsv", "1\tdeutsch\n"},
                                                                    {"TTResourcede_AT.tsv", "1\tösterreichisch\n"},
                                                                    {"TTResourceFR_ca.tsv", "1\tquébécois\n"}};
    for (const auto& [name, text] : files) std::ofstream(joinPath(programDirectory(), name)) << text;
    // "fr" has no file of its own and takes that of FR_ca, while "deu" isn't "de" and gets the
    // plain one. For number 9 the file is there but not the text, and the result names the file
    // too.
    const struct {
        const char* locale;
        unsigned number;
        const char* text;
    } cases[] = {
        {"", 1, "plain"},       {"de_AT.UTF-8", 1, "österreichisch"},  {"de-CH", 1, "deutsch"},
        {"fr", 1, "québécois"}, {"it_IT", 2, "line\nbreak"},           {"deu", 1, "plain"},
        {"../de", 1, "plain"},  {"de", 9, "TT-de-TTResourcede.tsv-9"},
    };
    for (const auto& c : cases) EXPECT_EQ(resourceText("TT", c.locale, c.number), c.text) << c.locale;
    EXPECT_EQ(resourceText("None", "de", 3), "None-de-3");
    for (const auto& file : files) std::filesystem::remove(joinPath(programDirectory(), file.first));
}

TEST(Substitution, FillsPlacesOnceOrToTheEnd) {
    const std::string values[] = {"%2", "text"};
    // "%A" has no value and leaves two blanks in a row; the "%" at the end is no place and stays.
    EXPECT_EQ(substitute("%1 %1 %2 %A %", values), "%2 %2 text  %");
    EXPECT_EQ(substituteAll("%1 %2", values), "text text");
    const std::string endless[] = {"a%1"};
    EXPECT_THROW(substituteAll("%1", endless), std::logic_error);
}

TEST(Separators, ReadWhatTheyWrote) {
    for (const char* decimal : {".", ",", "٫"}) {
        EXPECT_EQ(withDecimalSign("-1234.5", decimal), "-1234" + std::string(decimal) + "5");
        EXPECT_EQ(numberFrom(withDecimalSign("-1234.5", decimal), decimal), -1234.5);
    }
    EXPECT_EQ(numberFrom(" 1,5", "."), 1);
    // The text is cut at ".", which isn't the decimal sign here.
    EXPECT_EQ(numberFrom("1.5", ","), 1);
    EXPECT_EQ(numberFrom("x", ","), 0);
}

}  // namespace
}  // namespace platform
