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
// Its calculations are those of a Calculator. A look is worked out once for all rows and columns that bring the same
// into a cell; it is good until the report changes. Positions are those of the current lists and layer. Exceptions with
// a driving category read its values, which throws what the cube throws.
#pragma once

#include <deque>
#include <map>
#include <vector>

#include "client/cube/currency.h"
#include "client/formats/exceptions.h"
#include "client/formats/formatlist.h"
#include "client/formats/linefacts.h"
#include "client/formats/look.h"
#include "client/formats/numberwriter.h"
#include "client/grid/grid.h"

namespace formats {

struct CellLook : Look {
    NumberFormat number;
    NumberWriter writer;

    std::string text(const QmdsValue& value) const { return writer.text(value); }
};

class CellLooks : public grid::CellFormats {
  public:
    CellLooks(grid::Grid& report, FormatList& formats, const support::Region& region);

    const CellLook& cell(grid::Position row, grid::Position column, const QmdsValue& value);
    // The look that an exception alone gives it; null: none does.
    const CellLook* exception(grid::Position row, grid::Position column, const QmdsValue& value);
    // How its numbers are written, for a scale along which they stand. With a measure: as if the cell were of that one.
    struct Numbers {
        NumberFormat format;
        QmdsId measure = 0;
    };
    Numbers numbersOf(grid::Position row, grid::Position column, QmdsId measure = 0);
    NumberWriter writerOf(const Numbers& numbers) const { return writer(numbers.format, numbers.measure); }
    const Look& heading(grid::Place place);
    // Which exception gave a cell or heading its look, and in which currency its value is; empty: nothing to tell.
    std::string explain(grid::Position row, grid::Position column, const QmdsValue& value);
    std::string explain(grid::Place heading);

    std::vector<grid::HidingRange> hidingRanges() override;
    std::uint32_t hidingRangesOf(grid::FormatId format) override;
    grid::FormatId newFormat(grid::MemberKind kind, grid::MemberRef base, grid::PoolNumber expression) override;
    std::string text(grid::Position row, grid::Position column, const QmdsValue& value) override {
        return cell(row, column, value).text(value);
    }
    void prepare() override;
    void forget() override;

  private:
    // The two lines that meet in a cell, each with the format that counts there.
    struct Meeting {
        LineFacts row, column;
        QmdsId measure = 0;
    };
    struct Cell {
        CellLook look;
        QmdsId measure = 0;
        std::vector<Exceptions::Test*> tests;  // in the order in which they count
        std::map<int, CellLook> styled;        // by the style of an exception
    };
    Cell& find(grid::Position row, grid::Position column);
    Cell resolve(const LineFacts& row, const LineFacts& column);
    Meeting meet(LineFacts row, LineFacts column);
    AtomReference part(const Meeting& cell, Format::Part part) const;
    NumberFormat number(const Meeting& cell) const;
    NumberFormat cubeNumber(const Meeting& cell) const;
    cube::Currency currencyOf(QmdsId measure) const;
    NumberWriter writer(const NumberFormat& number, QmdsId measure) const;

    const CellLook& styledAs(Cell& cell, int style);
    int styleAt(const Cell& cell, grid::Position row, grid::Position column, const QmdsValue& value);
    CellLook styled(const Cell& cell, int style) const;
    Exceptions::Test* testOf(grid::Place heading);
    std::string tell(const Exceptions::Test& test, int range) const;

    grid::Grid& report_;
    FormatList& formats_;
    support::Region region_;
    Exceptions exceptions_;
    Lines rows_, columns_, layers_;
    std::deque<Cell> cells_;
    std::vector<std::vector<Cell*>> meetings_;                                // by the numbers of row and column
    std::map<std::tuple<grid::AxisId, grid::FormatId, int>, Look> headings_;  // the last one is a style
};

}  // namespace formats
