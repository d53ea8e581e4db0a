// Queries for many cells give what single ones give, to the last byte, whoever counts the rows and however many there
// are to share the work.
#include <cstring>
#include <map>

#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/kernels.h"
#include "dataserver/local/engine/listedcells.h"
#include "dataserver/local/engine/tests/rowscube.h"
#include "dataserver/util/opcodes.h"
#include "platform/threads/tests/quietfork.h"

using namespace local;
using namespace local::testing;

namespace {

// Asks a cube for the same cells in several ways and demands byte-identical answers. The first two
// tests ask with the product of these three lists and some measures: a Reader asks cell by cell
// for the reference, then by one program of expressions or by whole lists. Answers are compared by
// index, so each way must keep one order, with products slowest and measures fastest. The last
// test works on ManyCells and ListedCells directly, with a cube whose pairs of categories are
// mostly empty.
const std::vector<std::vector<QmdsId>> Axes = {
    // Overlapping categories, a special one, the root, and one that isn't there.
    {100, 110, 111, 112, 121, 122, 127, RowsCube::Special, RowsCube::SpecialOfSpecials, 199},
    {200, 201, 202, 206},
    {310, 311, 312, 321, 324}};

// One driver with one open connection. measures_ gets a closing 0 in the constructor, so byLists
// can pass its data as it is; forAll has to skip that entry and byLists leaves it out of its
// count.
class Reader {
  public:
    Reader(const std::string& path, std::vector<QmdsId> measures)
        : measures_(std::move(measures)),
          cube_(qmdsmvOpen(driver_, nullptr, 1, ("Local;" + path).c_str(), "", "", "", "", "", nullptr, nullptr, 0)) {
        measures_.push_back(0);
    }

    // A failed query becomes a value with state Error, so it keeps its place in the order and
    // shows up as a difference.
    std::vector<QmdsValue> oneByOne() {
        return forAll([&](const std::vector<QmdsId>& ids) {
            QmdsValue value;
            return qmdsmvQuery(driver_, cube_, ids.data(), &value) == 0 ? value : QmdsValue::absent(State::Error);
        });
    }

    // Uses forAll for its order only: the callback appends code for one cell and what it returns
    // is dropped. Each cell becomes a Domain opcode and an id for each of its four ids, then Query
    // and End, so 4 * (1 + sizeof id) + 2 bytes.
    std::vector<QmdsValue> byExpressions() {
        std::vector<std::uint8_t> program;
        std::uint32_t count = 0;
        forAll([&](const std::vector<QmdsId>& ids) {
            for (const QmdsId id : ids) {
                if (id == 0) break;
                program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Domain));
                // The address is taken after the resize, which may move the buffer. An id follows
                // a single byte and so is rarely aligned; hence memcpy.
                program.resize(program.size() + sizeof id);
                std::memcpy(&program[program.size() - sizeof id], &id, sizeof id);
            }
            program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Query));
            program.push_back(static_cast<std::uint8_t>(qmds::Opcode::End));
            ++count;
            return QmdsValue();
        });
        // The expressions lie one after another in the program, and each fills one value.
        std::vector<QmdsValue> values(count);
        EXPECT_EQ(
            qmdsmvXQuery(driver_, cube_, nullptr, program.data(), count, 0, values.data(), nullptr, nullptr, nullptr),
            0)
            << driver_.error();
        return values;
    }

    std::vector<QmdsValue> byLists() {
        // A copy, as every list needs a closing 0. The pointers below lead into these vectors,
        // which mustn't grow once they are taken.
        std::vector<std::vector<QmdsId>> lists = Axes;
        for (auto& list : lists) list.push_back(0);
        const QmdsId* const pointers[] = {lists[0].data(), lists[1].data(), lists[2].data(), measures_.data(), nullptr};
        // The closing 0 of the measures is no cell: with three measures that makes 10 * 4 * 5 * 3
        // = 600 values.
        std::vector<QmdsValue> values(Axes[0].size() * Axes[1].size() * Axes[2].size() * (measures_.size() - 1));
        EXPECT_EQ(qmdsmvVQuery(driver_, cube_, pointers, values.data()), 0) << driver_.error();
        return values;
    }

    // Calls ask with the ids of each cell, ended by 0, and collects the answers. The nesting of
    // the loops is the order of results that byLists is compared with, so the two must change
    // together.
    template <class Ask>
    std::vector<QmdsValue> forAll(Ask ask) {
        std::vector<QmdsValue> values;
        for (const QmdsId product : Axes[0])
            for (const QmdsId place : Axes[1])
                for (const QmdsId time : Axes[2])
                    for (const QmdsId measure : measures_)
                        if (measure != 0) values.push_back(ask({product, place, time, measure, 0}));
        return values;
    }

    DriverContext& context() { return driver_.context(); }

  private:
    // Must stay above cube_: members are initialized in the order of their declaration, and cube_
    // is opened with this driver.
    Driver driver_;
    std::vector<QmdsId> measures_;
    QmdsConnection cube_;
};

// Compares all bytes of a value, so a differing flag fails as well as a differing number. It
// reports at most five cells. When the sizes differ it returns before any element is read, but the
// caller goes on.
void expectEqual(const std::vector<QmdsValue>& values, const std::vector<QmdsValue>& expected, const char* what) {
    ASSERT_EQ(values.size(), expected.size());
    unsigned wrong = 0;
    for (std::size_t i = 0; i < values.size() && wrong < 5; ++i) {
        if (std::memcmp(&values[i], &expected[i], sizeof(QmdsValue)) == 0) continue;
        ++wrong;
        ADD_FAILURE() << what << ", cell " << i << ": state " << int(values[i].state) << " flags "
                      << int(values[i].flags) << " bits " << values[i].bits << ", not " << int(expected[i].state)
                      << " flags " << int(expected[i].flags) << " bits " << expected[i].bits;
    }
}

}  // namespace

TEST(ManyCells, HaveTheValuesOfSingleQueries) {
    for (const bool partitioned : {false, true}) {
        const NewPath path;
        const RowsCube rows(*path, partitioned);
        std::vector<QmdsId> measures;
        for (const MeasureUnderTest& measure : rows.measures) measures.push_back(measure.id);
        // Each way has a Reader of its own, so no answer can come from what another connection has
        // kept.
        const auto expected = Reader(*path, measures).oneByOne();
        expectEqual(Reader(*path, measures).byExpressions(), expected, "expressions");
        expectEqual(Reader(*path, measures).byLists(), expected, "lists");

        // With hardly any memory for columns.
        Reader poor(*path, measures);
        const std::size_t limit = 100'000;
        // Set before the first query, so that all columns this connection reads come under the
        // limit.
        poor.context().cache.configure({.bytes = limit});
        expectEqual(poor.byLists(), expected, "little memory");
        EXPECT_LE(cellsOf(*poor.context().cubes.front()).stored().columns().bytes(), limit);
    }
}

TEST(ManyCells, AreTheSameOnAnyProcessorAndAnyNumberOfThreads) {
    const NewPath path;
    const std::vector<QmdsId> measures = {1101, 1105, 1108};
    // Threads don't survive a fork, so this process starts none.
    inAnotherProcess([&] { RowsCube(*path, false, 950'000, measures); });
    // Filled by the first run, with one thread and the first table of kernels; all later runs are
    // held against it.
    std::vector<QmdsValue> expected;
    for (const char* threads : {"1", "5"}) {
        std::vector<QmdsValue> values(Axes[0].size() * Axes[1].size() * Axes[2].size() * measures.size());
        for (const Kernels& table : allKernels()) {
            // The number of threads is chosen once in a process, so each run has its own and sends its values here.
            int ends[2];
            ASSERT_EQ(::pipe(ends), 0);
            // Only the child chooses kernels and opens the cube, so the parent stays without those
            // threads and can fork again.
            const pid_t child = ::testing::quietFork();
            if (child == 0) {
                ::setenv("MIRVANE_THREADS", threads, 1);
                useKernels(table);
                const auto single = Reader(*path, measures).oneByOne();
                const auto many = Reader(*path, measures).byLists();
                // A difference found here is known only to the child; its exit code of 1 carries
                // it to the parent.
                expectEqual(many, single, table.name);
                const char* next = reinterpret_cast<const char*>(single.data());
                // A write may take less than it was given, so the loop goes on from where the last
                // one ended.
                for (std::size_t left = single.size() * sizeof(QmdsValue); left > 0;) {
                    const ssize_t written = ::write(ends[1], next, left);
                    if (written <= 0) break;
                    next += written;
                    left -= static_cast<std::size_t>(written);
                }
                ::_exit(::testing::Test::HasFailure() ? 1 : 0);
            }
            ::close(ends[1]);
            char* next = reinterpret_cast<char*>(values.data());
            // Reads until the child's end of the pipe is closed; the parent closed its own writing
            // end above, or this would wait forever. The child is waited for only afterwards,
            // because a child blocked on a full pipe would never end.
            for (ssize_t got; (got = ::read(ends[0], next, 4096)) > 0;) next += got;
            ::close(ends[0]);
            int status = 0;
            ::waitpid(child, &status, 0);
            // Zero only for a normal exit without failures; a crash gives another status.
            EXPECT_EQ(status, 0);
            if (expected.empty()) expected = values;
            expectEqual(values, expected, table.name);
        }
    }
}

// Far more cells than rows: some that have little in common, such as the customers' favourite products, and a whole
// crosstab with totals on both sides, one of them twice.
TEST(ManyCells, MayLieFarApart) {
    const NewPath path;
    // The ids of the roots also give the dimensions, as 10,000 / 10,000 = 1 and 20,000 / 10,000 =
    // 2. There are 700 * 700 = 490,000 pairs for 20,000 rows, so at least 470,000 pairs stay
    // empty.
    constexpr QmdsId Wide = 700, Products = 10'000, Customers = 20'000, Sales = 1101;
    std::map<std::pair<QmdsId, QmdsId>, std::int32_t> sums;
    {
        CubeBuild build(*path);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        for (const QmdsId top : {Products, Customers}) {
            build.dimension(top / 10'000, top);
            for (QmdsId i = 1; i <= Wide; ++i) build.category(top + i, top / 10'000, top);
        }
        build.measure(Sales, RollupKind::Sum);
        std::mt19937 random(5);
        for (int i = 0; i < 20'000; ++i) {
            const QmdsId product = Products + 1 + static_cast<QmdsId>(random() % Wide),
                         customer = Customers + 1 + static_cast<QmdsId>(random() % Wide);
            const auto sale = static_cast<std::int32_t>(random() % 1000);
            build.row({product, customer}, {QmdsValue::int32(sale)});
            // Every row counts in four sums: its own pair, each of the two totals and the grand
            // total. The largest possible is 20,000 * 999 = 19,980,000, which fits 32 bits.
            for (const QmdsId one : {product, Products})
                for (const QmdsId other : {customer, Customers}) sums[{one, other}] += sale;
        }
        build.commit();
        build.close();
    }
    // Two connections, so that the single queries can't profit from what the joint ones have
    // loaded.
    ReadCube many(*path), single(*path);
    ManyCells cells(*many);
    std::vector<std::vector<QmdsId>> asked;
    // 2,100 cells, but only 700 different ones: i and i + 700 give the same pair, so each is asked
    // three times. Multiples of 700 ask for the product total; i = 1 gives product 10,001 and
    // customer 20,032.
    for (QmdsId i = 0; i < 3 * Wide; ++i) {
        const QmdsId product = i % Wide == 0 ? Products : Products + i % Wide;
        asked.push_back({Sales, product, Customers + 1 + i * 31 % Wide});
        cells.add(asked.back());
    }
    std::vector<QmdsValue> values(cells.size()), expected;
    ASSERT_DONE(cells.compute(values));
    for (const auto& ids : asked) expected.push_back(*cellsOf(*single).value(ids));
    expectEqual(values, expected, "far apart");

    ListedCells::Lists lists{{}, {Customers}, {Sales}};
    for (QmdsId i = 0; i <= Wide; ++i) {
        // Products rise from the total, 10,000, to 10,700. Customers start with the total, then
        // fall from 20,700 to 20,000, the total again, which makes 701 * 702 cells.
        lists[0].push_back(Products + i);
        lists[1].push_back(Customers + Wide - i);
    }
    values.assign(lists[0].size() * lists[1].size(), {});
    ASSERT_DONE(ListedCells(*many).compute(lists, values));
    // What the engine gives for a pair without rows. It stands in for all empty pairs below, which
    // saves asking for each; the next line makes sure that this pair really has no rows.
    const QmdsValue empty = *cellsOf(*single).value(std::vector{Sales, Products + 1, Customers + 1});
    ASSERT_FALSE(sums.contains({Products + 1, Customers + 1}));
    expected.clear();
    for (const QmdsId product : lists[0])
        for (const QmdsId customer : lists[1]) {
            // Looking for the key, not for a sum other than zero, keeps pairs whose sales add up
            // to 0 apart from pairs without rows.
            const auto sum = sums.find({product, customer});
            expected.push_back(empty);
            if (sum != sums.end()) expected.back() = *cellsOf(*single).value(std::vector{Sales, product, customer});
            if (sum != sums.end()) {
                ASSERT_EQ(expected.back().asInt32(), sum->second);
            }
        }
    expectEqual(values, expected, "crosstab");

    // For a page of it nobody learns where all rows belong.
    ReadCube page(*path);
    constexpr std::size_t Rows = 15;
    lists[0].resize(Rows);
    // Kept before the list is cut, since expected still has 702 values in each row: row 1 of the
    // page starts at expected[702].
    const std::size_t columns = lists[1].size();
    lists[1].resize(Rows);
    values.assign(Rows * Rows, {});
    ASSERT_DONE(ListedCells(*page).compute(lists, values));
    std::vector<QmdsValue> corner;
    for (std::size_t row = 0; row < Rows; ++row)
        corner.insert(corner.end(), &expected[row * columns], &expected[row * columns] + Rows);
    expectEqual(values, corner, "page");
    const Piece piece = piecesOf((*page).partitions[0]).front();
    ColumnCache& known = cellsOf(*page).stored().columns();
    // After the page, more than 350 must still be left to read for the whole dimension, but fewer
    // for two of its products. With the total in the list it is again more than 350.
    EXPECT_GT(known.ownersToRead(1, piece).value(), Wide / 2);
    EXPECT_LT(known.ownersToRead(1, piece, std::vector<std::uint32_t>{Products + 1, Products + 2}).value(), Wide / 2);
    EXPECT_GT(known.ownersToRead(1, piece, std::vector<std::uint32_t>{Products, Products + 1}).value(), Wide / 2)
        << "the total beside its rows";
}
