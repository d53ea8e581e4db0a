// The smallest cube that holds rows: two things and an amount.
#pragma once

#include "dataserver/local/build/tests/buildcube.h"
#include "dataserver/local/build/tests/storedrows.h"

namespace local::testing::thingscube {

// One and Two count on from AllThings, so their ids are 12 and 13.
enum Id : QmdsId { Things = 10, AllThings = 11, One, Two, Amount = 20 };

inline void addStructure(CubeBuild& build) {
    build.dimension(Things, AllThings);
    build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
    build.category(One, Things, AllThings);
    build.category(Two, Things, AllThings);
    build.measure(Amount, qmds::RollupKind::Sum);
}

// Opens the cube anew on each call. Without a category it asks for AllThings, above One and Two:
// with Sum, amounts of 3 and 4 there give 7.
inline double total(const std::string& path, QmdsId category = AllThings) {
    ReadCube cube(path);
    return StoredCells(*cube).value(Amount, {category});
}

}  // namespace local::testing::thingscube
