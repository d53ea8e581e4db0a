// The shared functions for errors, arrays, id lists and sign-and-magnitude integers.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "dataserver/util/primes.h"
#include "dataserver/util/qmdsut32.h"

using namespace qmds;

namespace {

constexpr std::uint16_t number(Error error) {
    return static_cast<std::uint16_t>(error);
}
constexpr std::uint16_t TooLarge = number(Error::Overflow);
constexpr std::uint16_t OutOfMemory = number(Error::OutOfMemory);
constexpr std::size_t LongestName = 31;
constexpr std::size_t LongestText = 259;

// All bits except the sign. A larger magnitude would run into the sign bit and change the number's
// sign.
constexpr std::uint64_t LargestMagnitude = ~QmeI64::SignBit;

QmeI64 signedMagnitude(std::uint64_t magnitude, bool negative) {
    return {magnitude | (negative ? QmeI64::SignBit : 0)};
}

// |number| x 10^decimals, rounded; false when it has more than 63 bits.
bool scaledMagnitude(double number, std::uint16_t decimals, std::uint64_t& magnitude) {
    const double rounded = roundedMagnitude(number, decimals);
    // Written as a negation so that NaN is refused too. The check has to precede the cast, which
    // is undefined for values that do not fit.
    if (!(rounded < 0x1p63)) return false;
    magnitude = static_cast<std::uint64_t>(rounded);
    return true;
}

}  // namespace

extern "C" {

void qmeSetError(QmeError* error, std::uint16_t number, std::uint16_t location, std::uint32_t detail,
                 const char* text) {
    error->number = number;
    error->location = location;
    error->detail = detail;
    // The new text is copied before the old one is freed, so text may point into the error itself.
    // The old pointer must be null or come from malloc, and the error owns the copy. If copying
    // fails, the text is null but number, location and detail still stand.
    char* const copy = text != nullptr ? strdup(text) : nullptr;
    std::free(error->text);
    error->text = copy;
}

void qmeSetAuthError() {}
void qmeYield() {}
bool qmeIsInterrupted() {
    return false;
}

std::uint16_t qmeMakeRetCodeFromDBretCode(QmeError* error, std::int16_t storageCode, std::uint16_t location) {
    struct Row {
        std::uint16_t result, number;
    };
    constexpr Row NotFound{2, number(Error::NotFound)};
    constexpr Row Present{3, number(Error::AlreadyPresent)};
    constexpr Row Unknown{0, number(Error::DriverFailed)};
    // Code 1 passes through and leaves the error as it was. Codes 2 and 3 return themselves with
    // an error number; any other code, 0 included, returns 0 with DriverFailed.
    if (storageCode == 1) return 1;
    const Row& row = storageCode == 2 ? NotFound : storageCode == 3 ? Present : Unknown;
    error->number = row.number;
    error->location = location;
    return row.result;
}

QmdsValue* qmdsStoreFPEError(QmdsValue* value) {
    *value = QmdsValue::absent(State::Error);
    return value;
}

std::uint16_t qmeVerifyStrings(const char* name, const char* text) {
    // Reading stops one character past the limit, so an endless string costs little: 31 characters
    // pass and 32 are refused. A null string is not checked, and the name is judged before the
    // text.
    if (name != nullptr && strnlen(name, LongestName + 1) > LongestName) return number(Error::NameTooLong);
    if (text != nullptr && strnlen(text, LongestText + 1) > LongestText) return number(Error::TextTooLong);
    return 0;
}

// The second string is returned without a look at it, so the result can be null or empty.
const char* qmeReconcileStrings(const char* first, const char* second) {
    return first != nullptr && *first != 0 ? first : second;
}

std::uint16_t qmeCreateArrayCache(QmeArrayCache* array, std::uint32_t* bytes) {
    array->count = 0;
    // Element size and increment must be set beforehand; a start size of 0 is replaced by the
    // increment.
    if (array->allocated == 0) array->allocated = array->increment;
    const std::uint32_t size = std::uint32_t{array->allocated} * array->elementSize;
    array->elements = size == 0 ? nullptr : std::malloc(size);
    // A size of 0 is reported as lack of memory too. The byte total is a running sum and grows
    // only after success.
    if (array->elements == nullptr) return OutOfMemory;
    if (bytes != nullptr) *bytes += size;
    return 0;
}

std::uint16_t qmeIncrementArrayCache(QmeArrayCache* array, std::uint32_t* bytes) {
    const std::uint32_t allocated = std::uint32_t{array->allocated} + array->increment;
    const std::uint32_t size = allocated * array->elementSize;
    // The new count is formed in 32 bits so that passing the 16-bit field is noticed: 65,000 plus
    // 1,000 is 66,000 and is refused.
    if (allocated > std::numeric_limits<std::uint16_t>::max() || size == 0) return OutOfMemory;
    // The result goes into its own variable because a failed realloc leaves the old block alive,
    // and the array must keep owning it.
    void* const elements = std::realloc(array->elements, size);
    if (elements == nullptr) return OutOfMemory;
    array->elements = elements;
    array->allocated = static_cast<std::uint16_t>(allocated);
    if (bytes != nullptr) *bytes += std::uint32_t{array->increment} * array->elementSize;
    return 0;
}

std::int32_t qmeGetPrimeGreaterThan(std::int32_t number) {
    return primeNotBelow(number);
}

void qmeReverseArray(std::uint32_t* array, std::uint16_t first, std::uint16_t last) {
    // Both indexes are inclusive, hence the + 1: first 1 and last 3 turn 5, 6, 7, 8 into 5, 8, 7,
    // 6.
    if (first < last) std::reverse(array + first, array + last + 1);
}

std::uint8_t qmeConvHex(char digit) {
    if (digit >= '0' && digit <= '9') return static_cast<std::uint8_t>(digit - '0');
    // Setting bit 0x20 makes upper case letters lower case, so 'B' becomes 'b' and gives 11. Any
    // character that is no hex digit gives 0, just like '0'.
    const char lower = static_cast<char>(digit | 0x20);
    return lower >= 'a' && lower <= 'f' ? static_cast<std::uint8_t>(lower - 'a' + 10) : 0;
}

// Sorts both of the caller's lists in place. The result is ended by a 0 and is the caller's to
// release with free; without common ids it stays null with count 0, which is no error.
std::uint16_t qmeIntersectQMDSIdLists(std::uint32_t* a, std::uint32_t countA, std::uint32_t* b, std::uint32_t countB,
                                      std::uint32_t** result, std::uint32_t* count) {
    *result = nullptr;
    *count = 0;
    if (a == nullptr || b == nullptr || countA == 0 || countB == 0) return 0;
    std::sort(a, a + countA);
    std::sort(b, b + countB);
    // One place more than the shorter list, for the closing 0.
    const std::size_t room = std::size_t{std::min(countA, countB)} + 1;
    auto* const ids = static_cast<std::uint32_t*>(std::malloc(room * sizeof(std::uint32_t)));
    if (ids == nullptr) return OutOfMemory;
    // Ids repeated in both lists come out of the intersection repeated, so they are reduced here:
    // 7, 3, 3 and 3, 9, 3 share 3, 3, which is stored as 3, 0 with count 1.
    std::uint32_t* const end = std::unique(ids, std::set_intersection(a, a + countA, b, b + countB, ids));
    if (end == ids) {
        std::free(ids);
        return 0;
    }
    *end = 0;
    *result = ids;
    *count = static_cast<std::uint32_t>(end - ids);
    return 0;
}

bool qmeI64isZero(const QmeI64* number) {
    // Looks at the magnitude alone, since a zero may carry the sign bit, for instance after 0
    // times a negative factor.
    return number->magnitude() == 0;
}
bool qmeI64isI32(const QmeI64* number) {
    // The limit holds for both signs, so -2,147,483,648 does not count as 32-bit here.
    return number->magnitude() <= std::numeric_limits<std::int32_t>::max();
}
void qmeI32ToI64(QmeI64* out, std::int32_t number) {
    *out = QmeI64::of(number);
}

void qmeI64ToI32(std::int32_t* out, const QmeI64* number) {
    const QmeI64 value = *number;  // `out` may be its storage
    // Keeps the low 31 bits and drops the rest, so 2,147,483,648 would become 0. Ask qmeI64isI32
    // first.
    const auto low = static_cast<std::int32_t>(value.bits & std::numeric_limits<std::int32_t>::max());
    *out = (value.bits & QmeI64::SignBit) != 0 ? -low : low;
}

long double qmeFactor(std::uint16_t decimals) {
    constexpr long double Rest[] = {1, 10, 100};
    long double factor = Rest[decimals % 3];
    // Builds the power of ten in steps of 1000: for 7 decimals, 10 x 1000 x 1000. Once the factor
    // is infinite, further steps are pointless and the loop ends.
    for (unsigned thousands = decimals / 3; thousands > 0 && std::isfinite(factor); --thousands) factor *= 1000;
    return factor;
}

void qmeI64ToFlt(double* out, const QmeI64* number, std::uint16_t decimals) {
    const auto magnitude = static_cast<long double>(number->magnitude());
    // 12345 with 2 decimals becomes 123.45. The division is done in long double and narrowed once
    // at the end.
    const auto size = static_cast<double>(magnitude / qmeFactor(decimals));
    *out = number->negative() ? -size : size;
}

std::uint16_t qmeFltToI64(QmeI64* out, double number, std::uint16_t decimals) {
    std::uint64_t magnitude = 0;
    if (!scaledMagnitude(number, decimals, magnitude)) return TooLarge;
    *out = signedMagnitude(magnitude, number < 0);
    return 0;
}

std::uint16_t qmeFltToIxx(void* out, std::uint16_t* type, double number, std::uint16_t decimals) {
    std::uint64_t magnitude = 0;
    if (!scaledMagnitude(number, decimals, magnitude)) return TooLarge;
    // Picks the narrowest type. Callers must offer room for 8 bytes and read type to learn whether
    // 4 or 8 were written.
    if (magnitude <= std::numeric_limits<std::int32_t>::max()) {
        const auto small = static_cast<std::int32_t>(magnitude);
        const std::int32_t value = number < 0 ? -small : small;
        std::memcpy(out, &value, sizeof value);
        *type = static_cast<std::uint16_t>(ValueType::Int32);
    } else {
        const QmeI64 value = signedMagnitude(magnitude, number < 0);
        std::memcpy(out, &value, sizeof value);
        *type = static_cast<std::uint16_t>(ValueType::Sint64);
    }
    return 0;
}

std::uint16_t qmeI64ShortAddition(QmeI64* out, const QmeI64* number, std::int16_t addend) {
    std::int64_t sum = 0;
    // The smallest 64-bit integer is refused as well, because its magnitude of 2^63 does not fit
    // into 63 bits.
    if (__builtin_add_overflow(number->toInteger(), std::int64_t{addend}, &sum) ||
        sum == std::numeric_limits<std::int64_t>::min())
        return TooLarge;
    *out = QmeI64::of(sum);
    return 0;
}

std::uint16_t qmeI64ShortMultiplication(QmeI64* out, const QmeI64* number, std::int16_t factor) {
    std::uint64_t product = 0;
    // Widened to int first, so that -32,768 has a positive counterpart.
    const auto size = static_cast<std::uint64_t>(std::abs(int{factor}));
    // A product can fit into 64 bits and still reach the sign bit, hence the second test.
    if (__builtin_mul_overflow(number->magnitude(), size, &product) || product > LargestMagnitude) return TooLarge;
    *out = signedMagnitude(product, number->negative() != (factor < 0));
    return 0;
}

// The divisor must not be 0. Magnitudes are divided, so the quotient is cut toward zero and the
// remainder is not negative: -7 by 2 gives -3 and remainder 1.
std::int16_t qmeI64ShortDivision(QmeI64* out, const QmeI64* number, std::int16_t divisor, std::int16_t* remainder) {
    const std::uint64_t magnitude = number->magnitude();
    const auto size = static_cast<std::uint64_t>(std::abs(int{divisor}));
    const auto rest = static_cast<std::int16_t>(magnitude % size);
    *out = signedMagnitude(magnitude / size, number->negative() != (divisor < 0));
    if (remainder != nullptr) *remainder = rest;
    return rest;
}

// Moves an integer to another count of decimals; other types are left alone with result 0. At most
// one of the two loops runs, and on TooLarge the value is unchanged because it is written only at
// the end.
std::uint16_t qmeAdjustDecimals(QmdsValue* value, std::uint16_t decimals, bool rounding, bool toFloat) {
    if (value->type != ValueType::Int32 && value->type != ValueType::Sint64) return 0;
    bool isSmall = value->type == ValueType::Int32;
    const std::int64_t before = isSmall ? value->asInt32() : value->asSint64().toInteger();
    std::int64_t number = before;
    std::int64_t dropped = 0;
    for (unsigned i = decimals; i < value->decimals; ++i) {
        dropped = number % 10;
        number /= 10;
    }
    // The last digit dropped decides, rounding halves away from zero. From 2 decimals to 1, -125
    // leaves -12 with -5 dropped and becomes -13.
    if (rounding && std::abs(dropped) >= 5) number += dropped < 0 ? -1 : 1;
    // Zero needs no scaling and cannot overflow, so it simply takes on the new decimals.
    for (unsigned i = value->decimals; i < decimals && number != 0; ++i) {
        constexpr std::int64_t LargestSmall = std::numeric_limits<std::int32_t>::max() / 10;
        if (isSmall && std::abs(number) > LargestSmall) {
            // Starts again from the untouched number and its old decimals, not from the partly
            // scaled one. This applies only to values that came in as Int32; a Sint64 goes on to
            // the overflow check.
            if (toFloat) {
                *value = {value->state, value->flags, ValueType::Float64, 0,
                          std::bit_cast<std::uint64_t>(static_cast<double>(before / qmeFactor(value->decimals)))};
                return 0;
            }
            isSmall = false;
        }
        if (__builtin_mul_overflow(number, std::int64_t{10}, &number) ||
            number == std::numeric_limits<std::int64_t>::min())
            return TooLarge;
    }
    value->decimals = decimals;
    value->type = isSmall ? ValueType::Int32 : ValueType::Sint64;
    // The cast to 32 bits keeps the upper half of bits 0 for negative numbers, where sign
    // extension would fill it with ones.
    value->bits = isSmall ? static_cast<std::uint32_t>(number) : QmeI64::of(number).bits;
    return 0;
}

}  // extern "C"
