// The first rows of a source for a grid, as they are in the data. They were read and kept: the source is closed.
#pragma once

#include "builder/modelaccess/edit.h"
#include "desktop/lists/datagrid.h"

namespace windows {

using namespace modelaccess;

struct PreviewRows : desktop::GridRows {
    // Throws what keeps the source from being read.
    PreviewRows(const LwDataSource& source, int sample);

    int rowCount() const override { return count; }
    int columnCount() const override { return static_cast<int>(columns.size()); }
    std::string heading(int column) const override { return names[column]; }
    std::string text(int row, int column) const override { return texts[row * columns.size() + column]; }
    bool isNumber(int column) const override { return numbers[column]; }

    std::vector<LwColumn> columns;
    int count = 0;

  private:
    bool holdsNumbers(std::size_t column, const SourceSettings& source) const;

    std::vector<std::string> names, texts;
    std::vector<bool> numbers;
};

// As the user's preferences say: how many rows, and how wide their columns are.
int previewSize();
void setPreviewWidths(desktop::DataGrid& grid);

}  // namespace windows
