#include "builder/access/accessfile.h"

#include <mdbtools.h>

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "builder/access/accesssql.h"
#include "builder/access/bytes.h"
#include "builder/access/formats.h"
#include "platform/text/plainnumbers.h"
#include "platform/text/text.h"

namespace tables {
namespace {

constexpr std::size_t LongestText = 1 << 16;

struct Close {
    void operator()(MdbHandle* handle) const { mdb_close(handle); }
    void operator()(MdbTableDef* table) const { mdb_free_tabledef(table); }
};

template <class Number>
Value numberFrom(std::string_view text) {
    Number number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    return error == std::errc{} ? Value(static_cast<double>(number)) : Value();
}

class LibraryFile : public AccessFile, public std::enable_shared_from_this<LibraryFile> {
  public:
    LibraryFile(MdbHandle* handle, std::string path) : path_(std::move(path)), handle_(handle) {
        mdb_set_bind_size(handle, LongestText);
    }
    std::vector<std::string> tables() override;
    Result<std::unique_ptr<TableRows>> rows(const std::string& table, Links links) override;

  private:
    std::string path_;
    std::unique_ptr<MdbHandle, Close> handle_;
};

class AccessRows : public TableRows {
  public:
    AccessRows(std::shared_ptr<LibraryFile> file, MdbTableDef* table) : file_(std::move(file)), table_(table) {
        for (unsigned i = 0; i < table->num_cols; ++i) {
            const auto* column = static_cast<MdbColumn*>(g_ptr_array_index(table->columns, i));
            fields_.push_back(column->name);
            Bound& bound = bound_.emplace_back();
            bound.type = column->col_type;
            bound.text.resize(LongestText + 1);
        }
        for (unsigned i = 0; i < table->num_cols; ++i)
            mdb_bind_column(table, static_cast<int>(i) + 1, bound_[i].text.data(), &bound_[i].length);
        mdb_rewind_table(table);
    }

    Result<bool> next() override {
        const platform::PlainNumbers plain;
        if (mdb_fetch_row(table_.get())) return ++rows_ > 0;
        // The library passes over pages that it can't read.
        if (rows_ < table_->num_rows) return platform::fail(std::string("Some of the table's rows can't be read."));
        return false;
    }

    Value value(std::size_t field) override {
        const Bound& bound = bound_[field];
        if (bound.length <= 0) return {};
        const std::string_view text(bound.text.data());
        switch (bound.type) {
            case MDB_BOOL:
                return std::int64_t{text == "1" ? -1 : 0};
            case MDB_FLOAT:
                return numberFrom<float>(text);
            case MDB_BYTE:
            case MDB_INT:
            case MDB_LONGINT:
            case MDB_MONEY:
            case MDB_DOUBLE:
            case MDB_NUMERIC:
                return numberFrom<double>(text);
            case MDB_DATETIME:
                return dateAt(field);
            case MDB_TEXT:
            case MDB_MEMO:
            case MDB_REPID:
                return text.empty() ? Value() : Value(std::string(text));
            default:
                return {};  // pictures and programs
        }
    }

  private:
    // The library's own texts end with the year 4637, and many a price is good until 9999.
    Value dateAt(std::size_t field) const {
        const auto* column = static_cast<const MdbColumn*>(g_ptr_array_index(table_->columns, field));
        const std::string_view page(reinterpret_cast<const char*>(table_->entry->mdb->pg_buf), MDB_PGSIZE);
        return dateOfAccess(valueAt<double>(page, static_cast<std::size_t>(column->cur_value_start)));
    }

    struct Bound {
        int type = 0, length = 0;
        std::vector<char> text;
    };
    std::shared_ptr<LibraryFile> file_;
    std::unique_ptr<MdbTableDef, Close> table_;
    std::vector<Bound> bound_;
    std::size_t rows_ = 0;
};

std::vector<std::string> LibraryFile::tables() {
    std::vector<std::string> names;
    const GPtrArray* const catalog = mdb_read_catalog(handle_.get(), MDB_TABLE);
    for (unsigned i = 0; catalog && i < catalog->len; ++i) {
        auto* entry = static_cast<MdbCatalogEntry*>(g_ptr_array_index(catalog, i));
        if (mdb_is_user_table(entry)) names.push_back(entry->object_name);
    }
    for (LinkedTable& link : linkedTables(*this)) names.push_back(std::move(link.name));
    return names;
}

Result<std::unique_ptr<TableRows>> LibraryFile::rows(const std::string& table, Links links) {
    if (links == Links::Follow)
        for (const LinkedTable& link : linkedTables(*this))
            if (platform::equalIgnoringCase(link.name, table)) return openLinked(link, path_);
    std::string name = table;
    MdbTableDef* const definition = mdb_read_table_by_name(handle_.get(), name.data(), MDB_TABLE);
    if (!definition) return platform::fail("There is no table \"" + table + "\" in the database.");
    if (!mdb_read_columns(definition)) {
        mdb_free_tabledef(definition);
        return platform::fail("The columns of table \"" + table + "\" can't be read.");
    }
    return std::make_unique<AccessRows>(shared_from_this(), definition);
}

// What is opened by name can be a table or a query; the list has one kind.
class AccessTables : public TableFile {
  public:
    AccessTables(std::shared_ptr<AccessFile> file, bool listsQueries)
        : file_(std::move(file)), listsQueries_(listsQueries) {}

    Result<std::vector<std::string>> names() override {
        std::vector<std::string> names = listsQueries_ ? queriesOf(*file_) : file_->tables();
        std::ranges::sort(
            names, [](const std::string& a, const std::string& b) { return platform::compareIgnoringCase(a, b) < 0; });
        return names;
    }
    Result<std::unique_ptr<TableRows>> open(const std::string& name, Headings) override {
        std::string plain = name;
        if (plain.size() > 2 && plain.front() == '[' && plain.back() == ']') plain = plain.substr(1, plain.size() - 2);
        const std::vector<std::string> queries = queriesOf(*file_);
        const bool isQuery = std::ranges::any_of(
            queries, [&plain](const std::string& query) { return platform::equalIgnoringCase(query, plain); });
        return isQuery ? runQuery(*file_, plain) : file_->rows(plain);
    }

  private:
    std::shared_ptr<AccessFile> file_;
    bool listsQueries_;
};

FileResult openTables(const std::string& path, bool listsQueries) {
    auto file = AccessFile::open(path);
    if (!file) return platform::fail(std::move(file.error()));
    return std::make_unique<AccessTables>(std::move(*file), listsQueries);
}

}  // namespace

Result<std::shared_ptr<AccessFile>> AccessFile::open(const std::string& path) {
    MdbHandle* const handle = mdb_open(path.c_str(), MDB_NOFLAGS);
    if (!handle) return platform::fail(std::string());
    auto file = std::make_shared<LibraryFile>(handle, path);
    // The library takes what is missing of a page for nulls.
    std::error_code error;
    if (std::filesystem::file_size(path, error) % handle->fmt->pg_size != 0)
        return platform::fail(std::string("The file ends within a page."));
    return file;
}

FileResult openAccess(const std::string& path) {
    return openTables(path, false);
}
FileResult openAccessQueries(const std::string& path) {
    return openTables(path, true);
}

}  // namespace tables
