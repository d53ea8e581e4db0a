// What a member has of its own, as attributes and children of its element `Category`:
//
//     <Category RefId="2" Format="3" RowExtent="40" Hidden="true" Label="Tea &amp; more">
//       <Blank Extent="10"/>
//       <RankInfo CatCount="5" AutoReRank="false"> <RankCache DimLineFilter="1,4"> <Value RefId="7" Ordinal="1"/> ...
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

#include "client/grid/member.h"
#include "client/grid/namepool.h"

namespace grid {

inline constexpr char trueText[] = "true";

// Without RefId, which the caller knows.
void writeMember(pugi::xml_node category, const Member& own, NamePool& pool);
// Throws support::ReadError.
Member readMember(pugi::xml_node category, const NamePool& pool);

// Numbers of the pool as one text, joined by commas.
std::string joined(const std::vector<PoolNumber>& numbers, NamePool& pool);
std::vector<PoolNumber> split(std::string_view text, const NamePool& pool);

// Formats are stored without their bit.
void writeFormat(pugi::xml_node element, FormatId format);
FormatId readFormat(pugi::xml_node element);
void writeExtent(pugi::xml_node element, const char* attribute, int extent);
int readExtent(pugi::xml_node element, const char* attribute);
const char* orderText(SortOrder order);
SortOrder readOrder(pugi::xml_node element, const char* attribute, SortOrder missing);

}  // namespace grid
