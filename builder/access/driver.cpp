/*
 * Opens one data source by a row of a fixed table: the driver type picks the file format, the way
 * to its rows and the extension wanted in the path. Driver::make ties a driver to its row for
 * life. openFile checks the path and opens the file, names reads the list of names once and keeps
 * it, and open builds on both to get the rows. close drops all three, so a driver can open one
 * source after another.
 */
#include "builder/access/driver.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/text/text.h"

namespace tables {

enum class Opens : std::uint8_t { ByFile, ByTable, AsCrosstab };

struct DriverRow {
    DriverType type;
    TableFormat format;
    Opens opens;
    const char* extension;  // somewhere in the path, all letters in one case; of databases: at its end, in any case
};

namespace {

constexpr DriverRow Rows[] = {
    {DBase, TableFormat::Dbf, Opens::ByFile, ".dbf"},
    {Access, TableFormat::Access, Opens::ByTable, ".mdb"},
    {Paradox, TableFormat::Paradox, Opens::ByFile, ".db"},
    {ExcelDatabase, TableFormat::Excel, Opens::ByTable, ".xls"},
    {LotusDatabase, TableFormat::Lotus, Opens::ByTable, ".wk"},
    {FoxPro, TableFormat::Dbf, Opens::ByFile, ".dbf"},
    {AccessQuery, TableFormat::AccessQueries, Opens::ByTable, ".mdb"},
    {ExcelCrosstab, TableFormat::Excel, Opens::AsCrosstab, ".xls"},
    {LotusCrosstab, TableFormat::Lotus, Opens::AsCrosstab, ".wk"},
};

bool isSpreadsheet(TableFormat format) {
    return format == TableFormat::Excel || format == TableFormat::Lotus;
}
bool isSheetName(const std::string& name) {
    return name.find_first_of("$:#") != name.npos;
}

}  // namespace

std::unique_ptr<Driver> Driver::make(std::uint32_t type) {
    // The driver refers to its row and doesn't copy it, so Rows has to last as long as the
    // program. An unlisted type gives null.
    const auto row = std::ranges::find(Rows, type, &DriverRow::type);
    return row == std::end(Rows) ? nullptr : std::unique_ptr<Driver>(new Driver(*row));
}

bool Driver::fits(const std::string& path) {
    if (!std::ifstream(path)) {
        // Read errno before any other call can change it.
        error_ = std::strerror(errno);
        return false;
    }
    const std::string extension = row_.extension;
    const bool isDatabase = row_.format == TableFormat::Access || row_.format == TableFormat::AccessQueries;
    // With ".xls", "sales.xlsx" passes because it contains the extension, but "sales.Xls" doesn't.
    const bool fits = isDatabase
                          ? platform::equalIgnoringCase(std::filesystem::path(path).extension().string(), extension)
                          : path.find(extension) != path.npos || path.find(platform::toUpper(extension)) != path.npos;
    if (!fits) error_ = "Its name has no " + extension;
    return fits;
}

bool Driver::openFile(const std::string& path) {
    // Closing first means that a failed opening leaves nothing of the former source behind.
    close();
    error_.clear();
    if (!fits(path)) return false;
    auto file = openTableFile(row_.format, path);
    if (!succeeded(file)) return false;
    file_ = std::move(*file);
    return true;
}

const std::vector<std::string>* Driver::names() {
    if (!file_) return nullptr;
    if (!names_) {
        auto names = file_->names();
        if (!succeeded(names)) return nullptr;
        const auto isSheet = [this](const std::string& name) {
            return isSpreadsheet(row_.format) && isSheetName(name);
        };
        // Stable, so both groups keep the file's order: "Total", "Jan$", "Feb$" become "Jan$",
        // "Feb$", "Total", with sheets_ 2 and rangeCount() 1.
        const auto others = std::stable_partition(names->begin(), names->end(), isSheet);
        sheets_ = static_cast<std::int32_t>(others - names->begin());
        names_ = std::move(*names);
    }
    return &*names_;
}

std::int32_t Driver::rangeCount() {
    constexpr std::int32_t NotCounted = -2;
    return names_ ? static_cast<std::int32_t>(names_->size()) - sheets_ : NotCounted;
}

bool Driver::open(const std::string& path, const std::string& table) {
    if (!openFile(path)) return false;
    if (row_.opens == Opens::AsCrosstab) {
        if (!names()) return false;
        auto crosstab = Crosstab::open(*file_, {names_->begin() + sheets_, names_->end()});
        if (!succeeded(crosstab)) return false;
        rows_ = std::move(*crosstab);
        return true;
    }
    const bool byFile = row_.opens == Opens::ByFile;
    // By file, the table is named after the file: "data/sales.dbf" gives "sales", and the caller's
    // table is ignored.
    auto rows = file_->open(byFile ? std::filesystem::path(path).stem().string() : table, Headings::InFile);
    if (!succeeded(rows)) return false;
    rows_ = std::move(*rows);
    return true;
}

void Driver::close() {
    rows_.reset();
    names_.reset();
    sheets_ = 0;
    file_.reset();
}

}  // namespace tables
