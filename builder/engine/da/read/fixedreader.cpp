/*
 * Reads files whose columns lie at fixed positions. Both readers give rows of a single field, the
 * whole line or record, and fixedField cuts a column out of such a row. One reader splits the text
 * at line ends; the other has no line ends to go by and takes records as long as the columns
 * reach.
 */
#include "builder/engine/da/read/fixedreader.h"

#include <algorithm>

namespace engine {
namespace {

void addRow(std::string_view text, RowBlock& block) {
    *block.room(1) = Field::of(text);
    block.endRow(1);
}

MessageId closeFile(SourceFile& file) {
    return file.close() ? MessageId::None : MessageId::CannotCloseSource;
}

}  // namespace

// In "AB  12", position 0 and width 4 give "AB". A row that ends within the column gives what is
// there, one that ends before it gives NoField, and blanks alone give an empty field.
Field fixedField(std::string_view row, std::size_t position, std::size_t width) {
    if (width == 0 || position >= row.size()) return NoField;
    const std::string_view written = row.substr(position, width);
    return Field::of(written.substr(0, written.find_last_not_of(" \t") + 1));  // blanks only fill the place
}

// ---- Lines

MessageId FixedLineReader::open(const SourceSpec& spec) {
    rowsBefore_ = 0;
    return file_.open(spec.path);
}

MessageId FixedLineReader::close() {
    return closeFile(file_);
}

MessageId FixedLineReader::next(RowBlock& block, RowLimits limits) {
    return file_.readRows(block, rowsBefore_, [&](std::string_view lines, std::size_t& taken) {
        while (taken < lines.size() && block.rows() < limits.rows) {
            // In a last line without an end, find gives npos and substr stops at the end of the
            // text.
            std::string_view line = lines.substr(taken, lines.find('\n', taken) - taken);
            taken += line.size() + 1;
            if (line.ends_with('\r')) line.remove_suffix(1);
            // Rows are numbered from 1, and an empty line adds none to the block.
            if (line.size() > LongestFixedLine) return rowTooLong(rowsBefore_ + block.rows() + 1, LongestFixedLine);
            if (!line.empty()) addRow(line, block);
        }
        return MessageId::None;
    });
}

// ---- Records

MessageId FixedRecordReader::open(const SourceSpec& spec) {
    // The record ends where the farthest column ends: columns at 0 and 10 with widths 4 and 5 give
    // 15.
    length_ = 0;
    for (const SourceSpec::Column& column : spec.columns)
        length_ = std::max<std::size_t>(length_, column.offset + column.width);
    return file_.open(spec.path);
}

MessageId FixedRecordReader::close() {
    return closeFile(file_);
}

MessageId FixedRecordReader::next(RowBlock& block, RowLimits limits) {
    block.clear();
    // With length 0 no text would ever be taken and the loop below would not end.
    if (!file_.isOpen() || length_ == 0) return MessageId::None;
    // Each character may be a CR LF, and records must not move before all of the block are there.
    const std::size_t longest = 2 * length_;
    std::string_view text;
    if (const MessageId error = file_.text(longest, text); error != MessageId::None) {
        close();
        return error;
    }
    while (!text.empty()) {
        const std::size_t taken = addRecord(text, block);
        text.remove_prefix(taken);
        file_.take(taken);
        // Less than `longest` may not hold a whole further record, so the rest waits for the next
        // call. The check stands behind addRecord, so text at hand gives at least one row.
        if (block.rows() == limits.rows || text.size() < longest) break;
    }
    return MessageId::None;
}

std::size_t FixedRecordReader::addRecord(std::string_view text, RowBlock& block) const {
    const std::size_t length = std::min(length_, text.size());
    // Looks one character further than the record, to see a CR in its last place whose LF lies
    // behind it.
    if (text.substr(0, length + 1).find("\r\n") == std::string_view::npos) {
        addRow(text.substr(0, length), block);
        return length;
    }
    char* const record = block.keep(length_);
    std::size_t size = 0, taken = 0;
    for (; size < length_ && taken < text.size(); ++size, ++taken) {
        // A CR LF counts as one character and only its LF is kept: with length 5, "AB\r\nCD"
        // becomes "AB\nCD" and 6 bytes are taken.
        if (text.substr(taken).starts_with("\r\n")) ++taken;
        record[size] = text[taken];
    }
    addRow({record, size}, block);
    return taken;
}

}  // namespace engine
