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

// Digits behind the decimal point, without zeros at their end.
unsigned decimalsIn(std::string_view text, char decimalPoint) {
    const std::size_t point = text.find(decimalPoint);
    if (point == text.npos) return 0;
    unsigned decimals = 0, digits = 0;
    for (const char character : text.substr(point + 1)) {
        if (!std::isdigit(static_cast<unsigned char>(character))) break;
        ++digits;
        if (character != '0') decimals = digits;
    }
    return std::min(decimals, MostDecimals);
}

unsigned mostDecimals(SourceSession& source, const ColumnReader& reader, char decimalPoint) {
    unsigned most = 0;
    for (std::size_t rows = 0; rows < LookedAt && source.nextBlock({.rows = LookedAt}) == MessageId::None;) {
        const std::size_t found = source.block().rows();
        if (found == 0) break;
        rows += found;
        for (std::size_t row = 0; row < found; ++row) {
            Status status = Status::Ok;
            if (!reader.isCalculated()) {
                most = std::max(most, decimalsIn(reader.text(row, 0, status), decimalPoint));
                continue;
            }
            char text[64];
            std::snprintf(text, sizeof text, "%.*f", static_cast<int>(MostDecimals), reader.number(row, 0, status));
            if (status == Status::Ok) most = std::max(most, decimalsIn(text, '.'));
        }
    }
    return most;
}

NumberForm formFor(unsigned decimals) {
    return decimals == 0 ? NumberForm() : NumberForm{MeasureStorage::Float64, decimals};
}

}  // namespace

NumberForm numberFormOf(Ref<Column> column) {
    if (column->storage >= ColumnStorage::Int16 && column->storage <= ColumnStorage::Float64)
        return {static_cast<MeasureStorage>(column->storage), column->decimals};
    const Ref<Query> query = column->query;
    const char decimalPoint = QueryDecimalPoint(query);
    if (column->calculation || query->database) {
        if (OpenDataSource({}, query, Processes::One, RecordRows::One) != MessageId::None) return {};
        const unsigned decimals = mostDecimals(openSource(), columnReader(column), decimalPoint);
        openSource().close();
        return formFor(decimals);
    }
    const SourceSpec spec = sourceSpec({}, query, RecordRows::One);
    std::unique_ptr<SourceReader> reader = makeReader(spec.kind);
    SourceSession source;
    NumberForm form;
    if (reader && source.open(spec, std::move(reader)) == MessageId::None)
        form = formFor(mostDecimals(source, ColumnReader(source, slotOf(column)), decimalPoint));
    // Numbers are read with the separators of the source that was opened last.
    if (openSource().isOpen())
        calc::SetNumberSeparators(openSource().spec().thousands, openSource().spec().decimalPoint);
    return form;
}

}  // namespace engine
