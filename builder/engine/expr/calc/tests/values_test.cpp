/*
 * Checks the reading, scaling and writing of numbers and the reading of dates against tables of
 * inputs and expected results. The tables for the readers hold both outputs, the value and the
 * status or error flag, because a failed read must give 0 as well as report the failure. The last
 * test has no table: it feeds random bytes to the two text readers and checks only the rule that
 * ties their outputs together.
 */
#include "builder/engine/expr/calc/values.h"

#include <gtest/gtest.h>

#include <random>

namespace calc {
namespace {

// The value is compared exactly, without a tolerance, and is 0 in the rows that are Null or fail.
struct NumberCase {
    std::string_view text;
    int scale;
    NumberSeparators separators;
    Status status;
    double value;
};

TEST(Values, ReadNumbers) {
    constexpr NumberSeparators Plain, German{'.', ','}, English{',', '.'}, French{' ', ','}, Swiss{'\'', '.'};
    // The limit of 254 applies to what is left after blanks are stripped, so 254 digits are read,
    // 255 are an error, and 300 blanks are Null rather than too long.
    const std::string blanks(300, ' '), longest(254, '1'), tooLong(255, '1');
    // 9007199254740993 is above 2^53, so the slower reader gets it and rounds it to the even
    // neighbour. "47,90" with English separators has two digits behind its last thousands sign and
    // fails instead of becoming 4790. "1.5E3" with scale 2 turns into 1.5E5 before it is
    // converted, and "0E999" is 0 however large its exponent is.
    for (const auto& [text, scale, separators, status, value] : std::initializer_list<NumberCase>{
             {"0", 0, Plain, Status::Ok, 0},
             {"-12.75", 0, Plain, Status::Ok, -12.75},
             {"+12", 0, Plain, Status::Ok, 12},
             {".5", 0, Plain, Status::Ok, .5},
             {"5.", 0, Plain, Status::Ok, 5},
             {"0.1", 0, Plain, Status::Ok, .1},
             {"12345678901234567890", 0, Plain, Status::Ok, 12345678901234567890.},
             {"9007199254740993", 0, Plain, Status::Ok, 9007199254740992.},
             {"1.234,5", 0, German, Status::Ok, 1234.5},
             {"1,234,567.5", 0, English, Status::Ok, 1234567.5},
             {"10,5", 0, {',', ','}, Status::Ok, 10.5},
             {"1.234.567", 0, German, Status::Ok, 1234567},
             {"-1,234", 0, English, Status::Ok, -1234},
             {"47,90", 0, English, Status::Error, 0},
             {"1,2345", 0, English, Status::Error, 0},
             {",123", 0, English, Status::Error, 0},
             {"1.23,456", 0, English, Status::Error, 0},
             {"0.125", 0, German, Status::Error, 0},
             {"1234.500", 0, German, Status::Error, 0},
             {"0,125", 0, English, Status::Error, 0},
             {"-1.234,5", 0, German, Status::Ok, -1234.5},
             {"12,34,567.5", 0, English, Status::Ok, 1234567.5},
             {"1,2,345", 0, English, Status::Error, 0},
             {"12,34", 0, English, Status::Error, 0},
             {"1.234", 0, {'\0', ','}, Status::Error, 0},
             {"1 234 567,5", 0, French, Status::Ok, 1234567.5},
             {"1\u202F234\u00A0567,5\u00A0", 0, French, Status::Ok, 1234567.5},
             {"1\u00A0234", 0, German, Status::Error, 0},
             {"1'234.5", 0, Swiss, Status::Ok, 1234.5},
             {"1\u2019234.5", 0, Swiss, Status::Ok, 1234.5},
             {"  12-", 0, Plain, Status::Ok, -12},
             {"12- ", 1, Plain, Status::Ok, -120},
             {"1.5E3", 2, Plain, Status::Ok, 150000},
             {"1.5d+3", 0, Plain, Status::Ok, 1500},
             {"15", -1, Plain, Status::Ok, 1.5},
             {"0E999", 1, Plain, Status::Ok, 0},
             {longest, 0, Plain, Status::Ok, 1.1111111111111111e253},
             {"", 0, Plain, Status::Null, 0},
             {blanks, 0, Plain, Status::Null, 0},
             {"-12-", 0, Plain, Status::Error, 0},
             {"-+12", 0, Plain, Status::Error, 0},
             {"12 x", 0, Plain, Status::Error, 0},
             {"12 -", 0, Plain, Status::Error, 0},
             {"1 2", 0, Plain, Status::Error, 0},
             {"1.2.3", 0, Plain, Status::Error, 0},
             {"-", 0, Plain, Status::Error, 0},
             {".", 0, Plain, Status::Error, 0},
             {"E5", 0, Plain, Status::Error, 0},
             {"1E", 1, Plain, Status::Error, 0},
             {"1E+-5", 1, Plain, Status::Error, 0},
             {"1E2147483647", 1, Plain, Status::Error, 0},
             {"1E999", 0, Plain, Status::Error, 0},
             {"1E-999", 0, Plain, Status::Error, 0},
             {"inf", 0, Plain, Status::Error, 0},
             {"-nan", 0, Plain, Status::Error, 0},
             {"0x10", 0, Plain, Status::Error, 0},
             {"\xA0"
              "1",
              0, Plain, Status::Error, 0},
             {tooLong, 0, Plain, Status::Error, 0},
         }) {
        Status found{};
        EXPECT_EQ(ParseSourceNumber(text, scale, found, separators), value) << text << " scale " << scale;
        EXPECT_EQ(found, status) << text;
    }
}

TEST(Values, ScaleNumbers) {
    Status status{};
    // Division gives the double nearest to 0.7, which 7 * 0.1 would miss by one step.
    EXPECT_EQ(ScaleDouble(7, -1, status), .7);
    EXPECT_EQ(ScaleDouble(-1.5, 16, status), -1.5e16);
    EXPECT_EQ(status, Status::Ok);
    // Three different failures: 1e310 is infinite, 1e-316 is below the normal doubles, and 17 is
    // no allowed scale although 1e17 itself would fit.
    EXPECT_EQ(ScaleDouble(1e300, 10, status), 0);
    EXPECT_EQ(status, Status::Error);
    EXPECT_EQ(ScaleDouble(1e-300, -16, status), 0);
    EXPECT_EQ(status, Status::Error);
    EXPECT_EQ(ScaleDouble(1, 17, status), 0);
    EXPECT_EQ(status, Status::Error);

    struct Case {
        std::int32_t value;
        int scale;
        Status status;
        std::int32_t scaled;
    };
    // 214748364 * 10 still fits below 2147483647, 214748365 * 10 does not. A negative scale cuts
    // towards zero, so -1999 / 1000 is -1. Zero can take scale 12 but not 17, as the range of
    // scales is checked before the value.
    for (const auto& [value, scale, expected, scaled] : std::initializer_list<Case>{
             {214748364, 1, Status::Ok, 2147483640},
             {214748365, 1, Status::Error, 0},
             {-2, 9, Status::Ok, -2000000000},
             {-1999, -3, Status::Ok, -1},
             {7, -10, Status::Ok, 0},
             {0, 12, Status::Ok, 0},
             {5, 12, Status::Error, 0},
             {0, 17, Status::Error, 0},
         }) {
        EXPECT_EQ(ScaleLong(value, scale, status), scaled) << value << " scale " << scale;
        EXPECT_EQ(status, expected) << value << " scale " << scale;
    }
}

TEST(Values, WriteNumbers) {
    EXPECT_EQ(numberText(100), "100");
    EXPECT_EQ(numberText(.5), "0.5");
    EXPECT_EQ(numberText(-1234.5678901), "-1234.56789");
    // Written as -0.000000, trimmed to -0, and only then without its sign. The next value has a
    // minus and 101 digits, because 1e100 is not yet above the limit for the form with an
    // exponent.
    EXPECT_EQ(numberText(-1e-9), "0");
    EXPECT_EQ(numberText(-1e100).size(), 102u);
    Status status{};
    // Above 1e100 the text has up to 100 significant digits, far more than the 17 a double needs
    // to come back unchanged.
    EXPECT_EQ(ParseSourceNumber(numberText(-3.25e200), 0, status), -3.25e200);
}

TEST(Values, ReadDates) {
    struct Case {
        std::string_view text, order;
        std::uint32_t date;
        bool error;
    };
    // With a century break of 20, year 05 is 2005 and 99 is 1999, while 0001 is written with its
    // century and stays year 1. Eight digits that form a real date are read as year, month and day
    // whatever the order, so "20040305" passes with DMY. 19990230 is no error here: the calendar
    // is left to IsInvalidDate. Zeros alone are date 0 without an error, but an empty text is one.
    for (const auto& [text, order, date, error] : std::initializer_list<Case>{
             {"31/12/99", "DMY", 19991231, false},
             {"0001-01-01", "YMD", 10101, false},
             {"00010101", "YMD", 10101, false},
             {"1-1-1", "YMD", 20010101, false},
             {"1/2/05", "DMY", 20050201, false},
             {"20040305", "DMY", 20040305, false},
             {"2004-3-5 ", "YMD", 20040305, false},
             {"311299", "DMY", 19991231, false},
             {"31 1299", "DMY", 19991231, false},
             {"5mar2004", "DMY", 20040305, false},
             {"19990230", "YMD", 19990230, false},
             {"199912", "YM ", 19991201, false},
             {"DEC 2003", "MY ", 20031201, false},
             {"December 2003", "MY ", 20031201, false},
             {"122003", "MY ", 20031201, false},
             {"2003", "Y  ", 20030101, false},
             {"000000", "YMD", 0, false},
             {"0002003", "Y  ", 20030101, false},
             {"", "YMD", 0, true},
             {"--", "YMD", 0, true},
             {"DEC", "YM ", 0, true},
             {"Foo 2003", "MY ", 0, true},
             {"DEC 2003", "Y  ", 0, true},
             {"2003 12 01", "YM ", 0, true},
             {"2003 12 01 05", "YMD", 0, true},
             {"2004-03-05 23:59", "YMD", 20040305, false},
             {"2004-03-05T07:00:00.125+01:00", "YMD", 20040305, false},
             {"5.3.2004  7:05:00", "DMY", 20040305, false},
             {"3/5/2004 12:00:00 AM", "MDY", 20040305, false},
             {"2004-03-05 a:30", "YMD", 0, true},
             {"2004-03-05 12:3x", "YMD", 0, true},
             {"2003 123 01", "YMD", 0, true},
             {"12003", "Y  ", 0, true},
         }) {
        // Starts as the opposite of the expected flag, so a reader that leaves it alone fails the
        // row.
        bool wrong = !error;
        EXPECT_EQ(ParseDateText(text, order, 20, wrong), date) << text << ' ' << order;
        EXPECT_EQ(wrong, error) << text << ' ' << order;
    }
    // 2000 is a leap year as a multiple of 400, 1900 is none as a multiple of 100 only.
    EXPECT_TRUE(IsInvalidDate(19990229));
    EXPECT_FALSE(IsInvalidDate(20000229));
    EXPECT_TRUE(IsInvalidDate(19000229));
}

TEST(Values, ReadDateColumns) {
    struct Case {
        std::uint32_t number;
        std::string_view text;
        DateInput format;
        std::uint32_t date;
        Status status;
        Outcome error;
    };
    using enum MessageId;
    // With Predefined, a number other than 0 decides, and 199912 becomes the first of December;
    // with number 0 the length of the text picks the order, so "03-12" is year and month. The Dmy
    // rows carry the number 5 to show that only the text counts there.
    for (const auto& [number, text, format, date, status, error] : std::initializer_list<Case>{
             {199912, "199912", DateInput::Predefined, 19991201, Status::Ok, None},
             {991231, "991231", DateInput::None, 991231, Status::Ok, None},
             {20031201, "", DateInput::Predefined, 20031201, Status::Ok, None},
             {0, "2003-12-24", DateInput::Predefined, 20031224, Status::Ok, None},
             {0, "03-12", DateInput::Predefined, 20031201, Status::Ok, None},
             {0, "   ", DateInput::Predefined, 0, Status::Null, None},
             {5, "24.12.2003", DateInput::Dmy, 20031224, Status::Ok, None},
             {5, "soon", DateInput::Dmy, 0, Status::Error, DateInvalid},
             {5, "2003", DateInput(8), 0, Status::Error, InternalError},
         }) {
        Status found{};
        Outcome message;
        EXPECT_EQ(GetSlotDate([&] { return number; }, [&] { return text; }, format, message, found), date) << text;
        EXPECT_EQ(found, status) << text;
        EXPECT_EQ(message, error) << text;
    }
}

TEST(Values, TakeAnyBytes) {
    // The fixed seed gives the same texts in every run, so a failure can be repeated.
    std::mt19937 random(1);
    // Characters that get far into the readers; the last byte begins a two-byte character that
    // what follows seldom completes.
    constexpr std::string_view Likely = "0123456789+-.,eEdD /JanDEC\xC3";
    constexpr std::string_view Orders[]{"YMD", "DMY", "MDY", "YM ", "MY ", "Y  "};
    for (int i = 0; i < 20000; ++i) {
        std::string text(random() % 40, ' ');
        for (char& c : text) c = random() % 8 ? Likely[random() % Likely.size()] : static_cast<char>(random());
        Status status{};
        bool error = false;
        // The remainder runs from 0 to 32, so the scales cover the whole allowed range from -16 to
        // 16.
        const double number = ParseSourceNumber(text, static_cast<int>(random() % 33) - 16, status, {',', '.'});
        const std::uint32_t date = ParseDateText(text, Orders[random() % 6], 20, error);
        // A result other than 0 must come with success. The reverse is not asked, as "0" is a good
        // number.
        EXPECT_TRUE(number == 0 || status == Status::Ok) << text;
        EXPECT_TRUE(date == 0 || !error) << text;
    }
}

}  // namespace
}  // namespace calc
