/*
 * Gives the values of one column, row by row, as number, text, whole number or date. The
 * constructor settles whether the column is calculated; if so, the calculated set answers,
 * otherwise a field is taken from the row and converted by its kind in numberOf, textOf or dateOf.
 * Texts that have to be made are put in buffer_ and returned as views of it, so such a view lasts
 * only until the next one is made. Dates read from text are remembered, because neighbouring rows
 * often repeat them.
 */
#include <cmath>
#include <cstdio>
#include <limits>

#include "builder/engine/sources/read/fixedreader.h"
#include "builder/engine/sources/read/sourcesession.h"

namespace engine {
namespace {

constexpr calc::NumberSeparators DatabaseNumber{'\0', '.'};
// Dates are numbers of the form year * 10000 + month * 100 + day, so this is the last day of the
// year 9999.
constexpr double LatestDate = 99991231;
// Greater than any int, so a place without a column is never mistaken for a slot of the source.
constexpr std::size_t NoSlot = std::numeric_limits<std::uint32_t>::max();

// Days, then hours, minutes and seconds; parts of a second are dropped. 90061000 milliseconds are
// 90061 seconds and give "1 01:01:01".
std::string intervalText(std::int64_t milliseconds) {
    const long long seconds = std::llabs(milliseconds) / 1000, days = seconds / 86400;
    char text[48];
    std::snprintf(text, sizeof text, "%lld %02lld:%02lld:%02lld", milliseconds < 0 ? -days : days, seconds / 3600 % 24,
                  seconds / 60 % 60, seconds % 60);
    return text;
}

// Desktop files give their numbers with all digits.
bool isDesktopFile(SourceType kind) {
    // The range relies on the order of SourceType: a kind inserted between these two counts as a
    // desktop file.
    return (kind >= SourceType::Access && kind <= SourceType::ExcelDatabase) || kind == SourceType::FoxPro ||
           kind == SourceType::Clipper;
}

}  // namespace

// With 10 slots in the source, slot 12 is the calculated column with index 2. NoSlot gets past the
// first test where there are calculated columns, and is stopped by the comparison with their
// count.
ColumnReader::ColumnReader(const SourceSession& source, SlotPlace place)
    : source_(source),
      place_(place),
      slot_(place.slot < 0 ? NoSlot : static_cast<std::size_t>(place.slot)),
      fixed_(hasFixedFields(source.spec().kind)),
      decoder_(source.spec().characters) {
    if (!source.calculated() || slot_ < source.spec().slots) return;
    const std::size_t index = slot_ - source.spec().slots;
    if (index >= source.calculated()->set.calculatedCount()) return;
    calculated_ = &source.calculated()->set;
    calculatedColumn_ = calc::ColumnSet::calculatedColumn(index);
}

double ColumnReader::calculatedNumber(std::size_t row, unsigned element, Status& status) const {
    return calculated_->number(calculatedColumn_, resultRow(row, element), place_.scale, status);
}

std::string_view ColumnReader::calculatedText(std::size_t row, unsigned element, Status& status) const {
    return buffer_ = calculated_->text(calculatedColumn_, resultRow(row, element), status);
}

// The whole row is field 0, and the slot is a position in it. An element of a time array stands
// its stride further on: position 20, stride 8 and element 2 give 36. NoSlot lies behind the row's
// end, which makes the field missing.
Field ColumnReader::fieldOfFixedRow(std::size_t row, unsigned element) const {
    return fixedField(source_.block().field(row, 0).view(), slot_ + place_.stride * element, place_.width,
                      mayBeUtf8(source_.spec().characters));
}

// Dates, times and intervals count as the integer they are stored as. An integer beyond 2 to the
// power of 53 is rounded to the nearest double. Infinity and NaN are errors, while a missing field
// is null.
double ColumnReader::numberOf(const Field& field, Status& status) const {
    status = Status::Ok;
    switch (field.kind) {
        case FieldKind::Text:
            return calc::ParseSourceNumber(field.view(), place_.scale, status);
        case FieldKind::Decimal:
            return calc::ParseSourceNumber(field.view(), place_.scale, status, DatabaseNumber);
        case FieldKind::Real:
            if (std::isfinite(field.real)) return calc::ScaleDouble(field.real, place_.scale, status);
            status = Status::Error;
            return 0;
        case FieldKind::Integer:
        case FieldKind::Date:
        case FieldKind::Time:
        case FieldKind::Interval:
            return calc::ScaleDouble(static_cast<double>(field.integer), place_.scale, status);
        case FieldKind::Missing:
            break;
    }
    status = Status::Null;
    return 0;
}

// Rows with fixed places arrive as they stand in the file, so their text is decoded only here;
// DelimitedReader has already decoded its own. The view is of the field's memory or of buffer_.
std::string_view ColumnReader::textOf(const Field& field) const {
    switch (field.kind) {
        case FieldKind::Missing:
            return {};
        case FieldKind::Text:
            return fixed_ ? decoder_.decode(field.view(), buffer_) : field.view();
        case FieldKind::Decimal:
            return field.view();
        case FieldKind::Real:
            return buffer_ = isDesktopFile(source_.spec().kind) ? platform::numberText(field.real)
                                                                : calc::numberText(field.real);
        case FieldKind::Interval:
            return buffer_ = intervalText(field.integer);
        case FieldKind::Integer:
        case FieldKind::Date:
        case FieldKind::Time:
            break;
    }
    return buffer_ = std::to_string(field.integer);
}

std::int64_t ColumnReader::integer(std::size_t row, unsigned element, std::int64_t lowest, std::int64_t highest,
                                   Status& status) const {
    // Cuts towards zero: 2.9 becomes 2 and -2.9 becomes -2. NaN fails both comparisons below and
    // so ends as an error.
    const double value = std::trunc(number(row, element, status));
    if (value >= static_cast<double>(lowest) && value <= static_cast<double>(highest))
        return static_cast<std::int64_t>(value);
    status = Status::Error;
    return 0;
}

std::uint32_t ColumnReader::dateOf(const Field& field, Status& status, Outcome& error) const {
    status = Status::Ok;
    // Handed to GetSlotDate as a function, like the text, so that neither is converted unless it
    // is called for. Numbers that are negative, NaN or too late become 0; the status of the
    // conversion is dropped, as GetSlotDate sets the date's own.
    const auto number = [&]() -> std::uint32_t {
        Status ignored;
        const double value = numberOf(field, ignored);
        return value >= 0 && value <= LatestDate ? static_cast<std::uint32_t>(value) : 0;
    };
    switch (field.kind) {
        case FieldKind::Missing:
            status = Status::Null;
            return 0;
        case FieldKind::Time:
        case FieldKind::Interval:
            status = Status::Error;
            return 0;
        case FieldKind::Date:  // nothing is left to find out: 10101 is the first day of the year 1
            if (!calc::IsInvalidDate(static_cast<std::uint32_t>(field.integer)))
                return static_cast<std::uint32_t>(field.integer);
            [[fallthrough]];
        default:
            return calc::GetSlotDate(
                number, [&] { return textOf(field); }, place_.format, error, status);
    }
}

std::uint32_t ColumnReader::date(std::size_t row, unsigned element, Status& status, Outcome& error) const {
    if (isCalculated()) return calculated_->date(calculatedColumn_, resultRow(row, element), place_.scale, status);
    const Field field = this->field(row, element);
    const bool isText = field.kind == FieldKind::Text;
    std::uint32_t date = lastDate_;
    // An empty lastText_ means that nothing is remembered. Only texts that gave a date without
    // status or message get there, so a wrong text is converted, and reported, each time it comes.
    if (isText && !lastText_.empty() && field.view() == lastText_) {
        status = Status::Ok;
    } else {
        Outcome wrong = MessageId::None;
        date = dateOf(field, status, wrong);
        // The caller's error is touched only when there is a new one, so a message from an earlier
        // row stays.
        if (wrong != MessageId::None) error = wrong;
        if (status != Status::Ok || wrong != MessageId::None) return date;
        if (isText) {
            lastText_ = field.view();
            lastDate_ = date;
        }
    }
    // What is remembered is the date before this step, so that the same text can serve other
    // elements.
    return source_.dateOfElement(date, element);
}

}  // namespace engine
