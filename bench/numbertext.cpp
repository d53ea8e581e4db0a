// A million numbers as a report writes them, with separators and sign, against their plain digits.
#include <array>
#include <charconv>
#include <random>

#include "bench/measure.h"
#include "client/support/numberstyle.h"

int main() {
    std::mt19937 random(3);
    std::vector<double> values(1'000'000);
    for (double& value : values) value = (static_cast<double>(random()) - 2e9) / 100;

    std::size_t size = 0;  // keeps the work from being left out
    const support::NumberStyle style(support::Region::none(), {.digits = 2}, support::GroupDigits);
    const auto styled = [&] {
        for (const double value : values) size += style.text(value).size();
    };
    const auto plain = [&] {
        std::array<char, 64> text{};
        for (const double value : values)
            size += static_cast<std::size_t>(
                std::to_chars(text.data(), text.data() + text.size(), value, std::chars_format::fixed, 2).ptr -
                text.data());
    };
    const auto [time, plainTime] = bench::medianSecondsOfBoth(styled, plain);
    bench::printRatio("number style", time, "std::to_chars", plainTime);
    return size == 0;
}
