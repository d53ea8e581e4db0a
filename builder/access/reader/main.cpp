// loomaccess FILE [TABLE]: sends the rows of a table in an Access database as rowstream.h says; without a table, the
// names of the user's tables.
//
// The library that reads the file believes all that stands there. A damaged one can end the process or keep it busy for
// ever, so it is a process of its own: whoever started it (accessprocess.h) sees that the rows don't come to their end.
#include <type_traits>  // first: the library's header takes all that it includes for C

#include <mdbtools.h>
#include <sys/time.h>

#include <charconv>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "builder/access/rowstream.h"
#include "platform/text/plainnumbers.h"

namespace {

using namespace tables;

struct Close {
    void operator()(MdbHandle* handle) const { mdb_close(handle); }
    void operator()(MdbTableDef* table) const { mdb_free_tabledef(table); }
};
using Handle = std::unique_ptr<MdbHandle, Close>;
using Table = std::unique_ptr<MdbTableDef, Close>;

template <class T>
void send(const T& value) {
    std::fwrite(&value, sizeof value, 1, stdout);
}
void sendText(std::string_view text) {
    send(static_cast<std::uint32_t>(text.size()));
    std::fwrite(text.data(), 1, text.size(), stdout);
}
template <class T>
void sendNumber(ValueKind kind, T value) {
    static_assert(sizeof value == 8);
    send(kind);
    send(value);
}

int finish() {
    send(RowMark::End);
    return 0;
}
int fail(std::string_view text) {
    send(RowMark::Failure);
    sendText(text);
    return 1;
}

// No row takes so long. Only the time counts in which the processor works here.
void startClock() {
    constexpr itimerval Limit{{0, 0}, {20, 0}};
    ::setitimer(ITIMER_VIRTUAL, &Limit, nullptr);
}

struct Bound {
    int type = 0, length = 0;
    std::vector<char> text = std::vector<char>(LongestStreamText + 1);
};

template <class Number>
void sendParsed(std::string_view text) {
    Number number = 0;
    if (std::from_chars(text.begin(), text.end(), number).ec == std::errc{})
        sendNumber(ValueKind::Real, static_cast<double>(number));
    else
        send(ValueKind::Null);
}

// The library's own texts of dates end with the year 4637, and many a price is good until 9999.
double dayAt(const MdbTableDef& table, std::size_t field) {
    const auto* column = static_cast<const MdbColumn*>(g_ptr_array_index(table.columns, field));
    double day = 0;
    const auto place = static_cast<std::size_t>(column->cur_value_start);
    if (place + sizeof day <= MDB_PGSIZE) std::memcpy(&day, table.entry->mdb->pg_buf + place, sizeof day);
    return day;
}

void sendValue(const MdbTableDef& table, std::size_t field, const Bound& bound) {
    if (bound.length <= 0) return send(ValueKind::Null);
    const std::string_view text(bound.text.data());
    switch (bound.type) {
        case MDB_BOOL:
            return sendNumber(ValueKind::Whole, std::int64_t{text == "1" ? -1 : 0});
        case MDB_FLOAT:
            return sendParsed<float>(text);
        case MDB_BYTE:
        case MDB_INT:
        case MDB_LONGINT:
        case MDB_MONEY:
        case MDB_DOUBLE:
        case MDB_NUMERIC:
            return sendParsed<double>(text);
        case MDB_DATETIME:
            return sendNumber(ValueKind::Day, dayAt(table, field));
        case MDB_TEXT:
        case MDB_MEMO:
        case MDB_REPID:
            send(text.empty() ? ValueKind::Null : ValueKind::Text);
            return text.empty() ? void() : sendText(text);
        default:
            return send(ValueKind::Null);  // pictures and programs
    }
}

int sendRows(MdbHandle* file, std::string name) {
    const Table table(mdb_read_table_by_name(file, name.data(), MDB_TABLE));
    if (!table) return send(std::uint32_t{0}), fail("There is no table \"" + name + "\" in the database.");
    if (!mdb_read_columns(table.get()) || table->num_cols > MostStreamFields)
        return send(std::uint32_t{0}), fail("The columns of table \"" + name + "\" can't be read.");
    std::vector<Bound> fields(table->num_cols);
    send(static_cast<std::uint32_t>(fields.size()));
    for (std::size_t i = 0; i < fields.size(); ++i) {
        const auto* column = static_cast<MdbColumn*>(g_ptr_array_index(table->columns, i));
        sendText({column->name, ::strnlen(column->name, sizeof column->name)});
        fields[i].type = column->col_type;
        mdb_bind_column(table.get(), static_cast<int>(i) + 1, fields[i].text.data(), &fields[i].length);
    }
    mdb_rewind_table(table.get());
    const platform::PlainNumbers plain;
    std::size_t rows = 0;
    for (startClock(); mdb_fetch_row(table.get()); startClock(), ++rows) {
        send(RowMark::Row);
        for (std::size_t i = 0; i < fields.size(); ++i) sendValue(*table, i, fields[i]);
    }
    // The library passes over pages that it can't read.
    return rows < table->num_rows ? fail("Some of the table's rows can't be read.") : finish();
}

int sendNames(MdbHandle* file) {
    send(std::uint32_t{1});
    sendText("Name");
    const GPtrArray* const catalog = mdb_read_catalog(file, MDB_TABLE);
    if (!catalog) return fail("The database's list of tables can't be read.");
    for (unsigned i = 0; i < catalog->len; ++i) {
        auto* entry = static_cast<MdbCatalogEntry*>(g_ptr_array_index(catalog, i));
        if (!mdb_is_user_table(entry)) continue;
        send(RowMark::Row);
        send(ValueKind::Text);
        sendText({entry->object_name, ::strnlen(entry->object_name, sizeof entry->object_name)});
    }
    return finish();
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 2) return 2;
    startClock();
    const Handle file(mdb_open(arguments[1], MDB_NOFLAGS));
    if (!file) return send(std::uint32_t{0}), fail("");
    mdb_set_bind_size(file.get(), LongestStreamText);
    // The library takes what is missing of a page for nulls.
    std::error_code error;
    if (std::filesystem::file_size(arguments[1], error) % file->fmt->pg_size != 0)
        return send(std::uint32_t{0}), fail("The file ends within a page.");
    return count > 2 ? sendRows(file.get(), arguments[2]) : sendNames(file.get());
}
