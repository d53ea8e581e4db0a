/*
 * Writes a test table as a Paradox file by way of pxlib. The columns become field descriptions,
 * with which the file is created; then each row is laid out in a buffer of its own and handed over
 * as a record. The widths in the descriptions also decide where a value stands in that buffer.
 * Memos go to a second file, which has to be set before the first record.
 */
#include <iconv.h>

#include <algorithm>
#include <cstdio>
extern "C" {
#include <paradox.h>  // a header for C
}

#include "builder/access/testfiles/tablefiles.h"
#include "platform/text/text.h"

namespace tables {

void writeParadox(const std::string& path, const TestTable& table) {
    constexpr int TextWidth = 20, MemoWidth = 15;  // a memo's first 5 bytes stand in the table itself
    const auto count = static_cast<int>(table.columns.size());
    // The library frees them.
    auto* const fields = static_cast<pxfield_t*>(std::calloc(table.columns.size(), sizeof(pxfield_t)));
    pxdoc_t* const document = PX_new();
    for (int i = 0; i < count; ++i) {
        const TestTable::Column& column = table.columns[static_cast<std::size_t>(i)];
        fields[i].px_fname = PX_strdup(document, column.name.c_str());
        fields[i].px_ftype = column.type == TestTable::Type::Date   ? pxfDate
                             : column.type == TestTable::Type::Text ? pxfAlpha
                             : column.type == TestTable::Type::Memo ? pxfMemoBLOb
                                                                    : pxfNumber;
        fields[i].px_flen = fields[i].px_ftype == pxfDate       ? 4
                            : fields[i].px_ftype == pxfAlpha    ? TextWidth
                            : fields[i].px_ftype == pxfMemoBLOb ? MemoWidth
                                                                : 8;
    }
    PX_create_file(document, fields, count, path.c_str(), pxfFileTypNonIndexDB);
    // The same code page into which the texts are converted below.
    PX_set_value(document, "codepage", 1252);
    // "Notes.db" gets "Notes.mb", and only if a column holds memos.
    const std::string memos = path.substr(0, path.rfind('.')) + ".mb";
    if (std::ranges::count(table.columns, TestTable::Type::Memo, &TestTable::Column::type) > 0)
        PX_set_blob_file(document, memos.c_str());
    for (const auto& row : table.rows) {
        // A null writes nothing and leaves its zeros, which are read back as null. The widths must
        // add up to at most 256; for Sales they are 4 + 20 + 8 = 32.
        std::vector<char> record(256);
        char* place = record.data();
        for (int i = 0; i < count; ++i) {
            const Value& value = row[static_cast<std::size_t>(i)];
            const int width = fields[i].px_flen;
            if (const auto* date = std::get_if<Date>(&value)) {
                constexpr long FirstDay = 1721425;
                // 20031201 is taken apart into 2003, 12 and 1.
                const long day = PX_GregorianToSdn(date->number / 10000, date->number / 100 % 100, date->number % 100);
                PX_put_data_long(document, place, width, static_cast<int>(day - FirstDay));
            } else if (const auto* memo = std::get_if<std::string>(&value); memo && fields[i].px_ftype == pxfMemoBLOb) {
                std::string bytes = platform::CodePage::open(1252)->fromUtf8(*memo);
                PX_put_data_blob(document, place, width, bytes.data(), static_cast<int>(bytes.size()));
            } else if (const auto* text = std::get_if<std::string>(&value)) {
                PX_put_data_alpha(document, place, width, platform::CodePage::open(1252)->fromUtf8(*text).data());
            } else if (const auto* number = std::get_if<double>(&value)) {
                PX_put_data_double(document, place, width, *number);
            }
            // Moves on after a null, too, or the fields behind it would shift.
            place += width;
        }
        PX_put_record(document, record.data());
    }
    PX_close(document);
    PX_delete(document);
}

}  // namespace tables
