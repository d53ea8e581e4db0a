// Cubes whose categories are added, linked, parted, moved and removed at random between rows, commits, rollbacks and
// new sessions. Their cells are held against a plain list of rows under a plain tree, by every way of asking.
#include <gtest/gtest.h>

#include <numeric>
#include <optional>
#include <random>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/updates/tests/structuremodel.h"
#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/engine/manycells.h"
#include "dataserver/local/subcube/tests/subcubes.h"
#include "dataserver/local/tests/filesinmemory.h"

namespace local::testing {
namespace {

std::string shown(const QmdsValue& value) {
    return value.state == State::Number ? std::to_string(qmds::unpack(value).toDouble())
                                        : "state " + std::to_string(static_cast<int>(value.state));
}

// Holds one cube and its model, and makes each change in both. The checks mean something only
// while the two stay in step, so a new kind of change needs a call to the driver, the same step in
// `model_` and a line in the history.
class ChangingCube {
  public:
    // The seed picks the kind of cube as well as the random numbers: seed 3 has neither partitions
    // nor money and rows of up to 20 copies, seed 4 has both and up to 300 copies.
    explicit ChangingCube(unsigned seed)
        : random_(seed), isPartitioned_(seed % 3 == 1), hasMoney_(seed % 2 == 0), mostCopies_(seed % 2 ? 20 : 300) {
        model_.showsCrowns = hasMoney_;
        build_.emplace(*path_, isPartitioned_ ? ";MultiFile=2" : "");
        build_->dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        for (QmdsId dimension = 1; dimension <= Dimensions; ++dimension) {
            build_->dimension(dimension, rootOf(dimension),
                              dimension == Time ? std::uint32_t{qmds::FlagTimeDimension} : 0);
            model_.add(dimension, rootOf(dimension), false);
        }
        const QmdsLevel level{Level, 1, 0};
        build_->done(qmdsmvInsertLevel(build_->driver(), build_->connection(), &level));
        // Each entry has the measure's id, its rollup, its rollup along time and a last id, which
        // is the level for the category count, the measure Count for the weighted average and 0
        // for the rest. They must agree with what `StructureModel::value` works out for the same
        // ids.
        for (const auto& [id, rollup, time, weight] :
             std::initializer_list<std::tuple<QmdsId, RollupKind, RollupKind, QmdsId>>{
                 {Sum, RollupKind::Sum, RollupKind::LikeMeasure, 0},
                 {Count, RollupKind::Count, RollupKind::LikeMeasure, 0},
                 {Lowest, RollupKind::Minimum, RollupKind::LikeMeasure, 0},
                 {Mean, RollupKind::Average, RollupKind::LikeMeasure, 0},
                 {Counted, RollupKind::CategoryCount, RollupKind::LikeMeasure, Level},
                 {Price, RollupKind::Sum, RollupKind::LikeMeasure, 0},
                 {Last, RollupKind::Sum, RollupKind::LastPeriod, 0},
                 {First, RollupKind::Sum, RollupKind::FirstPeriod, 0},
                 {LowestOfTime, RollupKind::Sum, RollupKind::Minimum, 0},
                 {Stock, RollupKind::Sum, RollupKind::Average, 0},
                 {KnownStock, RollupKind::Sum, RollupKind::Average, 0},
                 {MeanPrice, RollupKind::Sum, RollupKind::Average, 0},
                 {WeighedStock, RollupKind::Sum, RollupKind::WeightedAverage, Count},
                 {Money, RollupKind::Sum, RollupKind::LikeMeasure, 0}}) {
            const std::uint32_t flags = qmds::FlagMissing | (id == KnownStock ? MissingPeriodsDontCount : 0);
            const std::uint16_t decimals = id == Money ? 4 : 0;
            const QmdsMeasure record{
                id, flags, decimals, 0, static_cast<std::uint16_t>(rollup), static_cast<std::uint16_t>(time), weight};
            build_->done(qmdsmvInsertMeasure(build_->driver(), build_->connection(), &record));
        }
        // Both prices are Sum by Count, whose ids are 101 and 102. With the value 3 twice and 8
        // once that is 14 / 3, the same as the model's mean.
        for (const QmdsId price : {Price, MeanPrice})
            build_->done(
                qmdsmvSetMeasureCalculation(build_->driver(), build_->connection(), price, R"("101" / "102")"));
        for (const QmdsCurrency& currency :
             {QmdsCurrency{"USD", Dollar, 0, 0, 2, "Dollar"}, {"NOK", Crown, 0, 0, 2, "Crown"}})
            build_->done(qmdsmvInsertCurrency(driver(), build_->connection(), &currency));
        build_->done(qmdsmvSetDefaultCurrency(driver(), build_->connection(), Dollar));
        const std::uint32_t rights = qmds::RightOpen;
        for (const QmdsId one : Classes)
            build_->done(qmdsmvInsertClass(build_->driver(), build_->connection(), one, &rights));
        for (int i = 0; i < 2 && isPartitioned_; ++i) add(Places, rootOf(Places), 1 << 2);
        for (int i = 0; i < 15; ++i) add();
        // Without this, `committed_` would be an empty model, and an early rollback would leave
        // not even a root to draw from.
        commit();
    }

    // The test leaves a cube as soon as it has failed, so the history printed is that of the
    // failing one.
    ~ChangingCube() {
        if (::testing::Test::HasFailure()) std::cerr << history_;
    }

    // Draws 9 to 11 fall to the default and file 0 to 14 rows; draw 8 rolls back in one case of
    // four and commits otherwise. A change that the tree doesn't allow does nothing, so a round
    // may have fewer changes than draws.
    void change() {
        switch (draw(13)) {
            case 12:
                return addSpecial();
            case 0:
            case 1:
                return add();
            case 2:
            case 3:
                return link();
            case 4:
                return part();
            case 5:
                return move();
            case 6:
                return remove();
            case 7:
                return filter();
            case 8:
                if (draw(4) == 0) return rollBack();
                return commit();
            default:
                for (unsigned i = draw(15); i > 0; --i) addRow();
        }
    }

    // While it may be changed, and as readers see it.
    void expectCells() {
        // Periods may have gained or lost children since the last commit, so the lowest ones get
        // their rates before the open cube is asked.
        if (hasMoney_) putRates();
        // The model answers from the links as they were at the last `settle`, so this must follow
        // the last change and come before any cell is asked.
        model_.settle();
        expectCells(build_->cube(), 0);
        commit();
        EXPECT_EQ(ExaminerLog().examine(build_->cube()), "");
        build_->close();
        {
            ReadCube cube(*path_);
            expectCells(*cube, 0);
            expectPart(*cube);
            // A number from 1 to 3 whose bits choose from `Classes`: 2 stands for the second class
            // alone, 3 for both. The 0 passed above means that no classes are used.
            const unsigned classes = 1 + draw(3);
            std::vector<QmdsId> ids;
            for (unsigned i = 0; i < Classes.size(); ++i)
                if (classes >> i & 1) ids.push_back(Classes[i]);
            useClasses(*cube, ids);
            expectCells(*cube, classes);
        }
        build_.emplace(CubeBuild::Existing(), *path_);
    }

  private:
    // A remainder of the generator's number gives the same draws with every standard library,
    // which its distributions wouldn't promise. `choices` must not be 0.
    unsigned draw(unsigned choices) { return static_cast<unsigned>(random_() % choices); }
    // The list must not be empty. Those of `any` and `regular` aren't, as `remove` spares the
    // roots.
    QmdsId one(const std::vector<QmdsId>& ids) { return ids[draw(static_cast<unsigned>(ids.size()))]; }
    QmdsId any(QmdsId dimension) { return one(model_.shown(dimension)); }
    QmdsId regular(QmdsId dimension) { return one(model_.regular(dimension)); }
    void* driver() { return build_->driver(); }

    void say(const std::string& what) { history_ += what + "\n"; }

    void add() {
        const QmdsId dimension = 1 + draw(Dimensions);
        add(dimension, regular(dimension), 0);
    }
    // The cube gets the new category below its root by a drill with 1 as the last argument, where
    // `link` passes 0. The model gives it no parent at all, so what it holds doesn't come to lie
    // below the root through it.
    void addSpecial() {
        const QmdsId dimension = changeable(), id = rootOf(dimension) + next_++;
        say("special " + std::to_string(id));
        build_->category(id, dimension, 0);
        build_->done(qmdsmvInsertDrill(driver(), build_->connection(), rootOf(dimension), id, 1));
        model_.add(dimension, id, false);
        model_.categories[id].special = true;
    }
    // Ids go on from the root's, such as 20007 in the second dimension, and `next_` serves all
    // dimensions, so none occurs twice. Only categories of the first dimension may be counted, as
    // the model looks for counted ones there alone.
    void add(QmdsId dimension, QmdsId parent, std::uint32_t flags) {
        const QmdsId id = rootOf(dimension) + next_++;
        const bool counted = dimension == 1 && draw(2);
        say("add " + std::to_string(id) + " below " + std::to_string(parent) + (counted ? " counted" : ""));
        build_->category(id, dimension, parent, flags, counted ? Level : 0);
        model_.add(dimension, id, counted);
        model_.link(parent, id);
    }
    // A root gets no parent, a special category hangs only below special ones, and no link is made
    // twice. `isBelow(child, parent)` keeps out circles, which would send the model's recursion
    // round without end; as it also holds for a category and itself, nothing is linked to itself.
    bool mayLink(QmdsId parent, QmdsId child) {
        const auto& children = model_.categories[parent].children;
        return child != rootOf(model_.categories[child].dimension) &&
               (model_.categories[parent].special || !model_.categories[child].special) &&
               !model_.isBelow(child, parent) && std::ranges::find(children, child) == children.end();
    }
    void link(QmdsId parent, QmdsId child) {
        say("link " + std::to_string(child) + " below " + std::to_string(parent));
        build_->done(qmdsmvInsertDrill(driver(), build_->connection(), parent, child, 0));
        model_.link(parent, child);
    }
    void part(QmdsId parent, QmdsId child) {
        say("part " + std::to_string(child) + " from " + std::to_string(parent));
        build_->done(qmdsmvDeleteDrill(driver(), build_->connection(), parent, child, 0));
        model_.part(parent, child);
    }
    // Rows can't leave their partition.
    QmdsId changeable() {
        // In a partitioned cube a draw of Places becomes Time, so periods are changed twice as
        // often there.
        const QmdsId dimension = 1 + draw(Dimensions);
        return isPartitioned_ && dimension == Places ? Time : dimension;
    }
    void link() {
        const QmdsId dimension = changeable(), parent = any(dimension), child = any(dimension);
        if (mayLink(parent, child)) link(parent, child);
    }
    void part() {
        const QmdsId child = any(changeable());
        const auto parents = model_.categories[child].parents;
        if (parents.size() < 2) return;
        const QmdsId parent = one(parents);
        // A regular category keeps a regular parent. With a regular A and a special S as parents,
        // the link to S may go, but not the one to A.
        if (model_.categories[parent].special || model_.regularParents(child).size() > 1) part(parent, child);
    }
    void move() {
        const QmdsId dimension = changeable(), child = regular(dimension), to = regular(dimension);
        const auto parents = model_.regularParents(child);
        if (parents.empty() || !mayLink(to, child)) return;
        // Linked first and parted second, so that the child has a parent throughout. Only its
        // first regular parent is left; any others keep it.
        link(to, child);
        part(parents.front(), child);
    }
    void remove() {
        const QmdsId id = any(changeable());
        // What becomes of a removed period's rates isn't told.
        if (id == rootOf(model_.categories[id].dimension) || (id / 10000 == Time && hasMoney_)) return;
        say("remove " + std::to_string(id));
        build_->done(qmdsmvDeleteCategory(driver(), build_->connection(), id));
        model_.remove(id);
    }
    void filter() {
        const unsigned number = draw(Classes.size()), bit = 1u << number;
        std::vector<QmdsId> ids;
        for (auto& [id, category] : model_.categories) {
            if (category.removed) continue;
            // The new list takes the place of the class's old one, so the bit is cleared before
            // about one category in ten gets it. Periods and categories without parents aren't
            // chosen.
            category.filtered &= ~bit;
            if (category.dimension == Time || category.parents.empty() || draw(10) != 0) continue;
            category.filtered |= bit;
            ids.push_back(id);
        }
        ids.push_back(0);
        say("filter " + std::to_string(number) + " " + words(ids));
        build_->done(qmdsmvSetUserClassFilters(driver(), build_->connection(), Classes[number], ids.data()));
    }
    void addRow() {
        // Rows are filed at regular categories of any height, not just the lowest, which gives
        // rows that belong to no single period. Values run from -50 to 149; a row of value 0 adds
        // to Count but not to Counted.
        StructureModel::Row row{{regular(1), regular(2), regular(3)},
                                static_cast<int>(draw(200)) - 50,
                                static_cast<int>(1 + draw(mostCopies_))};
        say("row " + words({row.at.begin(), row.at.end()}) + std::to_string(row.value) + " x " +
            std::to_string(row.copies));
        const std::vector<QmdsValue> values(Measures - Sum, QmdsValue::int32(row.value));
        // The cube gets every copy as a row of its own with the same value for all measures,
        // whereas the model keeps one row and multiplies.
        for (int i = 0; i < row.copies; ++i) build_->row({row.at.begin(), row.at.end()}, values);
        model_.rows.push_back(row);
    }
    void putRates() {
        for (const auto& [id, category] : model_.categories) {
            if (category.dimension != Time || !category.children.empty() || category.special) continue;
            const QmdsExchangeRate rate{id, Crown, rateOf(id)};
            // One that had others below it still has the rate of these.
            QmdsExchangeRate stored;
            const bool isThere =
                qmdsmvGetExchangeRate(driver(), build_->connection(), id, Crown, &stored) == qmds::StatusOk;
            // The call depends on whether the cube already has a rate, so the rates can be put
            // before a check and again in `commit`.
            const auto put = isThere ? qmdsmvUpdateExchangeRate : qmdsmvInsertExchangeRate;
            build_->done(put(driver(), build_->connection(), &rate));
        }
    }
    void commit() {
        if (hasMoney_) putRates();
        say("commit");
        build_->commit();
        committed_ = model_;
    }
    void rollBack() {
        say("roll back");
        build_->done(qmdsmvRollback(driver(), build_->connection()));
        // `next_` isn't set back, so ids from the dropped changes aren't used again. What `settle`
        // worked out is now old, but `expectCells` calls it anew.
        model_ = committed_;
    }

    // Asks for a random part of the cells by lists, together through `ManyCells` and, for one in
    // seven, singly, and holds each answer against the model. The roots are always in the lists,
    // so none is empty.
    void expectCells(CubeConnection& cube, unsigned classes) {
        std::vector<QmdsId> lists[Dimensions];
        for (QmdsId dimension = 1; dimension <= Dimensions; ++dimension)
            for (const QmdsId id : model_.shown(dimension))
                if (id == rootOf(dimension) || draw(2)) lists[dimension - 1].push_back(id);
        std::vector<QmdsId> measures(Measures - Sum);
        std::iota(measures.begin(), measures.end(), QmdsId{Sum});

        ASSERT_EQ(qmdsmvSetDisplayCurrency(&cube.context, cube.number, Money, hasMoney_ ? +Crown : 0u), 0);

        const std::size_t cells = lists[0].size() * lists[1].size() * lists[2].size() * measures.size();
        std::vector<QmdsValue> listed(cells), each(cells);
        ManyCells many(cube);
        std::vector<Ids> asked;
        // The order of these loops must be that of the lists given to `qmdsmvVQuery`, with the
        // last dimension running fastest, so that one index means the same cell in `asked`,
        // `listed` and `each`. With 2, 3 and 4 categories, the last cell of the first measure is
        // at (1 * 3 + 2) * 4 + 3 = 23.
        for (const QmdsId measure : measures)
            for (const QmdsId one : lists[0])
                for (const QmdsId two : lists[1])
                    for (const QmdsId three : lists[2]) many.add(asked.emplace_back(Ids{measure, one, two, three}));
        const auto list = [](std::vector<QmdsId> ids) {
            ids.push_back(0);
            return ids;
        };
        // Each list ends with 0 and the row of pointers with null. `all` has to outlive the call,
        // as the pointers lead into its vectors.
        const Ids all[] = {list(measures), list(lists[0]), list(lists[1]), list(lists[2])};
        const QmdsId* const pointers[] = {all[0].data(), all[1].data(), all[2].data(), all[3].data(), nullptr};
        ASSERT_EQ(qmdsmvVQuery(&cube.context, cube.number, pointers, listed.data()), 0);
        ASSERT_DONE(many.computeEach(each));
        unsigned wrong = 0;
        for (std::size_t i = 0; i < cells && wrong < 5; ++i) {
            const Value expected = model_.value(asked[i][0], {asked[i][1], asked[i][2], asked[i][3]}, classes);
            // The states must match first, and only numbers are compared further. Money gets a
            // wider margin, as it is converted and declared with four decimals.
            const auto isRight = [&](const QmdsValue& value) {
                return value.state == expected.state &&
                       (value.state != State::Number || std::abs(qmds::unpack(value).toDouble() - expected.number) <
                                                            (asked[i][0] == Money ? 0.01 : 1e-6));
            };
            // Single cells take long.
            const QmdsValue alone = i % 7 == 0 ? cellOf(cube, asked[i]) : each[i];
            if (isRight(alone) && isRight(listed[i]) && isRight(each[i])) continue;
            ++wrong;
            ADD_FAILURE() << words(asked[i]) << "classes " << classes << (cube.isUpdatable() ? "updatable" : "")
                          << ": alone " << shown(alone) << ", listed " << shown(listed[i]) << ", each "
                          << shown(each[i]) << ", not state " << static_cast<int>(expected.state) << " "
                          << expected.number;
        }
        expectEmptyLines(cube, lists, classes);
        for (int i = 0; i < 5 && !cube.isUpdatable(); ++i) expectRows(cube, classes);
    }

    // Places that have no row at any chosen period, and the other way round.
    void expectEmptyLines(CubeConnection& cube, const std::vector<QmdsId> (&lists)[Dimensions], unsigned classes) {
        // A line is expected to be empty, marked 2, until one of its cells isn't Missing. Denied
        // cells also count as not empty, so a product hidden from the classes sets every line to
        // 0.
        const std::vector<QmdsId>&places = lists[Places - 1], &periods = lists[Time - 1];
        std::vector<std::uint8_t> expected[] = {std::vector<std::uint8_t>(places.size(), 2),
                                                std::vector<std::uint8_t>(periods.size(), 2)};
        const QmdsId product = any(1);
        for (std::size_t i = 0; i < places.size(); ++i)
            for (std::size_t j = 0; j < periods.size(); ++j)
                if (model_.value(Sum, {product, places[i], periods[j]}, classes).state != State::Missing)
                    expected[0][i] = expected[1][j] = 0;
        // Packs an axis with one category to a line: first the offsets where the lines begin and
        // end, then the ids. For 20000 and 20007 that is 0, 1, 2, 20000, 20007.
        const auto axis = [](const std::vector<QmdsId>& ids) {
            std::vector<std::uint32_t> packed(ids.size() + 1);
            std::iota(packed.begin(), packed.end(), 0u);
            packed.insert(packed.end(), ids.begin(), ids.end());
            return packed;
        };
        const QmdsZeroCheckOptions missing{0, 1, 0, 0};
        const QmdsZeroCheckCount counts[] = {{static_cast<std::uint32_t>(places.size()), 0},
                                             {static_cast<std::uint32_t>(periods.size()), 0}};
        std::vector<std::uint8_t> found[] = {expected[0], expected[1]};
        QmdsZeroCheckResult result{found[0].data(), found[1].data()};
        const QmdsId none = 0, fixed[] = {Sum, product, 0};
        ASSERT_EQ(qmdsmvZeroCheck(&cube.context, cube.number, &missing, 3, &none, fixed, &counts[0],
                                  axis(places).data(), &counts[1], axis(periods).data(), &result),
                  0);
        EXPECT_EQ(found[0], expected[0]) << "places of " << product;
        EXPECT_EQ(found[1], expected[1]) << "periods of " << product;
    }

    // The single rows of a cell, as users drill through to them, add up to it.
    void expectRows(CubeConnection& cube, unsigned classes) {
        const Ids cell{regular(1), regular(2), regular(3)}, at{cell[0], cell[1], cell[2], 0}, measures{Sum, Count, 0};
        if (std::ranges::any_of(cell, [&](QmdsId id) { return model_.isHidden(id, classes); })) return;
        struct Told {
            std::map<Ids, double> rows;
            double sum = 0, count = 0;
        } told;
        // Room for seven rows at a time, so a cell with more of them comes in several calls of
        // `take`, which add up in `told`.
        Ids ids(7 * Dimensions);
        std::vector<QmdsValue> values(7 * 2);
        QmdsChildrenData batch{7, ids.data(), values.data(), 0, Dimensions, 2};
        const auto take = [](void* to, QmdsChildrenData* some) -> std::uint8_t {
            Told& told = *static_cast<Told*>(to);
            for (std::uint32_t row = 0; row < some->rows; ++row) {
                const QmdsId* const first = some->ids + std::size_t{row} * Dimensions;
                told.rows[{first, first + Dimensions}] += qmds::unpack(some->values[row * 2]).toDouble();
                told.sum += qmds::unpack(some->values[row * 2]).toDouble();
                told.count += qmds::unpack(some->values[row * 2 + 1]).toDouble();
            }
            return 1;
        };
        constexpr std::uint16_t DetailRows = 1;
        ASSERT_EQ(qmdsmvGetChildrenData(&cube.context, cube.number, at.data(), nullptr, measures.data(), DetailRows,
                                        &batch, nullptr, nullptr, take, &told),
                  0);
        const Value sum = model_.value(Sum, {cell[0], cell[1], cell[2]}, classes),
                    count = model_.value(Count, {cell[0], cell[1], cell[2]}, classes);
        // Whole numbers of this size are exact in a double, so no margin is needed. For a cell
        // without rows the model's Missing has the number 0, like the untouched sums.
        EXPECT_EQ(told.sum, sum.number) << "rows of " << words(cell) << "for " << classes;
        EXPECT_EQ(told.count, count.number) << "rows of " << words(cell) << "for " << classes;
        // A row must not name a category that is gone from the model, nor one outside the cell.
        // `contains` comes first because `isBelow` throws for an unknown id.
        for (const auto& [ids, value] : told.rows)
            for (std::size_t i = 0; i < ids.size(); ++i)
                EXPECT_TRUE(model_.categories.contains(ids[i]) && model_.isBelow(cell[i], ids[i]))
                    << words(ids) << "is told as a row of " << words(cell);
    }

    // Takes the part of the cube at and below one regular category into a file of its own and
    // holds its cells against those of the whole cube, not against the model. Random categories
    // outside that part are replaced by its top.
    void expectPart(CubeConnection& cube) {
        const QmdsId dimension = 1 + draw(Dimensions), top = regular(dimension);
        if (top == rootOf(dimension)) return;
        const NewPath path;
        const QmdsStatus status = extract(cube, {top}, *path);
        if (status != 0) {
            ADD_FAILURE() << "no part " << top << ": " << static_cast<int>(cube.context.error.number) << " "
                          << cube.context.error.text;
            return;
        }
        ReadCube part(*path);
        ASSERT_EQ(qmdsmvSetDisplayCurrency(&(*part).context, (*part).number, Money, hasMoney_ ? +Crown : 0u), 0);
        for (int i = 0; i < 30; ++i) {
            Ids ids{regular(1), regular(2), regular(3), 0};
            QmdsId& id = ids[dimension - 1];
            if (!model_.isBelow(top, id)) id = top;
            for (ids[3] = Sum; ids[3] < Measures; ++ids[3]) {
                // It is left out where rows above the periods are those of other cells only.
                if (ids[3] == MeanPrice && !(*part).measures.find(MeanPrice)) continue;
                const QmdsValue expected = cellOf(cube, ids), value = cellOf(*part, ids);
                EXPECT_TRUE(isSame(value, expected))
                    << "part " << top << " at " << words(ids) << ": " << shown(value) << ", not " << shown(expected);
            }
        }
    }

    std::mt19937 random_;
    const bool isPartitioned_;
    const bool hasMoney_;
    const unsigned mostCopies_;
    // Declared before `build_`, so the build is destroyed before the path it works on.
    const NewPath path_;
    std::optional<CubeBuild> build_;
    StructureModel model_, committed_;
    QmdsId next_ = 1;
    std::string history_;
};

TEST(RandomStructure, HasTheCellsOfItsRowsUnderItsPresentTree) {
    const FilesInMemory memory;
    // Six seeds in a row hold every mix of the remainders by 2 and 3 that the constructor looks
    // at. With a random seed of 5 they are 30 to 35.
    constexpr unsigned Cubes = 6;
    const unsigned first = Cubes * GTEST_FLAG_GET(random_seed);  // others: --gtest_random_seed=<number>
    for (unsigned seed = first; seed < first + Cubes; ++seed) {
        SCOPED_TRACE(seed);
        ChangingCube cube(seed);
        for (int round = 0; round < 3; ++round) {
            for (int i = 0; i < 12; ++i) cube.change();
            cube.expectCells();
            ASSERT_FALSE(HasFailure()) << "round " << round;
        }
    }
}

}  // namespace
}  // namespace local::testing
