// Tables that a cube file can carry for each dimension: a list of its categories, how they hang together, and what each
// user class may see. Programs that know the tables needn't walk through the cube. All numbers are u32:
//
//   kind 1   version ; categories ; bytes of table 3
//        2   for each category: id ; checksum over its record, texts, links and rights
//        3   for each category, in tree order: id ; parent ; level ; depth
//        4   version ; classes ; categories ; bytes of table 6 ; 0 ; 0
//        5   for each class: id ; number ; where its bits begin in table 6 ; their bytes
//        6   for each class a bit for each category of table 2, lowest first: set when the class may see it
//
// Kinds 4 to 6 are there only when the cube has user classes.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "dataserver/local/context.h"

namespace local {

class MetadataTables {
  public:
    static constexpr std::uint16_t Kinds = 6;

    static Result<MetadataTables> make(CubeConnection& cube, const DimensionEntry& dimension);

    // By kind, from 1 on.
    const std::vector<std::uint8_t>& table(std::uint16_t kind) const { return tables_[kind - 1u]; }
    std::uint32_t categories() const { return categories_; }
    bool hasSecurity() const { return !table(5).empty(); }

    // Whether the cube file has just these tables.
    Result<bool> areStored(const CubeConnection& cube) const;
    Result<> store(const CubeConnection& cube) const;

  private:
    std::uint32_t dimension_ = 0, categories_ = 0;
    std::array<std::vector<std::uint8_t>, Kinds> tables_;
};

}  // namespace local
