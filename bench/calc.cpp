// What reading and calculating source values costs, against the plain ways to do it, for ten million values.
#include <charconv>
#include <random>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "builder/engine/expr/calc/columns.h"
#include "builder/engine/expr/calc/dates.h"

namespace {

using namespace calc;

constexpr std::size_t Rows = 10'000'000;

// Texts one after another, as a source's buffer has them.
class Texts {
  public:
    void add(std::string_view text) {
        bytes_ += text;
        ends_.push_back(static_cast<std::uint32_t>(bytes_.size()));
    }
    std::string_view operator[](std::size_t row) const {
        const std::uint32_t begin = row == 0 ? 0 : ends_[row - 1];
        return {bytes_.data() + begin, ends_[row] - begin};
    }

  private:
    std::string bytes_;
    std::vector<std::uint32_t> ends_;
};

// Prices as "1234.56" and days of ten years as "2004-03-05".
struct Sales {
    Texts prices, costs, days;
    Sales() {
        std::mt19937 random(1);
        const std::int32_t first = dayNumber(19960101);
        for (std::size_t row = 0; row < Rows; ++row) {
            prices.add(numberText(random() % 1'000'000 / 100.));
            costs.add(numberText(random() % 1'000'000 / 100.));
            days.add(FormatDate(dateOfDay(first + static_cast<std::int32_t>(random() % 3650)), "YYYY-MM-DD"));
        }
    }
};

double fromChars(const Texts& texts) {
    double sum = 0, value = 0;
    for (std::size_t row = 0; row < Rows; ++row) {
        const std::string_view text = texts[row];
        std::from_chars(text.data(), text.data() + text.size(), value);
        sum += value;
    }
    return sum;
}
double parse(const Texts& texts) {
    double sum = 0;
    Status status{};
    for (std::size_t row = 0; row < Rows; ++row) sum += ParseSourceNumber(texts[row], 0, status);
    return sum;
}

// Numbers that were parsed before, so that only the calculation is measured.
class Parsed : public RowSource {
  public:
    explicit Parsed(const Sales& sales) {
        Status status{};
        for (const Texts* texts : {&sales.prices, &sales.costs}) {
            std::vector<double>& values = columns_.emplace_back(Rows);
            for (std::size_t row = 0; row < Rows; ++row) values[row] = ParseSourceNumber((*texts)[row], 0, status);
        }
    }
    std::size_t start = 0;

    void read(std::uint16_t input, std::size_t first, std::span<double> numbers, std::span<Status>) override {
        std::copy_n(columns_[input].begin() + static_cast<std::ptrdiff_t>(start + first), numbers.size(),
                    numbers.begin());
    }
    void read(std::uint16_t, std::size_t, std::span<Date>, std::span<Status>) override {}
    void read(std::uint16_t, std::size_t, std::span<std::string_view>, std::span<Status>, Surroundings&) override {}

  private:
    std::vector<std::vector<double>> columns_;
};

// if price > cost then price * 0.8 else cost
double calculate(Parsed& source) {
    constexpr std::size_t BlockOfSource = 4096;
    using enum TokenCode;
    constexpr ValueType Number = ValueType::Number;
    ColumnSet columns(today());
    const std::uint16_t price = columns.addInput(Number), cost = columns.addInput(Number);
    const std::uint16_t result = columns.addCalculated("Margin", Number);
    columns.setProgram(result, *Program::make({{Item, Number, price},
                                               {Item, Number, cost},
                                               {Greater, Number},
                                               {Item, Number, price},
                                               {TokenCode::Constant, Number, 0},
                                               {Times, Number},
                                               {Item, Number, cost},
                                               {If, Number}},
                                              {{Number, .8, {}}}));
    columns.prepare();
    double sum = 0;
    Status status{};
    for (source.start = 0; source.start < Rows; source.start += BlockOfSource) {
        columns.compute(source, std::min(BlockOfSource, Rows - source.start));
        sum += columns.number(result, 0, 0, status);
    }
    return sum;
}

std::uint64_t parseDates(const Texts& texts, std::vector<std::uint32_t>& dates) {
    std::uint64_t sum = 0;
    bool error = false;
    for (std::size_t row = 0; row < Rows; ++row) sum += dates[row] = ParseDateText(texts[row], "YMD", error);
    return sum;
}
std::uint64_t codes(const std::vector<std::uint32_t>& dates) {
    Calendar calendar({.weekStart = 1, .year = DateFunction::Year, .month = DateFunction::Month});
    std::uint64_t sum = 0;
    for (const std::uint32_t date : dates)
        for (const DateFunction level : {DateFunction::Year, DateFunction::Month, DateFunction::Week})
            sum += calendar.code(level, date);
    return sum;
}

}  // namespace

int main() {
    const Sales sales;
    Parsed source(sales);
    std::vector<std::uint32_t> dates(Rows);
    double checksum = 0;
    constexpr std::size_t Runs = 7;
    const auto compare = [&checksum](const char* name, auto&& work, const char* otherName, auto&& other) {
        const auto [time, otherTime] = bench::medianSecondsOfBoth(
            [&] { checksum += static_cast<double>(work()); }, [&] { checksum += static_cast<double>(other()); }, Runs);
        bench::printRatio(name, time, otherName, otherTime);
    };
    compare(
        "ParseSourceNumber", [&] { return parse(sales.prices); }, "std::from_chars",
        [&] { return fromChars(sales.prices); });
    compare(
        "formula", [&] { return calculate(source); }, "parsing its two inputs",
        [&] { return parse(sales.prices) + parse(sales.costs); });
    compare(
        "year, month and week codes", [&] { return codes(dates); }, "parsing the dates",
        [&] { return parseDates(sales.days, dates); });
    return checksum == 0;
}
