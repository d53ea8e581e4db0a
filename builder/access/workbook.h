// A spreadsheet in memory: cells of its sheets and named ranges. Each format fills one; it is read as tables.
//
// A table is a named range, a sheet ("Sheet$", "A:") or a part of one ("Sheet$A1:C9", "A:A1..C9"). A sheet with titles
// above its table is listed as the part below them ("Sheet$A4:G"). A column with cells of several kinds keeps each as
// it is.
#pragma once

#include <deque>
#include <optional>
#include <ranges>

#include "builder/access/tablefile.h"

namespace tables {

// Cells have dates as numbers of days; 1 is 1 January 1900.
Date dateOfCell(std::int64_t day);

struct Range {
    std::string name;
    std::size_t sheet = 0;
    std::uint32_t firstRow = 0, firstColumn = 0, lastRow = 0, lastColumn = 0;
};

// Holds only the cells that are there: one in the last row and column takes no more room than one at the top.
class Sheet {
  public:
    struct Cell {
        std::uint32_t row, column;
        Value value;
    };
    using Row = std::ranges::subrange<std::deque<Cell>::const_iterator>;

    explicit Sheet(std::string name, std::uint32_t mostRows = 65536, std::uint32_t mostColumns = 256)
        : name_(std::move(name)), mostRows_(mostRows), mostColumns_(mostColumns) {}

    const std::string& name() const { return name_; }
    std::uint32_t rows() const { return rows_; }
    std::uint32_t columns() const { return columns_; }

    // Cells come in any order, the last one for a place counts. Those outside the bounds of the format are left out.
    void set(std::uint32_t row, std::uint32_t column, Value value);
    // To be called once all cells are set; what follows wants it.
    void settle();
    Row row(std::uint32_t row) const;
    static const Value& in(Row row, std::uint32_t column);
    // Changes each cell's value.
    void forEach(const auto& change) {
        for (Cell& cell : cells_) change(cell);
    }

  private:
    std::string name_;
    std::uint32_t mostRows_, mostColumns_;
    std::deque<Cell> cells_;
    bool isSettled_ = true;
    std::uint32_t rows_ = 0, columns_ = 0;
};

struct Workbook {
    std::vector<Sheet> sheets;
    std::vector<Range> ranges;
    char sheetMark = '$';  // behind a sheet's name
};

std::unique_ptr<TableFile> tablesOf(Workbook workbook);

// "A1:C9", "$A$1:$C$9", "A:C" or "B7" of a sheet; "": all of it.
std::optional<Range> cellsOf(std::size_t sheet, std::string_view cells);

}  // namespace tables
