// Children data against the source rows, grouped by a plain loop.
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "dataserver/local/read/visibility.h"
#include "dataserver/local/virtual/tests/randomcube.h"
#include "dataserver/local/virtual/tests/splitcube.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;

// The rows that came, in whatever batches.
struct Received {
    // Makes room for capacity rows of two ids and two values each, which fits the two categories
    // and two measures that the successful asks name. data points into the two vectors, so they
    // must keep their size, and a copied Received would still point at the buffers of the first.
    explicit Received(std::uint32_t capacity) : ids(capacity * 2), values(capacity * 2) {
        data = {capacity, ids.data(), values.data(), 0, 2, 2};
    }
    // Gets this Received back through the context pointer and copies the rows out, because a later
    // batch may reuse the same buffers. Row r has its ids at r * 2 and r * 2 + 1, and its values
    // likewise. An empty batch or one above the capacity is a failure.
    static std::uint8_t take(void* context, QmdsChildrenData* batch) {
        auto& received = *static_cast<Received*>(context);
        EXPECT_GT(batch->rows, 0u);
        EXPECT_LE(batch->rows, batch->capacity);
        for (std::uint32_t row = 0; row < batch->rows; ++row)
            received.rows.emplace_back(Ids{batch->ids[row * 2], batch->ids[row * 2 + 1]},
                                       std::vector<QmdsValue>{batch->values[row * 2], batch->values[row * 2 + 1]});
        return 1;
    }

    Ids ids;
    std::vector<QmdsValue> values;
    QmdsChildrenData data;
    std::vector<std::pair<Ids, std::vector<QmdsValue>>> rows;
};

// Lists end with 0. The tests show the modes: 0 gives a row for each combination of children, 1
// gives the detail rows, and 2 is refused. group narrows the rows to some categories without
// adding an id to them; null means no such limit.
QmdsStatus ask(CubeConnection& cube, Received& received, const Ids& categories, std::uint16_t mode,
               const QmdsId* group = nullptr) {
    // The order here decides that value 0 of a row is 1101 and value 1 is 1106. The source cubes
    // are made with the same order, so values can be compared by index.
    const QmdsId measures[] = {1101, 1106, 0};
    return qmdsmvGetChildrenData(&cube.context, cube.number, categories.data(), group, measures, mode, &received.data,
                                 nullptr, nullptr, Received::take, &received);
}

TEST(ChildrenData, TellsEachCombinationThatOccurs) {
    for (const bool partitioned : {false, true}) {
        NewPath path;
        const RowsCube source(*path, partitioned, 300, {1101, 1106});
        ReadCube cube(*path);
        const Ids months = {311, 312, 313, 314};
        // There are at most 2 * 4 = 8 combinations. Capacity 1 needs a batch for each row, 3 can
        // end with a batch that is not full (3 + 3 + 2), and 1000 has room for all of them at
        // once.
        for (const std::uint32_t capacity : {1u, 3u, 1000u}) {
            Received received(capacity);
            ASSERT_EQ(ask(*cube, received, {100, 310, 0}, 0), 0) << static_cast<int>((*cube).context.error.number);
            std::map<Ids, std::vector<QmdsValue>> expected;
            for (const QmdsId product : {110u, 120u})
                for (const QmdsId month : months) {
                    const std::vector<QmdsValue> values = {source.expected(source.measures[0], {product, month}),
                                                           source.expected(source.measures[1], {product, month})};
                    // One present measure is enough for a combination to be told, so the other
                    // value of the row may well be missing. Combinations with neither are not
                    // expected at all.
                    if (std::ranges::any_of(values, [](const QmdsValue& one) { return qmds::isPresent(one.state); }))
                        expected[{product, month}] = values;
                }
            ASSERT_EQ(received.rows.size(), expected.size());
            for (const auto& [ids, values] : received.rows) {
                // Checked before the lookup below, as expected[ids] would otherwise add an empty
                // vector and read past its end.
                ASSERT_TRUE(expected.contains(ids));
                for (std::size_t i = 0; i < values.size(); ++i)
                    expectSame(values[i], expected[ids][i], std::to_string(ids[0]) + " " + std::to_string(ids[1]));
            }
        }
    }
}

TEST(ChildrenData, TellsEachDetailRowOnce) {
    for (const bool partitioned : {false, true}) {
        NewPath path;
        const RowsCube source(*path, partitioned, 30000, {1101, 1106});
        ReadCube cube(*path);
        // A row passes if its place is either of these. The place itself is not among the ids that
        // come back.
        const QmdsId places[] = {202, 203, 0};
        // A multiset, since detail rows are not summed: two equal source rows must come twice, and
        // the order in which they come doesn't matter.
        std::multiset<std::vector<double>> expected;
        // Turns a row into plain numbers that can be ordered. Each value takes two places: 1 and
        // the number if it is present, otherwise its state and 0. Ids 111 and 311 with a 5 and a
        // missing value become 111, 311, 1, 5, the state, 0.
        const auto described = [](const Ids& ids, const std::vector<QmdsValue>& values) {
            std::vector<double> all(ids.begin(), ids.end());
            for (const QmdsValue& value : values) {
                const bool present = qmds::isPresent(value.state);
                all.push_back(present ? 1 : static_cast<double>(value.state));
                all.push_back(present ? qmds::unpack(value).toDouble() : 0);
            }
            return all;
        };
        for (const RowsCube::Row& row : source.rows) {
            // A source row whose measures are all missing isn't expected to be told.
            const bool has =
                std::ranges::any_of(row.values, [](const auto& one) { return one.state != State::Missing; });
            // The categories of a row are product, place and month. The product must lie below
            // 110, and the ids expected are the row's own product and month, not the children of
            // 110 and 300 as in mode 0.
            if (has && source.isBelow(110, row.categories[0]) && (row.categories[1] == 202 || row.categories[1] == 203))
                expected.insert(described({row.categories[0], row.categories[2]}, row.values));
        }
        // The largest capacity exceeds the 30000 source rows, so one batch could hold everything;
        // the small ones force many batches.
        for (const std::uint32_t capacity : {1u, 8u, 100000u}) {
            Received received(capacity);
            ASSERT_EQ(ask(*cube, received, {110, 300, 0}, 1, places), 0)
                << static_cast<int>((*cube).context.error.number);
            std::multiset<std::vector<double>> rows;
            for (const auto& [ids, values] : received.rows) rows.insert(described(ids, values));
            EXPECT_EQ(rows.size(), expected.size());
            EXPECT_TRUE(rows == expected) << capacity << (partitioned ? " in parts" : "");
        }
    }
}

TEST(ChildrenData, IsTheSameOfAVirtualCube) {
    const SplitCube split(false, 500);
    ReadCube whole(split.wholePath()), parts(split.path());
    for (const std::uint16_t mode : {0, 1}) {
        // Indexed by isVirtual: 0 holds the rows of the whole cube, 1 those of the cube made of
        // parts.
        std::multiset<std::vector<double>> rows[2];
        for (const bool isVirtual : {false, true}) {
            Received received(64);
            ASSERT_EQ(ask(isVirtual ? *parts : *whole, received, {100, 300, 0}, mode), 0);
            for (const auto& [ids, values] : received.rows) {
                // Any value that isn't present becomes 0.5, so this compares numbers and presence,
                // but not the kind of absence.
                std::vector<double> all(ids.begin(), ids.end());
                for (const QmdsValue& value : values)
                    all.push_back(qmds::isPresent(value.state) ? qmds::unpack(value).toDouble() : 0.5);
                rows[isVirtual].insert(std::move(all));
            }
        }
        // Two empty answers would be equal too, so the comparison below means something only if
        // rows came.
        EXPECT_FALSE(rows[0].empty());
        EXPECT_TRUE(rows[0] == rows[1]) << mode;
    }
}

// Gives the children, or the category itself if it has none, because children data tells such a
// category under its own id. The list has room for 100 ids and is cut to the count that was
// returned.
Ids childrenOf(CubeConnection& cube, QmdsId category) {
    Ids ids(100);
    std::uint16_t count = 0;
    EXPECT_EQ(qmdsmvGetChildren(&cube.context, cube.number, category, ids.data(), 100, 1, &count), 0);
    ids.resize(count);
    return ids.empty() ? Ids{category} : ids;
}

// Each user gets the cells that he would get one by one.
TEST(ChildrenData, IsWhatSingleQueriesTell) {
    // Counts the rows compared over all rounds. Rounds may be skipped or give no rows, so the
    // check at the end makes sure that enough was compared.
    std::size_t told = 0;
    for (unsigned seed : {3, 5, 7, 11}) {
        // Without a random seed from the command line the seeds are just 3, 5, 7 and 11; with seed
        // 1 they become 1003, 1005 and so on. The failure message below prints the resulting seed.
        seed += 1000u * GTEST_FLAG_GET(random_seed);
        RandomCube source(seed);
        const NewPath wholePath, path;
        source.build(*wholePath, *path);
        ReadCube whole(*wholePath), joined(*path);
        for (const Ids& classes : {Ids{}, Ids{1901}, Ids{1902}, Ids{1901, 1902}})
            for (CubeConnection* cube : {&*whole, &*joined}) {
                // Has to come before the visibility check and both kinds of query, so that all of
                // them see the cube as the same user.
                useClasses(*cube, classes);
                // Drawn anew for each cube and set of classes, so the whole and the joined cube
                // need not be asked for the same pair.
                const QmdsId product = source.drawFrom({100, 110, 120, 140}),
                             period = source.drawFrom({3, 31, 32, 311});
                // The drawn period may not exist in this cube or may be hidden from these classes.
                // Existence is tested first, so visibility is asked only for a category that is
                // there.
                if (!cube->categories.get(period) || !*isObjectVisible(*cube, period)) continue;
                std::map<Ids, std::vector<QmdsValue>> expected;
                for (const QmdsId one : childrenOf(*cube, product))
                    for (const QmdsId other : childrenOf(*cube, period)) {
                        std::vector<QmdsValue> values;
                        for (const QmdsId measure : {1101, 1106}) {
                            const QmdsId cell[] = {one, other, measure, 0};
                            ASSERT_EQ(qmdsmvQuery(&cube->context, cube->number, cell, &values.emplace_back()), 0);
                        }
                        const auto isThere = [](const QmdsValue& value) { return qmds::isPresent(value.state); };
                        if (std::ranges::any_of(values, isThere)) expected[{one, other}] = values;
                    }
                Received received(3);
                ASSERT_EQ(ask(*cube, received, {product, period, 0}, 0), 0)
                    << static_cast<int>(cube->context.error.number);
                EXPECT_EQ(received.rows.size(), expected.size()) << seed << ' ' << product << ' ' << period;
                // A combination that wasn't expected gets an empty vector from expected[ids], and
                // at() then throws, which fails the test instead of reading beyond the end.
                for (const auto& [ids, values] : received.rows)
                    for (std::size_t i = 0; i < values.size(); ++i)
                        expectSame(values[i], expected[ids].at(i),
                                   std::to_string(ids[0]) + " " + std::to_string(ids[1]));
                told += received.rows.size();
            }
    }
    EXPECT_GT(told, 10u);
}

TEST(ChildrenData, RefusesWhatItCantTell) {
    NewPath path;
    const RowsCube source(*path, false, 10, {1101, 1106});
    ReadCube cube(*path);
    // A capacity of 0 leaves no room for a single row and must be refused; the other one is big
    // enough, so its refusals come from the remaining arguments.
    Received none(0), some(4);
    EXPECT_EQ(ask(*cube, none, {100, 300, 0}, 0), 3);
    EXPECT_EQ(ask(*cube, some, {0}, 0), 3);
    EXPECT_EQ(ask(*cube, some, {100, 300, 0}, 2), 3);
    EXPECT_EQ((*cube).context.error.number, Error::InvalidArgument);
    // Category 77 isn't in the cube, which is told apart from a malformed request by the error
    // number. The status is 3 in both cases.
    EXPECT_EQ(ask(*cube, some, {100, 77, 0}, 0), 3);
    EXPECT_EQ((*cube).context.error.number, Error::NotFound);
    (*cube).callbacks.push_back([](std::uint32_t, void*) -> std::uint8_t { return 0; });
    // The callback just added returns 0, which stops the operation. It stays registered, so the
    // refusals for other reasons have to be tested before it.
    EXPECT_EQ(ask(*cube, some, {100, 300, 0}, 1), 3);
    EXPECT_EQ((*cube).context.error.number, Error::Interrupted);
    // Holds for all the refused calls above that used this receiver: none of them may hand over
    // rows before failing.
    EXPECT_TRUE(some.rows.empty());
}

}  // namespace
}  // namespace local::testing
