// An open source as its users see it: rows with values in columns, whatever kind of source they come from.
//
// A record of a source with a time array makes 4 or 12 rows, one for each quarter or month.
//
//     SourceSession source;
//     if (Outcome error = source.open(spec, makeReader(spec.kind)); error != MessageId::None) ...
//     ColumnReader revenue(source, {.slot = 7});
//     while (source.nextBlock() == MessageId::None && source.block().rows() > 0)
//         for (std::size_t row = 0; row < source.block().rows(); ++row) sum += revenue.number(row, 0, status);
#pragma once

#include <optional>

#include "builder/engine/sources/read/columnplaces.h"
#include "builder/engine/sources/read/reader.h"
#include "builder/engine/sources/read/textdecoder.h"

namespace engine {

using calc::Status;

class SourceSession {
  public:
    ~SourceSession() { close(); }

    // A source that was open is closed first.
    Outcome open(SourceSpec spec, std::unique_ptr<SourceReader> reader);
    // Calculated columns of the open source, before its first row. Their slots follow those of the source's own.
    void calculate(CalculatedColumns columns);
    Outcome close();
    bool isOpen() const { return reader_ != nullptr; }
    std::uint64_t serial() const { return serial_; }  // another one for each source that is opened
    const SourceSpec& spec() const { return spec_; }
    SourceReader& reader() { return *reader_; }

    // Shows each block of the next source that is opened, until it is closed.
    using Watcher = std::function<void(const SourceSession&)>;
    void watchNext(Watcher watcher) { nextWatcher_ = std::move(watcher); }

    // By blocks. No rows: the end, or a failure.
    Outcome nextBlock(RowLimits limits = {});
    const RowBlock& block() const { return block_; }

    // By rows. False at the end, or with an error; both stay. `newRecord`: not one more row of the record before.
    bool nextRow(bool& newRecord, Outcome& error);
    std::size_t row() const { return row_; }       // in the block
    unsigned element() const { return element_; }  // of the time array

    // A date of a record as the row for an element of the time array has it.
    std::uint32_t dateOfElement(std::uint32_t date, unsigned element) const;

    const std::optional<CalculatedColumns>& calculated() const { return calculated_; }

  private:
    Outcome computeBlock();

    SourceSpec spec_;
    std::unique_ptr<SourceReader> reader_;
    std::uint64_t serial_ = 0;
    RowBlock block_;
    std::size_t row_ = 0;
    unsigned element_ = 0;
    bool rowReady_ = false, ended_ = false;
    Outcome error_ = MessageId::None;
    Watcher nextWatcher_, watcher_;
    std::optional<CalculatedColumns> calculated_;
    bool calculatedByReader_ = false;
};

// A column resolved once for all rows of an open source. A value that can't be read is 0 with a status. Threads that
// read the same block need readers of their own.
class ColumnReader {
  public:
    ColumnReader(const SourceSession& source, SlotPlace place);

    double number(std::size_t row, unsigned element, Status& status) const {
        return isCalculated() ? calculatedNumber(row, element, status) : numberOf(field(row, element), status);
    }
    // A whole number; what lies outside the limits is an error.
    std::int64_t integer(std::size_t row, unsigned element, std::int64_t lowest, std::int64_t highest,
                         Status& status) const;
    // YYYYMMDD. `error` says why a text is no date.
    std::uint32_t date(std::size_t row, unsigned element, Status& status, Outcome& error) const;
    // Good until the next value is read or the block changes. An empty text is null.
    std::string_view text(std::size_t row, unsigned element, Status& status) const {
        if (isCalculated()) return calculatedText(row, element, status);
        const Field found = field(row, element);
        const std::string_view text = found.kind == FieldKind::Text && !fixed_ ? found.view() : textOf(found);
        status = text.empty() ? Status::Null : Status::Ok;
        return text;
    }
    // Whether blanks were cut from the text's end.
    bool trimmed(std::size_t row, unsigned element) const { return !isCalculated() && field(row, element).trimmed; }

    bool isCalculated() const { return calculated_ != nullptr; }
    // Numbers in texts are written as the source's settings say; all others have "." before their decimals.
    bool isText(std::size_t row, unsigned element) const {
        return !isCalculated() && field(row, element).kind == FieldKind::Text;
    }
    // Whether a text that this reader gave lasts only until the next one.
    bool isBrief(std::string_view text) const { return text.data() == buffer_.data(); }

    // The same for the source's current row.
    double number(Status& status) const { return number(source_.row(), source_.element(), status); }
    std::uint32_t date(Status& status, Outcome& error) const {
        return date(source_.row(), source_.element(), status, error);
    }
    std::string_view text(Status& status) const { return text(source_.row(), source_.element(), status); }

  private:
    Field field(std::size_t row, unsigned element) const {
        if (fixed_) return fieldOfFixedRow(row, element);
        return source_.block().field(row, slot_ + (place_.stride ? element : 0));
    }
    Field fieldOfFixedRow(std::size_t row, unsigned element) const;
    double numberOf(const Field& field, Status& status) const;
    std::string_view textOf(const Field& field) const;
    double calculatedNumber(std::size_t row, unsigned element, Status& status) const;
    std::string_view calculatedText(std::size_t row, unsigned element, Status& status) const;
    std::size_t resultRow(std::size_t row, unsigned element) const { return row * source_.spec().arraySize + element; }
    std::uint32_t dateOf(const Field& field, Status& status, Outcome& error) const;

    const SourceSession& source_;
    SlotPlace place_;
    std::size_t slot_;  // behind all fields when there is no column
    bool fixed_;
    const calc::ColumnSet* calculated_ = nullptr;
    std::uint16_t calculatedColumn_ = 0;
    TextDecoder decoder_;  // of texts in rows with fixed places
    mutable std::string buffer_;

    // Neighbours often have the same date, so the last text is remembered with what it means.
    mutable std::string lastText_;
    mutable std::uint32_t lastDate_ = 0;
};

}  // namespace engine
