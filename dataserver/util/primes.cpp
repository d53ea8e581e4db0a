/*
 * Builds an ascending table of primes once, on first use, and finds the size for a hash table in
 * it by binary search, which works only while makePrimes() appends its ranges in rising order.
 */
#include "dataserver/util/primes.h"

#include <algorithm>
#include <vector>

namespace qmds {
namespace {

constexpr std::int32_t SmallPrimes[] = {61,   127,  241,  367,  487,  521,  593,  607,  853,  967,  1009,
                                        1181, 1279, 2003, 2203, 2281, 2357, 3001, 3217, 4001, 4253, 4423,
                                        5003, 5897, 6007, 7001, 8009, 9001, 9689, 9941, 10007};
constexpr std::int32_t LargestPrime = 999983;

bool isPrime(std::int32_t number) {
    for (std::int32_t divisor = 2; divisor * divisor <= number; ++divisor)
        if (number % divisor == 0) return false;
    return true;
}

std::int32_t nextPrime(std::int32_t number) {
    while (!isPrime(number)) ++number;
    return number;
}

std::vector<std::int32_t> makePrimes() {
    std::vector<std::int32_t> primes(std::begin(SmallPrimes), std::end(SmallPrimes));
    for (std::int32_t near = 11000; near <= 99000; near += 1000) primes.push_back(nextPrime(near));
    // The last start is 999413, still below LargestPrime, so the prime pushed after the loop keeps
    // the order.
    for (std::int32_t near = 99317; near < LargestPrime; near += 1024) primes.push_back(nextPrime(near));
    primes.push_back(LargestPrime);
    primes.push_back(NoSuchPrime);
    return primes;
}

}  // namespace

std::span<const std::int32_t> hashPrimes() {
    static const std::vector<std::int32_t> primes = makePrimes();
    return primes;
}

std::int32_t primeNotBelow(std::int32_t number) {
    const auto primes = hashPrimes();
    const auto found = std::lower_bound(primes.begin(), primes.end(), number);
    // 100 gives 127 and 127 gives itself; from 999984 on the answer is NoSuchPrime, even for
    // numbers above that.
    return found == primes.end() ? NoSuchPrime : *found;
}

}  // namespace qmds
