/*
 * Checks where regional settings and the name of a rendition come from. A user's Region reads what
 * is written to locale.ini, while one found by name or number has the values of its locale. The
 * rendition tests write files with faulty lines into a temporary settings folder and read them
 * back through renditionFile and configValue.
 */
#include "client/support/region.h"

#include <fstream>

#include <gtest/gtest.h>

#include "client/support/rendition.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace support {
namespace {

TEST(Region, OfAUserHasHisOwnSettingsAndOfALocaleNone) {
    const platform::SettingsFolder settings;
    ASSERT_TRUE(platform::IniFile("locale.ini").set("intl", "sThousand", "'"));
    // The key was written as "sThousand", so its case doesn't matter.
    EXPECT_EQ(Region::user().value("SThousand"), "'");
    const auto german = Region::find("de-DE");
    ASSERT_TRUE(german);
    EXPECT_EQ(german->value("sThousand"), ".");
    EXPECT_EQ(german->value("no such key"), "");
    EXPECT_EQ(Region::find(0x0407)->name(), "de-de");
    EXPECT_FALSE(Region::find("xx-YY"));
    EXPECT_EQ(Region::none().value("sThousand", ","), ",");
}

// These files come from installations that other programs wrote, too.
TEST(Rendition, FindsItsSettingsLeniently) {
    const platform::SettingsFolder folder;
    const auto write = [&](const char* name, const std::string& text) { std::ofstream(folder.file(name)) << text; };
    EXPECT_EQ(renditionFile(folder.path()), "");

    // The longer key "Base Rendition Name" must not match. The right one counts under any section
    // and without the spaces around key and value.
    write("rendition.cfg", "Base Rendition Name=Wrong\n[]\n[ Rend ]\r\n[Other]\n =x\n Base Rendition = Quellmark ");
    EXPECT_EQ(renditionFile(folder.path()), folder.file("Quellmark.ini"));

    const std::string long_(5000, 'v');
    // The section is found despite its opening "(", a value of 5000 characters isn't cut, and the
    // first of two equal keys wins.
    write("Quellmark.ini", "]Quellmark[\n(Quellmark Locale Mode]\nLocaleMode=" + long_ + "\nLocaleMode=2");
    EXPECT_EQ(configValue(folder.file("Quellmark.ini"), "Quellmark Locale Mode", "LocaleMode"), long_);
    EXPECT_EQ(configValue(folder.file("Quellmark.ini"), "Quellmark", "LocaleMode", "none"), "none");
}

}  // namespace
}  // namespace support
