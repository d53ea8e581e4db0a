/*
 * Finds out whether a measure can hold a column as whole numbers or needs floating point, and with
 * how many decimals. What the column itself tells is used first; otherwise its source is opened
 * and formOf gathers the needs of the first rows in Needs. Calculated and database columns go
 * through the session's own source, others through a separate one.
 */
#include "builder/engine/sources/numberform.h"

#include <algorithm>
#include <cctype>
#include <cstdio>

#include "builder/engine/model/measure.h"
#include "builder/engine/sources/datasource.h"

namespace engine {
namespace {

constexpr std::size_t LookedAt = 1000;  // rows
constexpr unsigned MostDecimals = 9;

// What the numbers of a column need.
struct Needs {
    unsigned decimals = 0;  // digits behind the decimal point, without zeros at their end
    bool isFloat = false;

    // With a decimal point of '.', "-1234.500" has four whole digits and one decimal, as the zeros
    // at the end don't count. Ten whole digits make the column floating, since 9999999999 is
    // beyond 32 bits; signs and thousands separators aren't counted.
    void add(std::string_view text, char decimalPoint) {
        constexpr std::ptrdiff_t DigitsOfWhole = 9;  // that 32 bits hold in any case
        const auto isDigit = [](unsigned char character) { return std::isdigit(character) != 0; };
        const std::size_t point = std::min(text.find(decimalPoint), text.size());
        isFloat |= std::count_if(text.begin(), text.begin() + point, isDigit) > DigitsOfWhole;
        // Without a decimal point `point` is the size of the text, and the limit keeps substr from
        // throwing.
        std::string_view behind = text.substr(std::min(point + 1, text.size()));
        behind = behind.substr(0, std::ranges::find_if_not(behind, isDigit) - behind.begin());
        const auto digits = static_cast<unsigned>(behind.find_last_not_of('0') + 1);  // none: npos + 1 is 0
        decimals = std::max(decimals, std::min(digits, MostDecimals));
    }
    NumberForm form() const {
        return decimals == 0 && !isFloat ? NumberForm() : NumberForm{MeasureStorage::Float64, decimals};
    }
};

NumberForm formOf(SourceSession& source, const ColumnReader& reader, char decimalPoint, Needs needs) {
    // Blocks may be smaller than asked for. With blocks of 200 rows five are looked at, and a
    // sixth that isn't empty makes the column floating; a source of exactly 1000 rows can still be
    // whole.
    for (std::size_t rows = 0; source.nextBlock({.rows = LookedAt}) == MessageId::None;) {
        const std::size_t found = source.block().rows();
        if (found == 0) break;
        if (rows >= LookedAt) {  // those that aren't looked at may have decimals
            needs.isFloat = true;
            break;
        }
        rows += found;
        for (std::size_t row = 0; row < found; ++row) {
            Status status = Status::Ok;
            if (!reader.isCalculated()) {
                needs.add(reader.text(row, 0, status), reader.isText(row, 0) ? decimalPoint : '.');
                continue;
            }
            // The largest double has 309 digits before the point, so with sign, point and nine
            // decimals it fits.
            char text[512];
            std::snprintf(text, sizeof text, "%.*f", static_cast<int>(MostDecimals), reader.number(row, 0, status));
            if (status == Status::Ok) needs.add(text, '.');
        }
    }
    return needs.form();
}

}  // namespace

NumberForm numberFormOf(Ref<Column> column) {
    // A database's floating point columns don't tell their decimals.
    const Needs needs{.isFloat = column->storage == ColumnStorage::Float64};
    const bool isWhole = column->storage == ColumnStorage::Int16 || column->storage == ColumnStorage::Int32;
    if (isWhole || (needs.isFloat && column->decimals != 0))
        return {static_cast<MeasureStorage>(column->storage), column->decimals};
    const Ref<Query> query = column->query;
    const char decimalPoint = QueryDecimalPoint(query);
    if (column->calculation || query->database) {
        // A source that can't be opened leaves only what the storage told.
        if (OpenDataSource({}, query, Processes::One, RecordRows::One) != MessageId::None) return needs.form();
        const NumberForm form = formOf(openSource(), columnReader(column), decimalPoint, needs);
        openSource().close();
        return form;
    }
    const SourceSpec spec = sourceSpec({}, query, RecordRows::One);
    std::unique_ptr<SourceReader> reader = makeReader(spec.kind);
    SourceSession source;
    NumberForm form = needs.form();
    if (reader && source.open(spec, std::move(reader)) == MessageId::None)
        form = formOf(source, ColumnReader(source, slotOf(column)), decimalPoint, needs);
    // Numbers are read with the separators of the source that was opened last.
    if (openSource().isOpen())
        calc::SetNumberSeparators(openSource().spec().thousands, openSource().spec().decimalPoint);
    return form;
}

}  // namespace engine
