// Lays out the few pages of an Access 2000 database that a reader needs.
//
//   page 0      version 1 at 20; from 24 on 128 bytes enciphered with a fixed key
//   page 1      one row for each table: the pages that it has (type 0, first page u32, bits)
//   page 2      the definition of MSysObjects, the catalog; page 3 its rows; then those of the other tables
//
// A page of rows has their number at 12, then where each begins; they lie at its end, the last one first.
#include <array>
#include <numeric>

#include "builder/access/accessdates.h"
#include "builder/access/testfiles/bytewriter.h"
#include "builder/access/testfiles/tablefiles.h"
#include "platform/text/text.h"

namespace tables {
namespace {

using Type = TestTable::Type;
constexpr std::size_t PageSize = 4096;

// One byte wide, because definition() puts the enumerator itself into the column's description.
enum JetType : std::uint8_t { Truth = 1, Long = 4, Double = 7, DateTime = 8, Text = 10, Memo = 12 };
struct Column {
    std::string name;
    JetType type;
};
struct Table {
    std::string name;
    std::vector<Column> columns;
    std::vector<std::vector<Value>> rows;
};

// Bytes that a value takes in the fixed part of a row. Truth takes none, since its value is the
// column's bit at the row's end; Text and Memo lie in the variable part.
std::uint16_t fixedSize(JetType type) {
    return type == Long ? 4 : type == Double || type == DateTime ? 8 : 0;
}
// Truth counts as fixed although it takes no bytes there.
bool isFixed(JetType type) {
    return type != Text && type != Memo;
}

std::string utf16(const std::string& text) {
    return platform::CodePage::open("utf-16le")->fromUtf8(text);
}

// The version has to land at 20 and the enciphered bytes at 24: 4 bytes, 15 of text, a zero and
// the 4 of the version make 24.
std::string header() {
    constexpr std::array<std::uint8_t, 4> Key = {0xC7, 0xDA, 0x39, 0x6B};
    std::array<std::uint8_t, 256> state;
    std::iota(state.begin(), state.end(), std::uint8_t{0});
    // The key schedule of RC4: the key, repeated over 256 steps, shuffles the state.
    for (unsigned i = 0, j = 0; i < 256; ++i) {
        j = (j + state[i] + Key[i % 4]) & 255;
        std::swap(state[i], state[j]);
    }
    ByteWriter page;
    page.put(0x100).text("Standard Jet DB").put('\0').put(1);
    for (unsigned count = 0, i = 0, j = 0; count < 128; ++count) {
        i = (i + 1) & 255;
        j = (j + state[i]) & 255;
        std::swap(state[i], state[j]);
        // What is written is the key stream itself, which is the same as zeros combined with it.
        page.put(state[(state[i] + state[j]) & 255]);  // all zeros once it is deciphered
    }
    return page.pad(PageSize).bytes();
}

// The head takes 14 bytes, then come two for each row. Rows fill the page from its end: with rows
// of 10 and 20 bytes the places are 4086 and 4066. Head, places and rows must fit into the 4096
// bytes together, as there is no second page.
std::string pageOfRows(std::uint32_t owner, const std::vector<std::string>& rows) {
    ByteWriter page;
    page.put(std::uint16_t{0x101}).put(std::uint16_t{0}).put(owner).put(0).put(static_cast<std::uint16_t>(rows.size()));
    std::size_t end = PageSize;
    std::string content;
    for (const std::string& row : rows) {
        end -= row.size();
        page.put(static_cast<std::uint16_t>(end));
        // Put in front, so that the last row comes first in the content and matches the falling
        // places.
        content = row + content;
    }
    return page.pad(end).text(content).bytes();
}

// A bit for each page behind a head of 5 bytes: page 7 sets bit 7 of byte 5, page 9 bit 1 of byte
// 6. The 64 bytes of bits reach up to page 511.
std::string usageRow(std::uint32_t page) {
    ByteWriter row;
    row.put('\0').put(0).pad(5 + 64);
    row.set(5 + page / 8, static_cast<std::uint8_t>(1 << page % 8));
    return row.bytes();
}

// A head of 63 bytes, 25 for each column, then the names. The numbers of columns and the length
// are set into the head at the end, when they are known.
std::string definition(const Table& table, std::uint8_t usage) {
    ByteWriter page;
    std::uint16_t variable = 0, fixedPlace = 0;
    page.put(std::uint16_t{0x102}).pad(16).put(static_cast<std::uint32_t>(table.rows.size())).pad(63);
    const auto count = static_cast<std::uint16_t>(table.columns.size());
    // The low byte is a row of page 1, the upper three are the page: usage 2 gives 0x102. That row
    // must be the one that writeAccess makes for this table.
    page.set(55, std::uint32_t{1} << 8 | usage);
    page.set(59, std::uint32_t{1} << 8 | usage);
    for (std::uint16_t i = 0; i < count; ++i) {
        const JetType type = table.columns[i].type;
        ByteWriter column;
        column.put(type).pad(25);
        column.set(5, i);
        column.set(9, i);
        column.set(15, std::uint8_t{isFixed(type)});
        // A Text column states 100 bytes, which are 50 characters of two bytes; rowOf doesn't cut
        // longer ones.
        column.set(23, type == Text ? std::uint16_t{100} : fixedSize(type));
        if (isFixed(type)) {
            // Places count from the first fixed value, behind the row's two bytes for the number
            // of columns. In MSysObjects Id is at 0, Type at 4 and Flags at 8.
            column.set(21, fixedPlace);
            fixedPlace = static_cast<std::uint16_t>(fixedPlace + fixedSize(type));
        } else {
            // Variable columns are numbered among themselves; rowOf writes their places in this
            // order.
            column.set(7, variable++);
        }
        page.text(column.bytes());
    }
    for (const Column& column : table.columns) {
        const std::string name = utf16(column.name);
        // The length is in bytes of UTF-16, not in characters.
        page.put(static_cast<std::uint16_t>(name.size())).text(name);
    }
    page.set(43, variable);
    page.set(45, count);
    // Taken before the page is padded, so it is the length of the definition and not of the page.
    page.set(8, static_cast<std::uint32_t>(page.size()));
    return page.pad(PageSize).bytes();
}

// The order is: number of columns, fixed values, variable values, their places from last to first,
// their number, and a bit for each column that has a value. For 12.5 and the text "ab" the text
// begins at 2 + 8 = 10 and ends at 14, so 14, 10 and 1 follow it.
std::string rowOf(const Table& table, const std::vector<Value>& values) {
    ByteWriter row;
    row.put(static_cast<std::uint16_t>(table.columns.size()));
    std::vector<std::uint8_t> present((table.columns.size() + 7) / 8);
    for (std::size_t i = 0; i < values.size(); ++i) {
        const JetType type = table.columns[i].type;
        const auto* const date = std::get_if<Date>(&values[i]);
        const double number =
            date ? static_cast<double>(dayOf(*date)) : std::strtod(textOf(values[i]).c_str(), nullptr);
        // False and null look the same for Truth: the bit is clear.
        const bool isNull = std::holds_alternative<std::monostate>(values[i]) || (type == Truth && number == 0);
        if (!isNull) present[i / 8] |= static_cast<std::uint8_t>(1 << i % 8);
        // A null still takes its bytes, as zeros, because the places of the fixed columns in the
        // definition hold for every row.
        if (type == Long) row.put(static_cast<std::int32_t>(number));
        if (type == Double || type == DateTime) row.put(number);
    }
    std::vector<std::uint16_t> places;
    for (std::size_t i = 0; i < values.size(); ++i) {
        if (isFixed(table.columns[i].type)) continue;
        places.push_back(static_cast<std::uint16_t>(row.size()));
        const std::string text = utf16(textOf(values[i]));
        constexpr std::uint32_t Here = 0x80000000;
        // A memo has a head of 12 bytes: its length, with the top bit set for a text that follows
        // in the row itself, and two zeros. An empty one has no head.
        if (table.columns[i].type == Memo && !text.empty())
            row.put(Here | static_cast<std::uint32_t>(text.size())).put(0).put(0);
        row.text(text);
    }
    // One more place for the end, so that a text's length is the difference of two places; a null
    // has two equal ones.
    places.push_back(static_cast<std::uint16_t>(row.size()));
    for (auto place = places.rbegin(); place != places.rend(); ++place) row.put(*place);
    row.put(static_cast<std::uint16_t>(places.size() - 1));
    for (const std::uint8_t byte : present) row.put(byte);
    return row.bytes();
}

// Number has no case of its own and becomes Double.
Table tableOf(const TestTable& from) {
    Table table{from.name, {}, from.rows};
    for (const TestTable::Column& column : from.columns)
        table.columns.push_back({column.name, column.type == Type::Date    ? DateTime
                                              : column.type == Type::Text  ? Text
                                              : column.type == Type::Truth ? Truth
                                              : column.type == Type::Memo  ? Memo
                                                                           : Double});
    return table;
}

}  // namespace

void writeAccess(const std::string& path, const std::vector<TestTable>& tables, const std::vector<TestQuery>& queries,
                 const std::vector<TestLink>& links) {
    // Doubles, because they go into rows of Value; rowOf narrows them to 32 bits, where OfSystem
    // is the top bit alone.
    constexpr double TableObject = 1, ServerObject = 4, QueryObject = 5, LinkObject = 6, OfSystem = -2147483648.0;
    // The two system tables must stay first: the code below fills them as all[0] and all[1], and
    // the catalog's definition thereby lands on page 2.
    std::vector<Table> all = {{"MSysObjects",
                               {{"Id", Long},
                                {"Name", Text},
                                {"Type", Long},
                                {"Flags", Long},
                                {"LvProp", Memo},
                                {"Database", Memo},
                                {"Connect", Memo},
                                {"ForeignName", Text}},
                               {}},
                              {"MSysQueries",
                               {{"ObjectId", Long},
                                {"Attribute", Long},
                                {"Flag", Long},
                                {"Expression", Memo},
                                {"Name1", Text},
                                {"Name2", Text}},
                               {}}};
    for (const TestTable& table : tables) all.push_back(tableOf(table));
    // A table has two pages, its definition and then its rows: index 2 gives 6 and 7.
    const auto pageOf = [](std::size_t index) { return static_cast<std::uint32_t>(2 + index * 2); };
    // The catalog lists itself, too. A table's id is the page of its definition.
    for (std::size_t i = 0; i < all.size(); ++i)
        all[0].rows.push_back({double(pageOf(i)), all[i].name, TableObject, i < 2 ? OfSystem : 0.0, {}, {}, {}, {}});
    const auto text = [](const std::string& text) { return text.empty() ? Value() : Value(text); };
    // A link without a file is one to a server.
    for (const TestLink& link : links)
        all[0].rows.push_back({500.0,
                               link.name,
                               link.file.empty() ? ServerObject : LinkObject,
                               0.0,
                               {},
                               text(link.file),
                               text(link.product),
                               text(link.table)});
    // The id ties a query's entry in the catalog to its parts in MSysQueries.
    for (std::size_t i = 0; i < queries.size(); ++i) {
        const double id = 1000 + static_cast<double>(i);
        all[0].rows.push_back({id, queries[i].name, QueryObject, 0.0, {}, {}, {}, {}});
        for (const TestQuery::Part& part : queries[i].parts) {
            all[1].rows.push_back(
                {id, double(part.part), double(part.flag), text(part.expression), text(part.name1), text(part.name2)});
        }
    }

    std::vector<std::string> usage;
    std::string content;
    // Starts when the catalog and the query parts are complete, since the definitions hold the
    // numbers of rows.
    for (std::size_t i = 0; i < all.size(); ++i) {
        std::vector<std::string> rows;
        for (const auto& row : all[i].rows) rows.push_back(rowOf(all[i], row));
        usage.push_back(usageRow(pageOf(i) + 1));
        content += definition(all[i], static_cast<std::uint8_t>(i)) + pageOfRows(pageOf(i), rows);
    }
    // The pages must come in the order that pageOf assumes: head, usage rows, then definition and
    // rows of one table after the other.
    writeFile(path, header() + pageOfRows(0, usage) + content);
}

}  // namespace tables
