// How a measure must keep the numbers of a column, so that none is cut.
#pragma once

#include "builder/engine/model/source.h"

namespace engine {

struct NumberForm {
    MeasureStorage storage = MeasureStorage::Default;  // whole numbers
    unsigned decimals = 0;
};

// Looks at the first rows of a source that doesn't tell what its columns hold. Only one that ends there can have whole
// numbers, or one that can't be read. Closes an open source first when the column is calculated or of a database.
NumberForm numberFormOf(Ref<Column> column);

}  // namespace engine
