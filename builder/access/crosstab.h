// A workbook read as a cross-tab: each named range is a field, and a row takes one cell from every range.
//
// Ranges of one row are headers, such as the titles of the columns; the others are bodies. With the header Jan, Feb, a
// body of East, West and one of two rows with two cells each, the rows are
//     Jan East first, Feb East second, Jan West third, Feb West fourth
#pragma once

#include "builder/access/tablefile.h"

namespace tables {

class Crosstab : public TableRows {
  public:
    static Result<std::unique_ptr<TableRows>> open(TableFile& file, const std::vector<std::string>& ranges);

    Result<bool> next() override;
    Value value(std::size_t field) override;

  private:
    struct Range {
        std::unique_ptr<TableRows> rows;
        bool isHeader = false;
        std::size_t position = 0;  // of the cell in the current row that it gives now
        bool isExhausted = false;  // a body that has given its row's last cell; headers always
    };
    bool step();
    Result<bool> nextRows();

    std::vector<Range> ranges_;
    bool isFirst_ = true;
};

}  // namespace tables
