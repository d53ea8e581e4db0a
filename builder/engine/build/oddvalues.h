// Counts the values of a source that a build can't take as they stand there, with the first case of each column: who
// reads a total must be able to learn what isn't in it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/model/source.h"

namespace engine {

class OddValues {
  public:
    // `kind`: the line of the log that tells it. `row` counts from 1; a column has one such value in it, however often
    // it is read.
    void add(Ref<Column> column, MessageId kind, std::uint32_t row, std::string_view value);
    std::uint32_t count() const;
    std::vector<std::string> lines() const;  // a sentence for each column

  private:
    struct Entry {
        Ref<Column> column;
        MessageId kind;
        std::string value;  // the first one
        std::uint32_t row, last, count;
    };
    std::vector<Entry> entries_;
};

}  // namespace engine
