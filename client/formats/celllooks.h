// How each cell and heading of a report is drawn, and what stands in it.
//
//     FormatList formats(cube);
//     CellLooks looks(report, formats, support::Region::user());
//     report.use(looks);
//
//     const CellLook& look = looks.cell(row, column, value);
//     applyLook(look, surface);
//     draw(look.text(value), look.align);
//
// A look is worked out once for all rows and columns that bring the same into a cell; it is good until the report
// changes.
#pragma once

#include <deque>
#include <map>
#include <vector>

#include "client/formats/formatlist.h"
#include "client/formats/linefacts.h"
#include "client/formats/numberwriter.h"
#include "client/grid/grid.h"

namespace formats {

struct Look {
    Font font;
    Pattern pattern;
    Align align = Align::Left;  // never Default
};

struct CellLook : Look {
    NumberFormat number;
    NumberWriter writer;

    std::string text(const QmdsValue& value) const { return writer.text(value); }
};

class CellLooks : public grid::CellFormats {
  public:
    CellLooks(grid::Grid& report, FormatList& formats, const support::Region& region);

    // Positions of the current lists and layer.
    const CellLook& cell(grid::Position row, grid::Position column, const QmdsValue& value);
    const Look& heading(grid::Place place);

    std::vector<grid::HidingRange> hidingRanges() override { return {}; }
    std::uint32_t hidingRangesOf(grid::FormatId) override { return 0; }
    grid::FormatId newFormat(grid::MemberKind kind, grid::MemberRef base, grid::PoolNumber expression) override;
    std::string text(grid::Position row, grid::Position column, const QmdsValue& value) override {
        return cell(row, column, value).text(value);
    }
    void prepare() override { forget(); }
    void forget() override;

  private:
    // The two lines that meet in a cell, each with the format that counts there.
    struct Meeting {
        LineFacts row, column;
        QmdsId measure = 0;
    };
    const CellLook& resolve(std::uint32_t row, std::uint32_t column);
    Meeting meet(LineFacts row, LineFacts column);
    AtomReference part(const Meeting& cell, Format::Part part) const;
    NumberFormat number(const Meeting& cell);
    NumberFormat cubeNumber(const Meeting& cell);
    NumberWriter writer(const NumberFormat& number, QmdsId measure) const;

    grid::Grid& report_;
    FormatList& formats_;
    support::Region region_;
    Lines rows_, columns_, layers_;
    std::deque<CellLook> cells_;
    std::vector<std::vector<const CellLook*>> meetings_;  // by the numbers of row and column
    std::map<std::pair<grid::AxisId, grid::FormatId>, Look> headings_;
};

}  // namespace formats
