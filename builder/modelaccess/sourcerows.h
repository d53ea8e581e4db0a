// The first rows of a source, to be looked at: texts as people read them.
//
//     SourceRows rows(model.sources().find("Sales"));
//     while (rows.read(100))
//         for (std::size_t row = 0; row < rows.count(); ++row)
//             for (std::size_t column = 0; column < rows.columns().size(); ++column) print(rows.text(row, column));
//
// It reads no more than it is asked for, and its end closes the source. The engine reads one source at a time: a run
// ends the preview, which opens the source again at its place when it is asked for more.
#pragma once

#include "builder/modelaccess/source.h"

namespace modelaccess {

class SourceRows {
  public:
    // Throws what keeps the source from being read. Without a path the source's own is read.
    explicit SourceRows(const LwDataSource& source, const std::string& path = {});
    ~SourceRows();
    SourceRows(const SourceRows&) = delete;
    SourceRows& operator=(const SourceRows&) = delete;

    const std::vector<LwColumn>& columns() const;
    std::optional<std::size_t> indexOf(const LwColumn& column) const;

    // Takes the next rows in place of those before, at most so many. False at the end.
    bool read(std::size_t rows);
    // The next read begins with this row, counted from 0.
    void seek(std::size_t row);

    std::size_t first() const;  // the number of the first row that was read last
    std::size_t count() const;
    // Numbers without zeros at their end; empty where there is no value. Good until the next read.
    std::string_view text(std::size_t row, std::size_t column) const;

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace modelaccess
