/*
 * Makes rows of one field each from text with fixed places; fixedField later cuts the columns out
 * of such a row. The line reader lets the file hand it whole lines. The record reader works out
 * its length in open, then takes records straight from the file's text, and rebuilds only those
 * with several bytes to a character or with a CR LF.
 */
#include "builder/engine/sources/read/fixedreader.h"

#include <algorithm>

#include "platform/text/text.h"

namespace engine {
namespace {

void addRow(std::string_view text, RowBlock& block) {
    *block.room(1) = Field::of(text);
    block.endRow(1);
}

// The bytes of the character at a place: one, unless UTF-8 has more.
std::size_t characterSize(std::string_view text, std::size_t at) {
    // Bytes that aren't valid UTF-8 count as one character each, so text in a one-byte code keeps
    // its places.
    if (!(text[at] & 0x80)) return 1;
    const std::size_t size = platform::characterLength(text, at);
    return platform::validUtf8(text.substr(at, size)) ? size : 1;
}
// Stops at the end of a short text. The first three characters of "Größe" are 4 bytes.
std::size_t bytesOf(std::string_view text, std::size_t characters) {
    std::size_t at = 0;
    for (; characters > 0 && at < text.size(); --characters) at += characterSize(text, at);
    return at;
}

Outcome closeFile(SourceFile& file) {
    return file.close() ? MessageId::None : MessageId::CannotCloseSource;
}

}  // namespace

Field fixedField(std::string_view row, std::size_t position, std::size_t width, bool isUtf8) {
    // While the bytes up to the field's end are ASCII, places and bytes are the same. Otherwise
    // both are counted: in "Größe 42", position 6 is byte 8.
    if (isUtf8 && !isAscii(row.substr(0, position + width))) {
        const std::size_t begin = bytesOf(row, position);
        width = bytesOf(row.substr(begin), width);
        position = begin;
    }
    if (width == 0 || position >= row.size()) return NoField;
    const std::string_view written = row.substr(position, width);
    // For a place with nothing but blanks the search gives npos, and npos + 1 is 0, so the text
    // becomes empty.
    return Field::of(written.substr(0, written.find_last_not_of(" \t") + 1));  // blanks only fill the place
}

// ---- Lines

Outcome FixedLineReader::open(const SourceSpec& spec) {
    rowsBefore_ = 0;
    return file_.open(spec.path);
}

Outcome FixedLineReader::close() {
    return closeFile(file_);
}

Outcome FixedLineReader::next(RowBlock& block, RowLimits limits) {
    return file_.readRows(block, rowsBefore_, [&](std::string_view lines, std::size_t& taken) -> Outcome {
        while (taken < lines.size() && block.rows() < limits.rows) {
            std::string_view line = lines.substr(taken, lines.find('\n', taken) - taken);
            taken += line.size() + 1;
            if (line.ends_with('\r')) line.remove_suffix(1);
            // Checked without the CR. The number in the message counts rows, so empty lines aren't
            // in it.
            if (line.size() > LongestFixedLine) return rowTooLong(rowsBefore_ + block.rows() + 1, LongestFixedLine);
            if (!line.empty()) addRow(line, block);
        }
        return MessageId::None;
    });
}

// ---- Records

Outcome FixedRecordReader::open(const SourceSpec& spec) {
    length_ = 0;
    isUtf8_ = mayBeUtf8(spec.characters);
    // A column at 0 with width 10 and one at 10 with width 5 make records of 15 characters.
    // Without columns the length stays 0, and next gives no rows.
    for (const SourceSpec::Column& column : spec.columns)
        length_ = std::max<std::size_t>(length_, column.offset + column.width);
    return file_.open(spec.path);
}

Outcome FixedRecordReader::close() {
    return closeFile(file_);
}

Outcome FixedRecordReader::next(RowBlock& block, RowLimits limits) {
    block.clear();
    if (!file_.isOpen() || length_ == 0) return MessageId::None;
    // Each character may have several bytes, and records must not move before all of the block are there.
    const std::size_t longest = LongestCharacter * length_;
    std::string_view text;
    if (const Outcome error = file_.text(longest, text); error != MessageId::None) {
        close();
        return error;
    }
    while (!text.empty()) {
        const std::size_t taken = addRecord(text, block);
        text.remove_prefix(taken);
        file_.take(taken);
        // With less than the longest possible record left, the next call asks the file for more.
        // Near the end of the file blocks can therefore be short, down to one record.
        if (block.rows() == limits.rows || text.size() < longest) break;
    }
    return MessageId::None;
}

std::size_t FixedRecordReader::addRecord(std::string_view text, RowBlock& block) const {
    const std::size_t length = std::min(length_, text.size());
    // Looks one byte further, for a CR LF that begins with the record's last byte. Without one,
    // and with a byte to each character, the record can stay where it is.
    if (text.substr(0, length + 1).find("\r\n") == std::string_view::npos &&
        (!isUtf8_ || isAscii(text.substr(0, length)))) {
        addRow(text.substr(0, length), block);
        return length;
    }
    char* const record = block.keep(LongestCharacter * length_);
    std::size_t size = 0, taken = 0;
    for (std::size_t character = 0; character < length_ && taken < text.size(); ++character) {
        // The CR is skipped and the LF copied as the one character. With a length of 5, "ab", CR
        // LF, "cd" takes 6 bytes and gives 5.
        if (text.substr(taken).starts_with("\r\n")) ++taken;
        const std::size_t bytes = isUtf8_ ? characterSize(text, taken) : 1;
        text.copy(record + size, bytes, taken);
        size += bytes;
        taken += bytes;
    }
    addRow({record, size}, block);
    return taken;
}

}  // namespace engine
