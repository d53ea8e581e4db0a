#include "installer/model/recordstream.h"

namespace installer {

void RecordWriter::number(std::uint32_t value) {
    for (int shift = 0; shift < 32; shift += 8) bytes_ += static_cast<char>(value >> shift);
}

void RecordWriter::write(const std::string& text) {
    // Who reads it ends a text at its first zero.
    const std::string_view stored = std::string_view(text).substr(0, text.find('\0'));
    number(static_cast<std::uint32_t>(stored.size() + 1));
    bytes_ += stored;
    bytes_ += '\0';
}

RecordReader::RecordReader(std::string_view file) : rest_(file) {
    std::string_view mark;
    if (!take(DefinitionMark.size(), mark) || mark != DefinitionMark)
        failed_ = true;
    else
        number(version_);
}

bool RecordReader::take(std::size_t count, std::string_view& bytes) {
    if (count > rest_.size()) failed_ = true;
    if (failed_) return false;
    bytes = rest_.substr(0, count);
    rest_.remove_prefix(count);
    return true;
}

bool RecordReader::number(std::uint32_t& value) {
    std::string_view bytes;
    if (!take(4, bytes)) return false;
    value = 0;
    for (int i = 0; i < 4; ++i) value |= static_cast<std::uint32_t>(static_cast<unsigned char>(bytes[i])) << (8 * i);
    return true;
}

void RecordReader::read(bool& value) {
    if (std::string_view bytes; take(1, bytes)) value = bytes[0] != '\0';
}

void RecordReader::read(std::string& text) {
    std::uint32_t length;
    std::string_view bytes;
    if (!number(length) || !take(length, bytes)) return;
    const std::size_t end = bytes.find('\0');
    if (end == std::string_view::npos)
        failed_ = true;
    else
        text = bytes.substr(0, end);
}

}  // namespace installer
