// Ten million sales over five years, in order of date: the same rows in every run, made from their numbers, so that
// they take no memory and may be read from any place by many threads.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <ranges>
#include <string>

#include "platform/result.h"

namespace bench {

constexpr std::size_t allRows = 10'000'000;
constexpr std::chrono::sys_days firstDay = std::chrono::January / 1 / 2021;
constexpr unsigned days = 1826, products = 1000, lines = 10, stores = 200, regions = 10, channels = 5;

// Ids count from 0.
struct Row {
    std::uint16_t day;  // since firstDay
    std::uint16_t product;
    std::uint8_t store;
    std::uint8_t channel;
    std::uint8_t quantity;  // 1 to 20
    std::int32_t cents;     // revenue

    std::chrono::year_month_day date() const { return firstDay + std::chrono::days(day); }
    unsigned line() const { return product / (products / lines); }
    unsigned region() const { return store / (stores / regions); }
    double revenue() const { return cents / 100.0; }
};

// Well-mixed bits of a number.
constexpr std::uint64_t mix(std::uint64_t x) {
    x += 0x9e3779b97f4a7c15;
    x = (x ^ (x >> 30)) * 0xbf58476d1ce4e5b9;
    x = (x ^ (x >> 27)) * 0x94d049bb133111eb;
    return x ^ (x >> 31);
}

constexpr Row row(std::size_t number, std::size_t count = allRows) {
    std::uint64_t bits = mix(number);
    // Takes a number below `limit` off the bits.
    auto draw = [&bits](unsigned limit) {
        auto drawn = static_cast<unsigned>(bits % limit);
        bits /= limit;
        return drawn;
    };
    Row row = {};
    row.day = static_cast<std::uint16_t>(number * days / count);
    row.product = static_cast<std::uint16_t>(draw(products));
    row.store = static_cast<std::uint8_t>(draw(stores));
    row.channel = static_cast<std::uint8_t>(draw(channels));
    row.quantity = static_cast<std::uint8_t>(draw(20) + 1);
    // Every product has its price, from 0.99 to 500.98; the last digits of a sale come from its discount.
    auto price = static_cast<std::int64_t>(99 + mix(row.product) % 50'000);
    row.cents = static_cast<std::int32_t>(price * row.quantity * (100 - draw(4) * 5) / 100);
    return row;
}

// The first `count` rows of a run of that length, as a random-access range.
inline auto rows(std::size_t count = allRows) {
    return std::views::iota(std::size_t{0}, count) |
           std::views::transform([count](std::size_t number) { return row(number, count); });
}

// Names as the CSV file has them: "P0001" to "P1000", "L01", "S001", "R01", "C1".
std::string productName(unsigned product);
std::string lineName(unsigned line);
std::string storeName(unsigned store);
std::string regionName(unsigned region);
std::string channelName(unsigned channel);

// Writes date,line,product,region,store,channel,quantity,revenue with a heading.
platform::Result<void> writeCsv(const std::string& path, std::size_t count = allRows);

}  // namespace bench
