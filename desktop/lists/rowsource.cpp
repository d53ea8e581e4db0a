/*
 * Holds the defaults for sources that don't bring their own: no data to drag, and a search that
 * compares the text of column 0 row by row.
 */
#include "desktop/lists/rowsource.h"

#include <algorithm>

#include <QMimeData>

#include "desktop/text.h"

namespace desktop {

std::unique_ptr<QMimeData> RowSource::drag(std::span<const RowId>) {
    return nullptr;
}

std::size_t RowSource::findText(std::span<const RowId> rows, std::string_view begin) {
    prepare(rows);
    const auto begins = [&](RowId row) {
        return qt(look(row, 0).text).startsWith(qt(std::string(begin)), Qt::CaseInsensitive);
    };
    // Without a match find_if gives the end, so the result is the number of rows.
    return static_cast<std::size_t>(std::ranges::find_if(rows, begins) - rows.begin());
}

}  // namespace desktop
