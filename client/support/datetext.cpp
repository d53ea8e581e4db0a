/*
 * Turns a time into text by walking through a picture and replacing each run of field letters,
 * while all else is copied. The forms without a picture first get one from the region's settings
 * and then take the same path. fillPicture() knows only quotes and runs; the lambdas of dateText()
 * and timeText() decide what a letter means and how its run length counts. Names of months and
 * days come from the region under numbered keys.
 */
#include "client/support/datetext.h"

#include <algorithm>

namespace support {

namespace {

std::string digits(int number, std::size_t least) {
    const std::string text = std::to_string(number);
    // The inner min keeps the unsigned subtraction from wrapping when the number is longer than
    // `least`: 7 with 2 gives "07", 123 with 2 stays "123".
    return std::string(least - std::min(least, text.size()), '0') + text;
}

// Puts each run of one of the letters through `field`, and copies the rest. "''" stands for a quote in times only.
template <class Field>
std::string fillPicture(std::string_view picture, std::string_view letters, bool doubledQuotes, Field&& field) {
    std::string text;
    bool quoted = false, copied = false;
    while (!picture.empty()) {
        const char letter = picture.front();
        std::size_t run = 1;
        if (letter == '\'') {
            // `copied` is set by literal text and cleared when a quoted stretch closes. A quote
            // written here leaves the stretch open, so in the time picture "'''h" the first quote
            // opens, the second is written, the third closes and h is a field again.
            if (quoted && doubledQuotes && !copied) {
                text += letter;
                copied = true;
            } else {
                copied = copied && !quoted;
                quoted = !quoted;
            }
        } else if (!quoted && letters.find(letter) != std::string_view::npos) {
            // find_first_not_of() gives npos when the run reaches the end of the picture; min
            // turns that into its length.
            run = std::min(picture.find_first_not_of(letter), picture.size());
            text += field(letter, run);
        } else {
            text += letter;
            copied = true;
        }
        picture.remove_prefix(run);
    }
    return text;
}

std::string numbered(const Region& region, const char* key, const char* shortKey, int number, NameLength length) {
    // The keys count from 1: March in full is "sMonthName3".
    return region.value((length == NameLength::Full ? key : shortKey) + std::to_string(number));
}

// A day or a month.
template <class Name>
std::string numberOrName(int number, std::size_t run, Name&& name) {
    // A run of 1 or 2 is also the least number of digits, so the 5th is "5" for d and "05" for dd.
    // Runs longer than 4 give the full name too.
    return run <= 2 ? digits(number, run) : name(run == 3 ? NameLength::Short : NameLength::Full);
}

std::string timePicture(const Region& region) {
    const bool hours24 = region.value("iTime", "1") == "1";
    std::string picture = hours24 ? "H" : "h";
    // Doubles the hour letter, which makes digits() pad it. The defaults end in "HH:mm:ss", a
    // 12-hour region with them in "hh:mm:ss tt".
    if (region.value("iTLZero", "1") == "1") picture += picture;
    const std::string separator = region.value("sTime", ":");
    return picture + separator + "mm" + separator + "ss" + (hours24 ? "" : " tt");
}

}  // namespace

std::string monthName(const Region& region, int month, NameLength length) {
    return month < 0 || month > 11 ? "" : numbered(region, "sMonthName", "sAbbrevMonthName", month + 1, length);
}

std::string dayName(const Region& region, int weekday, NameLength length) {
    // The region's week begins with Monday.
    return weekday < 0 || weekday > 6
               ? ""
               : numbered(region, "sDayName", "sAbbrevDayName", weekday == 0 ? 7 : weekday, length);
}

std::string dateText(const Region& region, DateForm form, std::time_t when) {
    // Both forms fall back to the same picture when the region has none.
    return dateText(region, region.value(form == DateForm::Long ? "sLongDate" : "sShortDate", "M/d/yyyy"), when);
}

std::string dateText(const Region& region, std::string_view picture, std::time_t when) {
    std::tm date{};
    if (localtime_r(&when, &date) == nullptr) return {};
    // g is listed as a field so that it vanishes from the text; otherwise it would be copied as a
    // letter.
    return fillPicture(picture, "Mdgy", false, [&](char letter, std::size_t run) -> std::string {
        switch (letter) {
            case 'M':
                // tm_mon counts from 0, as monthName() expects it, so only the digits need the 1
                // added.
                return numberOrName(date.tm_mon + 1, run,
                                    [&](NameLength length) { return monthName(region, date.tm_mon, length); });
            case 'd':
                return numberOrName(date.tm_mday, run,
                                    [&](NameLength length) { return dayName(region, date.tm_wday, length); });
            case 'y':
                // 2007 gives "7" for y, "07" for yy and "2007" for longer runs.
                return run <= 2 ? digits((date.tm_year + 1900) % 100, run) : std::to_string(date.tm_year + 1900);
            default:
                return {};  // the era
        }
    });
}

std::string timeText(const Region& region, std::time_t when) {
    return timeText(region, timePicture(region), when);
}

std::string timeText(const Region& region, std::string_view picture, std::time_t when) {
    std::tm time{};
    if (localtime_r(&when, &time) == nullptr) return {};
    return fillPicture(picture, "Hhmst", true, [&](char letter, std::size_t run) {
        // Longer runs don't pad further: HHH writes two digits like HH.
        const std::size_t least = std::min<std::size_t>(run, 2);
        switch (letter) {
            case 'H':
                return digits(time.tm_hour, least);
            case 'h':
                return digits(time.tm_hour > 12 ? time.tm_hour - 12 : time.tm_hour, least);
            case 'm':
                return digits(time.tm_min, least);
            case 's':
                return digits(time.tm_sec, least);
            default:
                // The run length plays no part here: t and tt both write the region's whole text.
                return time.tm_hour < 12 ? region.value("s1159", "AM") : region.value("s2359", "PM");
        }
    });
}

}  // namespace support
