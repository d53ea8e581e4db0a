#include "desktop/lists/rowsource.h"

#include <QMimeData>

namespace desktop {

std::unique_ptr<QMimeData> RowSource::drag(std::span<const RowId>) {
    return nullptr;
}

}  // namespace desktop
