// The same small table in every format, for tests:
//
//     Day          Name         Price
//     2003-12-01   Schräuble    12.5
//                  Bolts        -3
//     1999-02-28
//
// Where a file has many tables it is called "Sales".
#pragma once

#include <string>
#include <vector>

#include "builder/access/tablefile.h"

namespace tables {

struct TestTable {
    enum class Type : std::uint8_t { Date, Text, Number, Truth, Memo };
    struct Column {
        std::string name;
        Type type;
    };
    std::string name;
    std::vector<Column> columns;
    std::vector<std::vector<Value>> rows;
};
TestTable salesTable();

// Long texts lie in a second file beside it.
enum class MemoKind : std::uint8_t { DBase3, DBase4, FoxPro };
void writeDbf(const std::string& path, const TestTable& table = salesTable(), MemoKind memos = MemoKind::DBase3);
void writeParadox(const std::string& path, const TestTable& table = salesTable());
enum class LotusVersion : bool { Wk1, Wk3 };
void writeLotus(const std::string& path, LotusVersion version, const TestTable& table = salesTable());

// By Gnumeric's converter; false when it isn't installed. Names stand for ranges as in "'My sheet'!$A$1:$C$4".
struct TestName {
    std::string name, range;
};
enum class ExcelVersion : std::uint8_t { Excel95, Excel97, Excel2010 };
bool writeExcel(const std::string& path, const std::vector<TestTable>& sheets, const std::vector<TestName>& names,
                ExcelVersion version = ExcelVersion::Excel97);
bool writeExcel(const std::string& path, ExcelVersion version = ExcelVersion::Excel97);  // Sales, a sheet and a range
// A workbook of one sheet, "Data", with rows that stand there as in its file: <row r="2"><c r="B2"><v>7</v></c></row>
void writeSheetXml(const std::string& path, const std::string& rows);

// A query is kept as rows of its parts.
struct TestQuery {
    struct Part {
        int part = 0, flag = 0;
        std::string expression{}, name1{}, name2{};
    };
    std::string name;
    std::vector<Part> parts;
};
struct TestLink {
    std::string name, file, product, table;
};
void writeAccess(const std::string& path, const std::vector<TestTable>& tables = {salesTable()},
                 const std::vector<TestQuery>& queries = {}, const std::vector<TestLink>& links = {});

}  // namespace tables
