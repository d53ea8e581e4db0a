// Tagged messages: sign-on requests, parameters and results as they pass between the suite's libraries and programs.
//
//   offset 0   total length, 4 bytes, big-endian; 0 until the message is closed
//          4   200, the header's tag
//          5   grammar: what kind of message this is
//          6   version, an unsigned item
//              items, each with a first byte that tells its kind
//        last  201, the end's tag
//
// A reader checks every read against the bytes at hand, so cut, lengthened and random messages give a status.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

enum class StreamStatus : std::uint16_t {
    Ok = 0,
    WrongGrammar = 2,
    NoVersion = 3,
    BadToken = 4,   // a token above 199
    WrongKind = 5,  // the next item is of another kind, or runs over the end; the position stays
    BadString = 6,  // longer than 65,535 bytes, or not to be deciphered
    NoHeader = 7,   // byte 4 is not 200; getBool: the next item is no boolean
    VersionTooLow = 8,
    VersionTooHigh = 9,
    NotOpen = 10,
    Incomplete = 11,
    OffsetTooLarge = 13,
};

// First bytes of items; what lies below 200 is a token.
enum class StreamTag : std::uint8_t {
    Header = 200,
    End = 201,
    Bool = 202,
    String8 = 204,
    String16 = 205,
    Unsigned8 = 210,
    Unsigned16 = 212,
    Unsigned32 = 213,
    Unsigned64 = 215,
    Signed8 = 216,
    Signed16 = 217,
    Signed32 = 218,
    Mark = 224,     // between items, says nothing: readers never stop at one
    Token = 225,    // only what a look ahead answers for a token
    Secret8 = 226,  // enciphered strings
    Secret16 = 227,
    None = 232,  // no item
};

class StreamWriter {
  public:
    StreamWriter(std::uint8_t grammar, std::uint32_t version);

    StreamStatus putToken(unsigned token);
    StreamStatus putBool(bool value);
    StreamStatus putUnsigned(std::uint32_t value);
    StreamStatus putSigned(std::int32_t value);
    StreamStatus putString(std::string_view text);
    // An enciphered string, for texts up to 255 bytes.
    StreamStatus putSafeString(std::string_view text);

    // The items of another closed message, from `offset` on.
    StreamStatus appendSlice(std::span<const std::uint8_t> message, std::size_t offset, std::size_t count);
    StreamStatus appendRaw(std::span<const std::uint8_t> message);

    StreamStatus close();
    // The closed message; empty while it is open.
    std::span<const std::uint8_t> bytes() const;
    // A copy of the closed message from malloc, for a receiver in another library, who frees it.
    std::uint8_t* release() const;

  private:
    void putNumber(std::uint32_t value, std::size_t size);
    StreamStatus putText(std::string_view text, StreamTag shortTag, StreamTag longTag);
    std::vector<std::uint8_t> bytes_;
    bool open_ = true;
};

class StreamReader {
  public:
    // Keeps a copy of the message, which must fill `message` exactly.
    explicit StreamReader(std::span<const std::uint8_t> message);
    // A message that another library handed over as a plain pointer: its first four bytes tell its length.
    static StreamReader fromPointer(const void* message);

    StreamStatus checkHeader(std::uint8_t grammar, std::uint32_t version);
    StreamStatus rewind();
    std::uint8_t grammar() const;

    // The kind of the next item; Token for any token, None when there is no item.
    StreamTag peekKind() const;
    // The next token, or 232.
    unsigned peekToken() const;
    // The next token or 201, moving on; anything else gives 232 and stays.
    unsigned getToken();
    StreamStatus getBool(bool& value);
    StreamStatus getUnsigned(std::uint32_t& value);
    StreamStatus getSigned(std::int32_t& value);
    StreamStatus getString(std::string& text);  // plain and enciphered
    // Passes over values up to the next token (Token) or the end.
    StreamTag skipToToken();

  private:
    void moveOn(std::size_t bytes);  // past marks, too
    std::span<const std::uint8_t> rest() const;
    std::size_t itemSize() const;

    std::vector<std::uint8_t> bytes_;
    std::size_t position_ = 4;
};

}  // namespace platform
