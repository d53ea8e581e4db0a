// Workbooks of Excel: those of 95 to 2003 (.xls), and by their first bytes those from 2007 on (.xlsx).
#include "builder/access/bytes.h"
#include "builder/access/excelrecords.h"
#include "builder/access/formats.h"
#include "platform/compoundfile/compoundfile.h"

namespace tables {

FileResult openExcel(const std::string& path) {
    std::string file;
    if (!readFile(path, file)) return platform::fail(std::string());
    if (file.starts_with("PK")) return openExcelXml(file);
    auto stream = platform::readCompoundStream(file, "Workbook");
    if (!stream) stream = platform::readCompoundStream(file, "Book");  // before 97
    if (!stream && platform::readCompoundStream(file, "EncryptedPackage"))
        return platform::fail(std::string("The workbook is protected by a password."));
    if (!stream) return platform::fail(std::string());
    Workbook workbook;
    workbook.sheets = TRY(sheetsOf(*stream));
    workbook.ranges = namedRanges(*stream);
    return tablesOf(std::move(workbook));
}

}  // namespace tables
