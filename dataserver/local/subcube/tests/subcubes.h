// Taking subcubes and asking for their cells.
#pragma once

#include <algorithm>
#include <cmath>
#include <string>
#include <vector>

#include "dataserver/local/build/tests/buildcube.h"

namespace local::testing {

using Ids = std::vector<QmdsId>;

// The list is a copy, so the zero that ends it for the driver never reaches the caller. The status
// is returned unchecked, because a caller may accept some refusals.
inline QmdsStatus extract(CubeConnection& cube, Ids categories, const std::string& path) {
    categories.push_back(0);
    return qmdsmvExtractSubcube(&cube.context, cube.number, categories.data(), path.c_str());
}

inline QmdsValue cellOf(CubeConnection& cube, Ids ids) {
    ids.push_back(0);
    QmdsValue value = QmdsValue::absent(qmds::State::Unset);
    // A failed query fails the test but doesn't end it, and the value handed back may then still
    // be the unset one.
    EXPECT_EQ(qmdsmvQuery(&cube.context, cube.number, ids.data(), &value), 0)
        << static_cast<int>(cube.context.error.number) << " for " << ids[0];
    return value;
}

// But for what the order of additions does to fractions.
inline bool isSame(const QmdsValue& one, const QmdsValue& other) {
    if (!qmds::isPresent(one.state) || !qmds::isPresent(other.state)) return one.state == other.state;
    const double a = qmds::unpack(one).toDouble(), b = qmds::unpack(other).toDouble();
    // Relative above 1, absolute below: 1000000 may differ by 0.001, but 0.5 only by 0.000000001.
    return std::abs(a - b) <= 1e-9 * std::max({std::abs(a), std::abs(b), 1.0});
}

inline std::string words(const Ids& ids) {
    std::string text;
    for (const QmdsId id : ids) text += std::to_string(id) + " ";
    return text;
}

}  // namespace local::testing
