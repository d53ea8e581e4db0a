/*
 * Compares the fields of a block's head with each other and reports what doesn't fit together.
 * examineBitmapBlock runs the checks in order and goes on after a finding, so one block can give
 * several messages. Two things outlast a call: the carrier, which later blocks of the same group
 * are checked against, and the status in the head, from which the marks for dirty and new are
 * taken.
 */
#include "dataserver/local/check/blockcheck.h"

#include "dataserver/local/records/storedrecords.h"

namespace local {

using namespace cubestore;

namespace {

constexpr int AllOnesLength = 3;  // bytes of a packed block whose bits are all set

struct Mark {
    std::uint32_t status;
    const char* text;
};
// What only the first value plane of a measure may say: which kinds of value its rows have.
constexpr Mark ValueMarks[] = {
    {NegativeExists, "(0) status.negativeExists"},     {ZeroExists, "(0) status.zeroExists"},
    {ValueExists, "(0) status.valueExists"},           {MissingExists, "(0) status.missingExists"},
    {ZeroDivideExists, "(0) status.zerodivideExists"}, {ErrorExists, "(0) status.errorExists"},
};
constexpr int FirstUnusedMark = 17;

// A block without bits is worth storing only if its head tells something: as part of the first
// value plane or as the first of its group. Nothing may then be packed or held.
void checkEmpty(const BitmapHead& head, bool mayBeEmpty, Report& report) {
    if (!mayBeEmpty)
        report.tell(
            "empty bitmap (first 0, last -1) but neither value-bit-0 (value_bit_no != 128) nor BZB carrier: "
            "block_no % 8 =",
            head.block % GroupBlocks);
    if (head.packedLength != 0) report.tell("empty bitmap (first 0, last -1), packed_len", head.packedLength);
    if (head.heldFrom != 0) report.tell("empty bitmap (first 0, last -1), block_offset", head.heldFrom);
}

// Which blocks of the group are empty is known to its first block.
void checkCarrier(const BitmapHead& head, bool isFirstValuePlane, bool isEmpty, std::uint8_t& carrier, Report& report) {
    // In the first value plane emptyBlocks isn't a mask of empty blocks, so the carrier is
    // cleared. Elsewhere the first block of a group brings the mask. In groups of 8, block 10 has
    // place 2 and is tested against bit 1 << 2 = 4.
    const int place = head.block % GroupBlocks;
    if (isFirstValuePlane)
        carrier = 0;
    else if (place == 0)
        carrier = head.emptyBlocks;
    else if (head.emptyBlocks != 0)
        report.tell("non-BZB carrier but BZB set: no_of_bits", head.emptyBlocks);
    // Only a block with bits that is marked as empty is told, not an empty one whose bit is clear.
    if (!isEmpty && (carrier & (1 << place)))
        report.tell("non-empty block idicated as empty - its bit is set in carrier's BZB field = ", carrier);
}

void checkForm(const BitmapHead& head, Report& report) {
    // Unpacked bytes are stored one to one: from byte 10 to 29 the length must be 20.
    if ((head.status & Unpacked) && head.lastByte - head.firstByte + 1 != head.packedLength) {
        report.tell("flag uncompressable is 1, packed_len ", head.packedLength);
        report.tell("\t firstbyte", head.firstByte);
        report.tell("\t lastbyte (should be firstbyte+packed_len-1) is", head.lastByte);
    }
    if (head.status & BlockPending) report.tell("(0) status.pending", 1);
    if (head.status & AllOnes) {
        if (head.firstByte != 0) report.tell("status.all1 is 1 but firstbyte (should be 0) is", head.firstByte);
        if (head.lastByte != BlockBytes - 1)
            report.tell("status.all1 is 1 but lastbyte (should be 1791) is", head.lastByte);
        if (head.packedLength != AllOnesLength)
            report.tell("status.all1 is 1 but packed_len (should be 3) is", head.packedLength);
    }
    if (head.status & BlockEmpty) report.tell("(0) status.empty", 1);
}

}  // namespace

std::string headingOf(const BitmapHead& head, BitmapOwner owner) {
    const bool isMeasure = owner == BitmapOwner::Measure;
    return std::string(isMeasure ? "val bitmap (measure " : "ctg bitmap (category ") + std::to_string(head.owner) +
           ", partition " + std::to_string(head.partition) + ", block " + std::to_string(head.block) + ", bit " +
           std::to_string(head.plane) + "):\n";
}

void examineBitmapBlock(BitmapHead& head, BitmapOwner owner, std::uint8_t& carrier, bool isRoot, Report& report) {
    const bool isEmpty = head.firstByte == 0 && head.lastByte == -1;
    const bool isFirstValuePlane = owner == BitmapOwner::Measure && head.plane == Plane::Values;
    // Returns before the carrier is touched: nothing is stored, so there is nothing to compare.
    if (isEmpty && (head.status & NotStored)) return;

    if (isEmpty) checkEmpty(head, isFirstValuePlane || head.block % GroupBlocks == 0, report);
    checkCarrier(head, isFirstValuePlane, isEmpty, carrier, report);
    for (const Mark mark : {Mark{BlockDirty, "(0) status.dirty"}, {BlockNew, "(0) status.new"}}) {
        if (!(head.status & mark.status)) continue;
        report.tell(mark.text, 1);
        // The caller sees from the changed status that the block had such a mark.
        head.status &= ~mark.status;
    }
    checkForm(head, report);
    if (!isFirstValuePlane)
        for (const Mark& mark : ValueMarks)
            if (head.status & mark.status) report.tell(mark.text, 1);
    if (head.status & NotStored) report.tell("(0) status.not_found", 1);
    if ((head.status & IgnoreBlock) && !isRoot) report.tell("(0) status.ignore", 1);
    if (head.status & Propagated) report.tell("(0) status.propagated", 1);
    // The shifted rest is told, so bit 18 alone shows up as 2.
    if (head.status >> FirstUnusedMark != 0) report.tell("(0) status.filler_2", head.status >> FirstUnusedMark);
    // The used bytes must lie within those held. With 50 bytes held from 100, the last may be 149.
    // An empty block holding nothing passes, as -1 is not above 0 + 0 - 1.
    if (head.firstByte < head.heldFrom || head.lastByte > head.heldFrom + head.heldBytes - 1) {
        report.tell("discrepancy firstbyte", head.firstByte);
        report.tell("\t lastbyte", head.lastByte);
        report.tell("\t block_len", head.heldBytes);
        report.tell("\t block_offset", head.heldFrom);
    }
}

}  // namespace local
