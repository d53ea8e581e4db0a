/*
 * Turns the numbered rows of the benchmark into CSV text, using all threads of the shared pool.
 * The texts of days, products and other names are made once, each with its comma, so that a row is
 * mostly put together by copying. Threads fill separate texts with consecutive stretches of rows,
 * and the caller then writes these in order, so the file is the same however many threads there
 * are. The file is committed only after every write has succeeded.
 */
#include "bench/rows/rows.h"

#include <algorithm>
#include <string_view>
#include <vector>

#include "platform/paths/paths.h"
#include "platform/threads/workpool.h"

namespace bench {

namespace {

// Fills the new places from the last digit backwards, with zeros in front: 7 in 2 digits gives
// "07". A number with more digits loses its leading ones.
void appendNumber(std::string& text, unsigned number, std::size_t digits) {
    text.resize(text.size() + digits);
    for (auto digit = text.rbegin(); digits > 0; --digits, ++digit, number /= 10)
        *digit = static_cast<char>('0' + number % 10);
}

// Ids count from 0 but names from 1: product 439 is "P0440".
std::string name(char kind, unsigned id, std::size_t digits) {
    std::string text(1, kind);
    appendNumber(text, id + 1, digits);
    return text;
}

template <class Name>
std::vector<std::string> names(unsigned count, Name name) {
    std::vector<std::string> all(count);
    for (unsigned id = 0; id < count; ++id) all[id] = name(id) + ',';
    return all;
}

// The texts of a row's fields, each with its comma.
struct Fields {
    std::vector<std::string> day = names(days, [](unsigned day) {
        // Only the day matters to date(): 0 gives 2021-01-01 and 1825, the last, 2025-12-31.
        auto date = Row{static_cast<std::uint16_t>(day), 0, 0, 0, 0, 0}.date();
        std::string text;
        appendNumber(text, static_cast<unsigned>(static_cast<int>(date.year())), 4);
        appendNumber(text += '-', static_cast<unsigned>(date.month()), 2);
        appendNumber(text += '-', static_cast<unsigned>(date.day()), 2);
        return text;
    });
    std::vector<std::string> product = names(products, productName), line = names(lines, lineName),
                             store = names(stores, storeName), region = names(regions, regionName),
                             channel = names(channels, channelName);

    // The order must match the heading in writeCsv. Cents are split by whole numbers, without
    // rounding: 1205 becomes "12.05".
    void append(std::string& text, const Row& row) const {
        text.append(day[row.day]).append(line[row.line()]).append(product[row.product]);
        text.append(region[row.region()]).append(store[row.store]).append(channel[row.channel]);
        text.append(std::to_string(row.quantity)).append(",").append(std::to_string(row.cents / 100)).append(".");
        appendNumber(text, static_cast<unsigned>(row.cents % 100), 2);
        text += '\n';
    }
};

}  // namespace

std::string productName(unsigned product) {
    return name('P', product, 4);
}
std::string lineName(unsigned line) {
    return name('L', line, 2);
}
std::string storeName(unsigned store) {
    return name('S', store, 3);
}
std::string regionName(unsigned region) {
    return name('R', region, 2);
}
std::string channelName(unsigned channel) {
    return name('C', channel, 1);
}

platform::Result<void> writeCsv(const std::string& path, std::size_t count) {
    auto file = TRY(platform::SafeFile::create(path));
    auto written = file.write("date,line,product,region,store,channel,quantity,revenue\n");

    constexpr std::size_t piece = 100'000;
    const Fields fields;
    std::vector<std::string> texts(platform::WorkPool::shared().threads());
    // Each turn covers one piece per thread: 800,000 rows with eight threads.
    for (std::size_t begin = 0; written && begin < count; begin += piece * texts.size()) {
        platform::WorkPool::shared().run(texts.size(), [&](std::size_t part, unsigned) {
            texts[part].clear();
            // Both ends are held to the count. Of 250,000 rows on four threads, the third part
            // gets 50,000 and the fourth none.
            std::size_t first = std::min(begin + part * piece, count), last = std::min(first + piece, count);
            for (std::size_t number = first; number < last; ++number) fields.append(texts[part], row(number, count));
        });
        for (const std::string& text : texts)
            if (written) written = file.write(text);
    }
    return written ? file.commit() : written;
}

}  // namespace bench
