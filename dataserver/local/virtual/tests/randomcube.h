// A random cube, written to one file and split over the members of a virtual cube.
//
//   Products 100 > 110, 120, 130 > ... ; 140 holds some of them again, 150 is special, 160 calculated
//   Places   200 > 201, 202, 203
//   Time     3 > 31, 32, 33 > 311, 312 ... > 3111 ... ; 38 is special, 39 calculated
//
// Some rows are filed above the lowest periods and products. Members end in different depths, and some lack products
// for which they have no rows. Class 1901 may not see a group and a quarter, nor the rows of a place and a year; class
// 1902 neither a product and a year, nor the rows of a group. In some cubes hidden rows only don't count, in others
// they close their cells.
#pragma once

#include <algorithm>
#include <fstream>
#include <map>
#include <random>
#include <string>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/tests/buildcube.h"

namespace local::testing {

// One row of the measure table below. weight holds the id of a weighting measure for the weighted
// kinds, but the level whose categories are counted for CategoryCount, as 1114 does with Level. A
// null calculation marks a measure that gets values from the rows.
struct RandomMeasure {
    QmdsId id;
    qmds::RollupKind rollup;
    qmds::RollupKind time = qmds::RollupKind::LikeMeasure;
    QmdsId weight = 0;
    std::uint32_t flags = qmds::FlagMissing;
    const char* calculation = nullptr;
};

class RandomCube {
  public:
    using Ids = std::vector<QmdsId>;
    using RollupKind = qmds::RollupKind;

    static constexpr QmdsId Products = 1, Places = 2, Time = 4, Level = 50, TimeRoot = 3, Dollar = 1, Crown = 2,
                            Classes[] = {1901, 1902};

    using Measure = RandomMeasure;
    // The order of this table is also the order of Row::values, which the constructor fills by
    // walking it and write() passes on unchanged. Calculated measures take a place there too,
    // holding Missing, so that the values after them don't shift.
    static inline const std::vector<Measure> Measures = {
        {1101, RollupKind::Sum},
        {1102, RollupKind::Sum, RollupKind::LikeMeasure, 0, 0},
        {1103, RollupKind::Sum, RollupKind::FirstPeriod},
        {1104, RollupKind::Sum, RollupKind::LastPeriod},
        {1105, RollupKind::Sum, RollupKind::CurrentPeriod},
        {1106, RollupKind::Sum, RollupKind::Average},
        {1107, RollupKind::Sum, RollupKind::Average, 0, MissingPeriodsDontCount | qmds::FlagMissing},
        {1108, RollupKind::Sum, RollupKind::WeightedAverage, 1102},
        {1109, RollupKind::Average},
        {1110, RollupKind::WeightedAverage, RollupKind::LikeMeasure, 1102},
        {1111, RollupKind::Maximum, RollupKind::LastPeriod},
        {1112, RollupKind::Minimum},
        {1113, RollupKind::None},
        {1114, RollupKind::CategoryCount, RollupKind::LikeMeasure, Level},
        {1115, RollupKind::PopulationVariance},
        {1116, RollupKind::Any},
        {1117, RollupKind::Sum, RollupKind::LikeMeasure, 0, qmds::FlagMissing, R"("1101" / "1102")"},
        {1118, RollupKind::Sum, RollupKind::LikeMeasure, 0, qmds::FlagMissing | qmds::FlagRollupBefore,
         R"("1101" * "1102")"},
        {1119, RollupKind::Average, RollupKind::LastPeriod},
        {1120, RollupKind::Sum},  // missing at a period, shared below a group
    };

    // Draws the whole model before any file is written. The generator is shared, so the order of
    // the draws is part of what a seed means: an added, removed or moved draw gives other cubes
    // for the same seed.
    explicit RandomCube(unsigned seed) : random_(seed) {
        for (const QmdsId group : {110, 120, 130}) {
            add(group, Products, 100);
            for (QmdsId i = 1, last = draw(4); i <= last; ++i) add(group + i, Products, group);
        }
        // No parent is stored for 140 and 150 here; write() links 140 to the root itself.
        add(140, Products, 0);
        add(150, Products, 0);
        for (const QmdsId place : {201, 202, 203}) add(place, Places, 200);
        addPeriods(TimeRoot, 0);
        add(38, Time, 0);
        // About one low product in three gets a second parent. It is appended, since childrenOf()
        // and isBelow() follow the front parent only and must keep seeing the group.
        for (const QmdsId id : idsOf(Products))
            if (id < 140 && id % 10 != 0 && draw(3) == 0) categories_[id].parents.push_back(draw(2) ? 140 : 150);

        // Heads must be chosen before the loop below, because isAboveHeads() reads them. Rows are
        // filed only at a head or under it; a row at a period above the heads would belong to no
        // single member.
        chooseHeads(TimeRoot);
        Ids periods, leaves;
        for (const QmdsId id : idsOf(Time)) {
            if (id == 38) continue;
            if (draw(5) == 0) categories_[id].parents.push_back(38);
            if (!isAboveHeads(id)) periods.push_back(id);
            if (childrenOf(id).empty()) leaves.push_back(id);
        }
        // leaves can't be empty, as the tree has at least two top periods. Both draws use the same
        // list, so the current and the closed period may be the same one.
        current_ = drawFrom(leaves);
        closedPeriod_ = drawFrom(leaves);
        controlHasAllPeriods_ = draw(2) == 0;
        if (draw(2) == 0) flags_ = qmds::CreatePropagateInaccessible;
        Ids products = idsOf(Products);
        // Groups 110, 120 and 130 stay in the list, which is how some rows come to be filed above
        // the lowest products.
        std::erase_if(products, [](QmdsId id) { return id >= 140; });
        for (unsigned i = 0; i < 60; ++i) {
            Row& row = rows_.emplace_back();
            row.categories = {drawFrom(products), 201 + draw(3), drawFrom(periods)};
            // A calculated measure stops at the first test and uses up no draw. Other values are
            // missing one time in six, else -8 to 31; the cast comes before the subtraction, which
            // would wrap around in unsigned arithmetic.
            for (const Measure& measure : Measures)
                row.values.push_back(measure.calculation || draw(6) == 0
                                         ? QmdsValue::absent(qmds::State::Missing)
                                         : QmdsValue::int32(static_cast<std::int32_t>(draw(40)) - 8));
        }
    }

    // `path`: of the virtual cube.
    void build(const std::string& wholePath, const std::string& path) {
        // The whole cube takes each category and each row, and so is the reference for the same
        // data split below.
        write(wholePath, {0, [](QmdsId) { return true; }, [](const Row&) { return true; }});
        // The control cube holds periods but no products, places or rows. Unless it has all
        // periods, its time tree ends at the heads, where the members take over.
        write(path, {qmds::CreateVirtualControl,
                     [&](QmdsId id) {
                         return dimensionOf(id) == Time &&
                                (controlHasAllPeriods_ || id == 38 || isAboveHeads(id) || isHead(id));
                     },
                     [](const Row&) { return false; }});
        // Swaps the last three characters for vcd, so path must end in a three-letter extension.
        // The stream is closed when build() returns; before that the definition may be incomplete
        // on disk.
        std::ofstream definition(path.substr(0, path.size() - 3) + "vcd");
        for (const QmdsId head : heads_) {
            const std::string name = std::to_string(head) + ".mdc";
            // The period is the last category of a row. Heads don't lie below each other and
            // together cover the periods used for rows, so each row goes to exactly one member.
            // With heads 31, 321 and 322, a row at 3111 goes to 31.mdc.
            const auto isMine = [&](const Row& row) { return isBelow(head, row.categories.back()); };
            // This draw advances the shared generator, so drawCell() gives other cells after
            // build() than before it.
            const bool complete = draw(2) == 0;
            const auto has = [&](QmdsId id) {
                if (dimensionOf(id) == Time) return id == 38 || isBelow(head, id) || isBelow(id, head);
                // An incomplete member keeps the groups, 140, 150 and the places, but a low
                // product only if one of its own rows is filed there.
                return complete || id % 10 == 0 || dimensionOf(id) == Places ||
                       std::ranges::any_of(rows_,
                                           [&](const Row& row) { return isMine(row) && row.categories[0] == id; });
            };
            write(platform::joinPath(platform::splitPath(path).folder, name), {0, has, isMine});
            definition << "cube \"" << head << "\" ./" << name << '\n';
        }
    }

    // Gives 0 to end - 1; end must not be zero. A plain remainder of std::mt19937 is the same on
    // each standard library, which the standard distributions don't promise.
    unsigned draw(std::size_t end) { return static_cast<unsigned>(random_() % end); }
    QmdsId drawFrom(const Ids& ids) { return ids[draw(ids.size())]; }

    // All that a query may name of a dimension.
    Ids idsToAsk(QmdsId dimension) const {
        // The roots and the calculated categories aren't in categories_, so they are added by hand
        // here.
        Ids ids = idsOf(dimension);
        if (dimension == Products) ids.insert(ids.end(), {100, 160});
        if (dimension == Places) ids.push_back(200);
        if (dimension == Time) ids.insert(ids.end(), {TimeRoot, 39});
        return ids;
    }
    // For each dimension none, one, or now and then two categories.
    Ids drawCell() {
        Ids cell;
        // A dimension is left out one time in three and named twice one time in fifteen (2/3 times
        // 1/10). The two may be the same category, as nothing filters out duplicates.
        for (const QmdsId dimension : {Products, Places, Time})
            for (unsigned i = draw(3) == 0 ? 0 : 1 + (draw(10) == 0); i > 0; --i)
                cell.push_back(drawFrom(idsToAsk(dimension)));
        return cell;
    }
    const Ids& heads() const { return heads_; }

  private:
    // The roots 100, 200 and 3 have no entry of this kind; they occur only as parents.
    struct Category {
        QmdsId dimension;
        Ids parents;  // the regular one first
    };
    // categories holds product, place and period in that order; build() relies on the product
    // being first and the period last.
    struct Row {
        Ids categories;
        std::vector<QmdsValue> values;
    };
    // What one written file gets out of the common model: flags to add to those of all files, and
    // tests for its categories and rows. The tests may refer to locals of the caller, as write()
    // uses them only while it runs.
    struct Share {
        std::uint32_t flags;
        std::function<bool(QmdsId)> has;
        std::function<bool(const Row&)> hasRow;
    };

    // A parent of 0 means none. The entry is replaced as a whole, so calling this again for an id
    // would drop its second parents.
    void add(QmdsId id, QmdsId dimension, QmdsId parent) {
        categories_[id] = {dimension, parent ? Ids{parent} : Ids{}};
    }
    // Appends a digit to the parent's id: 3 gives 31, then 311, then 3111. The top has two or
    // three periods, so 31 and 32 exist for every seed, and 38 and 39 stay free. Lower down there
    // may be none, which makes the depths uneven.
    void addPeriods(QmdsId parent, unsigned depth) {
        for (QmdsId i = 1, last = depth == 0 ? 2 + draw(2) : draw(4); i <= last; ++i) {
            add(parent * 10 + i, Time, parent);
            if (depth < 2) addPeriods(parent * 10 + i, depth + 1);
        }
    }
    // Cuts the time tree so that each path from the root to a lowest period meets exactly one
    // head. A period without children must become one; another does so one time in three, else its
    // children are tried. The root is passed over, so there are at least two members.
    void chooseHeads(QmdsId period) {
        const Ids below = childrenOf(period);
        if (below.empty() || (period != TimeRoot && draw(3) != 0)) return heads_.push_back(period);
        for (const QmdsId one : below) chooseHeads(one);
    }

    // Returns 0 for ids without an entry, which covers roots, calculated categories and periods
    // this seed didn't make. Callers use that to tell such ids apart.
    QmdsId dimensionOf(QmdsId id) const {
        const auto found = categories_.find(id);
        return found == categories_.end() ? 0 : found->second.dimension;
    }
    Ids idsOf(QmdsId dimension) const {
        Ids ids;
        for (const auto& [id, one] : categories_)
            if (one.dimension == dimension) ids.push_back(id);
        return ids;
    }
    // Counts regular children only, so 38, 140 and 150 appear childless whatever was put under
    // them. Callers looking for lowest periods therefore exclude 38 themselves.
    Ids childrenOf(QmdsId id) const {
        Ids children;
        for (const auto& [child, one] : categories_)
            if (!one.parents.empty() && one.parents.front() == id) children.push_back(child);
        return children;
    }
    // Includes the category itself. It climbs the regular parents until it meets upper or an id
    // without an entry: for 31 and 3112 it goes 3112, 311, 31 and returns true.
    bool isBelow(QmdsId upper, QmdsId lower) const {
        if (upper == lower) return true;
        const auto found = categories_.find(lower);
        return found != categories_.end() && !found->second.parents.empty() &&
               isBelow(upper, found->second.parents.front());
    }
    bool isHead(QmdsId id) const { return std::ranges::find(heads_, id) != heads_.end(); }
    bool isAboveHeads(QmdsId id) const {
        return !isHead(id) && std::ranges::any_of(heads_, [&](QmdsId head) { return isBelow(id, head); });
    }

    void write(const std::string& path, const Share& share) {
        CubeBuild build(path, {}, flags_ | share.flags);
        void* const driver = build.driver();
        const QmdsConnection cube = build.connection();
        // Group 110 exists for every seed and is in each file but the control cube, so it tells
        // whether products and places are written.
        const bool hasAllDimensions = share.has(110);
        build.dimension(CubeBuild::Measures, CubeBuild::AllMeasures, qmds::FlagMeasure);
        build.dimension(Products, 100);
        build.dimension(Places, 200);
        build.dimension(Time, TimeRoot, qmds::FlagTimeDimension);
        const QmdsLevel level{Level, Products, 0};
        build.done(qmdsmvInsertLevel(driver, cube, &level));
        for (const auto& [id, one] : categories_)
            if (share.has(id))
                build.category(id, one.dimension, 0, id == current_ ? std::uint32_t{qmds::FlagCurrentPeriod} : 0,
                               one.dimension == Products && id % 10 != 0 ? Level : 0);
        // Drills need a pass of their own: a parent can come later in the map than its child, as
        // 38 does after 31. A parent of dimension 0 is a root, which was created above and isn't
        // known to share.has().
        for (const auto& [id, one] : categories_)
            for (const QmdsId parent : one.parents)
                if (share.has(id) && (dimensionOf(parent) == 0 || share.has(parent)))
                    build.done(qmdsmvInsertDrill(driver, cube, parent, id, 0));
        if (hasAllDimensions) build.done(qmdsmvInsertDrill(driver, cube, 100, 140, 1));
        writeMeasures(build);
        const auto calculate = [&](QmdsId id, QmdsId dimension, const char* calculation) {
            build.category(id, dimension, 0);
            build.done(qmdsmvSetCategoryCalculation(driver, cube, id, calculation));
        };
        if (hasAllDimensions) calculate(160, Products, R"("110" / "100" + "120")");
        // A head lies within one top period, so no member has both 31 and 32. Only the whole cube
        // and the control cube get 39.
        if (share.has(31) && share.has(32)) calculate(39, Time, R"("31" - "32")");
        if (share.has(closedPeriod_)) build.done(qmdsmvSetLeaf(driver, cube, 1120, closedPeriod_, 1, 0));
        if (hasAllDimensions) build.done(qmdsmvSetLeaf(driver, cube, 1120, 120, 3, 1102));
        writeCurrencies(build, share);
        for (const Row& row : rows_)
            if (share.hasRow(row)) build.row(row.categories, row.values);
        writeClasses(build, share);
        build.commit();
        build.close();
    }
    static void writeMeasures(CubeBuild& build) {
        for (const Measure& measure : Measures) {
            const QmdsMeasure record{measure.id,
                                     measure.flags,
                                     0,
                                     0,
                                     static_cast<std::uint16_t>(measure.rollup),
                                     static_cast<std::uint16_t>(measure.time),
                                     measure.weight};
            build.done(qmdsmvInsertMeasure(build.driver(), build.connection(), &record));
            build.done(qmdsmvInsertText(build.driver(), build.connection(),
                                        static_cast<std::uint16_t>(qmds::ObjectKind::Measure), measure.id, 0,
                                        std::to_string(measure.id).c_str()));
        }
        // A second pass, so that a calculation may name any measure of the table, whatever its
        // place there.
        for (const Measure& measure : Measures)
            if (measure.calculation)
                build.done(
                    qmdsmvSetMeasureCalculation(build.driver(), build.connection(), measure.id, measure.calculation));
    }
    void writeCurrencies(CubeBuild& build, const Share& share) const {
        const QmdsCurrency currencies[] = {{"USD", Dollar, 0, 0, 2, "Dollar"}, {"NOK", Crown, 0, 0, 2, "Crown"}};
        for (const QmdsCurrency& currency : currencies)
            build.done(qmdsmvInsertCurrency(build.driver(), build.connection(), &currency));
        build.done(qmdsmvSetDefaultCurrency(build.driver(), build.connection(), Dollar));
        for (const QmdsId id : idsOf(Time)) {
            // The rate depends on the id alone, so a period has the same one in each file. It runs
            // from 1 to 4: 311 % 7 is 3, which gives 2.5.
            const QmdsExchangeRate rate{id, Crown, 1 + id % 7 * 0.5};
            // childrenOf() looks at the full tree, not at the share, so a head with children gets
            // no rate even where the control cube ends at it.
            if (share.has(id) && childrenOf(id).empty() && id != 38)
                build.done(qmdsmvInsertExchangeRate(build.driver(), build.connection(), &rate));
        }
    }
    void writeClasses(CubeBuild& build, const Share& share) const {
        const std::uint32_t rights = qmds::RightOpen;
        // In the order of Classes. Each filter ends with a 0, which has to survive the erasing
        // below as the end of the list passed by pointer.
        const struct { Ids denied, filter; } classes[] = {{{130, 321}, {31, 202, 0}}, {{111, 32}, {120, 0}}};
        for (std::size_t i = 0; i < std::size(classes); ++i) {
            build.done(qmdsmvInsertClass(build.driver(), build.connection(), Classes[i], &rights));
            // The dimension is tested first because the whole cube's test says yes to any id, even
            // to 321 when this seed made no such period.
            const auto has = [&](QmdsId id) { return dimensionOf(id) != 0 && share.has(id); };
            for (const QmdsId id : classes[i].denied)
                if (has(id))
                    build.done(qmdsmvRevokeAccess(build.driver(), build.connection(), Classes[i], id,
                                                  static_cast<std::uint16_t>(qmds::ObjectKind::Category)));
            Ids filter = classes[i].filter;
            // Leaves only ids that the file has. For class 1901, a member under 32 lacks 31 and
            // gets {202, 0}; the control cube has no places and gets {31, 0}.
            std::erase_if(filter, [&](QmdsId id) { return id != 0 && !has(id); });
            build.done(qmdsmvSetUserClassFilters(build.driver(), build.connection(), Classes[i], filter.data()));
        }
    }

    std::mt19937 random_;
    // Sorted by id, which keeps the lists from idsOf(), and with them the draws, the same for a
    // seed.
    std::map<QmdsId, Category> categories_;
    Ids heads_;
    QmdsId current_ = 0, closedPeriod_ = 0;
    bool controlHasAllPeriods_ = false;
    std::uint32_t flags_ = 0;
    std::vector<Row> rows_;
};

}  // namespace local::testing
