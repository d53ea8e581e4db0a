// A small table of typed records in memory, and what a DataGrid shows of any table.
//
//     RecordTable table("Sales");
//     table.addColumn({.id = 1, .name = "Date"});
//     const int row = table.addRow();
//     table.set(row, 1, Date{2024, 2, 29});
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace desktop {

// What a grid shows: texts by row and column. Asked only for what is painted, copied or measured.
class GridRows {
  public:
    virtual ~GridRows() = default;
    virtual int rowCount() const = 0;
    virtual int columnCount() const = 0;
    virtual std::string heading(int column) const = 0;
    virtual std::string text(int row, int column) const = 0;
    virtual bool isNumber(int /*column*/) const { return false; }  // stands at the right
    virtual int width(int /*column*/) const { return -1; }         // in pixels; -1: follows the texts
};

struct Date {
    int year, month, day;
    int hour = 0, minute = 0, second = 0;
    bool valid() const;
};

using Field = std::variant<std::monostate, int, float, Date, std::string>;

struct RecordColumn {
    int id;
    std::string name;
    std::string longName = {};  // none: the name
    int width = -1;
    // How values become texts; an empty one leaves them out.
    const char* whole = "%d";
    const char* real = "%f";
    const char* date = "%d-%b-%Y";
};

class RecordTable : public GridRows {
  public:
    explicit RecordTable(std::string name = {}) : name_(std::move(name)) {}
    const std::string& name() const { return name_; }

    // At the end; one with the same id goes.
    void addColumn(RecordColumn column);
    const RecordColumn* column(int id) const;
    int place(int id) const;  // -1: there is none
    int addRow();
    void set(int row, int column, Field value) { rows_[row][column] = std::move(value); }
    const Field* field(int row, int column) const;

    int rowCount() const override { return static_cast<int>(rows_.size()); }
    int columnCount() const override { return static_cast<int>(columns_.size()); }
    std::string heading(int column) const override { return columns_[column].name; }
    std::string text(int row, int column) const override;
    bool isNumber(int column) const override;
    int width(int column) const override { return columns_[column].width; }

  private:
    std::string name_;
    std::vector<RecordColumn> columns_;
    std::vector<std::map<int, Field>> rows_;  // by the columns' ids
};

}  // namespace desktop
