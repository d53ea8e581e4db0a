// Subcubes of random cubes: whatever is visible in the subcube has the value that it has in the source.
#include <map>
#include <memory>
#include <numeric>
#include <random>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/check/tests/soundcube.h"
#include "dataserver/local/subcube/tests/subcubes.h"
#include "dataserver/local/tests/filesinmemory.h"
#include "dataserver/util/summary.h"
#include "dataserver/util/value.h"

namespace local::testing {
namespace {

using qmds::RollupKind;
using qmds::State;

// Builds a random cube, takes a random subcube from it and expects cells drawn at random to have
// the same value in both. RandomSource writes and commits the cube in its constructor and keeps
// the categories and measures for later draws. Comparison opens the cube, enters classes, extracts
// and then compares, drawing from the same generator, so that seed and features together decide
// cube, subcube and cells. takePart puts a subcube of the subcube in its place, which is still
// compared with the first source. The hundreds of a category's id tell its dimension.
enum Id : QmdsId {
    Products = 1,
    Places,
    Time,
    Special = 190,
    Share = 195,
    FirstMeasure = 1101,
    Crown = 2,
    Level = 50,
    Narrow = 61,
    Wide,
};

// setting and value belong together: with a null setting nothing is written and value isn't read.
// flags and files go to CubeBuild as they are.
struct Features {
    bool allocations = false, classes = false, filters = false, partitions = false, currencies = false;
    const char *setting = nullptr, *value = nullptr;
    std::uint32_t flags = 0;  // of the cube
    const char* files = "";
};

// The private functions work on build_, which points to a local of the constructor, so they may
// run only from there. Afterwards just the path, the draws and the public lists are of use.
class RandomSource {
  public:
    RandomSource(unsigned seed, const Features& features) : random_(seed), features_(features) {
        CubeBuild build(*path_, features.files, features.flags);
        build_ = &build;
        // Categories come first, because currencies, allocations, classes and rows draw from trees
        // and leaves. Rows come last: addAllocations fills ends_, and addRows leaves those
        // measures out of the ordinary rows.
        addCategories();
        addMeasures();
        if (features.currencies) addCurrencies();
        if (features.allocations) addAllocations();
        if (features.classes || features.filters) addClasses();
        addRows();
        build.commit();
        build.close();
    }

    const std::string& operator*() const { return *path_; }
    // Gives 0 to below - 1, so below must not be 0. As a condition, draw(4) holds in three of four
    // cases and !draw(4) in one.
    std::size_t draw(std::size_t below) { return random_() % below; }
    template <class T>
    T oneOf(const std::vector<T>& all) {
        // The list must not be empty, or draw would divide by 0.
        return all[draw(all.size())];
    }

    std::map<QmdsId, Ids> trees;  // by dimension: all regular categories, the root first
    // Indexed by the dimension's id, 1 to 3; place 0 stays empty.
    Ids leaves[4];
    // In the order of their ids, stored ones first, so the measure with id n is at n -
    // FirstMeasure.
    Ids measures;
    std::string description;

  private:
    void addCategories() {
        CubeBuild& build = *build_;
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        const auto add = [&](QmdsId id, QmdsId dimension, QmdsId parent, std::uint32_t flags = 0) {
            // Products whose id doesn't end in 0 get the level: 111 is on it, its group 110 isn't.
            // The category count measure names the same level.
            build.category(id, dimension, parent, flags, dimension == Products && id % 10 != 0 ? Level : 0u);
            trees[dimension].push_back(id);
        };
        for (const QmdsId dimension : {Products, Places, Time}) {
            build.dimension(dimension, dimension * 100, dimension == Time ? +qmds::FlagTimeDimension : 0u);
            trees[dimension].push_back(dimension * 100);
            // Inserted before the products that name it. The other dimensions have no level.
            const QmdsLevel level{Level, Products, 0};
            if (dimension == Products) build.done(qmdsmvInsertLevel(build.driver(), build.connection(), &level));
        }
        // Three groups of four products, 111 to 114 and so on. With partitions, 110 and 120 get
        // the flag and 130 doesn't, so the cube also has products outside the flagged groups.
        for (const QmdsId group : {110, 120, 130}) {
            add(group, Products, 100, features_.partitions && group != 130 ? 1 << 2 : 0);
            // 112, 122 and 132 are debit, so each group mixes both kinds.
            for (QmdsId one = group + 1; one < group + 5; ++one)
                add(one, Products, group, one % 10 == 2 ? +qmds::FlagDebit : 0u), leaves[Products].push_back(one);
        }
        for (const QmdsId region : {210, 220}) {
            add(region, Places, 200);
            for (QmdsId one = region + 1; one < region + 3; ++one)
                add(one, Places, region), leaves[Places].push_back(one);
        }
        // 211 now has two parents, 210 and 220. A total of 200 that simply added up its regions
        // would count 211 twice.
        link(220, 211, 0);
        // Draws of 2 and 1 give 311 + 2 + 10 = 323. The last month of a year, 314 or 324, is never
        // the current one.
        const QmdsId current = 311 + static_cast<QmdsId>(draw(3)) + 10 * static_cast<QmdsId>(draw(2));
        for (const QmdsId year : {310, 320}) {
            add(year, Time, 300);
            for (QmdsId one = year + 1; one < year + 5; ++one)
                add(one, Time, year, one == current ? +qmds::FlagCurrentPeriod : 0u), leaves[Time].push_back(one);
        }
        // Special and Share don't go through add, so trees lacks them and drawCategory has to add
        // them itself. Special holds products of two groups and hangs on 100, which is above both.
        build.category(Special, Products, 0);
        for (const QmdsId member : {111, 112, 121}) link(Special, member, 0);
        link(100, Special, 1);
        // Calculated from two members of 110, the group on which it hangs.
        build.category(Share, Products, 0);
        build.done(qmdsmvSetCategoryCalculation(build.driver(), build.connection(), Share, R"("111" - "112")"));
        link(110, Share, 1);
    }

    // Kind 0 makes the child a member of the parent; kind 1 hangs a special or calculated category
    // on it.
    void link(QmdsId parent, QmdsId child, std::uint16_t kind) {
        build_->done(qmdsmvInsertDrill(build_->driver(), build_->connection(), parent, child, kind));
    }

    // Makes eight stored measures, 1101 to 1108, then five calculated ones, 1109 to 1113. The
    // calculations name measures by id, so number and order can't change without the texts below.
    void addMeasures() {
        struct Kind {
            RollupKind rollup, time;
        };
        // The first three are fixed. 1101 has to stay a plain sum, as weighted measures take it
        // for their weight, and 1103 counts categories.
        std::vector<Kind> kinds = {{RollupKind::Sum, RollupKind::LikeMeasure},
                                   {RollupKind::Sum, RollupKind::LikeMeasure},
                                   {RollupKind::CategoryCount, RollupKind::LikeMeasure}};
        // Sum is listed twice, so it comes up in 2 of 11 draws.
        const std::vector<RollupKind> rollups = {
            RollupKind::Sum,          RollupKind::Sum,     RollupKind::Count,           RollupKind::Minimum,
            RollupKind::Maximum,      RollupKind::Average, RollupKind::WeightedAverage, RollupKind::PopulationVariance,
            RollupKind::CountNonZero, RollupKind::None,    RollupKind::SampleDeviation};
        const std::vector<RollupKind> times = {
            RollupKind::LikeMeasure, RollupKind::Sum,        RollupKind::Maximum,       RollupKind::Average,
            RollupKind::FirstPeriod, RollupKind::LastPeriod, RollupKind::CurrentPeriod, RollupKind::WeightedAverage};
        while (kinds.size() < 8) {
            kinds.push_back({oneOf(rollups), oneOf(times)});
            // Not every time rollup goes with every rollup. A pair that doesn't fit gets
            // LikeMeasure and is kept, not drawn again, so the loop ends after five rounds.
            if (!qmds::timeRollup(static_cast<std::uint16_t>(kinds.back().time),
                                  static_cast<std::uint16_t>(kinds.back().rollup)))
                kinds.back().time = RollupKind::LikeMeasure;
        }
        for (const Kind& kind : kinds) {
            const QmdsId id = FirstMeasure + static_cast<QmdsId>(measures.size());
            // Either rollup can need a weight, and the last field below is then 1101. For a
            // category count the same field holds the level, for the others 0.
            const bool weighted =
                kind.rollup == RollupKind::WeightedAverage || kind.time == RollupKind::WeightedAverage;
            const std::uint32_t flags = draw(4) ? +qmds::FlagMissing : 0u;
            insert({id, flags | (draw(3) ? 0 : MissingPeriodsDontCount) | (draw(3) ? 0u : +qmds::FlagDebit),
                    static_cast<std::uint16_t>(draw(3)), 0, static_cast<std::uint16_t>(kind.rollup),
                    static_cast<std::uint16_t>(kind.time),
                    kind.rollup == RollupKind::CategoryCount ? +Level
                    : weighted                               ? QmdsId{FirstMeasure}
                                                             : 0u});
            description += std::to_string(id) + ":" + std::to_string(static_cast<int>(kind.rollup)) + "/" +
                           std::to_string(static_cast<int>(kind.time)) + " ";
        }
        // Measures after this point are calculated. addRows and addAllocations use the bound to
        // give them neither amounts nor allocations.
        stored_ = measures.size();
        const std::vector<RollupKind> states = {RollupKind::LikeMeasure, RollupKind::Average, RollupKind::Minimum,
                                                RollupKind::FirstPeriod, RollupKind::LastPeriod};
        const struct {
            const char* text;
            RollupKind rollup, time;
            std::uint32_t flags;
        } calculated[] = {
            {R"("1101" / "1102")", RollupKind::Sum, RollupKind::LikeMeasure, qmds::FlagMissing},
            {R"("1103" + "1104")", RollupKind::Sum, RollupKind::LikeMeasure, qmds::FlagMissing},
            {R"("1101" - "1102")", RollupKind::Sum, oneOf(states), draw(2) ? +qmds::FlagMissing : 0u},
            {R"("1109" + "1106")", RollupKind::Sum, oneOf(states), qmds::FlagMissing},
            {R"("1101" * "1102")", oneOf(std::vector{RollupKind::Sum, RollupKind::Average, RollupKind::Maximum}),
             oneOf(states), qmds::FlagMissing | qmds::FlagRollupBefore},
        };
        // The ids follow the table: its first entry becomes 1109, to which the fourth, 1112,
        // refers. An entry put in front would shift them.
        for (const auto& [text, rollup, time, flags] : calculated) {
            const QmdsId id = FirstMeasure + static_cast<QmdsId>(measures.size());
            insert({id, flags, 0, 0, static_cast<std::uint16_t>(rollup), static_cast<std::uint16_t>(time), 0});
            build_->done(qmdsmvSetMeasureCalculation(build_->driver(), build_->connection(), id, text));
            description += std::to_string(id) + " = " + text + "/" + std::to_string(static_cast<int>(time)) + " ";
        }
    }
    // Callers take the id from measures.size() before the call, and the push at the end moves it
    // on. A measure inserted past this function would break the step from id to index.
    void insert(const QmdsMeasure& measure) {
        build_->done(qmdsmvInsertMeasure(build_->driver(), build_->connection(), &measure));
        build_->done(qmdsmvInsertText(build_->driver(), build_->connection(),
                                      static_cast<std::uint16_t>(qmds::ObjectKind::Measure), measure.id, 0,
                                      std::to_string(measure.id).c_str()));
        link(CubeBuild::AllMeasures, measure.id, 0);
        measures.push_back(measure.id);
    }

    void addCurrencies() {
        const QmdsCurrency currencies[] = {{"USD", 1, 0, 0, 2, "Dollar"}, {"NOK", Crown, 0, 0, 2, "Crown"}};
        for (const QmdsCurrency& currency : currencies)
            build_->done(qmdsmvInsertCurrency(build_->driver(), build_->connection(), &currency));
        // The dollar is the default, so rates are needed for the crown alone.
        build_->done(qmdsmvSetDefaultCurrency(build_->driver(), build_->connection(), 1));
        for (const QmdsId month : leaves[Time]) {
            // Each month has its own rate, from 0.5 to 3 in steps of 0.5: a draw of 3 gives 0.5 *
            // 4 = 2.
            const QmdsExchangeRate rate{month, Crown, 0.5 * static_cast<double>(1 + draw(6))};
            build_->done(qmdsmvInsertExchangeRate(build_->driver(), build_->connection(), &rate));
        }
    }

    // The last stored measures end above the leaves of some dimension.
    void addAllocations() {
        // With stored_ at 8 these are 1106, 1107 and 1108. A measure for which no dimension is
        // drawn stays out of ends_ and gets ordinary rows.
        for (std::size_t i = stored_ - 3; i < stored_; ++i) {
            for (const QmdsId dimension : {Products, Places, Time}) {
                if (draw(2)) continue;
                const std::uint32_t kind = 1 + static_cast<std::uint32_t>(draw(3));
                // Only kind 3 goes by another measure: half of the time 1101 or 1102, otherwise
                // one of 1101 to 1110. That takes in the calculated 1109 and 1110, and measures
                // that are shared out themselves.
                QmdsId by = kind == 3 ? FirstMeasure + static_cast<QmdsId>(draw(draw(2) ? 2 : 10)) : 0u;
                // No measure is shared out by itself. 1101 lies below the range of this loop, so
                // it is never the same one.
                if (by == measures[i]) by = FirstMeasure;
                ends_[measures[i]].push_back(dimension);
                // Takes the groups, regions or years: 110, for example, but neither 100 nor 111.
                for (const QmdsId id : trees[dimension])
                    if (id % 100 != 0 && id % 10 == 0)
                        build_->done(qmdsmvSetLeaf(build_->driver(), build_->connection(), measures[i], id, kind, by));
                description += std::to_string(measures[i]) + " ends in " + std::to_string(dimension) + " by " +
                               std::to_string(kind) + "/" + std::to_string(by) + " ";
            }
        }
    }

    void addClasses() {
        const std::uint32_t open = qmds::RightOpen;
        // Both classes are made whether filters, closed categories or both are wanted, as
        // Comparison enters them by these ids.
        for (const QmdsId id : {Narrow, Wide}) {
            build_->done(qmdsmvInsertClass(build_->driver(), build_->connection(), id, &open));
            if (features_.filters) {
                // The list ends with 0. Its second entry is a place in half of the cases,
                // otherwise a month, or in one of four of those the whole year 320.
                const QmdsId filters[] = {oneOf(leaves[Products]),
                                          draw(2)   ? oneOf(leaves[Places])
                                          : draw(4) ? oneOf(leaves[Time])
                                                    : 320u,
                                          0};
                description += std::to_string(filters[0]) + " and " + std::to_string(filters[1]) + " hidden from " +
                               std::to_string(id) + " ";
                build_->done(qmdsmvSetUserClassFilters(build_->driver(), build_->connection(), id, filters));
            }
            if (!features_.classes) continue;
            for (int i = 0; i < 3; ++i) {
                // i + 1 is the dimension's id, so each class loses one product, one place and one
                // month.
                const QmdsId closed = oneOf(leaves[i + 1]);
                build_->done(qmdsmvRevokeAccess(build_->driver(), build_->connection(), id, closed,
                                                static_cast<std::uint16_t>(qmds::ObjectKind::Category)));
                description += std::to_string(closed) + " closed to " + std::to_string(id) + " ";
            }
        }
    }

    void addRows() {
        const std::size_t count = 20 + draw(200);
        for (std::size_t i = 0; i < count; ++i) {
            Ids categories;
            // Some rows belong to no single product, place or period.
            for (const QmdsId dimension : {Products, Places, Time})
                categories.push_back(oneOf(draw(12) ? leaves[dimension] : trees[dimension]));
            // One value for each measure, in the order of the ids. Calculated measures stay
            // missing, and so do those in ends_ and about one in eight of the others.
            std::vector<QmdsValue> values(measures.size(), QmdsValue::absent(State::Missing));
            for (std::size_t m = 0; m < stored_; ++m)
                if (draw(8) && !ends_.contains(measures[m])) values[m] = amount();
            build_->row(categories, values);
        }
        // Each of these has its rows where it ends.
        for (const auto& [measure, dimensions] : ends_)
            for (std::size_t i = 0; i < 30; ++i) {
                Ids categories;
                // Where the measure ends above the leaves, a leaf is rounded down to its parent:
                // 113 / 10 * 10 is 110. The other dimensions keep their leaves. The measure has no
                // amounts but these.
                for (const QmdsId one : {Products, Places, Time})
                    categories.push_back(std::ranges::count(dimensions, one) ? oneOf(leaves[one]) / 10 * 10
                                                                             : oneOf(leaves[one]));
                std::vector<QmdsValue> values(measures.size(), QmdsValue::absent(State::Missing));
                values[measure - FirstMeasure] = amount();
                build_->row(categories, values);
            }
    }
    // From -200 to 1799, so zeros and negative amounts turn up too.
    QmdsValue amount() { return QmdsValue::int32(static_cast<std::int32_t>(draw(2000)) - 200); }

    NewPath path_;
    std::mt19937 random_;
    Features features_;
    CubeBuild* build_ = nullptr;
    std::size_t stored_ = 0;
    std::map<QmdsId, Ids> ends_;  // measures that aren't known below some categories of a dimension
};

// A random subcube, and the cells that both cubes have.
class Comparison {
  public:
    // Members are built in the order of their declaration: source_ has to be complete before
    // whole_ opens its path.
    Comparison(unsigned seed, const Features& features)
        : features_(features), source_(seed, features), whole_(*source_) {
        classes_ = source_.draw(2) ? Ids{Narrow} : Ids{Narrow, Wide};
        enterClasses(*whole_);
        Ids chosen;
        for (const QmdsId dimension : {Products, Places, Time}) {
            // A special category can't be a root in a partitioned cube, so it isn't tried there.
            // Elsewhere it takes the place of a regular product in about one of three draws.
            const bool special = dimension == Products && !features_.partitions && !source_.draw(3);
            const QmdsId id = special ? +Special : source_.oneOf(source_.trees[dimension]);
            // The root would cut nothing, and a denied category can't be asked for, which is why
            // the classes are entered before. In both cases the source's root stays in roots_.
            const bool isPart =
                source_.draw(2) && id != dimension * 100 && cellOf(*whole_, {id, FirstMeasure}).state != State::Denied;
            roots_[dimension] = isPart ? id : dimension * 100;
            if (isPart) chosen.push_back(id);
        }
        // With nothing chosen the subcube would be the whole cube, which is refused.
        if (chosen.empty()) chosen.push_back(roots_[Places] = 210);
        // About one subcube in four is limited to a measure: the sum 1101, the category count 1103
        // or the calculated 1109. measure_ follows, because takePart needs one that can be read.
        if (!source_.draw(4))
            chosen.push_back(measure_ = source_.oneOf(Ids{FirstMeasure, FirstMeasure + 2, FirstMeasure + 8}));
        what_ = "seed " + std::to_string(seed) + ", " + source_.description + "subcube " + words(chosen) + "classes " +
                words(classes_);
        EXPECT_EQ(extract(*whole_, chosen, *path_), 0) << what_ << static_cast<int>((*whole_).context.error.number);
        // part_ is still null here. compareCells notices the failure before it touches part_, but
        // takePart doesn't look, so the test has to check before calling it.
        if (::testing::Test::HasFailure()) return;
        expectSound(*path_);
        part_ = std::make_unique<ReadCube>(*path_);
        enterClasses(**part_);
    }

    // Takes a part of the subcube in its place.
    void takePart() {
        const QmdsId dimension = source_.oneOf(Ids{Products, Places, Time});
        Ids below;
        for (const QmdsId id : source_.trees[dimension]) {
            // Candidates are regular categories that the subcube still has, that lie strictly
            // below its present root and that aren't denied. A lookup that fails counts as no
            // candidate.
            auto category = (**part_).categories.get(id);
            auto isBelow = (**part_).links.isBelow(roots_[dimension], id);
            if (category && id != roots_[dimension] && isBelow && *isBelow &&
                cellOf(**part_, {id, measure_}).state != State::Denied)
                below.push_back(id);
        }
        // Below a leaf there is nothing to take. The subcube then stays, and the next comparison
        // draws new cells of it.
        if (below.empty()) return;
        roots_[dimension] = source_.oneOf(below);
        what_ += ", of it " + std::to_string(roots_[dimension]);
        const NewPath path;
        ASSERT_EQ(extract(**part_, {roots_[dimension]}, *path), 0)
            << what_ << static_cast<int>((**part_).context.error.number);
        expectSound(*path);
        // The old subcube is the source of this extraction, so it is given up only once the new
        // one is written.
        part_ = std::make_unique<ReadCube>(*path);
        enterClasses(**part_);
    }

    // count is the number of draws, not of comparisons: cells that the subcube lacks or can't
    // convert are skipped.
    void compareCells(int count) {
        for (int i = 0; i < count && !::testing::Test::HasFailure(); ++i) {
            Ids cell{source_.oneOf(source_.measures)};
            const MeasureEntry* measure = (**part_).measures.find(cell[0]);
            // A hidden measure is there just because others need it.
            if (!measure || measure->flags & qmds::FlagHidden) continue;
            if (features_.currencies && !useCurrency(cell[0], source_.draw(2) ? +Crown : 0u)) continue;
            // Each dimension is named, if need be by the subcube's root, so the same ids mean the
            // same cell in both cubes.
            for (const QmdsId dimension : {Products, Places, Time}) cell.push_back(drawCategory(dimension));
            const QmdsValue expected = cellOf(*whole_, cell), value = cellOf(**part_, cell);
            // Subcubes have no filters: what they hide isn't there.
            if (features_.filters && expected.state == State::Denied) continue;
            EXPECT_TRUE(isSame(value, expected))
                << words(cell) << "is " << qmds::unpack(value).toDouble() << ", state " << static_cast<int>(value.state)
                << ", in the source " << qmds::unpack(expected).toDouble() << ", state "
                << static_cast<int>(expected.state) << "; " << what_;
        }
    }

  private:
    // Cubes without classes refuse all.
    void enterClasses(CubeConnection& cube) {
        if (!cube.classes.empty()) useClasses(cube, classes_);
    }

    QmdsId drawCategory(QmdsId dimension) {
        Ids there;
        // The source's root is left out, since the subcube may begin lower; roots_ stands in for
        // it below.
        for (const QmdsId id : source_.trees[dimension])
            if (id != dimension * 100 && (**part_).categories.get(id)) there.push_back(id);
        for (const QmdsId id : {Special, Share})
            if (dimension == Products && (**part_).categories.get(id)) there.push_back(id);
        // The check for an empty list comes first, because oneOf can't draw from one.
        return there.empty() || source_.draw(3) == 0 ? roots_[dimension] : source_.oneOf(there);
    }

    // False: the subcube can't convert a measure that is shared out. That is better than a wrong amount.
    bool useCurrency(QmdsId measure, QmdsId currency) {
        CubeConnection &whole = *whole_, &part = **part_;
        // Set in both cubes before each cell, also for currency 0, so that a choice made for an
        // earlier cell doesn't remain in one of them.
        const QmdsStatus expected = qmdsmvSetDisplayCurrency(&whole.context, whole.number, measure, currency),
                         status = qmdsmvSetDisplayCurrency(&part.context, part.number, measure, currency);
        if (features_.allocations && status != 0 && part.context.error.number == Error::MeasureNotMoney) return false;
        if (features_.filters && part.currencies.table().size() == 0) return false;
        // In all other cases both cubes must accept the currency or refuse it with the same
        // status.
        EXPECT_EQ(status, expected) << measure << " " << what_;
        return true;
    }

    const Features features_;
    RandomSource source_;
    ReadCube whole_;
    Ids classes_;
    // By dimension: the category with which the subcube begins, or the source's root where nothing
    // was cut.
    std::map<QmdsId, QmdsId> roots_;
    QmdsId measure_ = FirstMeasure;  // that the subcube has in any case
    std::string what_;
    NewPath path_;
    std::unique_ptr<ReadCube> part_;
};

TEST(RandomSubcubes, HaveTheValuesOfTheirSource) {
    const FilesInMemory memory;
    constexpr std::uint32_t AllFlags = 0x1A0D;  // that a cube can be created with, but for a virtual one's
    const Features all[] = {
        {.allocations = true, .flags = AllFlags},
        {.classes = true, .currencies = true},
        {.allocations = true,
         .classes = true,
         .partitions = true,
         .setting = "DropEmptyCategoriesFromSubcube",
         .value = "1"},
        {.classes = true, .setting = "UseSmallCategoryCount", .value = "y"},
        {.filters = true, .partitions = true, .flags = AllFlags, .files = ";MultiFile=3"},
        {.allocations = true, .classes = true, .filters = true, .partitions = true, .currencies = true},
    };
    // Eighteen seeds in a row give each of the six feature sets three times.
    std::vector<unsigned> seeds(18);
    std::iota(seeds.begin(), seeds.end(), 0u);
    seeds.insert(seeds.end(), {334, 371, 482, 510, 3032, 11178032});  // cubes in which rare features meet
    for (unsigned seed : seeds) {
        // The shift moves the feature sets as well: 5000 % 6 is 2, so with a random seed of 1 the
        // first round uses the third set.
        seed += 5000u * GTEST_FLAG_GET(random_seed);  // other cubes: --gtest_random_seed=<number>
        const Features& features = all[seed % std::size(all)];
        // Made anew for each seed and before the comparison, as the setting has to be in place
        // when the subcube is extracted.
        const platform::SettingsFolder settings;
        if (features.setting) {
            ASSERT_TRUE(qmds::iniFile().set(qmds::DataServerSection, features.setting, features.value));
        }
        Comparison comparison(seed, features);
        comparison.compareCells(200);
        // A failure stays set for the whole test, so later seeds would compare nothing.
        if (HasFailure()) break;
        comparison.takePart();
        comparison.compareCells(100);
    }
}

}  // namespace
}  // namespace local::testing
