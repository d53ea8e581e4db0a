// Rows of an Access database, read by a process of its own (reader/main.cpp): a damaged file can end that one, and here
// it is a failure with a text.
#pragma once

#include <sys/types.h>

#include "builder/access/rowstream.h"
#include "builder/access/tablefile.h"

namespace tables {

class ProcessRows : public TableRows {
  public:
    // Of a table; of no table: the names of all that the user has.
    static Result<std::unique_ptr<TableRows>> open(const std::string& path, const std::string& table = {});
    ~ProcessRows() override;

    Result<bool> next() override;
    Value value(std::size_t field) override { return values_[field]; }

  private:
    ProcessRows() = default;
    bool start(const std::string& path, const std::string& table);
    Result<bool> readNames();

    bool read(void* bytes, std::size_t size);
    template <class T>
    bool read(T& value) {
        return read(&value, sizeof value);
    }
    bool readText(std::string& text);
    bool readValue(Value& value);

    pid_t process_ = -1;
    int input_ = -1;
    std::vector<char> buffer_ = std::vector<char>(1 << 16);
    std::size_t at_ = 0, end_ = 0;
    std::vector<Value> values_;
};

}  // namespace tables
