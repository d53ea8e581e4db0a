/*
 * Writes the converter's lines into the log, each led by an id of the process. The id is made at
 * the first line, from a random number, the host, the process, the thread and the time, and stays
 * the same until the process ends.
 */
#include "converter/reportlog.h"

#include <sodium.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <climits>
#include <random>

#include "platform/log/log.h"

namespace converter {

namespace {

std::string inBase36(std::uint64_t number) {
    std::string digits;
    // Takes the last digit first and puts each next one in front: 71 gives z, then 1, so "1z". The
    // test stands at the end so that 0 gives "0".
    do digits.insert(digits.begin(), "0123456789abcdefghijklmnopqrstuvwxyz"[number % 36]);
    while ((number /= 36) != 0);
    return digits;
}

// Tells this process from all others that write into the same log, on any machine.
std::string makeId() {
    std::array<char, HOST_NAME_MAX + 1> host{};
    // One byte less than there is, so that the last stays zero even if the name is cut.
    gethostname(host.data(), host.size() - 1);
    std::random_device random;
    const std::string plain = std::to_string(std::uniform_int_distribution(1, 65535)(random)) + host.data();
    // The length that sodium gives counts the ending zero, which the string must hold until it is
    // taken off below.
    std::string encoded(sodium_base64_encoded_len(plain.size(), sodium_base64_VARIANT_ORIGINAL), '\0');
    sodium_bin2base64(encoded.data(), encoded.size(), reinterpret_cast<const unsigned char*>(plain.data()),
                      plain.size(), sodium_base64_VARIANT_ORIGINAL);
    encoded.pop_back();  // the ending zero
    std::ranges::replace(encoded, '+', '_');
    std::ranges::replace(encoded, '/', '~');
    using namespace std::chrono;
    const auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
    // Seconds and the remaining milliseconds are written apart and without padding: 1500036 gives
    // "15o" and "10".
    return encoded + std::to_string(getpid()) + std::to_string(gettid()) +
           inBase36(static_cast<std::uint64_t>(now / 1000)) + inBase36(static_cast<std::uint64_t>(now % 1000));
}

}  // namespace

void logReport(const std::string& text) {
    static const std::string id = makeId();
    static const platform::Logger logger("Report Processor");
    logger.write(1, "%1\tREPORT\t%2", {id, text});
}

}  // namespace converter
