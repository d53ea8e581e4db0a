// Workbooks of Excel 95 to 2003 (.xls).
#include "builder/access/bytes.h"
#include "builder/access/compoundfile.h"
#include "builder/access/excelrecords.h"
#include "builder/access/formats.h"

namespace tables {

FileResult openExcel(const std::string& path) {
    std::string file;
    const auto stream = readFile(path, file) ? compoundStream(file, {"Workbook", "Book"}) : std::nullopt;
    if (!stream) return platform::fail(std::string());
    auto sheets = sheetsOf(*stream);
    if (!sheets) return platform::fail(std::move(sheets.error()));
    Workbook workbook;
    workbook.sheets = std::move(*sheets);
    workbook.ranges = namedRanges(*stream);
    return tablesOf(std::move(workbook));
}

}  // namespace tables
