// Workbooks of Excel 95 to 2003 (.xls).
#include <freexl.h>

#include "builder/access/bytes.h"
#include "builder/access/compoundfile.h"
#include "builder/access/excelrecords.h"
#include "builder/access/formats.h"

namespace tables {
namespace {

constexpr const char* Protected = "The workbook is protected by a password.";

struct Close {
    void operator()(const void* handle) const { freexl_close(handle); }
};
using Handle = std::unique_ptr<const void, Close>;

std::uint32_t info(const Handle& handle, unsigned short what) {
    std::uint32_t value = 0;
    return freexl_get_info(handle.get(), what, &value) == FREEXL_OK ? value : 0;
}

Value dateIn(std::string_view text) {
    int year = 0, month = 0, day = 0;
    if (std::sscanf(std::string(text).c_str(), "%d-%d-%d", &year, &month, &day) != 3) return std::string(text);
    return dateOf(year, month, day);
}

Value valueOf(const FreeXL_CellValue& cell) {
    switch (cell.type) {
        case FREEXL_CELL_INT:
            return static_cast<double>(cell.value.int_value);
        case FREEXL_CELL_DOUBLE:
            return cell.value.double_value;
        case FREEXL_CELL_TEXT:
        case FREEXL_CELL_SST_TEXT:
        case FREEXL_CELL_TIME:
            return cell.value.text_value && *cell.value.text_value ? Value(std::string(cell.value.text_value))
                                                                   : Value();
        case FREEXL_CELL_DATE:
        case FREEXL_CELL_DATETIME:
            return cell.value.text_value ? dateIn(cell.value.text_value) : Value();
        default:
            return {};
    }
}

bool readSheet(const Handle& handle, unsigned short index, Workbook& workbook) {
    const char* name = nullptr;
    if (freexl_get_worksheet_name(handle.get(), index, &name) != FREEXL_OK) return false;
    Sheet& sheet = workbook.sheets.emplace_back(name ? name : "");
    unsigned rows = 0;
    unsigned short columns = 0;
    if (freexl_select_active_worksheet(handle.get(), index) != FREEXL_OK ||
        freexl_worksheet_dimensions(handle.get(), &rows, &columns) != FREEXL_OK)
        return false;
    for (unsigned row = 0; row < rows; ++row)
        for (unsigned short column = 0; column < columns; ++column) {
            FreeXL_CellValue cell;
            if (freexl_get_cell_value(handle.get(), row, column, &cell) != FREEXL_OK) return false;
            sheet.set(row, column, valueOf(cell));
        }
    return true;
}

}  // namespace

FileResult openExcel(const std::string& path) {
    const void* opened = nullptr;
    const int status = freexl_open(path.c_str(), &opened);
    const Handle handle(opened);
    if (status != FREEXL_OK) return platform::fail(std::string());
    if (info(handle, FREEXL_BIFF_PASSWORD) == FREEXL_BIFF_OBFUSCATED) return platform::fail(std::string(Protected));

    Workbook workbook;
    const std::uint32_t sheets = info(handle, FREEXL_BIFF_SHEET_COUNT);
    for (std::uint32_t index = 0; index < sheets; ++index)
        if (!readSheet(handle, static_cast<unsigned short>(index), workbook)) return platform::fail(std::string());
    std::string file;
    const auto stream = readFile(path, file) ? compoundStream(file, {"Workbook", "Book"}) : std::nullopt;
    if (!stream) return platform::fail(std::string());
    workbook.ranges = namedRanges(*stream);
    addFormulaResults(*stream, workbook.sheets);
    return tablesOf(std::move(workbook));
}

}  // namespace tables
