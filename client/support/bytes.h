// Numbers in memory as reports, expressions and messages hold them: the least significant byte first, without gaps.
//
// The width is always written out: put<std::uint16_t>(count). A reader never leaves its bytes; what it can't find there
// ends with a BytesError.
#pragma once

#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <stdexcept>
#include <string>
#include <type_traits>
#include <vector>

namespace support {

static_assert(std::endian::native == std::endian::little);

// What is wrong with data that came from outside, and at which byte.
class BytesError : public std::runtime_error {
  public:
    BytesError(const std::string& what, std::size_t position)
        : std::runtime_error(what + " (at byte " + std::to_string(position) + ")"), position_(position) {}
    std::size_t position() const { return position_; }

  private:
    std::size_t position_;
};

template <class Number>
void append(std::vector<std::uint8_t>& bytes, const Number& number) {
    static_assert(std::is_trivially_copyable_v<Number>);
    const auto* first = reinterpret_cast<const std::uint8_t*>(&number);
    bytes.insert(bytes.end(), first, first + sizeof number);
}

class ByteWriter {
  public:
    template <class Number>
    void put(std::type_identity_t<Number> number) {
        append(bytes_, number);
    }
    void putBytes(std::span<const std::uint8_t> bytes) { bytes_.insert(bytes_.end(), bytes.begin(), bytes.end()); }
    // Sets a number that was put at `position` before: a length or a target that wasn't known yet.
    template <class Number>
    void replace(std::size_t position, std::type_identity_t<Number> number) {
        if (position + sizeof number > bytes_.size()) throw std::out_of_range("ByteWriter::replace");
        std::memcpy(&bytes_[position], &number, sizeof number);
    }

    std::size_t size() const { return bytes_.size(); }
    const std::vector<std::uint8_t>& bytes() const& { return bytes_; }
    std::vector<std::uint8_t> bytes() && { return std::move(bytes_); }

  private:
    std::vector<std::uint8_t> bytes_;
};

// Reads bytes that must outlive it.
class ByteReader {
  public:
    explicit ByteReader(std::span<const std::uint8_t> bytes) : bytes_(bytes) {}

    template <class Number>
    Number get() {
        Number number;
        std::memcpy(&number, getBytes(sizeof number).data(), sizeof number);
        return number;
    }
    std::span<const std::uint8_t> getBytes(std::size_t count) {
        if (count > left()) fail("The data ends too early: " + std::to_string(count) + " more bytes should follow");
        position_ += count;
        return bytes_.subspan(position_ - count, count);
    }

    std::size_t position() const { return position_; }
    std::size_t left() const { return bytes_.size() - position_; }
    void moveTo(std::size_t position) {
        if (position > bytes_.size()) fail("The data ends before byte " + std::to_string(position));
        position_ = position;
    }
    // For callers, too, that find here what they can't use.
    [[noreturn]] void fail(const std::string& what) const { throw BytesError(what, position_); }

  private:
    std::span<const std::uint8_t> bytes_;
    std::size_t position_ = 0;
};

}  // namespace support
