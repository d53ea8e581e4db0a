/*
 * Turns a group of bitmap blocks into the bytes of one database row and back. write() puts a byte
 * of presence bits first, then a short head for each block that is there, then the blocks' data,
 * and a checksum over key and content at the end. read() takes the same steps in reverse and
 * refuses a row in which anything is off. The blocks it fills point into the bytes it was given,
 * so these must outlive the row.
 */
#include "dataserver/cubestore/grouprow.h"

#include <cstring>

#include "dataserver/cubestore/checksum.h"

namespace cubestore {
namespace {

constexpr std::size_t ChecksumSize = sizeof(std::uint32_t);

// Seven bits to a byte, lowest first; a set high bit says that more follow. 300 becomes AC 02, and
// numbers below 128 take one byte.
void putNumber(std::vector<std::uint8_t>& bytes, std::uint32_t number) {
    for (; number >= 0x80; number >>= 7) bytes.push_back(static_cast<std::uint8_t>(number | 0x80));
    bytes.push_back(static_cast<std::uint8_t>(number));
}

// Takes numbers off the front; running over the end makes it unsound for good.
struct Cursor {
    std::span<const std::uint8_t> rest;
    bool sound = true;

    std::uint8_t byte() {
        if (rest.empty()) {
            sound = false;
            return 0;
        }
        const auto value = rest.front();
        rest = rest.subspan(1);
        return value;
    }
    std::uint32_t number() {
        std::uint32_t value = 0;
        // Five bytes are enough for 32 bits, so a fifth that still announces another is an error.
        // At the end of the input byte() gives 0, which ends the loop as well.
        for (int shift = 0; shift < 32; shift += 7) {
            const auto next = byte();
            value |= static_cast<std::uint32_t>(next & 0x7f) << shift;
            if (next < 0x80) return value;
        }
        sound = false;
        return 0;
    }
};

}  // namespace

// An empty block has a negative lastByte and no data. Otherwise the used range must lie within the
// block, and unpacked data must fill it exactly: bytes 10 to 19 need 10 bytes.
bool isSound(const GroupRow::Block& block) {
    if (block.lastByte < 0) return block.data.empty();
    if (block.firstByte < 0 || block.firstByte > block.lastByte || block.lastByte >= BlockBytes) return false;
    const int used = block.lastByte - block.firstByte + 1;
    return block.status & Unpacked ? block.data.size() == static_cast<std::size_t>(used)
                                   : !block.data.empty() && block.data.size() <= BlockBytes;
}

std::uint8_t GroupRow::emptyBlocks() const {
    // A block that isn't there counts as empty too. If blocks 0 to 2 are there and 1 has no bytes,
    // the result is 11111010 in binary.
    std::uint8_t empty = static_cast<std::uint8_t>(~present);
    for (int i = 0; i < GroupBlocks; ++i)
        if (has(i) && blocks[i].lastByte < 0) empty |= 1 << i;
    return empty;
}

void fillHead(BitmapHead& head, const GroupRow& row, int index) {
    GroupRow::Block absent;
    absent.status = NotStored;
    const auto& block = row.has(index) ? row.blocks[index] : absent;
    head.emptyBlocks = index == 0 ? row.emptyBlocks() : 0;
    // In the first value plane this field has another use: it carries the upper bits of the
    // block's own status, at every index.
    if (head.plane == FirstValuePlane) head.emptyBlocks = static_cast<std::uint8_t>(block.status >> ValuePlanesShift);
    head.status = block.status & StatusMask;
    head.firstByte = block.firstByte;
    head.lastByte = block.lastByte;
    head.packedLength = static_cast<std::int16_t>(block.data.size());
    head.unused = 0;
    setHeldRange(head);
}

// The order matches the parameters ?1 to ?4 of the bitmap statements. ?5, the data or the end of a
// range, is left to the caller.
void bindGroup(platform::Statement& statement, const GroupKey& key) {
    statement.bind(1, static_cast<std::int64_t>(key.owner))
        .bind(2, static_cast<std::int64_t>(key.plane))
        .bind(3, static_cast<std::int64_t>(key.partition))
        .bind(4, static_cast<std::int64_t>(key.group));
}

bool GroupRow::read(const GroupKey& key, std::span<const std::uint8_t> bytes) {
    if (bytes.size() <= ChecksumSize) return false;
    const auto content = bytes.first(bytes.size() - ChecksumSize);
    std::uint32_t stored;
    std::memcpy(&stored, bytes.data() + content.size(), sizeof stored);
    // The sum covers the raw bytes of the key, so a row under a wrong key fails, and a new layout
    // of GroupKey would make stored rows unreadable.
    if (stored != checksum(&key, sizeof key, content.data(), content.size())) return false;

    Cursor cursor{content};
    present = cursor.byte();
    std::array<std::uint32_t, GroupBlocks> lengths{};
    for (int i = 0; i < GroupBlocks; ++i) {
        if (!has(i)) continue;
        auto& block = blocks[i];
        block.status = cursor.number();
        const std::uint32_t low = cursor.byte(), middle = cursor.byte(), high = cursor.byte();
        // Twelve bits for firstByte, and above them twelve for lastByte + 1, so that the -1 of an
        // empty block is stored as 0. The bytes 0A 40 01 give 0x01400A, which is 10 and 20 - 1 =
        // 19.
        const auto range = low | middle << 8 | high << 16;
        block.firstByte = static_cast<std::int16_t>(range & 0xfff);
        block.lastByte = static_cast<std::int16_t>((range >> 12) - 1);
        lengths[i] = cursor.number();
    }
    if (!cursor.sound) return false;
    for (int i = 0; i < GroupBlocks; ++i) {
        if (!has(i)) continue;
        if (lengths[i] > cursor.rest.size()) return false;
        blocks[i].data = cursor.rest.first(lengths[i]);
        cursor.rest = cursor.rest.subspan(lengths[i]);
        if (!isSound(blocks[i])) return false;
    }
    // Bytes left over mean that the heads don't fit the data. After false the row may be half
    // filled and must not be used.
    return cursor.rest.empty();
}

void GroupRow::write(const GroupKey& key, std::vector<std::uint8_t>& bytes) const {
    bytes.clear();
    bytes.push_back(present);
    for (int i = 0; i < GroupBlocks; ++i) {
        if (!has(i)) continue;
        const auto& block = blocks[i];
        putNumber(bytes, block.status);
        // firstByte must lie within 0 to 4095 and lastByte within -1 to 4094, or their bits would
        // run into each other or out of the three bytes.
        const std::uint32_t range =
            static_cast<std::uint32_t>(block.firstByte) | static_cast<std::uint32_t>(block.lastByte + 1) << 12;
        for (int shift = 0; shift < 24; shift += 8) bytes.push_back(static_cast<std::uint8_t>(range >> shift));
        putNumber(bytes, static_cast<std::uint32_t>(block.data.size()));
    }
    for (int i = 0; i < GroupBlocks; ++i)
        if (has(i)) bytes.insert(bytes.end(), blocks[i].data.begin(), blocks[i].data.end());
    const auto sum = checksum(&key, sizeof key, bytes.data(), bytes.size());
    const auto* sumBytes = reinterpret_cast<const std::uint8_t*>(&sum);
    bytes.insert(bytes.end(), sumBytes, sumBytes + sizeof sum);
}

}  // namespace cubestore
