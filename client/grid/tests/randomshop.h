// A random shop: a cube of one to four dimensions whose categories have several parents, special ones beside the tree,
// names of any characters, and rows with missing, negative and huge values. What its cells must be is added up row by
// row.
#pragma once

#include <algorithm>
#include <iterator>
#include <map>
#include <optional>
#include <random>
#include <string>
#include <vector>

#include "client/queries/tests/treecube.h"

namespace grid {

// What a coordinate lets through: some of the rows, and of the periods.
struct Through {
    // Indexed like cube.rows and like periods() of the shop that made them; without a time
    // dimension, periods stays empty.
    std::vector<bool> rows, periods;

    // Rows and periods that both let through remain, as where coordinates cross in a cell. Both
    // sides must come from the same state of the shop, as the lengths aren't compared.
    void narrow(const Through& other) { combine(other, std::logical_and()); }
    void widen(const Through& other) { combine(other, std::logical_or()); }

  private:
    template <class Combine>
    void combine(const Through& other, Combine combine) {
        // The length is taken from this side alone, so a shorter other side would be read beyond
        // its end.
        std::transform(rows.begin(), rows.end(), other.rows.begin(), rows.begin(), combine);
        std::transform(periods.begin(), periods.end(), other.periods.begin(), periods.begin(), combine);
    }
};

// Holds the shop as plain data and works out the expected cells from it. The constructor and
// change() alter the cube's description, and build() hands it to a client and then maps the ids it
// got to rows, periods and measures. Call build() again after change(), before object() or
// value(): until then the maps describe the former members and row numbers. To get a cell, start
// with all(), narrow it by the object() of its coordinates and pass it to value().
class RandomShop {
  public:
    using Tree = queries::TreeCube::Tree;
    using Member = queries::TreeCube::Member;
    using RollupKind = qmds::RollupKind;

    // One generator feeds every choice, so the order of the draws is part of what a seed means: a
    // draw added here gives other shops for the same seeds.
    explicit RandomShop(unsigned seed) : random_(seed) {
        // One to four, and randomTree() has just four names to index.
        const std::size_t count = 1 + below(4);
        for (std::size_t i = 0; i < count; ++i) cube.trees.push_back(randomTree(i));
        cube.measures = {"Sum",
                         {"Count", RollupKind::Count},
                         {"Least", RollupKind::Minimum},
                         {"Most", RollupKind::Maximum},
                         {"Mean", RollupKind::Average},
                         {"Last", RollupKind::Sum, RollupKind::LastPeriod},
                         {"Stock", RollupKind::Sum, RollupKind::Average}};
        // Shuffled and then cut to between one and seven, so a shop has a random subset in random
        // order. The resize can't grow the list, so its filler isn't used.
        std::ranges::shuffle(cube.measures, random_);
        cube.measures.resize(1 + below(cube.measures.size()), "Sum");
        // One shop in eight has no rows, the others 5 to 64. Trees and measures must be settled
        // before, since a row holds one code for each tree and one amount for each measure.
        addRows(below(8) == 0 ? 0 : 5 + below(60));
    }

    queries::TreeCube cube;

    void build(QmdsClient client, const std::string& path, QmdsId firstId) {
        cube.build(client, path, firstId);
        // Ids, row numbers and periods of an earlier build may no longer fit.
        objects_.clear();
        for (std::size_t tree = 0; tree < cube.trees.size(); ++tree)
            for (const Member& member : cube.trees[tree].members)
                objects_[cube.id(cube.trees[tree], member.code)] = through(tree, member.code);
        measures_.clear();
        // The index is also the place of the measure's amount in Row::values.
        for (std::size_t i = 0; i < cube.measures.size(); ++i) measures_[cube.ids.at(cube.measures[i].name)] = i;
    }

    // Another day: categories have gone, moved and come, and so have rows.
    void change() {
        for (std::size_t tree = 0; tree < cube.trees.size(); ++tree) {
            auto& members = cube.trees[tree].members;
            // Backwards, so that removing a member doesn't shift those still to come. It stops
            // before place 0, as the root has to stay: with three members, i is 2 and then 1.
            for (std::size_t i = members.size(); i-- > 1;) {
                // A copy, as remove() compares with it while it erases the very member that it
                // came from.
                const std::string code = members[i].code;
                // A member with children stays, or they would name a parent that is gone. Each
                // branch draws anew, so a member that escapes the first can still be moved or
                // renamed.
                if (below(6) == 0 && cube.trees[tree].children(code).empty())
                    remove(tree, code);
                else if (below(6) == 0 && !members[i].isBeside)
                    members[i].parents = parentsFrom(cube.trees[tree], i);
                else if (below(6) == 0)
                    members[i].name = word();
            }
            for (std::size_t count = below(3); count > 0; --count) addMember(cube.trees[tree]);
        }
        // Has to follow the new members: a period that has just got a child is no leaf any more,
        // and its rows go. The rows added next are drawn from the leaves as they are now.
        dropTimeless();
        addRows(below(10));
    }

    // Null for a measure, and for what the shop lacks.
    const Through* object(QmdsId id) const {
        // The pointer leads into the map and holds until the next build().
        const auto found = objects_.find(id);
        return found == objects_.end() ? nullptr : &found->second;
    }
    bool isMeasure(QmdsId id) const { return measures_.contains(id); }
    // With the sizes of this moment, so rows added later aren't covered.
    Through all() const { return {std::vector(cube.rows.size(), true), std::vector(periods().size(), true)}; }

    // Nothing for a cell without a value.
    std::optional<double> value(QmdsId measure, const Through& cell) const {
        // Throws for an id that the last build() didn't give to a measure.
        const std::size_t place = measures_.at(measure);
        const auto [name, rollup, time] = cube.measures[place];
        // Without a rule of its own for time, the rows decide alone. The choice of periods is
        // already in them, as through() filters the rows by the time dimension as well.
        if (time == RollupKind::LikeMeasure || periods().empty()) return ofRows(place, cell);
        std::vector<std::optional<double>> values;
        // One value for each period let through, in the order of the leaves. Periods without a
        // value are kept as empty entries, because both rules below depend on them.
        for (std::size_t period = 0; period < cell.periods.size(); ++period) {
            if (!cell.periods[period]) continue;
            Through one = cell;
            // Leaves just the rows of this period in the copy.
            for (std::size_t row = 0; row < one.rows.size(); ++row)
                if (cube.rows[row].codes[timePlace()] != periods()[period]) one.rows[row] = false;
            values.push_back(ofRows(place, one));
        }
        if (values.empty()) return {};
        // The last period let through counts even if it is empty; an earlier value doesn't step in
        // for it.
        if (time == RollupKind::LastPeriod) return values.back();
        std::optional<double> sum;
        for (const auto& each : values)
            if (each) sum = sum.value_or(0) + *each;
        // Divided by the number of periods, not of values: 10 in one period and nothing in a
        // second give 5. If no period has a value, there is no average either.
        if (sum) *sum /= static_cast<double>(values.size());
        return sum;
    }

    // From 0 to count - 1, so count must not be 0. Calls from outside use the same generator and
    // so shift what change() draws next.
    std::size_t below(std::size_t count) { return random_() % count; }

    // For whoever has to find out.
    std::string text() const {
        std::string all;
        for (const Tree& tree : cube.trees) {
            all += tree.name + (tree.flags != 0 ? " (time):" : ":");
            for (const Member& member : tree.members) {
                all += " [" + member.code + "]";
                for (const std::string& parent : member.parents) all += (member.isBeside ? "<<" : "<") + parent;
            }
            all += "\n";
        }
        for (const auto& measure : cube.measures) all += measure.name + " ";
        for (const auto& row : cube.rows) {
            all += "\n";
            for (const std::string& code : row.codes) all += "[" + code + "] ";
            // Amounts are whole and below 1e12, so the cast loses nothing; a missing one is a
            // dash, to tell it from 0.
            for (const auto& value : row.values) all += (value ? std::to_string(std::int64_t(*value)) : "-") + " ";
        }
        return all + "\n";
    }

  private:
    // ---- Trees
    std::string word() {
        // Quotes, markup, placeholders, tabs and letters beyond ASCII, and two words that differ
        // just in case. Words can repeat, so names don't identify a member.
        constexpr const char* words[] = {
            "Tea", "tea", "",  "\"a, b\"", "<b>&amp;</b>", "T5",        "5-900", "%1",   "Übergröße", "ノート", "a\tb",
            "/",   "'",   " ", "Ale.Q1",   "#,##0",        "100000000", "Σ σ ς", "x\\y", "()^",       "{0}"};
        return words[below(std::size(words))];
    }
    std::string newCode(const std::string& tree) {
        // Codes hold some of these characters, too, and tell categories of one dimension apart.
        return (below(3) == 0 ? word() : tree.substr(0, 1)) + std::to_string(++codes_);
    }
    // Draws from the first `end` members, so `end` must be at least 1. That these stand before the
    // child is what keeps the tree free of cycles.
    std::vector<std::string> parentsFrom(const Tree& tree, std::size_t end) {
        std::vector<std::string> parents;
        const bool hasSeveral = tree.flags == 0 && below(5) == 0;  // where periods have, their order isn't told
        // Two draws can still give one parent, if they hit the same member or a special one.
        for (std::size_t count = hasSeveral ? 2 : 1; count > 0; --count) {
            const std::string& parent = tree.members[below(end)].code;
            // What lies below a special category lies in the tree as well.
            if (std::ranges::find(parents, parent) == parents.end() && !tree.member(parent).isBeside)
                parents.push_back(parent);
        }
        // If the draws gave nothing but a special category, the root steps in, so the list isn't
        // empty.
        if (parents.empty()) parents.push_back(tree.members[0].code);
        return parents;
    }
    void addMember(Tree& tree) {
        Member member{.code = newCode(tree.name)};
        member.name = below(3) == 0 ? word() : member.code;
        member.shortName = below(3) == 0 ? word() : "";
        member.parents = parentsFrom(tree, tree.members.size());
        // At the end, behind its parents, as parentsFrom() and change() rely on.
        tree.members.push_back(std::move(member));
    }
    Tree randomTree(std::size_t place) {
        constexpr const char* names[] = {"Products", "Years", "Places, \"all\"", "<Ways> & means"};
        // The root comes first and has no parents; leaves() and parentsFrom() expect it at place
        // 0.
        Tree tree{names[place], {}, {{.code = "All " + std::to_string(place)}}};
        // Just the second tree can be the time dimension, so there is one at most, and timePlace()
        // may stop at the first. The flag must be set before members are added, because
        // parentsFrom() looks at it.
        if (place == 1 && below(3) != 0) tree.flags = qmds::FlagTimeDimension;
        for (std::size_t count = below(10); count > 0; --count) addMember(tree);
        if (tree.flags == 0 && below(3) == 0 && tree.members.size() > 2) {
            const std::string special = "Special " + std::to_string(place);
            // Directly behind the root, its parent, and before the members that may be put below
            // it, so parents still come first.
            tree.members.insert(tree.members.begin() + 1,
                                {.code = special, .parents = {tree.members[0].code}, .isBeside = true});
            // From 2, past the root and the special category itself. The special parent is added
            // to those that a member has, so its way to the root through the tree remains.
            for (std::size_t i = 2; i < tree.members.size(); ++i)
                if (below(3) == 0) tree.members[i].parents.push_back(special);
        }
        return tree;
    }
    void remove(std::size_t tree, const std::string& code) {
        // Callers pass a childless member. The index of the tree is also that of its code in a
        // row.
        std::erase_if(cube.trees[tree].members, [&](const Member& each) { return each.code == code; });
        std::erase_if(cube.rows, [&](const auto& row) { return row.codes[tree] == code; });
    }

    // ---- Rows
    // In the cube's order.
    std::vector<std::string> leaves(std::size_t tree) const {
        // The order matters for periods, whose last one decides in value().
        std::vector<std::string> leaves = cube.trees[tree].below(cube.trees[tree].members[0].code);
        std::erase_if(leaves, [&](const std::string& code) { return !cube.trees[tree].children(code).empty(); });
        return leaves;
    }
    // What belongs to no single period has no place in rollups along time.
    void dropTimeless() {
        const std::vector<std::string> all = periods();
        if (all.empty()) return;
        std::erase_if(cube.rows,
                      [&](const auto& row) { return std::ranges::find(all, row.codes[timePlace()]) == all.end(); });
    }
    void addRows(std::size_t count) {
        for (; count > 0; --count) {
            queries::TreeCube::Row row;
            for (std::size_t tree = 0; tree < cube.trees.size(); ++tree) {
                // A row takes one leaf from each tree, which must have one, as below() divides by
                // their number. Rows may fall on the same place; they are then added up and
                // counted separately.
                const std::vector<std::string> places = leaves(tree);
                row.codes.push_back(places[below(places.size())]);
            }
            for (std::size_t i = 0; i < cube.measures.size(); ++i) row.values.push_back(amount());
            cube.rows.push_back(std::move(row));
        }
    }
    // Sums of them are exact.
    std::optional<double> amount() {
        // Of twelve draws two are missing, one is 0, one is huge and eight lie between -12 and 27.
        // All are whole, and even many rows of nearly 1e12 stay far below 2^53, up to where
        // doubles hold whole numbers exactly.
        switch (below(12)) {
            case 0:
            case 1:
                return {};
            case 2:
                return 0;
            case 3:
                return static_cast<double>(below(1'000'000)) * 1e6;
            default:
                return static_cast<double>(below(40)) - 12;
        }
    }

    // ---- Cells
    std::size_t timePlace() const {
        const auto isTime = [](const Tree& tree) { return tree.flags == qmds::FlagTimeDimension; };
        // The number of trees if none is for time, which periods() takes as the sign for that.
        return static_cast<std::size_t>(std::ranges::find_if(cube.trees, isTime) - cube.trees.begin());
    }
    std::vector<std::string> periods() const {
        return timePlace() == cube.trees.size() ? std::vector<std::string>() : leaves(timePlace());
    }
    Through through(std::size_t tree, const std::string& code) const {
        // Periods stay open unless this tree is the time dimension, so narrowing by a product
        // doesn't touch them.
        Through some = all();
        const std::vector<std::string> below = cube.trees[tree].below(code), all = periods();
        const auto isIn = [&](const std::string& each) { return std::ranges::find(below, each) != below.end(); };
        for (std::size_t row = 0; row < some.rows.size(); ++row) some.rows[row] = isIn(cube.rows[row].codes[tree]);
        for (std::size_t i = 0; i < all.size() && tree == timePlace(); ++i) some.periods[i] = isIn(all[i]);
        return some;
    }
    std::optional<double> ofRows(std::size_t measure, const Through& cell) const {
        std::vector<double> values;
        // Missing amounts are left out here, so they count neither for Count nor for the divisor
        // of Average: 4, missing and 8 give 2 and 6.
        for (std::size_t row = 0; row < cell.rows.size(); ++row)
            if (cell.rows[row] && cube.rows[row].values[measure]) values.push_back(*cube.rows[row].values[measure]);
        // Also for Count, which thus gives nothing rather than 0. Minimum and maximum need at
        // least one value.
        if (values.empty()) return {};
        double sum = 0;
        for (const double value : values) sum += value;
        switch (cube.measures[measure].rollup) {
            case RollupKind::Count:
                return static_cast<double>(values.size());
            case RollupKind::Minimum:
                return std::ranges::min(values);
            case RollupKind::Maximum:
                return std::ranges::max(values);
            case RollupKind::Average:
                return sum / static_cast<double>(values.size());
            default:
                return sum;
        }
    }

    std::mt19937 random_;
    int codes_ = 0;
    std::map<QmdsId, Through> objects_;
    std::map<QmdsId, std::size_t> measures_;
};

}  // namespace grid
