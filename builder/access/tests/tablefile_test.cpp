/*
 * Writes small files with the writers for tests and reads them back through openTableFile or the
 * driver functions. The fixture's read() turns a table into lines of text, headings first, or into
 * the one line of a failure, so that both are compared in the same way. The first tests want equal
 * contents from every format; later ones go into spreadsheets, Access queries and linked files.
 * The last ones cut or damage files and want a failure or an end instead of wrong rows. What needs
 * Gnumeric's converter is skipped or left out without it.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <random>

#include "builder/access/bytes.h"
#include "builder/access/lwado.h"
#include "builder/access/testfiles/bytewriter.h"
#include "builder/access/testfiles/tablefiles.h"
#include "platform/text/tests/germanlocale.h"

namespace tables {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Each test gets an empty folder and leaves none behind. The process number in its name keeps test
// programs that run at the same time apart.
class TableFiles : public testing::Test {
  protected:
    TableFiles() { std::filesystem::create_directories(folder_); }
    ~TableFiles() override { std::filesystem::remove_all(folder_); }
    std::string path(const std::string& name) const { return folder_ / name; }

    // The names of the fields, then the rows; "-" stands for null.
    static std::vector<std::string> read(TableFormat format, const std::string& path,
                                         const std::string& table = "Sales", Headings headings = Headings::InFile) {
        // Whatever goes wrong comes back as a single line, with the rows read so far thrown away.
        // So ElementsAre with one HasSubstr is the way to expect a failure.
        const auto file = openTableFile(format, path);
        if (!file) return {"can't open: " + file.error()};
        const auto rows = (*file)->open(table, headings);
        if (!rows) return {rows.error()};
        std::vector<std::string> lines(1);
        for (const std::string& field : (*rows)->fields()) lines[0] += (lines[0].empty() ? "" : "|") + field;
        // Goes on for a failure as well, which the first line inside returns; only a proper end
        // leaves the loop.
        for (auto more = (*rows)->next(); !more || *more; more = (*rows)->next()) {
            if (!more) return {more.error()};
            std::string& line = lines.emplace_back();
            for (std::size_t i = 0; i < (*rows)->fields().size(); ++i) {
                const Value value = (*rows)->value(i);
                // Null and an empty text stay different: "-" and nothing.
                line += (i ? "|" : "") + (std::holds_alternative<std::monostate>(value) ? "-" : textOf(value));
            }
        }
        return lines;
    }

  private:
    std::filesystem::path folder_ = std::filesystem::temp_directory_path() / ("tables" + std::to_string(getpid()));
};

// For dBASE and Paradox the file's name is the table's name, hence the capital letter in
// "Sales.dbf" and "Sales.db".
TEST_F(TableFiles, HaveTheSameTableInEveryFormat) {
    writeDbf(path("Sales.dbf"));
    writeParadox(path("Sales.db"));
    writeLotus(path("sales.wk1"), LotusVersion::Wk1);
    writeLotus(path("sales.wk3"), LotusVersion::Wk3);
    writeAccess(path("sales.mdb"));
    // One expectation for all formats: dates as YYYYMMDD, numbers without idle zeros, nulls kept
    // in every column.
    const auto isSales = ElementsAre("Day|Name|Price", "20031201|Schräuble|12.5", "-|Bolts|-3", "19990228|-|-");
    EXPECT_THAT(read(TableFormat::Dbf, path("Sales.dbf")), isSales);
    EXPECT_THAT(read(TableFormat::Paradox, path("Sales.db")), isSales);
    EXPECT_THAT(read(TableFormat::Lotus, path("sales.wk1")), isSales);
    EXPECT_THAT(read(TableFormat::Lotus, path("sales.wk3")), isSales);
    EXPECT_THAT(read(TableFormat::Access, path("sales.mdb")), isSales);
    // Stands behind the other formats, so that these are checked even where the converter is
    // missing.
    if (!writeExcel(path("sales.xls"))) GTEST_SKIP() << "gnumeric isn't installed (packages.txt names it)";
    EXPECT_THAT(read(TableFormat::Excel, path("sales.xls")), isSales);
    writeExcel(path("sales.xlsx"), ExcelVersion::Excel2010);
    EXPECT_THAT(read(TableFormat::Excel, path("sales.xlsx")), isSales);
}

// A program that follows the user's locale writes 12,5.
TEST_F(TableFiles, HaveTheSameNumbersInEveryLocale) {
    // The files are written before the locale changes, so the test is about reading and computing
    // alone.
    writeDbf(path("Sales.dbf"));
    writeParadox(path("Sales.db"));
    writeAccess(path("sales.mdb"), {salesTable()},
                {{"Double", {{5, 0, "", "Sales"}, {6, 0, "Val(\"2.5\")*[Price]", "P"}}}});
    const platform::GermanLocale german(path(""));
    if (!german.isSet()) GTEST_SKIP() << german.WhyNot;
    const auto endsWell = testing::Contains(testing::EndsWith("|12.5"));
    EXPECT_THAT(read(TableFormat::Dbf, path("Sales.dbf")), endsWell);
    EXPECT_THAT(read(TableFormat::Paradox, path("Sales.db")), endsWell);
    EXPECT_THAT(read(TableFormat::Access, path("sales.mdb")), endsWell);
    // Val reads its text with a point whatever the locale: 2.5 * 12.5 is 31.25 and 2.5 * -3 is
    // -7.5. The null price stays null.
    EXPECT_THAT(read(TableFormat::AccessQueries, path("sales.mdb"), "Double"), ElementsAre("P", "31.25", "-7.5", "-"));
}

TEST_F(TableFiles, HaveLongTextsInASecondFile) {
    using enum TestTable::Type;
    // 1014 characters, more than a block of 512 bytes, so the text runs on into a second block and
    // the one after it begins further behind. The third row has no text and takes no block.
    const std::string text = "Schräuble " + std::string(1000, 'x') + " end";
    const TestTable notes{
        "Notes", {{"Id", Number}, {"Note", Memo}}, {{1.0, "ab"}, {2.0, text}, {3.0, {}}, {4.0, "last"}}};
    const auto areNotes = ElementsAre("Id|Note", "1|ab", "2|" + text, "3|-", "4|last");
    for (const MemoKind kind : {MemoKind::DBase3, MemoKind::DBase4, MemoKind::FoxPro}) {
        writeDbf(path("Notes.dbf"), notes, kind);
        EXPECT_THAT(read(TableFormat::Dbf, path("Notes.dbf"), "Notes"), areNotes) << static_cast<int>(kind);
        // Takes the second file away, so that the next kind can't be read from the one before.
        // After the last round none is left, which the check for a missing file below relies on.
        for (const char* file : {"Notes.dbt", "Notes.fpt"}) std::filesystem::remove(path(file));
    }
    writeParadox(path("Notes.db"), notes);
    EXPECT_THAT(read(TableFormat::Paradox, path("Notes.db"), "Notes"), areNotes);
    writeAccess(path("Notes.mdb"), {notes});
    EXPECT_THAT(read(TableFormat::Access, path("Notes.mdb"), "Notes"), areNotes);

    // Texts that are gone are no nulls.
    EXPECT_THAT(read(TableFormat::Dbf, path("Notes.dbf"), "Notes"), ElementsAre(HasSubstr("Notes.dbt")));
    std::filesystem::remove(path("Notes.mb"));
    EXPECT_THAT(read(TableFormat::Paradox, path("Notes.db"), "Notes"), ElementsAre(HasSubstr("Notes.mb")));
}

TEST_F(TableFiles, MayBeProtected) {
    // Overwrites bytes in place and keeps the file's size. The ASSERT leaves this lambda only, not
    // the test.
    const auto damage = [this](const char* name, std::size_t place, const std::string& with) {
        std::string bytes;
        ASSERT_TRUE(readFile(path(name), bytes));
        writeFile(path(name), bytes.replace(place, with.size(), with));
    };
    const auto isProtected = ElementsAre(HasSubstr("protected by a password"));
    writeParadox(path("Sales.db"));
    // Four bytes other than zero at this place are enough for the file to count as protected.
    damage("Sales.db", 37, "key!");
    EXPECT_THAT(read(TableFormat::Paradox, path("Sales.db")), isProtected);

    if (!writeExcel(path("sales.xls"))) GTEST_SKIP() << "gnumeric isn't installed (packages.txt names it)";
    std::string bytes;
    readFile(path("sales.xls"), bytes);
    // Changes the low byte of the record's type alone. Its length stays, so the records behind it
    // are still found.
    damage("sales.xls", bytes.find(std::string("\x5C\0\x70\0", 4)),
           "\x2F");  // the user's name becomes the cipher's head
    EXPECT_THAT(read(TableFormat::Excel, path("sales.xls")), isProtected);
}

TEST_F(TableFiles, SpreadsheetsHaveNamesSheetsAndParts) {
    using enum TestTable::Type;
    // Without columns the values begin in A1, so the formula refers to the 1 and gives 2.5.
    const TestTable mixed{"More data", {}, {{1.0, "x"}, {"two", "=A1*2.5"}}};
    for (const ExcelVersion version : {ExcelVersion::Excel97, ExcelVersion::Excel2010}) {
        // Both versions are written to one name without an extension, so the reader has only the
        // content to tell them apart.
        if (!writeExcel(path("book"), {salesTable(), mixed},
                        {{"Zone", "'More data'!$A$1:$B$2"}, {"cell", "Sales!$B$2"}}, version))
            GTEST_SKIP() << "gnumeric isn't installed (packages.txt names it)";
        // Sheets end in "$", named ranges don't. The order ignores case, or "cell" would come
        // last.
        EXPECT_THAT((*openTableFile(TableFormat::Excel, path("book")))->names().value(),
                    ElementsAre("cell", "More data$", "Sales$", "Zone"));
        const auto excel = [this](const std::string& table, Headings headings) {
            return read(TableFormat::Excel, path("book"), table, headings);
        };
        // A column with texts and numbers has texts; a formula has its result.
        EXPECT_THAT(excel("'More data$'", Headings::None), ElementsAre("F1|F2", "1|x", "two|2.5"));
        // Rows 2 and 3 of the sheet are the first two below the headings. Without headings the
        // columns are called F1, F2 and so on, counted within the range.
        EXPECT_THAT(excel("[Sales$B2:C3]", Headings::None), ElementsAre("F1|F2", "Schräuble|12.5", "Bolts|-3"));
        // A range can be a single cell.
        EXPECT_THAT(excel("cell", Headings::None), ElementsAre("F1", "Schräuble"));
        EXPECT_THAT(excel("nothing", Headings::None), ElementsAre(HasSubstr("nothing")));
    }
}

TEST_F(TableFiles, TitlesAboveATableAreNoPartOfIt) {
    // Row 1 has a title, row 2 is empty, row 3 has a remark, and the headings begin in B4. Column
    // F has a value but no heading.
    const TestTable report{"Report",
                           {},
                           {{"Sales of 2024"},
                            {},
                            {{}, "as of", "2024-12-31"},
                            {{}, "Region", "Product", {}, "Revenue"},
                            {{}, "North", "Notebooks", "*", 12.5, "late"}}};
    // A table that begins at the top keeps the plain name of its sheet, even with one column and
    // one row.
    const TestTable list{"List", {}, {{"Code"}, {"A"}}};
    TestTable low{"Low", {}, {}};
    // Sixty empty rows put the text into row 61. Such a sheet keeps its plain name, too.
    low.rows.resize(60);
    low.rows.push_back({"far below"});
    if (!writeExcel(path("book"), {report, list, low}, {}, ExcelVersion::Excel2010))
        GTEST_SKIP() << "gnumeric isn't installed (packages.txt names it)";
    EXPECT_THAT((*openTableFile(TableFormat::Excel, path("book")))->names().value(),
                ElementsAre("List$", "Low$", "Report$B4:F"));
    // A column without a heading is named by its position in the range: the third is F3 and the
    // fifth F5.
    EXPECT_THAT(read(TableFormat::Excel, path("book"), "Report$B4:F"),
                ElementsAre("Region|Product|F3|Revenue|F5", "North|Notebooks|*|12.5|late"));
}

// Texts that many records hold together, and numbers in every way that Excel writes them.
TEST_F(TableFiles, SpreadsheetsKeepEveryCell) {
    using enum TestTable::Type;
    // Whole numbers, fractions, signs and large values, as a spreadsheet can store numbers in more
    // than one form.
    constexpr double Numbers[] = {0, -1, 0.01, 12.34, -1e9, 1e10, 3.14159265, 123456789};
    TestTable table{"All", {{"Text", Text}, {"A", Number}, {"B", Number}, {"C", Number}}, {}};
    std::vector<std::string> expected = {"Text|A|B|C"};
    // Texts of up to some 200 characters, with and without an umlaut, in such a number that one
    // record can't hold them.
    for (std::size_t i = 0; i < 500; ++i) {
        const std::string text = std::to_string(i) + (i % 3 ? " ü " : " u ") + std::string(i % 200, 'x');
        std::vector<Value>& row = table.rows.emplace_back(1, Value(text));
        std::string& line = expected.emplace_back(text);
        // Each row takes three numbers that follow one another, and the next row begins one
        // further: 0, -1, 0.01, then -1, 0.01, 12.34. So each number comes to stand in each
        // column.
        for (std::size_t n = i; n < i + 3; ++n) {
            row.emplace_back(Numbers[n % 8]);
            // textOf also makes the text when the file is read, so the two differ only if the
            // value does.
            line += "|" + textOf(row.back());
        }
    }
    for (const ExcelVersion version : {ExcelVersion::Excel95, ExcelVersion::Excel97, ExcelVersion::Excel2010}) {
        // Excel 95 has to come first, because its texts have one byte for a character and no code
        // for this letter in the Western code page. The letter stays for Excel 2010.
        if (version == ExcelVersion::Excel97)
            for (std::size_t i = 0; i < 500; i += 7) {  // these need two bytes for each character
                std::get<std::string>(table.rows[i][0]) += "Ω";
                // One further than in the table, because the first line holds the headings; the
                // letter goes to the end of the text, before the first bar.
                expected[i + 1].insert(expected[i + 1].find('|'), "Ω");
            }
        if (!writeExcel(path("all.xls"), {table}, {}, version))
            GTEST_SKIP() << "gnumeric isn't installed (packages.txt names it)";
        EXPECT_EQ(read(TableFormat::Excel, path("all.xls"), "All$"), expected);
    }
}

TEST_F(TableFiles, UnpackToWhatSomebodyCanHaveFilled) {
    // The file is read once unharmed, so that the failure further down can only come from the
    // changed size.
    writeSheetXml(path("data.xlsx"), "<row r=\"1\"><c r=\"A1\"><v>7</v></c></row>");
    EXPECT_THAT(read(TableFormat::Excel, path("data.xlsx"), "Data$", Headings::None), ElementsAre("F1", "7"));
    // Its directory says that the sheet has 2 GB.
    constexpr std::size_t SizeInDirectory = 24;
    std::string bytes;
    ASSERT_TRUE(readFile(path("data.xlsx"), bytes));
    // The last entry of the directory belongs to the sheet. The bytes are 0x7FFFFFFF with the low
    // one first, 2,147,483,647; the packed data stays as it was.
    bytes.replace(bytes.rfind("PK\1\2") + SizeInDirectory, 4, "\xFF\xFF\xFF\x7F");
    writeFile(path("data.xlsx"), bytes);
    EXPECT_THAT(read(TableFormat::Excel, path("data.xlsx"), "Data$"), ElementsAre(HasSubstr("fits into memory")));
}

TEST_F(TableFiles, AccessQueriesRunOnTheirTables) {
    using enum TestTable::Type;
    // "bolts" is small here and "Bolts" in Sales: the join has to match them all the same.
    const TestTable makers{"Makers", {{"Product", Text}, {"Maker", Text}}, {{"bolts", "Ann"}, {"Screws", "Bob"}}};
    // The numbers by which the parts are kept: Options is 3, Column 6, Join 7, Where 8, Group 9,
    // Having 10 and Order 11. The later tests write some of them as plain numbers.
    enum Part { Type = 1, Parameter, Options, Source = 5, Column, Join, Where, Group, Having, Order };
    // A part is its number, a flag, an expression and two names. For a source the first name is
    // the table and the second its alias; for a column the first one is the heading; for a join
    // both are the tables.
    const std::vector<TestQuery> queries = {
        {"Cheap",
         {{Source, 0, "", "Sales"},
          {Column, 0, "Sales.Day"},
          {Column, 0, "\"No \"\"1\"\": \" & [Name] & \"!\"", "Title"},
          {Where, 0, "[Price]<#12/1/2003# And [Name] Like \"b*\""}}},
        {"Made",
         {{Source, 0, "", "Sales"},
          {Source, 0, "", "Makers"},
          {Column, 0, "Sales.Name"},
          {Column, 0, "Makers.Maker"},
          {Join, 2, "Sales.Name=Makers.Product", "Sales", "Makers"},
          {Order, 0, "Sales.Name", "D"}}},
        {"Pairs",
         {{Options, 1}, {Source, 0, "", "Sales"}, {Source, 0, "", "Makers"}, {Source, 0, "", "Makers", "Others"}}},
        {"Paired", {{Source, 0, "", "Pairs"}, {Column, 0, "Count([Makers.Maker])"}, {Column, 0, "Max([Price])"}}},
        {"Sums", {{Source, 0, "", "Made"}, {Column, 0, "Count(*)/2", "Half"}}},
        {"First", {{Options, 16, "", "1"}, {Source, 0, "", "Sales"}, {Column, 0, "Name"}, {Order, 0, "Len(\"x\")"}}},
        {"Both", {{Type, 9}, {Source, 0, "SELECT Name FROM Sales;"}, {Source, 0, "SELECT Maker FROM Makers;"}}},
        {"Half", {{Options, 48, "", "34"}, {Source, 0, "", "Sales"}, {Column, 0, "Name"}, {Order, 0, "Price"}}},
        {"Last", {{Source, 0, "", "Half"}, {Source, 0, "", "Sales"}, {Column, 0, "Max([Day])", "Last day"}}},
        {"Joined", {{Source, 0, "", "Makers"}, {Column, 0, "[Maker] + \" \" + Left([Product], 1+1*2)", "All"}}},
        {"Unknown", {{Source, 0, "", "Sales"}, {Column, 0, "Rnd([Price])"}}},
        {"Remove", {{Type, 5}, {Source, 0, "", "Sales"}}},
        {"Asks", {{Parameter, 0, "", "Which?"}, {Source, 0, "", "Sales"}}},
    };
    writeAccess(path("sales.mdb"), {salesTable(), makers}, queries);
    const auto query = [this](const std::string& name) {
        return read(TableFormat::AccessQueries, path("sales.mdb"), name);
    };
    // Two quotes within a text stand for one. Like ignores case, so "b*" finds Bolts.
    EXPECT_THAT(query("Cheap"), ElementsAre("Day|Title", "-|No \"1\": Bolts!"));
    // The join with flag 2 keeps the rows of Sales that have no partner. "D" sorts downwards,
    // which puts the null at the end.
    EXPECT_THAT(query("Made"), ElementsAre("Name|Maker", "Schräuble|-", "Bolts|Ann", "-|-"));
    // A query can be the source of another: Made has three rows, and half of that is 1.5, not a
    // whole number.
    EXPECT_THAT(query("Sums"), ElementsAre("Half", "1.5"));
    // With no column of its own and option 1 the query shows the fields of all sources. Those that
    // come twice get a number behind their names.
    EXPECT_THAT(query("Pairs")[0], HasSubstr("|Makers.Product|Makers.Maker|Makers.Product1|Makers.Maker1"));
    // Three sales, two makers and two makers again without a join make 12 rows.
    EXPECT_THAT(query("Paired")[1], "12|12.5");
    EXPECT_THAT(query("First"), ElementsAre("Name", "Schräuble", "Bolts", "-"));  // all share the first place
    // Rows of both parts in their order, under the heading of the first.
    EXPECT_THAT(query("Both"), ElementsAre("Name", "Schräuble", "Bolts", "-", "Ann", "Bob"));
    // 34 percent of three rows are 1.02, so there are two. The null price sorts before -3, and its
    // row has no name.
    EXPECT_THAT(query("Half"), ElementsAre("Name", "-", "Bolts"));  // a third, and what is begun of the next
    // Day comes from Sales, as Half has the name alone.
    EXPECT_THAT(query("Last"), ElementsAre("Last day", "20031201"));
    // Multiplication goes first: 1 + 1 * 2 is 3 letters. From left to right it would be 4, "Ann
    // bolt".
    EXPECT_THAT(query("Joined"), ElementsAre("All", "Ann bol", "Bob Scr"));
    // These three can't be run, and the failure has to say why: an unknown function, a query that
    // changes data, one that asks for a value.
    EXPECT_THAT(query("Unknown"), ElementsAre(HasSubstr("Rnd")));
    EXPECT_THAT(query("Remove"), ElementsAre(HasSubstr("changes data")));
    EXPECT_THAT(query("Asks"), ElementsAre(HasSubstr("parameters")));
    // Queries that can't be run are listed all the same.
    EXPECT_THAT((*openTableFile(TableFormat::AccessQueries, path("sales.mdb")))->names().value(),
                ElementsAre("Asks", "Both", "Cheap", "First", "Half", "Joined", "Last", "Made", "Paired", "Pairs",
                            "Remove", "Sums", "Unknown"));
}

// From long ago until for ever.
TEST_F(TableFiles, AccessKeepsEveryDate) {
    // 1899-12-30 is day 0 of Access dates and must not be taken for a null; 1700 lies before it
    // and has a negative day number.
    writeAccess(path("dates.mdb"), {{"Dates",
                                     {{"Day", TestTable::Type::Date}},
                                     {{dateOf(9999, 12, 31)}, {dateOf(1700, 1, 1)}, {dateOf(1899, 12, 30)}}}});
    EXPECT_THAT(read(TableFormat::Access, path("dates.mdb"), "Dates"),
                ElementsAre("Day", "99991231", "17000101", "18991230"));
}

// Each expression is the one column of a query on Sales that is limited to one row. Day is
// 2003-12-01, a Monday, Name is Schräuble and Price 12.5.
TEST_F(TableFiles, AccessQueriesComputeDatesAndTexts) {
    // Month 15 of 2003 is March 2004, and its day 0 is February 29. A month back from March 31
    // ends there, too. DateDiff counts the borders crossed: from January 31 to December 1 there
    // are 11 months. The week's number depends on the last arguments: 2005-01-01 is in week 1 by
    // default, but with Monday first and four days needed it belongs to week 53 of the year
    // before.
    const std::pair<const char*, const char*> cases[] = {
        {"[Day]+31", "20040101"},
        {"Max([Day])-1", "20031130"},
        {"[Day]-#11/1/2003#", "30"},
        {"2*-1", "-2"},
        {"IIf([Price]>0,[Day],Null)", "20031201"},
        {"DateSerial(Year([Day]),Month([Day])+3,0)", "20040229"},
        {"DateAdd(\"m\",-1,#3/31/2004#)", "20040229"},
        {"DateAdd(\"ww\",2,[Day])", "20031215"},
        {"DateDiff(\"m\",#1/31/2003#,[Day])", "11"},
        {"DateDiff(\"ww\",#11/29/2003#,[Day])", "1"},  // a Sunday lies between them
        {"DatePart(\"q\",[Day])", "4"},
        {"Weekday([Day])", "2"},
        {"Weekday([Day],2)", "1"},
        {"DatePart(\"ww\",#1/1/2005#)", "1"},
        {"DatePart(\"ww\",#1/1/2005#,2,2)", "53"},
        {"DatePart(\"ww\",#12/31/2003#,2,2)", "1"},
        {"DatePart(\"ww\",#1/3/2005#,2,3)", "1"},
        {"Year(#1/1/95#) & Year(#2/1/04#)", "19952004"},
        {"IIf(Yes,On,Off) & IIf(No=Off,\"same\",\"other\")", "-1same"},
        {"Year(\"2003-12-24\")*100+Month(\"12/24/2003\")", "200312"},
        {"Format(7,\"0 \"\"days\"\"\")", "7 days"},
        {"CDate(\"2003-12-24\")", "20031224"},
        {"Format([Day],\"yyyy-mm\")", "2003-12"},
        {"Format([Day],\"\"\"Q\"\"q yy\")", "Q4 03"},
        {"Format([Price]*1000,\"#,##0.00\")", "12,500.00"},
        {"Format(0.256,\"0.0%\")", "25.6%"},
        {"Format(7,\"000\")", "007"},
        {"Switch([Price]>20,\"dear\",[Price]>10,\"fair\")", "fair"},
        {"Choose(2,\"a\",\"b\")", "b"},
        {"Left$([Name],3) & Nz(Null)", "Sch"},
        {"Nz(Null)+1", "1"},
        {"Replace([Name],\"SCHR\",\"\")", "äuble"},
    };
    for (const auto& [expression, result] : cases) {
        // Part 3 with flag 16 and "1" limits the rows, part 5 names the source and part 6 the
        // column with its heading. The file is written anew for each case, so a wrong expression
        // spoils no other case.
        writeAccess(path("sales.mdb"), {salesTable()},
                    {{"X", {{3, 16, "", "1"}, {5, 0, "", "Sales"}, {6, 0, expression, "X"}}}});
        EXPECT_THAT(read(TableFormat::AccessQueries, path("sales.mdb"), "X"), ElementsAre("X", result)) << expression;
    }
}

TEST_F(TableFiles, AccessShowsTablesOfOtherFiles) {
    writeAccess(path("data.mdb"));
    writeDbf(path("Old.dbf"));
    // The first link has a path of another computer; the table must be found in data.mdb beside
    // the front file, whatever the case of the name. The second one names a folder as its file,
    // with "Old#dbf" for Old.dbf in it. The last two lead nowhere.
    writeAccess(path("front.mdb"), {}, {{"Query", {{5, 0, "", "Orders"}, {6, 0, "Sum([Price])", "Total"}}}},
                {{"Orders", "C:\\Shop\\DATA.MDB", "", "Sales"},
                 {"Archive", path(""), "dBASE III;HDR=NO;IMEX=2;", "Old#dbf"},
                 {"Server", "", "ODBC;DSN=Shop;PWD=secret", "sales"},
                 {"Gone", "D:\\gone.mdb", "", "Sales"}});
    const auto table = [this](const char* name) { return read(TableFormat::Access, path("front.mdb"), name); };
    // Links count as tables, even those that can't be opened; the query isn't listed.
    EXPECT_THAT((*openTableFile(TableFormat::Access, path("front.mdb")))->names().value(),
                ElementsAre("Archive", "Gone", "Orders", "Server"));
    const auto isSales = ElementsAre("Day|Name|Price", "20031201|Schräuble|12.5", "-|Bolts|-3", "19990228|-|-");
    EXPECT_THAT(table("Orders"), isSales);
    EXPECT_THAT(table("Archive"), isSales);
    // Found by its name although it isn't in the list. It sums the linked prices, 12.5 - 3, and
    // skips the null.
    EXPECT_THAT(table("Query"), ElementsAre("Total", "9.5"));
    // The link's connection text has a password, which must not get into the message.
    EXPECT_THAT(table("Server"), ElementsAre(testing::AllOf(HasSubstr("server"), testing::Not(HasSubstr("secret")))));
    // The message names the file that the link wants.
    EXPECT_THAT(table("Gone"), ElementsAre(HasSubstr("gone.mdb")));
}

TEST_F(TableFiles, AccessCrosstabsHaveAColumnForEachHeading) {
    using enum TestTable::Type;
    // East has two sales in the same month and one without a month, so a cell has to add up and a
    // null has to become a heading.
    const TestTable sales{"Sales",
                          {{"Shop", Text}, {"Month", Text}, {"Price", Number}},
                          {{"East", "Jan", 1.0}, {"West", "Feb", 2.0}, {"East", "Jan", 4.0}, {"East", {}, 8.0}}};
    enum Part { Type = 1, Source = 5, Column, Group = 9 };
    // The flag tells what a column or a group is for: 0 the value in the cells, 1 the heading
    // across, 2 the rows. Within this test the name Value means the first of them.
    enum Place { Value, Heading, Row };
    // The heading's expression stands twice, as a column and as a group, and so does the shop.
    const auto crosstab = [](const char* name, const char* heading) {
        return TestQuery{name,
                         {{Type, 6},
                          {Source, 0, "", "Sales"},
                          {Column, Value, "Sum([Price])"},
                          {Column, Heading, heading},
                          {Column, Row, "[Shop]"},
                          {Column, Row, "Sum([Price])", "Total"},
                          {Group, Heading, heading},
                          {Group, Row, "[Shop]"}}};
    };
    writeAccess(path("sales.mdb"), {sales},
                {crosstab("All", "[Month]"), crosstab("Some", "[Month] In (\"Feb\",\"Mar\")")});
    // Jan for East is 1 + 4, and the sale without a month stands under "<>". The total adds the
    // row's sales, 1 + 4 + 8.
    EXPECT_THAT(read(TableFormat::AccessQueries, path("sales.mdb"), "All"),
                ElementsAre("Shop|Total|<>|Feb|Jan", "East|13|8|-|5", "West|2|-|2|-"));
    // The In list fixes the columns and their order. Mar is there without any sale, Jan is not,
    // but the total still counts what has no column: East keeps its 13.
    EXPECT_THAT(read(TableFormat::AccessQueries, path("sales.mdb"), "Some"),
                ElementsAre("Shop|Total|Feb|Mar", "East|13|-|-", "West|2|2|-"));
}

// The same table through the driver functions, which return numbers for success and failure and
// write texts into the caller's buffer.
TEST_F(TableFiles, AreReadByDrivers) {
    writeDbf(path("Sales.dbf"));
    char text[NameSize];
    std::int32_t status = 0, isText = 0, truncated = 0;
    LwAdoDriver* const driver = DoDAOInitialize(DBase);
    ASSERT_EQ(OpenDataSourceDBaseDAO(driver, path("Sales.dbf").c_str()), 0);
    EXPECT_EQ(GetTableFieldCount(driver), 3);
    // Fields count from 0, so 1 is the second.
    EXPECT_EQ(GetTableFieldName(driver, text, 1), 0);
    EXPECT_STREQ(text, "Name");
    // Sales has three rows, so the result isn't their number.
    EXPECT_EQ(GetNumRecordsTable(driver), 2);
    // The first row has to be fetched before its fields can be asked for.
    ASSERT_EQ(MoveToNextDAORecordRow(driver, &status), 0);
    EXPECT_EQ(GetRecordsetFieldDateValue(driver, text, 0, &status, &isText), 20031201);
    // A text asked for as a number gives 0 and the status of a null, but isText is set and the
    // text itself is in the buffer.
    EXPECT_EQ(GetRecordsetFieldFloatValue(driver, text, 1, &status, &isText), 0);
    EXPECT_EQ(status, FieldNull);
    EXPECT_EQ(isText, 1);
    EXPECT_STREQ(text, "Schräuble");
    // The size of 6 includes the ending zero and leaves 5 bytes. "Schr" takes 4 and the umlaut two
    // more, so it is dropped whole.
    EXPECT_EQ(GetRecordsetFieldAsciiValue(driver, text, 6, 1, &truncated), 0);
    EXPECT_STREQ(text, "Schr");  // no half of a character
    EXPECT_EQ(truncated, 1);
    // 12.5 loses its fraction.
    EXPECT_EQ(GetRecordsetFieldIntegerValue(driver, text, 2, &status, &isText), 12);
    EXPECT_EQ(status, FieldOk);
    ASSERT_EQ(MoveToNextDAORecordRow(driver, &status), 0);
    // The second row has no day, and a null gives -1 here.
    EXPECT_EQ(GetRecordsetFieldAsciiValue(driver, text, NameSize, 0, &truncated), -1);
    CloseDataSourceDAO(driver);

    // The driver has been closed but not given up, so it can be used for another file. After the
    // failure it has to keep answering with -1.
    EXPECT_EQ(OpenDataSourceDBaseDAO(driver, path("missing.dbf").c_str()), -1);
    EXPECT_EQ(GetTableInfoFromDatabase(driver, text, 0), -1);
    DoDAOExit(driver);
    // A number that is no known kind gives no driver.
    EXPECT_EQ(DoDAOInitialize(9), nullptr);
}

TEST_F(TableFiles, CrosstabsTakeACellFromEveryRange) {
    // The headings across and down belong to ranges of their own, apart from the 2 by 2 values.
    const TestTable sheet{"S", {}, {{{}, "Jan", "Feb"}, {"East", 1.0, 2.0}, {"West", 3.0, 4.0}}};
    if (!writeExcel(path("cross.xls"), {sheet},
                    {{"Months", "S!$B$1:$C$1"}, {"Places", "S!$A$2:$A$3"}, {"Sales", "S!$B$2:$C$3"}}))
        GTEST_SKIP() << "gnumeric isn't installed (packages.txt names it)";
    LwAdoDriver* const driver = DoDAOInitialize(ExcelCrosstab);
    ASSERT_EQ(OpenDataSourceXtabDAO(driver, path("cross.xls").c_str()), 0);
    // Counts the three named ranges, which become the three fields of a row.
    EXPECT_EQ(GetRealNumTables(driver), 3);
    std::vector<std::string> rows;
    std::int32_t status = 0, truncated = 0;
    // Ends with an error or with a status other than 0. An error would show as missing rows in the
    // comparison below.
    while (MoveToNextDAORecordRow(driver, &status) == 0 && status == 0) {
        std::string& row = rows.emplace_back();
        for (std::int32_t field = 0; field < 3; ++field) {
            char text[NameSize];
            GetRecordsetFieldAsciiValue(driver, text, NameSize, field, &truncated);
            row.append(field ? " " : "").append(text);
        }
    }
    // The heading across changes fastest, the one down after it. The third value is the cell where
    // the two meet: Feb and East give C2, which is 2.
    EXPECT_THAT(rows, ElementsAre("Jan East 1", "Feb East 2", "Jan West 3", "Feb West 4"));
    DoDAOExit(driver);
}

// A copy that was broken off is no shorter table.
TEST_F(TableFiles, AreReadWholeOrNotAtAll) {
    writeDbf(path("Sales.dbf"));
    writeParadox(path("Sales.db"));
    writeLotus(path("Sales.wk1"), LotusVersion::Wk1);
    writeLotus(path("Sales.wk3"), LotusVersion::Wk3);
    writeAccess(path("Sales.mdb"));
    // The result is ignored: without the converter there is no file, and the loop below passes
    // over it.
    writeExcel(path("Sales.xls"));
    writeExcel(path("Sales.xlsx"), ExcelVersion::Excel2010);
    for (const auto& [format, extension] :
         {std::pair(TableFormat::Dbf, ".dbf"), std::pair(TableFormat::Paradox, ".db"),
          std::pair(TableFormat::Lotus, ".wk1"), std::pair(TableFormat::Lotus, ".wk3"),
          std::pair(TableFormat::Access, ".mdb"), std::pair(TableFormat::Excel, ".xls"),
          std::pair(TableFormat::Excel, ".xlsx")}) {
        std::string bytes;
        if (!readFile(path("Sales") + extension, bytes)) continue;
        const std::vector<std::string> whole = read(format, path("Sales") + extension);
        // The headings and three rows. If the whole file can't be read, the cuts would prove
        // nothing.
        ASSERT_EQ(whole.size(), 4u);
        constexpr std::size_t Cuts = 150;
        for (std::size_t i = 0; i < Cuts; ++i) {
            // Begins with an empty file and ends at 149 of 150 parts, so the whole file isn't
            // among the cuts.
            writeFile(path("Cut") + extension, bytes.substr(0, bytes.size() * i / Cuts));
            std::string name = "Sales";
            // These two formats take the table's name from the file's name, which is now another.
            if (format == TableFormat::Dbf || format == TableFormat::Paradox) name = "Cut";
            const std::vector<std::string> found = read(format, path("Cut") + extension, name);
            // The cut may have taken nothing that matters, and then the table must be complete.
            // Otherwise it has to be a failure, which shows by a last line without a bar. A table
            // with fewer rows is neither and fails the test.
            const bool isTable = std::ranges::equal(found, whole);
            const bool fails = found.empty() || found.back().find('|') == std::string::npos;
            EXPECT_TRUE(isTable || fails) << extension << " cut to " << i << " of " << Cuts << ": " << found.back();
        }
    }
}

// These bytes end the library that reads such files: wrong numbers of indexes in the tables' definitions. With the last
// one the catalog has more rows than are found.
TEST_F(TableFiles, ADamagedDatabaseEndsItsReaderAlone) {
    // The catalog comes first, the query parts second and Sales third, so their definitions are on
    // pages 2, 4 and 6. The places below depend on that.
    writeAccess(path("sales.mdb"), {salesTable()}, {{"Query", {{5, 0, "", "Sales"}}}});
    std::string bytes;
    ASSERT_TRUE(readFile(path("sales.mdb"), bytes));
    // With pages of 4096 bytes 8247 is byte 55 of page 2, 24631 that of page 6 and 16439 that of
    // page 4. 8208 is byte 16 of page 2, the low byte of the catalog's number of rows, which says
    // 4 before the change.
    const std::tuple<std::size_t, const char*, const char*> cases[] = {{8247, "Sales", "damaged"},
                                                                       {24631, "Sales", "damaged"},
                                                                       {16439, "Query", "can't be read"},
                                                                       {8208, "Sales", "whole"}};
    for (const auto& [place, table, failure] : cases) {
        // Each case begins with the unharmed bytes, so the damages don't add up.
        std::string damaged = bytes;
        damaged[place] = static_cast<char>(217);
        writeFile(path("damaged.mdb"), damaged);
        EXPECT_THAT(read(TableFormat::Access, path("damaged.mdb"), table), ElementsAre(HasSubstr(failure))) << place;
    }
}

// Whatever a file holds, reading it ends: with rows or with a failure.
TEST_F(TableFiles, MayHoldAnything) {
    writeDbf(path("Sales.dbf"));
    writeParadox(path("Sales.db"));
    writeLotus(path("sales.wk1"), LotusVersion::Wk1);
    writeLotus(path("sales.wk3"), LotusVersion::Wk3);
    writeAccess(path("sales.mdb"), {salesTable()}, {{"Query", {{5, 0, "", "Sales"}}}});
    writeExcel(path("sales.xls"));
    const TestTable notes{"Notes", {{"Note", TestTable::Type::Memo}}, {{"ab"}, {std::string(1000, 'x')}}};
    // The long texts go to files named "damaged", too. The loop overwrites the tables but not
    // those files, so damaged tables point into texts that are there.
    writeDbf(path("damaged.dbf"), notes);
    writeParadox(path("damaged.db"), notes);
    // A fixed seed, so that the same files come again in the next run and a failure can be
    // repeated.
    std::mt19937 random(7);
    // The two "damaged" files must stand before the "Sales" files of the same format, whose rounds
    // write over them. The workbook comes last, so the others get the same random numbers with or
    // without the converter.
    for (const auto& [format, name] :
         {std::pair(TableFormat::Dbf, "damaged.dbf"), std::pair(TableFormat::Paradox, "damaged.db"),
          std::pair(TableFormat::Dbf, "Sales.dbf"), std::pair(TableFormat::Paradox, "Sales.db"),
          std::pair(TableFormat::Lotus, "sales.wk1"), std::pair(TableFormat::Lotus, "sales.wk3"),
          std::pair(TableFormat::Access, "sales.mdb"), std::pair(TableFormat::Excel, "sales.xls")}) {
        std::string bytes;
        if (!readFile(path(name), bytes)) continue;
        const std::string extension = std::filesystem::path(name).extension();
        const int rounds = format == TableFormat::Access ? 10 : 100;  // each starts several processes
        // Each round damages a fresh copy of the bytes.
        for (int round = 0; round < rounds; ++round) {
            std::string damaged = bytes;
            // One to eight bytes change, at any places; the copy still has its full size here,
            // which the remainder needs to be above zero.
            for (unsigned changes = 1 + random() % 8; changes > 0; --changes)
                damaged[random() % damaged.size()] = static_cast<char>(random());
            // Every tenth round also loses its end, possibly the whole content.
            if (round % 10 == 0) damaged.resize(random() % damaged.size());
            // Rounds 0, 25, 50 and 75 hold nothing but random bytes. In 0 and 50 they fill what
            // the cut before has left.
            if (round % 25 == 0) std::ranges::generate(damaged, [&random] { return static_cast<char>(random()); });
            writeFile(path("damaged" + extension), damaged);
            const auto file = openTableFile(format, path("damaged" + extension));
            // A file that can't even be opened has no tables to try; read() opens the others again
            // for each name.
            if (!file) continue;
            // "Sales" is the table in most formats, "Query" the query in the database, and
            // "damaged" the name that dBASE and Paradox tables have from their file.
            for (const std::string table : {"Sales", "Query", "damaged"})
                read(format, path("damaged" + extension), table);
        }
    }
}

}  // namespace
}  // namespace tables
