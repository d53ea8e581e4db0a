// One open source behind the functions of lwado.h: a table, or the named ranges of a workbook as a cross-tab.
#pragma once

#include <optional>

#include "builder/access/crosstab.h"
#include "builder/access/lwado.h"

namespace tables {

struct DriverRow;

class Driver {
  public:
    static std::unique_ptr<Driver> make(std::uint32_t type);

    bool openFile(const std::string& path);   // for its list of tables
    const std::vector<std::string>* names();  // null: they can't be read. Names of whole sheets come first
    bool open(const std::string& path, const std::string& table);  // by file: no table
    void close();

    TableRows* rows() { return rows_.get(); }
    std::int32_t rangeCount();  // names that are no sheets; -2 before they are counted
    // Keeps the text of a failure.
    template <class T>
    bool succeeded(Result<T>& result) {
        if (!result) error_ = result.error();
        return result.has_value();
    }
    const std::string& error() const { return error_; }

  private:
    explicit Driver(const DriverRow& row) : row_(row) {}
    bool fits(const std::string& path);

    const DriverRow& row_;
    std::unique_ptr<TableFile> file_;
    std::optional<std::vector<std::string>> names_;
    std::int32_t sheets_ = 0;
    std::unique_ptr<TableRows> rows_;
    std::string error_;
};

}  // namespace tables
