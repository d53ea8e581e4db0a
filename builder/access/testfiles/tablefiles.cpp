/*
 * Makes the sample table and writes tables as dBASE, Lotus and Excel files. The dBASE and Lotus
 * files are put together byte by byte in a ByteWriter and written at the end in one go, with long
 * dBASE texts gathered by MemoWriter meanwhile. Excel files come from Gnumeric's converter, which
 * gets an XML workbook as its source. writeSheetXml packs a minimal workbook into a zip archive by
 * itself, so that a test decides on the cells' XML.
 */
#include "builder/access/testfiles/tablefiles.h"

#include <gsf/gsf-outfile-zip.h>
#include <gsf/gsf-output-stdio.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "builder/access/accessdates.h"
#include "builder/access/testfiles/bytewriter.h"
#include "platform/text/text.h"

namespace tables {
namespace {

using Type = TestTable::Type;

std::string ansi(const std::string& text) {
    return platform::CodePage::open(1252)->fromUtf8(text);
}
const Date* dateIn(const Value& value) {
    return std::get_if<Date>(&value);
}
// Dates become day numbers. Null has an empty text and gives 0.
double numberIn(const Value& value) {
    const auto* const date = dateIn(value);
    return date ? static_cast<double>(dayOf(*date)) : std::strtod(textOf(value).c_str(), nullptr);
}

}  // namespace

// Each column has a null in some row, and the umlaut shows whether a code page is converted.
TestTable salesTable() {
    return {"Sales",
            {{"Day", Type::Date}, {"Name", Type::Text}, {"Price", Type::Number}},
            {{dateOf(2003, 12, 1), "Schräuble", 12.5}, {{}, "Bolts", -3.0}, {dateOf(1999, 2, 28), {}, {}}}};
}

namespace {

// Each text in blocks of its own, the first in block 1.
class MemoWriter {
  public:
    // The first block is the file's head, so the first text gets number 1. The FoxPro size is
    // written with its high byte first: 2 and 0 are 512.
    explicit MemoWriter(MemoKind kind) : kind_(kind) {
        if (kind == MemoKind::DBase3) file_.pad(16).put('\x03').pad(BlockSize, '?');
        if (kind == MemoKind::DBase4) file_.pad(20).put(std::uint16_t{BlockSize});
        if (kind == MemoKind::FoxPro) file_.pad(6).put('\x02').put('\0');
        file_.pad(BlockSize);
    }
    // Returns the block's number as the text that goes into the table's record. The file is a
    // whole number of blocks before and after. For dBASE III a text of 1014 bytes in block 2 takes
    // 1016 with its end marks, so the next one begins in block 4.
    std::string add(const std::string& text) {
        const auto size = static_cast<std::uint32_t>(text.size());
        const std::string number = std::to_string(file_.size() / BlockSize);
        // This length includes the 8 bytes of the head; the FoxPro one counts the text alone, with
        // its high byte first.
        if (kind_ == MemoKind::DBase4) file_.put(0x0008FFFF).put(size + 8);
        if (kind_ == MemoKind::FoxPro) file_.text(std::string("\0\0\0\1", 4)).put(__builtin_bswap32(size));
        file_.text(text);
        // This kind stores no length; the two marks end the text.
        if (kind_ == MemoKind::DBase3) file_.put('\x1A').put('\x1A');
        // Rounds up to a whole block. The filling shows up as question marks if a text is read too
        // far.
        file_.pad((file_.size() + BlockSize - 1) / BlockSize * BlockSize, '?');
        return number;
    }
    // The second file has the table's name with another extension.
    void write(const std::string& table) const {
        writeFile(table.substr(0, table.rfind('.')) + (kind_ == MemoKind::FoxPro ? ".fpt" : ".dbt"), file_.bytes());
    }

  private:
    static constexpr std::size_t BlockSize = 512;
    MemoKind kind_;
    ByteWriter file_;
};

}  // namespace

void writeDbf(const std::string& path, const TestTable& table, MemoKind memoKind) {
    // The loops below look a column's type up here, so each Type needs its line.
    constexpr struct {
        Type type;
        char letter;
        std::uint8_t width, decimals;
    } Types[] = {{Type::Date, 'D', 8, 0},
                 {Type::Text, 'C', 20, 0},
                 {Type::Number, 'N', 10, 2},
                 {Type::Truth, 'L', 1, 0},
                 {Type::Memo, 'M', 10, 0}};
    MemoWriter memos(memoKind);
    constexpr std::uint8_t Windows = 3;
    ByteWriter fields, records;
    // The first byte of a record marks whether it is deleted. Sales has 1 + 8 + 20 + 10 = 39
    // bytes.
    std::uint16_t width = 1;
    for (const TestTable::Column& column : table.columns)
        for (const auto& type : Types)
            if (type.type == column.type) {
                // A field's description has 32 bytes: 11 for the name, 1, 4, 1, 1 and 14. The 0 is
                // an int and takes the four.
                fields.text(column.name, 11).put(type.letter).put(0).put(type.width).put(type.decimals).text("", 14);
                width = static_cast<std::uint16_t>(width + type.width);
            }
    for (const auto& row : table.rows) {
        records.put(' ');
        for (std::size_t i = 0; i < row.size(); ++i)
            for (const auto& type : Types)
                if (type.type == table.columns[i].type) {
                    // A null memo keeps its blank field and gets no block.
                    const bool isMemo = type.type == Type::Memo && !isNull(row[i]);
                    const bool isNumber = type.type == Type::Number || isMemo;
                    std::string text = ansi(textOf(row[i]));
                    // The field holds the number of the block instead of the text.
                    if (isMemo) text = memos.add(text);
                    // Numbers stand at the right: "12.5" gets six blanks in front. The text must
                    // not be longer than the field, since the difference is unsigned.
                    if (isNumber) text.insert(0, type.width - text.size(), ' ');
                    records.text(text, type.width, ' ');
                }
    }
    // It is counted in the head, so a reader that doesn't skip it shows a row of question marks.
    records.put('*').text("", width - 1u, '?');  // one that was deleted
    ByteWriter file;
    file.put('\x03').text("\x67\x01\x01").put(static_cast<std::uint32_t>(table.rows.size() + 1));
    // The head's length covers 32 bytes, the fields and the '\r' behind them: 129 for the three
    // fields of Sales. The code page's mark has to land at 29.
    file.put(static_cast<std::uint16_t>(32 + fields.size() + 1)).put(width).pad(29).put(Windows).pad(32);
    writeFile(path, file.text(fields.bytes()).put('\r').text(records.bytes()).put('\x1A').bytes());
    // Without a memo column there is no second file.
    if (std::ranges::count(table.columns, Type::Memo, &TestTable::Column::type) > 0) memos.write(path);
}

// The table stands in a named range with its headings in row 0. It needs at least one column,
// because the last column's index is computed by subtraction.
void writeLotus(const std::string& path, LotusVersion version, const TestTable& table) {
    const bool isWk3 = version == LotusVersion::Wk3;
    constexpr std::uint8_t ShowsDate = 0x72, General = 0x71;
    ByteWriter file;
    // A record is its type, the length of its content and the content.
    const auto record = [&file](std::uint16_t type, const ByteWriter& content) {
        file.put(type).put(static_cast<std::uint16_t>(content.size())).text(content.bytes());
    };
    const auto rows = static_cast<std::uint16_t>(table.rows.size()),
               last = static_cast<std::uint16_t>(table.columns.size() - 1);
    record(0, isWk3 ? ByteWriter().put(std::uint16_t{0x1000}).put(std::uint16_t{4}).pad(16).put('\x01').pad(26)
                    : ByteWriter().put(std::uint16_t{0x406}));
    // The range runs from the first cell to the last one. The number of rows serves as the last
    // row's index, as the headings take row 0. Wk3 names row, sheet and column, the other version
    // column before row.
    if (isWk3)
        record(9, ByteWriter().text(table.name, 16).put(0).put(rows).put('\0').put(static_cast<char>(last)));
    else
        record(11, ByteWriter().text(table.name, 16).put(0).put(last).put(rows).put('\0'));

    // Null writes no record, so the cell is missing from the file. In Wk1 a cell begins with its
    // format, in Wk3 with its place alone.
    const auto cell = [&](std::uint16_t row, std::uint16_t column, const Value& value) {
        const bool isDate = dateIn(value);
        ByteWriter place;
        if (isWk3)
            place.put(row).put('\0').put(static_cast<char>(column));
        else
            place.put(isDate ? ShowsDate : General).put(column).put(row);
        const auto* const text = std::get_if<std::string>(&value);
        if (text) {
            // The apostrophe in front is the label's alignment and no part of the text.
            record(isWk3 ? 0x16 : 0x0F, place.put('\'').text(platform::CodePage::open(850)->fromUtf8(*text)).put('\0'));
        } else if (!isNull(value)) {
            record(isWk3 ? 0x27 : 0x0E, place.put(numberIn(value)));
        }
        // Wk3 keeps formats apart from the cells: one record for the row, with an entry for each
        // column up to the date's own. Without it the date would be a plain number.
        if (isWk3 && isDate) {
            ByteWriter formats;
            formats.put('\0').put('\0').put(row);
            for (std::uint16_t i = 0; i <= column; ++i) formats.put(std::uint32_t{i == column ? ShowsDate : General});
            record(0x13, formats);
        }
    };
    for (std::uint16_t column = 0; column <= last; ++column) cell(0, column, table.columns[column].name);
    for (std::uint16_t row = 0; row < rows; ++row)
        for (std::uint16_t column = 0; column <= last; ++column) cell(row + 1, column, table.rows[row][column]);
    // The record that ends the file.
    record(1, {});
    writeFile(path, file.bytes());
}

// Writes the source beside the target, then lets ssconvert make the workbook. Names, ranges and
// texts go into the XML as they are, so they must hold no markup, and the path must hold no
// apostrophe, as it is quoted for the shell.
bool writeExcel(const std::string& path, const std::vector<TestTable>& sheets, const std::vector<TestName>& names,
                ExcelVersion version) {
    const std::string source = path + ".gnumeric";
    std::ofstream file(source);
    file << "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<g:Workbook xmlns:g=\"http://www.gnumeric.org/v10.dtd\">"
            "<g:SheetNameIndex>";
    for (const TestTable& sheet : sheets) file << "<g:SheetName>" << sheet.name << "</g:SheetName>";
    file << "</g:SheetNameIndex><g:Names>";
    for (const TestName& name : names)
        file << "<g:Name><g:name>" << name.name << "</g:name><g:value>" << name.range << "</g:value></g:Name>";
    file << "</g:Names><g:Sheets>";
    for (const TestTable& sheet : sheets) {
        file << "<g:Sheet><g:Name>" << sheet.name << "</g:Name><g:Cells>";
        std::size_t row = 0;
        const auto cell = [&](std::size_t column, const Value& value) {
            if (isNull(value)) return;
            file << "<g:Cell Row=\"" << row << "\" Col=\"" << column << '"';
            // A text that begins with "=" becomes a formula, for which the converter finds the
            // result. Other texts and numbers state their type; a date is a number with a date's
            // format.
            const auto* const text = std::get_if<std::string>(&value);
            if (text && text->starts_with('='))
                file << '>' << *text;
            else if (text)
                file << " ValueType=\"60\">" << *text;
            else
                file << " ValueType=\"40\"" << (dateIn(value) ? " ValueFormat=\"yyyy-mm-dd\">" : ">")
                     << platform::numberText(numberIn(value));
            file << "</g:Cell>";
        };
        for (std::size_t i = 0; i < sheet.columns.size(); ++i) cell(i, sheet.columns[i].name);
        // A sheet without columns gets no row of headings, and its values begin in row 0.
        if (!sheet.columns.empty()) ++row;
        for (const auto& values : sheet.rows) {
            for (std::size_t i = 0; i < values.size(); ++i) cell(i, values[i]);
            // Counts empty rows, too, so they stay as gaps in the sheet.
            ++row;
        }
        file << "</g:Cells></g:Sheet>";
    }
    file << "</g:Sheets></g:Workbook>";
    // The converter reads the file next, so it must be complete on the disk.
    file.close();
    // In the order of ExcelVersion, whose value is the index.
    constexpr const char* Formats[] = {"excel_biff7", "excel_biff8", "xlsx2"};
    const std::string format = Formats[static_cast<std::size_t>(version)];
    const std::string command = "ssconvert -T Gnumeric_Excel:" + format + " '" + source + "' '" + path + "'";
    // False for whatever makes the command fail, a missing converter included.
    return std::system((command + " >/dev/null 2>&1").c_str()) == 0;
}

// The range covers the headings and the three rows.
bool writeExcel(const std::string& path, ExcelVersion version) {
    return writeExcel(path, {salesTable()}, {{"Sales", "Sales!$A$1:$C$4"}}, version);
}

// The sheet is found by its id: the workbook calls it "one", and the relationships lead from there
// to the part with the rows. The rows go in unchanged.
void writeSheetXml(const std::string& path, const std::string& rows) {
    GsfOutput* const file = gsf_output_stdio_new(path.c_str(), nullptr);
    GsfOutfile* const archive = gsf_outfile_zip_new(file, nullptr);
    const std::pair<const char*, std::string> parts[] = {
        {"xl/workbook.xml", "<workbook><sheets><sheet name=\"Data\" id=\"one\"/></sheets></workbook>"},
        {"xl/_rels/workbook.xml.rels",
         "<Relationships><Relationship Id=\"one\" Target=\"worksheets/sheet1.xml\"/></Relationships>"},
        {"xl/worksheets/sheet1.xml", "<worksheet><sheetData>" + rows + "</sheetData></worksheet>"},
    };
    // The sheet comes last, and so does its entry in the archive's directory; the test that
    // changes this entry looks for the last one.
    for (const auto& [name, text] : parts) {
        GsfOutput* const part = gsf_outfile_new_child(archive, name, false);
        gsf_output_write(part, text.size(), reinterpret_cast<const guint8*>(text.data()));
        gsf_output_close(part);
        g_object_unref(part);
    }
    // Closes the archive after its parts and before the file is let go, as a zip's directory
    // follows the parts.
    gsf_output_close(GSF_OUTPUT(archive));
    g_object_unref(archive);
    g_object_unref(file);
}

}  // namespace tables
