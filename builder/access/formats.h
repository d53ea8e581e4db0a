// The formats behind openTableFile().
#pragma once

#include "builder/access/tablefile.h"

namespace tables {

using RowsResult = Result<std::unique_ptr<TableRows>>;
using FileResult = Result<std::unique_ptr<TableFile>>;

// One table a file: its neighbours of the same kind are the other tables.
RowsResult openDbf(const std::string& path);
RowsResult openParadox(const std::string& path);
// The failure of a table whose long texts lie in a file that isn't there.
inline auto longTextsMissing(const std::string& path) {
    return platform::fail("The file with its long texts is missing: " + path);
}
FileResult openFolder(const std::string& path, RowsResult (*open)(const std::string& path));

FileResult openAccess(const std::string& path);
FileResult openAccessQueries(const std::string& path);
FileResult openExcel(const std::string& path);
FileResult openExcelXml(std::string_view file);  // from 2007 on; its whole content
FileResult openLotus(const std::string& path);

}  // namespace tables
