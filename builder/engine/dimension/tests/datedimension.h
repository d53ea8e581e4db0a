// Time dimensions for tests, with the categories of all their dates.
#pragma once

#include <gtest/gtest.h>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/dimension/timedimension.h"

namespace engine {

// Dates are numbers written YYYYMMDD, as in yearStart. workDays holds one bit for a day of the
// week: 0x7F sets bits 0 to 6, so no day of the week is left out.
struct Dates {
    std::vector<DateFunction> levels;
    std::uint32_t from, to;
    DrillDateSettings calendar{.yearStart = 20240101};
    std::uint32_t workDays = 0x7F;
};

// Steps that go wrong are reported with EXPECT, so the dimension comes back even then and the
// caller's test goes on.
inline Ref<Dimension> makeDateDimension(TestHost& host, const Dates& dates) {
    const Ref<Dimension> dimension = makeDimension("Time");
    DimensionSettings settings = dimensionSettings(dimension);
    settings.time = true;
    EXPECT_EQ(DimensionOk(dimension, settings), MessageId::None);
    const Ref<Association> column = AssociationCreate(0, dimension, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(column, "Date");
    DimSetWeekDays(dimension, dates.workDays);
    DatePattern pattern;
    pattern.generation.fill(DateGeneration::None);
    pattern.functions.fill(DateFunction::None);
    for (const DateFunction function : dates.levels) {
        // The function itself picks its slot, so the order in levels doesn't matter. Of two
        // functions with the same slot, the later one wins.
        pattern.generation[slotOf(function)] = DateGeneration::All;
        pattern.functions[slotOf(function)] = function;
    }
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    EXPECT_EQ(DrillDateOk(path, dates.calendar), MessageId::None);
    // The answers have to wait in the host before the dates are made, or a long range could be
    // cancelled.
    host.answer(MessageId::ManyDateCategories, {Answer::Yes});
    host.answer(MessageId::ManyDateCategoriesPossible, {Answer::Yes});
    EXPECT_EQ(DimensionDateLevels(dimension, column, dates.from, dates.to, pattern, path, true), MessageId::None);
    return dimension;
}

}  // namespace engine
