/*
 * Steps through an open source: the reader fills blocks of rows, and nextRow walks through their
 * rows and, in time arrays, through the elements of each row. The session owns the reader from
 * open to close, and opening closes what was open before.
 */
#include "builder/engine/da/read/sourcesession.h"

#include <utility>

namespace engine {

MessageId SourceSession::open(SourceSpec spec, std::unique_ptr<SourceReader> reader) {
    close();
    spec_ = std::move(spec);
    decoder_.emplace(spec_.characters);
    calc::SetNumberSeparators(spec_.thousands, spec_.decimalPoint);
    error_ = MessageId::None;
    // With rowReady_ false, the first nextRow starts at row 0 and element 0, whatever the last
    // source left.
    ended_ = rowReady_ = false;

    reader_ = std::move(reader);
    MessageId error = reader_->open(spec_);
    // Reads the row of names; clearing the block below drops it, so that data comes first.
    if (error == MessageId::None && spec_.kind == SourceType::DelimitedWithNames)
        error = reader_->next(block_, {.rows = 1, .text = LongestHeading});
    block_.clear();
    watcher_ = std::exchange(nextWatcher_, {});
    if (error != MessageId::None) close();
    return error;
}

MessageId SourceSession::close() {
    if (!reader_) return MessageId::None;
    const MessageId error = reader_->close();
    reader_.reset();
    block_.clear();
    watcher_ = {};
    return error;
}

MessageId SourceSession::nextBlock(RowLimits limits) {
    // After the end or an error the reader is not called again; the same result comes back each
    // time.
    if (ended_) {
        block_.clear();
        return error_;
    }
    error_ = reader_->next(block_, limits);
    ended_ = error_ != MessageId::None || block_.rows() == 0;
    if (watcher_ && !ended_) watcher_(*this);
    return error_;
}

bool SourceSession::nextRow(bool& newRecord, MessageId& error) {
    newRecord = false;
    // With an array size of 12 a row serves twelve calls, and only the first has newRecord set.
    if (rowReady_ && element_ + 1 < spec_.arraySize) {
        ++element_;
        return true;
    }
    newRecord = true;
    element_ = 0;
    row_ = rowReady_ ? row_ + 1 : 0;
    rowReady_ = row_ < block_.rows();
    if (!rowReady_) {
        row_ = 0;
        error = nextBlock();
        rowReady_ = !ended_;
    }
    return rowReady_;
}

// With 12 elements starting in month 4, element 10 of 20030131 gives month 14, so February of the
// next year, and day 28: 20040228.
std::uint32_t SourceSession::dateOfElement(std::uint32_t date, unsigned element) const {
    if (spec_.arraySize == 1 || date == 0) return date;
    constexpr std::uint32_t YearUnit = 10000, MonthUnit = 100;
    constexpr unsigned Months = 12;
    std::uint32_t year = date / YearUnit, day = date % MonthUnit;
    unsigned month = spec_.arrayStartMonth + element * (Months / spec_.arraySize);
    if (month > Months) {
        month -= Months;
        ++year;
    }
    if (day >= 29) day -= 3;  // so that every month has it
    return year * YearUnit + month * MonthUnit + day;
}

}  // namespace engine
