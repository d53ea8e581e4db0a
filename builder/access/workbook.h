// A spreadsheet in memory: cells of its sheets and named ranges. Each format fills one; it is read as tables.
//
// A table is a named range, a sheet ("Sheet$", "A:") or a part of one ("Sheet$A1:C9", "A:A1..C9"). A sheet with titles
// above its table is listed as the part below them ("Sheet$A4:G"). A column with cells of several kinds keeps each as
// it is.
#pragma once

#include <optional>

#include "builder/access/tablefile.h"

namespace tables {

// Cells have dates as numbers of days; 1 is 1 January 1900.
Date dateOfCell(std::int64_t day);

struct Range {
    std::string name;
    std::size_t sheet = 0;
    std::uint32_t firstRow = 0, firstColumn = 0, lastRow = 0, lastColumn = 0;
};

class Sheet {
  public:
    explicit Sheet(std::string name, std::uint32_t mostRows = 65536, std::uint32_t mostColumns = 256)
        : name_(std::move(name)), mostRows_(mostRows), mostColumns_(mostColumns) {}

    const std::string& name() const { return name_; }
    std::uint32_t rows() const { return static_cast<std::uint32_t>(rows_.size()); }
    std::uint32_t columns() const { return columns_; }
    const Value& cell(std::uint32_t row, std::uint32_t column) const;
    // Cells outside the bounds of the format are left out.
    void set(std::uint32_t row, std::uint32_t column, Value value);

  private:
    std::string name_;
    std::uint32_t mostRows_, mostColumns_;
    std::vector<std::vector<Value>> rows_;
    std::uint32_t columns_ = 0;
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
