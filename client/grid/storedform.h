// The stored form of a report's grid, which report file, undo and clipboard share:
//
//     <ReportAxis Extent="90" Identifier="row" CurPos="2" RankOrSort="Sort">                      an Explorer report
//       <NestGroup RefId="1"> <NestLevel/> <Category RefId="2" Format="3"/> <Category RefId="T6" After="2"
//       Name="Share"/>
//       </NestGroup>
//       <SortController SortBy="values" SortOrder="descending" AutoSort="true" RefIds="7"/> </ReportAxis>
//     <ReportAxis Identifier="col">                                                               a Reporter report
//       <NestGroup> <NestLevel/> <NestLevel/>
//         <Category RefId="5"> <Category RefId="7"/> <Category RefId="5"/> </Category>  <Category RefId="9"/>
//         <NestGroup> <NestLevel Extent="40"/> <Category RefId="10"/> </NestGroup> </NestGroup> </ReportAxis>
//     <ReportSettings ValueMode="1" Suppress="2" AutoData="false"/>
//
// A subset is one Category with the QueryKey of its search. Where the user has put its members in order, there is one
// for each stretch of them, and InOrder names them.
//
// A NestGroup inside another is nested in it, one beside another begins a new block. In an Explorer report its RefId is
// the owner, and only members with something of their own are written; InOrder names all of them where the user has put
// them in order once. Undo texts write members in a row that differ only by their numbers as one element:
// RefId="5-900,12".
#pragma once

#include <array>
#include <string>
#include <vector>

#include <pugixml.hpp>

#include "client/grid/gridstate.h"
#include "client/grid/group.h"

namespace grid {

enum class TextUse : std::uint8_t { File, Undo, Archive };  // an archive has records of their own for sets

struct StoredGrid {
    Mode mode = Mode::Explorer;
    Settings settings;
    std::array<AxisContent, 3> axes;
    std::array<Place, 3> current;
    std::array<bool, 3> sortAsked{};  // the order was too long to be kept, but can be made again
    std::vector<CategorySet> sets;
};

// Members in a row that differ only by their numbers stand apart in files, since other programs read these.
enum class Alike : bool { Apart, Joined };
void writeGrid(pugi::xml_node specification, GridState& state, TextUse use, Alike alike = Alike::Apart);
// Members as Reporter reports store them, below one element.
MemberTree::Outline readMembers(pugi::xml_node parent, GridState& state);
// The pool has the names already. Throws support::ReadError.
StoredGrid readGrid(pugi::xml_node specification, GridState& state);

}  // namespace grid
