/*
 * Checks that preferences come back equal after they were written, and that reading keeps the
 * default for what is out of range, incomplete or empty. Both tests begin with a SettingsFolder
 * and keep it to the end, as reading and writing go through the settings that it provides.
 * Expected values start from a default Preferences object, so a field not named must be untouched.
 */
#include "client/report/preferences.h"

#include <gtest/gtest.h>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace report {
namespace {

TEST(Preferences, AreTheSameInTheNextRun) {
    const platform::SettingsFolder settings;
    EXPECT_EQ(Preferences::read(), Preferences());
    Preferences mine;
    mine.startsInExplorer = true;
    mine.showsWelcome = false;
    mine.colors.assign(16, 255);
    mine.crosstab[7] = 2;
    mine.looks.font.face = "DejaVu Sans";
    mine.looks.number.decimals = 3;
    mine.cubeFolder = "/cubes and more";
    mine.sortOrders = {1, 2, 1};
    // The commas and the space belong to the text and must not split it.
    mine.rowSummary = "1,Total, all in all";
    ASSERT_TRUE(mine.write());
    EXPECT_EQ(Preferences::read(), mine);
}

TEST(Preferences, IgnoreWhatCannotBe) {
    const platform::SettingsFolder settings;
    platform::IniFile file("quellmark.ini");
    const auto set = [&](const char* group, const char* key, const char* value) {
        ASSERT_TRUE(file.set(std::string("Preferences\\") + group, key, value));
    };
    set("Rank", "Rank Values", "1,0,5,3,0");  // only the first and last can be
    set("Sort", "Sort Values", "1,1,1,1,1");  // one is missing
    set("Miscellaneous", "Miscellaneous Values", "0,0,0,7,20,1");
    set("Directories", "Cube directory", "");
    ASSERT_TRUE(file.set("PGChart  Options", "Preferences\\Crosstab Settings", "0,1,0,1"));
    const Preferences read = Preferences::read();
    Preferences expected;
    // Of "1,0,5,3,0" the 1 and the last 0 are taken one by one, while the incomplete sort list
    // leaves no trace.
    expected.rankedOrdinals = 1;
    expected.ranksAgain = false;
    expected.getsDataAutomatically = false;
    expected.recentFiles = 7;
    expected.undoSteps = 20;
    expected.whenUndoIsFull = 1;
    expected.crosstab[0] = expected.crosstab[2] = expected.crosstab[6] = 0;
    EXPECT_EQ(read, expected);
}

}  // namespace
}  // namespace report
