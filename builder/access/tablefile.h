// Files of desktop databases and spreadsheets, as tables: their names, and the rows of one.
//
//     const auto file = openTableFile(TableFormat::Dbf, "sales.dbf");
//     const auto rows = (*file)->open("sales", Headings::InFile);
//     for (auto more = (*rows)->next(); more && *more; more = (*rows)->next()) use((*rows)->value(0));
//
// Each format is a small class behind these two. A file can hold anything: what makes no sense is a failure with a
// text, never a crash.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/result.h"

namespace tables {

// What goes wrong is a text for the user; it can say nothing.
template <class T>
using Result = platform::Result<T, std::string>;

struct Date {
    std::int32_t number = 0;  // YYYYMMDD
    bool isValid = true;
};
inline constexpr Date NoDate{99999999, false};  // as a text it is no date either
// Dates carry no time of day; truth is -1 or 0.
using Value = std::variant<std::monostate, std::int64_t, double, Date, std::string>;
inline bool isNull(const Value& value) {
    return std::holds_alternative<std::monostate>(value);
}

Date dateOf(int year, int month, int day);
Date dateOfDay(std::int64_t daysSince1970);
// As it is shown: up to 16 digits for numbers.
std::string textOf(const Value& value);

class TableRows {
  public:
    virtual ~TableRows() = default;
    const std::vector<std::string>& fields() const { return fields_; }
    virtual Result<bool> next() = 0;                         // false: the end
    virtual Value value(std::size_t field) = 0;              // of the current row
    virtual std::size_t filled() { return fields_.size(); }  // so many; those behind are null in the current row
    virtual Result<bool> hasSeveralRows() { return true; }   // spreadsheets know

  protected:
    std::vector<std::string> fields_;
};

// Whether a spreadsheet's first row names its columns. Databases name them in any case.
enum class Headings : bool { None, InFile };

class TableFile {
  public:
    virtual ~TableFile() = default;
    virtual Result<std::vector<std::string>> names() = 0;  // in alphabetical order
    virtual Result<std::unique_ptr<TableRows>> open(const std::string& name, Headings headings) = 0;
};

enum class TableFormat : std::uint8_t { Dbf, Paradox, Access, AccessQueries, Excel, Lotus };
Result<std::unique_ptr<TableFile>> openTableFile(TableFormat format, const std::string& path);

}  // namespace tables
