/*
 * Builds and reads length-prefixed messages made of tagged items. The writer appends items to one
 * byte vector behind a header whose length stays zero until close() fills it in; from then on each
 * put is refused. The reader walks its own copy with a single position: peekKind() classifies the
 * item there, itemSize() makes sure that a value lies wholly before the end's tag, and only then
 * does a getter decode it and move on. A new reader stands at the header's tag, not at an item, so
 * checkHeader() or rewind() has to succeed before items are read.
 */
#include "platform/stream/stream.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>

#include "platform/cipher/cipher.h"

namespace platform {

namespace {

// HeaderAt also serves as the width of the length field, which ends where the header's tag begins.
constexpr std::size_t HeaderAt = 4, GrammarAt = 5, VersionAt = 6;
// LongestString is the most that a two-byte length field can tell. LongestSecret limits the clear
// text; putText() then holds the enciphered one to LongestString.
constexpr std::size_t LongestString = 65535, LongestSecret = 255;
constexpr unsigned LastToken = 199;

constexpr std::uint8_t byteOf(StreamTag tag) {
    return static_cast<std::uint8_t>(tag);
}

// The key of the strings that travel enciphered: the same for every program of this user.
TextCipher secretCipher() {
    return TextCipher("stream");
}

// Each turn shifts the earlier bytes up by eight bits, so 1, 44 gives 1 * 256 + 44 = 300. No bytes
// give 0, and more than eight would push the first ones out.
std::uint64_t bigEndian(std::span<const std::uint8_t> bytes) {
    std::uint64_t value = 0;
    for (auto byte : bytes) value = value << 8 | byte;
    return value;
}

// How many value bytes follow a number's tag, the sign byte aside; 0 for all that is no number.
std::size_t numberSize(StreamTag tag) {
    // Unsigned64 has a size here although getUnsigned() refuses it: itemsOf() needs it to step
    // over a version of eight bytes.
    switch (tag) {
        case StreamTag::Unsigned8:
        case StreamTag::Signed8:
            return 1;
        case StreamTag::Unsigned16:
        case StreamTag::Signed16:
            return 2;
        case StreamTag::Unsigned32:
        case StreamTag::Signed32:
            return 4;
        case StreamTag::Unsigned64:
            return 8;
        default:
            return 0;
    }
}

// Signed numbers carry one more byte behind the magnitude, which is why itemSize() adds this
// answer to their size.
bool isSigned(StreamTag tag) {
    return tag == StreamTag::Signed8 || tag == StreamTag::Signed16 || tag == StreamTag::Signed32;
}

// The size of the length field behind a string's tag; 0 for all that is no string.
std::size_t lengthSize(StreamTag tag) {
    // Enciphered strings are laid out like plain ones, so putText() and itemSize() treat both
    // alike.
    switch (tag) {
        case StreamTag::String8:
        case StreamTag::Secret8:
            return 1;
        case StreamTag::String16:
        case StreamTag::Secret16:
            return 2;
        default:
            return 0;
    }
}

// The items of a whole, closed message, without its end tag.
std::optional<std::span<const std::uint8_t>> itemsOf(std::span<const std::uint8_t> message) {
    // The size is asked first: with eight bytes or more, the reads of the header's tag and of the
    // version's tag below stay inside the message.
    if (message.size() <= VersionAt + 1 || bigEndian(message.first(HeaderAt)) != message.size() ||
        message[HeaderAt] != byteOf(StreamTag::Header) || message.back() != byteOf(StreamTag::End))
        return std::nullopt;
    const auto tag = static_cast<StreamTag>(message[VersionAt]);
    // The items begin behind the version's value bytes: at 8 for a version in one byte, at 15 for
    // one in eight.
    const std::size_t items = VersionAt + 1 + numberSize(tag);
    // At least the end's tag must be left behind the version. If it is all that is left, the
    // message has no items and the span is empty, which is no failure.
    if (numberSize(tag) == 0 || isSigned(tag) || items >= message.size()) return std::nullopt;
    return message.subspan(items, message.size() - 1 - items);
}

}  // namespace

StreamWriter::StreamWriter(std::uint8_t grammar, std::uint32_t version) {
    bytes_.reserve(256);
    // The four zeros keep the place of the length. open_ is already true here by its initializer,
    // so the version goes in like any other unsigned item: 300 becomes 212, 1, 44.
    bytes_ = {0, 0, 0, 0, byteOf(StreamTag::Header), grammar};
    putUnsigned(version);
}

// Writes the lowest `size` bytes, the highest of them first. `size` drops before each shift, so
// 300 in two bytes is shifted by 8 and then by 0, giving 1 and 44. More than four bytes would
// shift a 32-bit value too far.
void StreamWriter::putNumber(std::uint32_t value, std::size_t size) {
    while (size > 0) bytes_.push_back(static_cast<std::uint8_t>(value >> 8 * --size));
}

StreamStatus StreamWriter::putToken(unsigned token) {
    if (!open_) return StreamStatus::NotOpen;
    // A token is its own first byte, so a higher one would read as a tag. The check comes before
    // the narrowing, which would turn 256 into token 0.
    if (token > LastToken) return StreamStatus::BadToken;
    bytes_.push_back(static_cast<std::uint8_t>(token));
    return StreamStatus::Ok;
}

StreamStatus StreamWriter::putBool(bool value) {
    if (!open_) return StreamStatus::NotOpen;
    bytes_.push_back(byteOf(StreamTag::Bool));
    bytes_.push_back(value);
    return StreamStatus::Ok;
}

StreamStatus StreamWriter::putUnsigned(std::uint32_t value) {
    if (!open_) return StreamStatus::NotOpen;
    // The smallest size that holds the value is taken: 255 becomes 210, 255, while 256 becomes
    // 212, 1, 0.
    const auto tag = value < 0x100     ? StreamTag::Unsigned8
                     : value < 0x10000 ? StreamTag::Unsigned16
                                       : StreamTag::Unsigned32;
    bytes_.push_back(byteOf(tag));
    putNumber(value, numberSize(tag));
    return StreamStatus::Ok;
}

StreamStatus StreamWriter::putSigned(std::int32_t value) {
    if (!open_) return StreamStatus::NotOpen;
    // The subtraction is done unsigned because the magnitude of INT32_MIN doesn't fit a signed
    // 32-bit number: 0 - 0x80000000 wraps to 0x80000000, as wanted.
    const auto magnitude = value < 0 ? 0U - static_cast<std::uint32_t>(value) : static_cast<std::uint32_t>(value);
    const auto tag = magnitude < 0x100     ? StreamTag::Signed8
                     : magnitude < 0x10000 ? StreamTag::Signed16
                                           : StreamTag::Signed32;
    bytes_.push_back(byteOf(tag));
    putNumber(magnitude, numberSize(tag));
    // The sign follows the magnitude, 1 for negative: -2 becomes 216, 2, 1.
    bytes_.push_back(value < 0);
    return StreamStatus::Ok;
}

StreamStatus StreamWriter::putText(std::string_view text, StreamTag shortTag, StreamTag longTag) {
    if (!open_) return StreamStatus::NotOpen;
    if (text.size() > LongestString) return StreamStatus::BadString;
    // 255 bytes still fit the one-byte length field, 256 take the long tag. The limit above keeps
    // the length within two bytes, and a refused text leaves the message as it was.
    const auto tag = text.size() < 0x100 ? shortTag : longTag;
    bytes_.push_back(byteOf(tag));
    putNumber(static_cast<std::uint32_t>(text.size()), lengthSize(tag));
    bytes_.insert(bytes_.end(), text.begin(), text.end());
    return StreamStatus::Ok;
}

StreamStatus StreamWriter::putString(std::string_view text) {
    return putText(text, StreamTag::String8, StreamTag::String16);
}

StreamStatus StreamWriter::putSafeString(std::string_view text) {
    if (!open_) return StreamStatus::NotOpen;
    // Measured before enciphering, so the limit a caller sees doesn't depend on what the cipher
    // makes of the text.
    if (text.size() > LongestSecret) return StreamStatus::BadString;
    const auto enciphered = secretCipher().encipher(text);
    return enciphered ? putText(*enciphered, StreamTag::Secret8, StreamTag::Secret16) : StreamStatus::BadString;
}

// `offset` and `count` are bytes within the items, not numbers of items, so a caller who wants
// whole items must cut where they begin and end. An offset right at the end is allowed and adds
// nothing.
StreamStatus StreamWriter::appendSlice(std::span<const std::uint8_t> message, std::size_t offset, std::size_t count) {
    if (!open_) return StreamStatus::NotOpen;
    const auto items = itemsOf(message);
    if (!items) return StreamStatus::Incomplete;
    if (offset > items->size()) return StreamStatus::OffsetTooLarge;
    // The offset was checked above, so the subtraction can't wrap. A count that is too large takes
    // what is left: of items 1, 2, 3, offset 2 and count 9 give just 3.
    const auto slice = items->subspan(offset, std::min(count, items->size() - offset));
    bytes_.insert(bytes_.end(), slice.begin(), slice.end());
    return StreamStatus::Ok;
}

StreamStatus StreamWriter::appendRaw(std::span<const std::uint8_t> message) {
    // The whole message is longer than its items, so this count takes all of them.
    return appendSlice(message, 0, message.size());
}

StreamStatus StreamWriter::close() {
    if (open_) {
        // The end's tag goes in before the length is written, because the length counts it too. A
        // second close() finds open_ false and changes nothing, so the tag is added once.
        bytes_.push_back(byteOf(StreamTag::End));
        // Shifts by 24, 16, 8 and 0, so a length of 300 is stored as 0, 0, 1, 44.
        for (std::size_t i = 0; i < HeaderAt; ++i)
            bytes_[i] = static_cast<std::uint8_t>(bytes_.size() >> 8 * (HeaderAt - 1 - i));
        open_ = false;
    }
    return StreamStatus::Ok;
}

std::span<const std::uint8_t> StreamWriter::bytes() const {
    // The span looks into the writer's own vector and is good only as long as the writer lives.
    return open_ ? std::span<const std::uint8_t>() : bytes_;
}

std::uint8_t* StreamWriter::release() const {
    // Null means either that the message is still open or that malloc had no memory. Each
    // successful call makes another copy, to be freed on its own.
    if (open_) return nullptr;
    auto* copy = static_cast<std::uint8_t*>(std::malloc(bytes_.size()));
    if (copy) std::memcpy(copy, bytes_.data(), bytes_.size());
    return copy;
}

StreamReader::StreamReader(std::span<const std::uint8_t> message) : bytes_(message.begin(), message.end()) {}

StreamReader StreamReader::fromPointer(const void* message) {
    const auto* bytes = static_cast<const std::uint8_t*>(message);
    // The caller vouches that as many bytes can be read as the first four tell. An unclosed
    // message tells 0 and is taken as four bytes, a null pointer as none; checkHeader() answers
    // Incomplete to both.
    return StreamReader(bytes ? std::span(bytes, std::max<std::size_t>(HeaderAt, bigEndian({bytes, HeaderAt})))
                              : std::span<const std::uint8_t>());
}

// Marks are passed here, after an item is taken, so that the getters find the next item or the
// end's tag at the position.
void StreamReader::moveOn(std::size_t bytes) {
    position_ += bytes;
    while (position_ < bytes_.size() && bytes_[position_] == byteOf(StreamTag::Mark)) ++position_;
}

std::span<const std::uint8_t> StreamReader::rest() const {
    // The position may lie behind the end, as in a new reader of an empty message, where it is 4.
    // The limit turns that into an empty span.
    return std::span(bytes_).subspan(std::min(position_, bytes_.size()));
}

StreamStatus StreamReader::checkHeader(std::uint8_t grammar, std::uint32_t version) {
    // The stored length must match exactly, so both cut and lengthened messages end here. The size
    // test in front keeps the byte at HeaderAt readable.
    if (bytes_.size() <= HeaderAt || bigEndian(std::span(bytes_).first(HeaderAt)) != bytes_.size() ||
        bytes_.back() != byteOf(StreamTag::End))
        return StreamStatus::Incomplete;
    if (bytes_[HeaderAt] != byteOf(StreamTag::Header)) return StreamStatus::NoHeader;
    // Byte 4 is 200 and the last byte is 201, so they are two different bytes and the grammar's
    // byte exists.
    if (bytes_[GrammarAt] != grammar) return StreamStatus::WrongGrammar;
    position_ = VersionAt;
    std::uint32_t found = 0;
    // Reading the version also moves the reader to the first item, where it stands even when the
    // answer is VersionTooLow or VersionTooHigh.
    if (getUnsigned(found) != StreamStatus::Ok) return StreamStatus::NoVersion;
    return found < version   ? StreamStatus::VersionTooLow
           : found > version ? StreamStatus::VersionTooHigh
                             : StreamStatus::Ok;
}

StreamStatus StreamReader::rewind() {
    // The version is read again only to get behind it. Neither length nor grammar is looked at, so
    // this doesn't replace checkHeader().
    position_ = VersionAt;
    std::uint32_t version = 0;
    return getUnsigned(version) == StreamStatus::Ok ? StreamStatus::Ok : StreamStatus::Incomplete;
}

std::uint8_t StreamReader::grammar() const {
    return bytes_.size() > GrammarAt ? bytes_[GrammarAt] : 0;
}

StreamTag StreamReader::peekKind() const {
    const auto left = rest();
    // A byte of 225 in the message counts as no item, since that value is kept for the answer
    // below. Other unknown bytes, such as 203, come back as they are, and itemSize() gives 0 for
    // them.
    if (left.empty() || left[0] >= byteOf(StreamTag::None) || left[0] == byteOf(StreamTag::Token))
        return StreamTag::None;
    return left[0] <= LastToken ? StreamTag::Token : static_cast<StreamTag>(left[0]);
}

unsigned StreamReader::peekToken() const {
    return peekKind() == StreamTag::Token ? rest()[0] : byteOf(StreamTag::None);
}

unsigned StreamReader::getToken() {
    const auto left = rest();
    // The end's tag is handed out like a token, so a loop can run until it gets 201. A further
    // call finds nothing left and gives 232.
    if (left.empty() || (left[0] > LastToken && left[0] != byteOf(StreamTag::End))) return byteOf(StreamTag::None);
    const unsigned token = left[0];
    moveOn(1);
    return token;
}

StreamStatus StreamReader::getBool(bool& value) {
    if (peekKind() != StreamTag::Bool) return StreamStatus::NoHeader;
    // 202 right before the end's tag has no value byte of its own.
    if (itemSize() == 0) return StreamStatus::WrongKind;
    value = rest()[1] != 0;
    moveOn(2);
    return StreamStatus::Ok;
}

StreamStatus StreamReader::getUnsigned(std::uint32_t& value) {
    const auto tag = peekKind();
    const auto size = itemSize();
    // A size above 0 proves that the value bytes are there, so the reads below need no check of
    // their own. At most four bytes remain, and the cast loses nothing.
    if (size == 0 || numberSize(tag) == 0 || isSigned(tag) || tag == StreamTag::Unsigned64)
        return StreamStatus::WrongKind;
    value = static_cast<std::uint32_t>(bigEndian(rest().subspan(1, numberSize(tag))));
    moveOn(size);
    return StreamStatus::Ok;
}

StreamStatus StreamReader::getSigned(std::int32_t& value) {
    const auto tag = peekKind();
    const auto size = itemSize();
    if (size == 0 || !isSigned(tag)) return StreamStatus::WrongKind;
    // 64 bits hold every four-byte magnitude with either sign.
    const auto magnitude = static_cast<std::int64_t>(bigEndian(rest().subspan(1, numberSize(tag))));
    const auto number = rest()[size - 1] ? -magnitude : magnitude;
    // 0x80000000 passes only with the sign byte set, as INT32_MIN. Without it the number is one
    // above the largest, and the position stays at the item.
    if (number != static_cast<std::int32_t>(number)) return StreamStatus::WrongKind;
    value = static_cast<std::int32_t>(number);
    moveOn(size);
    return StreamStatus::Ok;
}

StreamStatus StreamReader::getString(std::string& text) {
    const auto tag = peekKind();
    const auto size = itemSize();
    if (size == 0 || lengthSize(tag) == 0) return StreamStatus::WrongKind;
    const auto bytes = rest().subspan(1 + lengthSize(tag), size - 1 - lengthSize(tag));
    // `bytes` looks into the message, which moving on doesn't change. A text that can't be
    // deciphered is therefore passed over too, and the next read goes on behind it.
    moveOn(size);
    text.assign(bytes.begin(), bytes.end());
    if (tag == StreamTag::Secret8 || tag == StreamTag::Secret16) {
        auto clear = secretCipher().decipher(text);
        if (!clear) {
            text.clear();
            return StreamStatus::BadString;
        }
        text = std::move(*clear);
    }
    return StreamStatus::Ok;
}

// Stops in front of the token or the end's tag without taking it. Strings are passed by their
// length alone, so none is deciphered.
StreamTag StreamReader::skipToToken() {
    for (;;) {
        const auto tag = peekKind();
        if (tag == StreamTag::Token || tag == StreamTag::End) return tag;
        const auto size = itemSize();
        // Without a size there is no telling where the next item begins, and moving on by 0 would
        // keep the loop in place for good.
        if (size == 0) return StreamTag::None;
        moveOn(size);
    }
}

// The whole size of the value item at the position; 0 when there is none or it runs over the end.
std::size_t StreamReader::itemSize() const {
    // Tokens, the end's tag and unknown tags fit no case below and keep size 0. A Signed16 takes 1
    // + 2 + 1 = 4 bytes, and so does a String8 of two characters, 1 + 1 + 2. A string's length
    // field is read only if all of it is there.
    const auto left = rest();
    const auto tag = peekKind();
    std::size_t size = 0;
    if (tag == StreamTag::Bool)
        size = 2;
    else if (numberSize(tag) > 0 && tag != StreamTag::Unsigned64)
        size = 1 + numberSize(tag) + isSigned(tag);
    else if (const auto field = lengthSize(tag); field > 0 && left.size() > field)
        size = 1 + field + bigEndian(left.subspan(1, field));
    // The last byte is the end tag, never part of an item.
    return size < left.size() ? size : 0;
}

}  // namespace platform
