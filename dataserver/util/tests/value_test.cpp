/*
 * Checks the 64-bit numbers made of a sign bit and a magnitude, the decimals of values, and some
 * helpers called through plain functions. The arithmetic functions write their result through a
 * pointer and return a status, 0 for success and TooLarge when the result doesn't fit, so a result
 * is worth reading only after a 0. Short division is different and returns the remainder.
 */
#include "dataserver/util/value.h"

#include <gtest/gtest.h>

#include <cmath>

#include "dataserver/util/qmdsut32.h"

namespace qmds {
namespace {

constexpr std::uint16_t TooLarge = 42;
// With one bit for the sign, 63 are left for the magnitude. The range is therefore the same on
// both sides, and -Largest - 1 is too large although an std::int64_t could hold it.
constexpr std::int64_t Largest = std::numeric_limits<std::int64_t>::max();

TEST(SignedMagnitude, RoundsAsTheNumberIsWritten) {
    struct Case {
        double number;
        std::uint16_t decimals;
        std::int64_t expected;
    };
    // The double nearest to 1.005 lies a little below it, yet the result must be 101, as the
    // written number suggests. Halves go away from zero, so -2.5 gives -3. 4503599627370497 is
    // 2^52 + 1: adding 0.5 to it as a double would already round to the next integer.
    for (const Case& one : {Case{1.005, 2, 101},
                            {-2.5, 0, -3},
                            {2.4999, 0, 2},
                            {0.285, 2, 29},
                            {1e15 + 0.5, 0, 1000000000000001},
                            {4503599627370497.0, 0, 4503599627370497},
                            {9.2e18, 0, 9200000000000000000}}) {
        QmeI64 result;
        EXPECT_EQ(qmeFltToI64(&result, one.number, one.decimals), 0) << one.number;
        EXPECT_EQ(result.toInteger(), one.expected) << one.number;
    }
    QmeI64 result;
    // The limit is 2^63, about 9.22e18, so 9.2e18 above still fits and 9.3e18 doesn't. NaN has to
    // be caught as well, since no comparison with a limit holds for it.
    for (const double number : {9.3e18, -1e300, std::nan("")}) EXPECT_EQ(qmeFltToI64(&result, number, 0), TooLarge);
}

TEST(SignedMagnitude, ConvertsToTheSmallestType) {
    QmdsValue value = QmdsValue::absent(State::Number);
    std::uint16_t type = 0;
    std::uint64_t bits = 0;
    EXPECT_EQ(qmeFltToIxx(&bits, &type, -2e9, 0), 0);
    EXPECT_EQ(type, 1);
    // An INT32 result lies in the low 32 bits, so it is read by cutting bits down; -3e9 doesn't
    // fit there and comes back as sign and magnitude with type 2.
    EXPECT_EQ(static_cast<std::int32_t>(bits), -2000000000);
    EXPECT_EQ(qmeFltToIxx(&bits, &type, -3e9, 0), 0);
    EXPECT_EQ(type, 2);
    EXPECT_EQ(QmeI64{bits}.toInteger(), -3000000000);

    // A set sign bit over a magnitude of 0 is a second form of zero, so comparing all bits with 0
    // would miss it.
    const QmeI64 negativeZero{QmeI64::SignBit};
    EXPECT_TRUE(qmeI64isZero(&negativeZero));
    const QmeI64 outside = QmeI64::of(std::int64_t{1} << 31);
    EXPECT_FALSE(qmeI64isI32(&outside));
    std::int32_t small = 0;
    const QmeI64 five = QmeI64::of(-5);
    qmeI64ToI32(&small, &five);
    EXPECT_EQ(small, -5);
    double real = 0;
    qmeI64ToFlt(&real, &five, 1);
    EXPECT_EQ(real, -0.5);
    EXPECT_EQ(value.state, State::Number);
}

TEST(SignedMagnitude, ComputesWithSigns) {
    struct Case {
        std::uint16_t (*function)(QmeI64*, const QmeI64*, std::int16_t);
        std::int64_t number;
        std::int16_t operand;
        std::int64_t expected;  // Largest + 0 operand: too large
        std::uint16_t status = 0;
    };
    // 2^62 * 2 is 2^63, just one more than Largest.
    const Case cases[] = {
        {qmeI64ShortAddition, -3, 5, 2},
        {qmeI64ShortAddition, -3, -300, -303},
        {qmeI64ShortAddition, Largest, 1, 0, TooLarge},
        {qmeI64ShortAddition, -Largest, -1, 0, TooLarge},
        {qmeI64ShortMultiplication, -1234, 10, -12340},
        {qmeI64ShortMultiplication, 1234, -10, -12340},
        {qmeI64ShortMultiplication, std::int64_t{1} << 62, 2, 0, TooLarge},
    };
    for (const Case& one : cases) {
        QmeI64 result;
        const QmeI64 number = QmeI64::of(one.number);
        EXPECT_EQ(one.function(&result, &number, one.operand), one.status) << one.number << ' ' << one.operand;
        if (one.status == 0) {
            EXPECT_EQ(result.toInteger(), one.expected) << one.number << ' ' << one.operand;
        }
    }
    QmeI64 quotient;
    const QmeI64 number = QmeI64::of(-1234);
    std::int16_t remainder = 0;
    // -1234 / 10 is cut towards zero to -123, and the 4 comes back without the sign.
    EXPECT_EQ(qmeI64ShortDivision(&quotient, &number, 10, &remainder), 4);
    EXPECT_EQ(quotient.toInteger(), -123);
}

TEST(Decimals, AreAdjusted) {
    const auto sint64 = [](std::int64_t number, std::uint16_t decimals) {
        return QmdsValue{State::Number, 0, ValueType::Sint64, decimals, QmeI64::of(number).bits};
    };
    struct Case {
        QmdsValue value;
        std::uint16_t decimals;
        bool rounding, toFloat;
        QmdsValue expected;
    };
    // Rounding looks at the whole remainder at once: 1.449 to 1 decimal is 1.4, whereas digit by
    // digit it would go over 1.45 to 1.5. More decimals multiply the integer: 2147483640 still
    // fits an INT32, 2147483650 needs a Sint64, or a FLOAT64 if toFloat asks for it. A FLOAT64 is
    // left as it is.
    const Case cases[] = {
        {QmdsValue::int32(-1255, 2), 1, true, false, QmdsValue::int32(-126, 1)},
        {QmdsValue::int32(-1255, 2), 1, false, false, QmdsValue::int32(-125, 1)},
        {QmdsValue::int32(1449, 3), 1, true, false, QmdsValue::int32(14, 1)},
        {QmdsValue::int32(214748364), 1, false, false, QmdsValue::int32(2147483640, 1)},
        {QmdsValue::int32(214748365), 1, false, false, sint64(2147483650, 1)},
        {QmdsValue::int32(2147483650 / 10 + 1, 1), 3, false, true, QmdsValue::float64(21474836.6)},
        {sint64(-99995, 2), 0, true, false, sint64(-1000, 0)},
        {QmdsValue::float64(1.25), 1, true, false, QmdsValue::float64(1.25)},
    };
    for (const Case& one : cases) {
        QmdsValue value = one.value;
        EXPECT_EQ(qmeAdjustDecimals(&value, one.decimals, one.rounding, one.toFloat), 0);
        // Comparing the bytes also covers type, decimals and flags, which a comparison by value
        // would let pass.
        EXPECT_EQ(std::memcmp(&value, &one.expected, sizeof value), 0)
            << "case " << &one - cases << ": " << std::int64_t{QmeI64{value.bits}.toInteger()};
    }
    // Ten times a fifth of Largest is about twice Largest, and with toFloat off there is no wider
    // type to turn to.
    QmdsValue large = sint64(Largest / 5, 0);
    EXPECT_EQ(qmeAdjustDecimals(&large, 1, false, false), TooLarge);
}

TEST(Helpers, AnswerAsTheirCallersExpect) {
    std::uint32_t a[] = {3, 1, 3};
    std::uint32_t b[] = {3, 2};
    std::uint32_t* both = nullptr;
    std::uint32_t count = 0;
    // The 3 that stands twice in a is listed once. The result has a 0 behind its last id and
    // belongs to the caller, who releases it with free.
    EXPECT_EQ(qmeIntersectQMDSIdLists(a, 3, b, 2, &both, &count), 0);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(both[0], 3u);
    EXPECT_EQ(both[1], 0u);
    std::free(both);

    // The longest texts allowed have 31 and 259 characters. One more in both gives 67, while a
    // null name is accepted, so that only the second text is reported, with 65.
    EXPECT_EQ(qmeVerifyStrings(std::string(31, 'n').c_str(), std::string(259, 't').c_str()), 0);
    EXPECT_EQ(qmeVerifyStrings(std::string(32, 'n').c_str(), std::string(260, 't').c_str()), 67);
    EXPECT_EQ(qmeVerifyStrings(nullptr, std::string(260, 't').c_str()), 65);

    QmeError error{};
    qmeSetError(&error, 59, 203, 7, "old");
    // Setting an error without a text must clear the old one, or the new number would appear with
    // the wrong words.
    qmeSetError(&error, 36, 208, 0, nullptr);
    EXPECT_EQ(error.text, nullptr);
    EXPECT_EQ(qmeMakeRetCodeFromDBretCode(&error, 9, 240), 0);
    EXPECT_EQ(error.number, 101);

    // A number that is itself in the series is returned as it is, 61 for 61, and the steps are
    // wide: 62 already leads to 127.
    for (const auto& [number, prime] : {std::pair{-5, 61}, {61, 61}, {62, 127}, {17020, 18013}, {999984, 134217727}})
        EXPECT_EQ(qmeGetPrimeGreaterThan(number), prime) << number;
    // Anything that isn't a hex digit gives 0, the same as '0', so a caller can't tell the two
    // apart. '\xE4' is negative where char is signed.
    for (const auto& [digit, value] : {std::pair{'7', 7}, {'b', 11}, {'F', 15}, {'g', 0}, {'\xE4', 0}})
        EXPECT_EQ(qmeConvHex(digit), value) << digit;
}

}  // namespace
}  // namespace qmds
