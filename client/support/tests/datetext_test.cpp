/*
 * Checks how dates and times become text: by the habits of a named region, by a picture such as
 * "dd.MM.yy", and by what the user has set in locale.ini. The moments come from at(), which builds
 * them as local time.
 */
#include "client/support/datetext.h"

#include <cstdlib>
#include <limits>

#include <gtest/gtest.h>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace support {
namespace {

// Local times, whatever the machine's zone.
std::time_t at(int year, int month, int day, int hour = 0, int minute = 0, int second = 0) {
    std::tm time{};
    // std::tm counts years from 1900 and months from 0.
    time.tm_year = year - 1900;
    time.tm_mon = month - 1;
    time.tm_mday = day;
    time.tm_hour = hour;
    time.tm_min = minute;
    time.tm_sec = second;
    // Leaves it to mktime whether summer time holds on that day; a fixed 0 would put summer dates
    // an hour off in many zones.
    time.tm_isdst = -1;
    return std::mktime(&time);
}

TEST(DateText, FollowsTheRegion) {
    const std::time_t day = at(2026, 3, 5);  // a Thursday
    const struct {
        const char* region;
        std::string shortText, longText;
    } cases[] = {{"en-US", "3/5/2026", "Thursday, March 5, 2026"},
                 {"de-DE", "05.03.2026", "Donnerstag, 5. März 2026"},
                 {"ja-JP", "2026/03/05", "2026年3月5日木曜日"}};
    for (const auto& [name, shortText, longText] : cases) {
        const Region region = *Region::find(name);
        EXPECT_EQ(dateText(region, DateForm::Short, day), shortText);
        EXPECT_EQ(dateText(region, DateForm::Long, day), longText);
    }
    // Without a region the long form is the same as the short one.
    EXPECT_EQ(dateText(Region::none(), DateForm::Long, day), "3/5/2026");
}

TEST(DateText, FillsPictures) {
    const Region german = *Region::find("de-DE");
    // A single y drops the zero of 07, three already give the whole year, quoted text stays as it
    // is, and gg leaves nothing but the blank after it.
    const std::pair<const char*, const char*> dates[] = {{"d.M.y", "5.3.7"},
                                                         {"dd.MM.yy", "05.03.07"},
                                                         {"ddd MMM yyy", "Mo Mär 2007"},
                                                         {"dddd 'den' d. MMMM", "Montag den 5. März"},
                                                         {"gg yyyy", " 2007"}};
    for (const auto& [picture, text] : dates) EXPECT_EQ(dateText(german, picture, at(2007, 3, 5)), text);
    // The day before was a Monday, so this checks the step across the start of the week.
    EXPECT_EQ(dateText(german, "dddd", at(2007, 3, 4)), "Sonntag");

    // Here h counts to twelve, so 15 becomes 3, and three quotes leave one, with the H behind them
    // still filled.
    const std::pair<const char*, const char*> times[] = {
        {"H:m:s", "15:4:9"}, {"HH:mm:ss", "15:04:09"}, {"h.mm t", "3.04 PM"}, {"H 'h' mm", "15 h 04"}, {"'''H", "'15"}};
    for (const auto& [picture, text] : times) EXPECT_EQ(timeText(german, picture, at(2007, 3, 5, 15, 4, 9)), text);
    // With a 64-bit time_t this year is too large for std::tm, and the text is empty.
    EXPECT_EQ(dateText(german, "d", std::numeric_limits<std::time_t>::max()), "");
    // Months run from 0 to 11 and days from 0 to 6; one past the end gives an empty name.
    EXPECT_EQ(monthName(german, 12, NameLength::Full) + dayName(german, 7, NameLength::Full), "");
}

TEST(TimeText, FollowsTheRegion) {
    const std::time_t afternoon = at(2026, 3, 5, 15, 4, 9), morning = at(2026, 3, 5, 9, 4, 9);
    EXPECT_EQ(timeText(*Region::find("de-DE"), morning), "09:04:09");
    EXPECT_EQ(timeText(*Region::find("en-US"), afternoon), "3:04:09 PM");
    EXPECT_EQ(timeText(Region::none(), morning), "09:04:09");
    const platform::SettingsFolder settings;
    ASSERT_TRUE(platform::IniFile("locale.ini").set("intl", "sTime", "."));
    // Only the separator was set; the twelve hours and the AM come from the defaults.
    EXPECT_EQ(timeText(Region::user(), morning), "9.04.09 AM");
}

}  // namespace
}  // namespace support
