// What a cube should know whose categories change: a plain list of rows under a plain tree.
#pragma once

#include <algorithm>
#include <array>
#include <functional>
#include <map>
#include <numeric>
#include <set>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/util/value.h"

namespace local::testing {

using qmds::RollupKind;
using qmds::State;

constexpr QmdsId Dimensions = 3, Places = 2, Time = 3, Level = 50;
// User classes by the bits that stand for them here.
constexpr std::array<QmdsId, 2> Classes = {61, 62};
// The ids of a dimension lie between its root and the next one, so `id / 10000` gives the
// dimension back.
inline QmdsId rootOf(QmdsId dimension) {
    return dimension * 10000;
}

// The order matters: `value` picks the measures to be combined along time by the range from
// LowestOfTime up to Money, and `Measures - Sum` is taken as the number of measures.
enum Measure : QmdsId {
    Sum = 101,
    Count,
    Lowest,
    Mean,
    Counted,
    Price,
    // These have another rollup along time.
    Last,
    First,
    LowestOfTime,
    Stock,       // the mean of all periods
    KnownStock,  // of those that have any
    MeanPrice,
    WeighedStock,
    Money,  // shown in crowns
    Measures
};
constexpr QmdsId Dollar = 1, Crown = 2;
// Crowns per dollar in a period.
inline double rateOf(QmdsId period) {
    // From 0.5 to 2 in steps of a quarter: 30005 % 7 is 3, which gives 1.25.
    return 0.5 + static_cast<double>(period % 7) / 4;
}

struct Value {
    State state = State::Missing;
    double number = 0;
};
inline Value valueOf(double number) {
    return {State::Number, number};
}

// Changes go through `add`, `link`, `part` and `remove`. After them `settle` must run before
// `value` or `isHidden` is asked, as both look up what lies above a category.
class StructureModel {
  public:
    struct Category {
        QmdsId dimension;
        // Each link stands in both of its categories. The order of the children decides what First
        // and Last find.
        std::vector<QmdsId> children, parents;
        bool counted = false;
        unsigned filtered = 0;  // by these classes
        bool special = false;   // only holds others, beside the tree
        bool removed = false;   // its rows stay with those above
    };
    struct Row {
        std::array<QmdsId, Dimensions> at;
        int value, copies;
    };
    bool showsCrowns = false;
    std::map<QmdsId, Category> categories;
    std::vector<Row> rows;

    void add(QmdsId dimension, QmdsId id, bool counted) { categories[id] = {dimension, {}, {}, counted}; }
    // The child goes before `next`. As 0 is no id, the default finds nothing and the child is
    // appended.
    void link(QmdsId parent, QmdsId child, QmdsId next = 0) {
        auto& children = categories[parent].children;
        children.insert(std::ranges::find(children, next), child);
        categories[child].parents.push_back(parent);
    }
    void part(QmdsId parent, QmdsId child) {
        std::erase(categories[parent].children, child);
        std::erase(categories[child].parents, parent);
    }
    // Children that hang nowhere else move up; its own rows stay with all its parents.
    void remove(QmdsId id) {
        // A copy, because `link` and `part` change the lists while they are walked.
        const Category before = categories[id];
        // Children that move up take the removed one's place in order: A, X, B with c and d below
        // X becomes A, c, d, B. All children take over its filters, which would otherwise no
        // longer hide them.
        for (const QmdsId child : before.children) {
            // A regular child moves up when its only regular parent goes, even if a special one
            // still holds it. When a special category goes, only a child without any other parent
            // does.
            const auto places = categories[child].special ? categories[child].parents : regularParents(child);
            if (!before.special ? places == std::vector{id} : categories[child].parents.size() == 1)
                for (const QmdsId parent : before.parents)
                    if (std::ranges::count(categories[child].parents, parent) == 0) link(parent, child, id);
            categories[child].filtered |= before.filtered;
            part(id, child);
        }
        categories[id].removed = true;
        categories[id].counted = false;
        const bool hasRows =
            std::ranges::any_of(rows, [id](const Row& row) { return std::ranges::count(row.at, id) != 0; });
        // Rows at a category with several parents belong to all of them, and a filter must go on
        // hiding its rows, so such a category stays, marked as removed and without children.
        // Otherwise its rows go to its only parent and it is erased.
        if (hasRows && (before.parents.size() != 1 || before.filtered)) return;
        for (Row& row : rows) std::ranges::replace(row.at, id, before.parents.empty() ? id : before.parents.front());
        for (const QmdsId parent : before.parents) part(parent, id);
        categories.erase(id);
    }

    // A category counts as below itself. The recursion ends only as long as the links form no
    // circle, and `lower` must exist.
    bool isBelow(QmdsId upper, QmdsId lower) const {
        const auto& above = categories.at(lower).parents;
        return upper == lower || std::ranges::any_of(above, [&](QmdsId one) { return isBelow(upper, one); });
    }
    std::vector<QmdsId> shown(QmdsId dimension) const {
        std::vector<QmdsId> ids;
        for (const auto& [id, category] : categories)
            if (category.dimension == dimension && !category.removed) ids.push_back(id);
        return ids;
    }

    // Rows are filed at these.
    std::vector<QmdsId> regular(QmdsId dimension) const {
        std::vector<QmdsId> ids = shown(dimension);
        std::erase_if(ids, [this](QmdsId id) { return categories.at(id).special; });
        return ids;
    }
    std::vector<QmdsId> regularParents(QmdsId id) const {
        std::vector<QmdsId> parents = categories.at(id).parents;
        std::erase_if(parents, [this](QmdsId one) { return categories.at(one).special; });
        return parents;
    }

    // To be called when something has changed.
    void settle() {
        above_.clear();
        for (const auto& [id, category] : categories) {
            auto& above = above_[id];
            std::vector<QmdsId> open{id};
            while (!open.empty()) {
                const QmdsId one = open.back();
                open.pop_back();
                // With several parents the ways up can meet again; what is already in the set
                // isn't walked twice.
                if (!above.insert(one).second) continue;
                const auto& parents = categories.at(one).parents;
                open.insert(open.end(), parents.begin(), parents.end());
            }
        }
    }

    using Cell = std::array<QmdsId, Dimensions>;
    // Of several classes one that sees it is enough.
    bool isHidden(QmdsId id, unsigned classes) const { return classes != 0 && (classes & ~filtersOf(id)) == 0; }
    Value value(QmdsId measure, Cell cell, unsigned classes) const {
        if (std::ranges::any_of(cell, [&](QmdsId id) { return isHidden(id, classes); })) return {State::Denied};
        const bool isLeaf = categories.at(cell[Time - 1]).children.empty();
        // Goes down to the last or first period at each step until `endOf` finds none, and takes
        // the sum there, even if that period has no rows and an earlier or later one has.
        if (measure == Last || measure == First) {
            while (const QmdsId next = endOf(cell[Time - 1], measure == Last)) cell[Time - 1] = next;
            return value(Sum, cell, classes);
        }
        if (measure == Money && showsCrowns) return inCrowns(cell, classes);
        // A single period has nothing to combine along time, so its cells come straight from the
        // rows. One that still has a removed child isn't a leaf here.
        return measure >= LowestOfTime && measure < Money && !isLeaf ? alongTime(measure, cell, classes)
                                                                     : ofRows(measure, cell, classes, false);
    }

  private:
    unsigned filtersOf(QmdsId id) const {
        unsigned filters = 0;
        for (const QmdsId one : above_.at(id)) filters |= categories.at(one).filtered;
        return filters;
    }
    // Filters of all three dimensions count together. If the first class can't see the product and
    // the second can't see the place, the two together don't see the row, although they see each
    // category.
    bool isHidden(const Row& row, unsigned classes) const {
        unsigned filters = 0;
        for (const QmdsId id : row.at) filters |= filtersOf(id);
        return classes != 0 && (classes & ~filters) == 0;
    }

    // The first or last period right below; 0: none.
    QmdsId endOf(QmdsId period, bool last) const {
        auto children = categories.at(period).children;
        std::erase_if(children, [this](QmdsId id) { return categories.at(id).removed || periodsOf(id).empty(); });
        return children.empty() ? 0 : last ? children.back() : children.front();
    }
    // The lowest ones at or below a period, in order.
    std::vector<QmdsId> periodsOf(QmdsId period) const {
        std::vector<QmdsId> found;
        for (const QmdsId child : categories.at(period).children) {
            if (categories.at(child).removed) continue;
            for (const QmdsId one : periodsOf(child))
                if (std::ranges::find(found, one) == found.end()) found.push_back(one);
        }
        const Category& category = categories.at(period);
        // With nothing found below it a period is its own lowest one. Only a special category
        // without children has none.
        if (found.empty() && !(category.special && category.children.empty())) found.push_back(period);
        return found;
    }

    // Rows that belong to no single period are a part of the whole, but none of the periods. What can't be added up,
    // such as a price, counts like that of one more period.
    Value alongTime(QmdsId measure, Cell cell, unsigned classes) const {
        const QmdsId top = cell[Time - 1];
        const auto periods = periodsOf(top);
        const auto isPeriod = [&](QmdsId id) { return std::ranges::find(periods, id) != periods.end(); };
        struct Part {
            double value, weight;
        };
        // `whole` gets the lowest periods, `others` the rows filed straight at categories above
        // them, and `rows` those filed straight at any category. Take three months with 10,
        // nothing and 20, and 6 filed at their quarter: `whole` is 10 and 20, `others` is 6,
        // `rows` all three.
        std::vector<Part> whole, others, rows;
        const auto add = [&](std::vector<Part>& parts, QmdsId period, bool filedAtPeriod) {
            cell[Time - 1] = period;
            const Value value = ofRows(measure, cell, classes, filedAtPeriod);
            if (value.state == State::Number)
                parts.push_back({value.number, ofRows(Count, cell, classes, filedAtPeriod).number});
        };
        for (const QmdsId period : periods) add(whole, period, false);
        for (const auto& [id, category] : categories) {
            if (category.dimension != Time || !above_.at(id).contains(top)) continue;
            add(rows, id, true);
            // A removed period has left its rows to the one above it.
            if (!isPeriod(id) && !(category.removed && std::ranges::any_of(category.parents, isPeriod)))
                add(others, id, true);
        }
        if (rows.empty()) return {};
        const auto sum = [](const std::vector<Part>& parts, auto of) {
            return std::transform_reduce(parts.begin(), parts.end(), 0.0, std::plus(), of);
        };
        const auto values = [&](const std::vector<Part>& parts) { return sum(parts, std::mem_fn(&Part::value)); };
        if (measure == LowestOfTime)
            return valueOf(std::ranges::min(whole.empty() ? others : whole, {}, &Part::value).value);
        // In that example Stock is 36 / 3 = 12, as the empty month counts, and KnownStock is 36 /
        // 2 = 18. With no rows in the periods themselves, KnownStock divides by 1.
        if (measure == Stock) return valueOf(values(rows) / static_cast<double>(periods.size()));
        if (measure == KnownStock)
            return valueOf(values(rows) / static_cast<double>(std::max<std::size_t>(whole.size(), 1)));
        // Were those numbers prices, the quarter's own would count as a fourth period: 36 / (3 +
        // 1) = 9.
        if (measure == MeanPrice)
            return valueOf((values(whole) + values(others)) / static_cast<double>(periods.size() + others.size()));
        whole.insert(whole.end(), others.begin(), others.end());
        return valueOf(sum(whole, [](const Part& part) { return part.value * part.weight; }) /
                       sum(whole, std::mem_fn(&Part::weight)));
    }

    // Rows of no single period are converted at the mean of the rates below.
    Value inCrowns(Cell cell, unsigned classes) const {
        const QmdsId top = cell[Time - 1];
        Value sum;
        // Rows are converted where they are filed. 100 at a period with the rate 1.25 and 100 at
        // its parent, whose periods have 1.25 and 0.75, give 125 + 100 = 225.
        for (const auto& [id, category] : categories) {
            if (category.dimension != Time || !above_.at(id).contains(top)) continue;
            cell[Time - 1] = id;
            const Value rows = ofRows(Sum, cell, classes, true);
            if (rows.state != State::Number) continue;
            const auto periods = periodsOf(id);
            double rate = 0;
            for (const QmdsId period : periods) rate += rateOf(period) / static_cast<double>(periods.size());
            sum = valueOf(sum.number + rows.number * rate);
        }
        return sum;
    }

    Value ofRows(QmdsId measure, const Cell& cell, unsigned classes, bool filedAtPeriod) const {
        double sum = 0, count = 0, lowest = 1e9;
        std::set<QmdsId> counted;
        for (const Row& row : rows) {
            if (filedAtPeriod && row.at[Time - 1] != cell[Time - 1]) continue;
            bool isIn = true;
            for (std::size_t i = 0; i < Dimensions; ++i) isIn &= above_.at(row.at[i]).contains(cell[i]);
            if (!isIn || isHidden(row, classes)) continue;
            sum += row.value * row.copies;
            count += row.copies;
            lowest = std::min<double>(lowest, row.value);
            // A counted category counts once, however many rows it has. It is looked for at and
            // above the row's own category, so it may also lie above the cell asked for.
            for (const QmdsId id : above_.at(row.at[0]))
                if (categories.at(id).counted && row.value != 0) counted.insert(id);
        }
        // Comes before the test for rows: without any, Counted is the number 0, while the other
        // measures are Missing.
        if (measure == Counted) return valueOf(static_cast<double>(counted.size()));
        if (count == 0) return {};
        const bool isMean = measure == Mean || measure == Price || measure == MeanPrice;
        return valueOf(measure == Count ? count : measure == Lowest ? lowest : isMean ? sum / count : sum);
    }

    std::map<QmdsId, std::set<QmdsId>> above_;
};

}  // namespace local::testing
