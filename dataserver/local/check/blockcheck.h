// Checks what the head of a stored bitmap block says of its block.
#pragma once

#include <cstdint>

#include "dataserver/cubestore/bitmaphead.h"
#include "dataserver/local/check/report.h"

namespace local {

enum class BitmapOwner : std::uint8_t { Category, Measure };

// "ctg bitmap (category 7, partition 0, block 1, bit 0):"
std::string headingOf(const cubestore::BitmapHead& head, BitmapOwner owner);

// `carrier` goes from block to block of a bitmap: it says which blocks of the group at hand are empty. Marks of a block
// that was never finished are taken from `head` once they are reported. A root may be marked to be ignored.
void examineBitmapBlock(cubestore::BitmapHead& head, BitmapOwner owner, std::uint8_t& carrier, bool isRoot,
                        Report& report);

}  // namespace local
