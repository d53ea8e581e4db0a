/*
 * Runs a reader block by block and gives its rows a current position, with calculated columns
 * filled in before a watcher or caller sees the block. open() must succeed before calculate(),
 * nextBlock() or nextRow(); nextRow() draws on nextBlock() when its block is used up. Once ended_
 * is set, by an empty block or a failure, the block stays empty and error_ is given again until
 * another open(). A record counts as arraySize rows, which BlockInputs and nextRow() walk through
 * element by element.
 */
#include "builder/engine/sources/read/sourcesession.h"

#include <algorithm>
#include <utility>

namespace engine {

namespace {

// The inputs of calculated columns, as the rows of a block have them.
class BlockInputs final : public calc::RowSource {
  public:
    BlockInputs(const SourceSession& source, const std::vector<SlotPlace>& places)
        : elements_(source.spec().arraySize) {
        columns_.reserve(places.size());
        for (const SlotPlace& place : places) columns_.emplace_back(source, place);
    }

    void read(std::uint16_t input, std::size_t first, std::span<double> numbers, std::span<Status> states) override {
        readEach(first, numbers, states,
                 [&column = columns_[input]](std::size_t row, unsigned element, Status& status) {
                     return column.number(row, element, status);
                 });
    }
    void read(std::uint16_t input, std::size_t first, std::span<calc::Date> dates, std::span<Status> states) override {
        readEach(first, dates, states, [&column = columns_[input]](std::size_t row, unsigned element, Status& status) {
            Outcome error = MessageId::None;
            const std::uint32_t date = column.date(row, element, status, error);
            // The reason is dropped; a calculation learns only that the value is an error.
            if (error != MessageId::None) status = Status::Error;
            return static_cast<calc::Date>(date);
        });
    }
    void read(std::uint16_t input, std::size_t first, std::span<std::string_view> texts, std::span<Status> states,
              calc::Surroundings& memory) override {
        readEach(first, texts, states, [&](std::size_t row, unsigned element, Status& status) {
            const std::string_view text = columns_[input].text(row, element, status);
            // The column's buffer is overwritten by its next text, so a text that lies there needs
            // a copy that outlasts this loop.
            return columns_[input].isBrief(text) ? memory.keep(text).value : text;
        });
    }

  private:
    template <class T, class Read>
    void readEach(std::size_t first, std::span<T> values, std::span<Status> states, Read&& read) const {
        // Values are numbered across elements: with 12 to a record, first = 30 is row 2, element
        // 6.
        std::size_t row = first / elements_;
        auto element = static_cast<unsigned>(first % elements_);
        for (std::size_t i = 0; i < values.size(); ++i) {
            values[i] = read(row, element, states[i]);
            if (++element == elements_) {
                element = 0;
                ++row;
            }
        }
    }

    std::vector<ColumnReader> columns_;
    unsigned elements_;
};

}  // namespace

Outcome SourceSession::open(SourceSpec spec, std::unique_ptr<SourceReader> reader) {
    close();
    ++serial_;
    spec_ = std::move(spec);
    calc::SetNumberSeparators(spec_.thousands, spec_.decimalPoint);
    error_ = MessageId::None;
    ended_ = rowReady_ = false;

    reader_ = std::move(reader);
    const Outcome error = reader_->open(spec_);
    // A source that fails to open leaves the watcher waiting for the next one.
    if (error == MessageId::None)
        watcher_ = std::exchange(nextWatcher_, {});
    else
        close();
    return error;
}

void SourceSession::calculate(CalculatedColumns columns) {
    calculated_ = std::move(columns);
    // Moved into the member first, so that the reader is given the same object that results() gets
    // later.
    calculatedByReader_ = reader_->takeOver(*calculated_);
}

// The calculated columns of the block.
Outcome SourceSession::computeBlock() {
    if (!calculated_ || ended_) return MessageId::None;
    if (calculatedByReader_) return reader_->results(*calculated_);
    BlockInputs inputs(*this, calculated_->inputs);
    calculated_->set.compute(inputs, block_.rows() * spec_.arraySize);
    return MessageId::None;
}

Outcome SourceSession::close() {
    if (!reader_) return MessageId::None;
    const Outcome error = reader_->close();
    reader_.reset();
    block_.clear();
    watcher_ = {};
    calculated_.reset();
    return error;
}

Outcome SourceSession::nextBlock(RowLimits limits) {
    if (ended_) {
        block_.clear();
        return error_;
    }
    error_ = reader_->next(block_, limits);
    ended_ = error_ != MessageId::None || block_.rows() == 0;
    // A failed calculation ends the source just as a failed read does.
    if (error_ = error_ == MessageId::None ? computeBlock() : error_; error_ != MessageId::None) {
        block_.clear();
        ended_ = true;
    }
    if (watcher_ && !ended_) watcher_(*this);
    return error_;
}

bool SourceSession::nextRow(bool& newRecord, Outcome& error) {
    newRecord = false;
    if (rowReady_ && element_ + 1 < spec_.arraySize) {
        ++element_;
        return true;
    }
    newRecord = true;
    element_ = 0;
    // rowReady_ is false before the first row, so a block already fetched with nextBlock() starts
    // at row 0.
    row_ = rowReady_ ? row_ + 1 : 0;
    rowReady_ = row_ < block_.rows();
    if (!rowReady_) {
        // Set back before nextBlock(), which may call a watcher that asks for row().
        row_ = 0;
        error = nextBlock();
        rowReady_ = !ended_;
    }
    return rowReady_;
}

std::uint32_t SourceSession::dateOfElement(std::uint32_t date, unsigned element) const {
    if (spec_.arraySize == 1 || date == 0) return date;
    constexpr std::uint32_t YearUnit = 10000, MonthUnit = 100;
    constexpr unsigned Months = 12;
    std::uint32_t year = date / YearUnit, day = date % MonthUnit;
    // The date's own month is replaced. Quarters from month 4: element 3 gives 4 + 3 * 3 = 13, so
    // month 1 of the next year, and 20230430 becomes 20240127.
    unsigned month = spec_.arrayStartMonth + element * (Months / spec_.arraySize);
    if (month > Months) {
        month -= Months;
        ++year;
    }
    // 29, 30 and 31 become 26, 27 and 28.
    if (day >= 29) day -= 3;  // so that every month has it
    return year * YearUnit + month * MonthUnit + day;
}

}  // namespace engine
