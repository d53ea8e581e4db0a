// Each kind of query on random cubes, against plain loops over their categories. The cubes have several parents, gaps
// between levels, items below others, a drill path of seasons that shares the items, missing and equal values.
#include <random>
#include <set>

#include "client/queries/tests/queriesfixture.h"

namespace queries {
namespace {

using support::Match;
using support::NameKind;
using Codes = std::vector<std::string>;
using Tree = TreeCube::Tree;

// Draws cubes and queries from one random generator and compares what the real queries find with
// lists worked out on the plain Tree model. product() turns a model code into the id a query
// needs, and codes() turns found ids back into codes for the comparison. The lists are compared in
// order, so the loops here have to reproduce the order of the results as well as their content. As
// all draws share the generator, adding or dropping one changes the cases after it.
class RandomCubes : public QueriesTest {
  protected:
    // Both ends are possible: upTo(2) gives 0, 1 or 2, so a test for 0 holds one time in three. A
    // negative most is not allowed.
    int upTo(int most) { return std::uniform_int_distribution(0, most)(random_); }
    template <class T>
    const T& oneOf(const std::vector<T>& items) {
        // An empty list would ask for upTo(-1), so items needs at least one element. The result
        // refers into items and lives no longer than they do.
        return items[upTo(static_cast<int>(items.size()) - 1)];
    }
    std::string word(int most) {
        std::string letters;
        // The length is drawn once, before the first letter, and can be 0. With both a and A among
        // the letters, matching case makes a difference.
        for (int length = upTo(most); length > 0; --length) letters += "abA"[upTo(2)];
        return letters;
    }

    // The order of the members matters twice: children() lists them in this order, and build()
    // looks up the id of a parent while inserting its child, so parents have to come first.
    TreeCube randomCube() {
        Tree tree{"Products", {"Line", "Season", "Group", "Item"}, {{.code = "All"}}};
        const auto add = [&](const std::string& level, int count, std::vector<std::string> above) {
            for (int i = 0; i < count; ++i) {
                std::vector<std::string> parents{oneOf(above)};
                // The second parent is drawn even when it is not used. It counts one time in
                // three, and only if it differs from the first, so no link is listed twice.
                if (const std::string& second = oneOf(above); upTo(2) == 0 && second != parents[0])
                    parents.push_back(second);
                tree.members.push_back({.code = level + std::to_string(i),
                                        .level = level,
                                        .parents = parents,
                                        .name = word(3),
                                        .shortName = word(2),
                                        .description = word(2)});
            }
        };
        // Seasons hangs below All over an alternate link, so children("All") leaves it out, and
        // below("All") reaches it only when asked for everywhere.
        tree.members.push_back({.code = "Seasons", .parents = {"All"}, .isBeside = true});
        add("Line", 3, {"All"});
        add("Season", 2, {"Seasons"});
        add("Group", 4, {"Line0", "Line1", "Line2"});
        // Pack is an Item that can have Items below it. It is added before them because they may
        // name it as their parent.
        tree.members.push_back({.code = "Pack", .level = "Item", .parents = {"Group0", "Season0"}});
        // An Item below Line1 skips the Group level, and one below All skips Line as well. One
        // that has only seasons as parents is not below All over normal links.
        add("Item", 12, {"Group0", "Group1", "Group2", "Group3", "Line1", "Season0", "Season1", "Pack", "All"});
        TreeCube cube{{tree, {"Years", {}, {{.code = "Ever"}, {.code = "2024", .parents = {"Ever"}}}}}};
        // Pack gets rows like the other Items. One in five has no row at all, and one row in six
        // holds a missing value. The rest take whole numbers from -2 to 4, seven values for up to
        // thirteen Items, so equal values are common.
        for (const auto& member : tree.members)
            if (member.level == "Item" && upTo(4) != 0)
                cube.rows.push_back({{member.code, "2024"}, {upTo(5) == 0 ? std::optional<double>() : upTo(6) - 2.0}});
        return cube;
    }
    const Tree& products() const { return model_.trees[0]; }
    QmdsId product(const std::string& code) const { return model_.id(products(), code); }

    static bool contains(const Codes& codes, const std::string& code) {
        return std::ranges::find(codes, code) != codes.end();
    }
    // Each way down ends at its first category of the level.
    Codes on(const std::string& level, const std::string& scope) const {
        Codes found;
        // Walks down over normal links and does not go on below a category of the level. An Item
        // whose only parent is Pack is therefore not found, as the walk ends at Pack. A category
        // with two parents can be visited twice, but is kept at its first place.
        const std::function<void(const std::string&)> visit = [&](const std::string& at) {
            if (products().member(at).level != level)
                std::ranges::for_each(products().children(at), visit);
            else if (!contains(found, at))
                found.push_back(at);
        };
        visit(scope);
        return found;
    }
    bool isBelow(const std::string& code, const std::string& above) const {
        // below() starts with the category itself, so a code counts as below itself here.
        // Alternate links are not followed: Season0 is not below All.
        return contains(products().below(above), code);
    }

    FindQuery randomFind() {
        // The text is a, aa, ba or Aa, so it is never empty; an empty one would be contained in
        // any name. The scope stays unset for the caller to fill in.
        return {.text = word(1) + "a",
                .match = static_cast<Match>(upTo(2)),
                .wholeName = upTo(4) == 0,
                .matchCase = upTo(1) == 0,
                .name = static_cast<NameKind>(upTo(2))};
    }
    static bool matches(const FindQuery& find, const TreeCube::Member& member) {
        std::string name = find.name == NameKind::Long    ? member.name
                           : find.name == NameKind::Short ? member.shortName
                                                          : member.description;
        std::string text = find.text;
        // Both sides are folded, so the text Aa finds aa and AA. The changes are made to copies,
        // not to the member or the query.
        if (!find.matchCase) {
            std::ranges::transform(name, name.begin(), ::tolower);
            std::ranges::transform(text, text.begin(), ::tolower);
        }
        // A whole name is compared before the place of the match is looked at, so wholeName
        // overrides match. For the text a, the name ba fails here, though it would pass with
        // AtEnd.
        if (find.wholeName) return name == text;
        if (find.match == Match::AtStart) return name.starts_with(text);
        if (find.match == Match::AtEnd) return name.ends_with(text);
        return name.find(text) != std::string::npos;
    }

    AdvancedSubset randomSubset();
    Codes expected(const AdvancedSubset& subset, const std::vector<FindQuery>& finds, const ValueFilter* filter);
    void checkParents(const AdvancedSubset& subset, const cube::Found& found);
    Codes byValue(Codes codes, const ValueFilter& filter);

    std::mt19937 random_{26};
};

TEST_F(RandomCubes, FindQueriesMatchLikeALoop) {
    for (int round = 0; round < 6; ++round) {
        open(randomCube(), 10 + round * 100);
        for (int i = 0; i < 20; ++i) {
            FindQuery find = randomFind();
            const std::string scope = upTo(2) == 0 ? "" : oneOf(products().members).code;
            if (!scope.empty()) find.scope = product(scope);
            // The search is expected to follow alternate links, too, so without a scope it runs
            // from All through the seasons as well. The scope itself is among the candidates.
            // Erasing keeps the cube's order, which the comparison checks.
            Codes found = products().below(scope.empty() ? "All" : scope, true);
            std::erase_if(found, [&](const std::string& code) { return !matches(find, products().member(code)); });
            EXPECT_EQ(run(find), found) << "round " << round << ": " << describe(find, *queries_);
        }
    }
}

TEST_F(RandomCubes, ParentageQueriesGoDownLikeALoop) {
    open(randomCube());
    for (const auto& member : products().members) {
        const QmdsId category = product(member.code);
        // below() includes the category itself, so a category without children is its own lowest
        // one, while NextLevel finds nothing for it.
        Codes lowest = products().below(member.code);
        std::erase_if(lowest, [&](const std::string& code) { return !products().children(code).empty(); });
        EXPECT_EQ(run(ParentageQuery{category, Reach::Lowest}), lowest) << member.code;
        EXPECT_EQ(run(ParentageQuery{category, Reach::NextLevel}), products().children(member.code)) << member.code;
    }
    const Key key = *queries_->add(ParentageQuery{product("All"), Reach::NextTwoLevels});
    const cube::Found& found = queries_->run(key);
    Codes twoLevels;
    // Going two levels down, a child of All is followed at once by its own children, rather than
    // all first-level categories coming before the second level.
    for (const std::string& line : products().children("All")) {
        twoLevels.push_back(line);
        for (const std::string& child : products().children(line))
            if (!contains(twoLevels, child)) twoLevels.push_back(child);
    }
    EXPECT_EQ(codes(found.ids), twoLevels);
    // Stops the test when the sizes differ, as the loop reads both lists with one index. A
    // category may have several parents, so the check accepts any parent that has it as a child.
    ASSERT_EQ(found.parents.size(), found.ids.size());
    for (std::size_t i = 0; i < found.ids.size(); ++i)
        EXPECT_TRUE(contains(products().children(codes({found.parents[i]})[0]), twoLevels[i])) << twoLevels[i];
}

// ---- Advanced subsets

AdvancedSubset RandomCubes::randomSubset() {
    AdvancedSubset subset{.dimension = product("All")};
    // One subset in four runs along the seasons and then chooses between Item and Season, as lines
    // and groups do not lie on that path.
    const bool bySeason = upTo(3) == 0;
    if (bySeason) subset.drillPath = product("Seasons");
    // Each level is taken half the time, so there may be none. Item goes in first although it is
    // the lowest; expected() puts the levels back in order from the top.
    for (const std::string& level : bySeason ? Codes{"Item", "Season"} : Codes{"Item", "Line", "Group"})
        if (upTo(1) == 0) subset.levels.push_back(id("Products:" + level));
    // upTo(5) - 3 runs from -3 to 2, so four draws in six leave the list empty, one gives a single
    // try and one gives two. Drawing All uses up a try without adding a choice.
    for (auto* choices : {&subset.included, &subset.excluded})
        for (int count = upTo(5) - 3; count > 0; --count) {
            const std::string& code = oneOf(products().members).code;
            // A choice needs a drill path on which its category lies. Anything starting with
            // Season is on the path of seasons, and so is an Item that cannot be reached from All.
            // An Item on both paths is chosen on the normal one, marked by 0.
            const bool onSeasons = code.starts_with("Season") || (code.starts_with("Item") && !isBelow(code, "All"));
            if (code != "All") choices->push_back({product(code), onSeasons ? product("Seasons") : 0});
        }
    subset.otherPath = subset.drillPath;
    return subset;
}

Codes RandomCubes::byValue(Codes found, const ValueFilter& filter) {
    std::vector<QmdsId> ids;
    for (const std::string& code : found) ids.push_back(product(code));
    const QmdsId measure[] = {id("Revenue")};
    // With a single measure there is one cell for each category, in the order of ids, so cell i
    // belongs to found[i].
    const std::vector<QmdsValue> cells = cube_->values({ids, measure});
    using ValueRow = std::pair<std::optional<double>, std::string>;
    std::vector<ValueRow> rows;
    for (std::size_t i = 0; i < found.size(); ++i) {
        const bool present = qmds::isPresent(cells[i].state);
        rows.emplace_back(present ? std::optional(qmds::unpack(cells[i]).toDouble()) : std::nullopt, found[i]);
    }
    if (filter.mode == ValueFilter::Mode::Comparison) {
        // Both bounds belong to the range, and missing values drop out. A lower bound of 1 with an
        // upper one of 0 keeps nothing. The rest stay in their order.
        std::erase_if(rows, [&](const ValueRow& row) {
            return !row.first || row.first < filter.bound || row.first > filter.secondBound;
        });
    } else {
        const bool largest = filter.comparison == ValueFilter::Operator::Largest;
        // Missing values go last whichever way the sort runs. It has to be stable, because equal
        // values are expected in the order they came in.
        std::ranges::stable_sort(rows, [&](const ValueRow& a, const ValueRow& b) {
            if (!a.first || !b.first) return a.first.has_value() && !b.first;
            return largest ? *a.first > *b.first : *a.first < *b.first;
        });
        // Values equal to the last one kept stay as well: a count of 2 on 4, 3, 3, 1 keeps 4, 3,
        // 3. Missing values do not extend the list this way, but they fill it up when fewer values
        // than count are present. The count must be at least 1 for rows[kept - 1] to exist.
        std::size_t kept = std::min<std::size_t>(filter.count, rows.size());
        while (kept < rows.size() && rows[kept].first && rows[kept].first == rows[kept - 1].first) ++kept;
        rows.resize(kept);
    }
    found.clear();
    for (const auto& [value, code] : rows) found.push_back(code);
    return found;
}

Codes RandomCubes::expected(const AdvancedSubset& subset, const std::vector<FindQuery>& finds,
                            const ValueFilter* filter) {
    const std::string scope = subset.drillPath ? "Seasons" : "All";
    Codes levels;  // from the top
    for (const char* level : {"Line", "Season", "Group", "Item"})
        if (std::ranges::find(subset.levels, id(std::string("Products:") + level)) != subset.levels.end())
            levels.push_back(level);
    if (levels.empty()) return {};
    const auto codeOf = [&](QmdsId category) { return codes({category})[0]; };
    // Choices on the same drill path are alternatives, while different paths must all be met: with
    // Group1, Group2 and Season0 included, an Item has to be below Season0 and below one of the
    // two groups. Without included choices all pass, and an excluded category rules out all below
    // it in any case. With orAbove, a category above an included one passes, too, if its level is
    // chosen and differs from that of the included one.
    const auto isChosen = [&](const std::string& code, bool orAbove) {
        std::map<QmdsId, bool> paths;
        for (const auto& [category, path] : subset.included) {
            const std::string included = codeOf(category);
            const std::string& level = products().member(code).level;
            const bool isAbove = orAbove && contains(levels, level) && isBelow(included, code) &&
                                 level != products().member(included).level;
            paths[path] |= contains(products().below(included, true), code) || isAbove;
        }
        return std::ranges::all_of(paths, [](const auto& path) { return path.second; }) &&
               std::ranges::none_of(subset.excluded, [&](const auto& choice) {
                   return contains(products().below(codeOf(choice.category), true), code);
               });
    };
    const bool chooses = !subset.included.empty() || !subset.excluded.empty();
    const bool elsewhere = chooses && std::ranges::any_of(subset.included, [&](const auto& choice) {
                               return choice.drillPath != subset.drillPath.id;
                           });
    Codes found;
    // With nothing to narrow the lowest level, the levels are listed independently, so a Line
    // stays even if no chosen Item lies below it.
    if (finds.empty() && filter == nullptr && !elsewhere) {
        for (const std::string& level : levels)
            for (const std::string& code : on(level, scope))
                if (isChosen(code, true)) found.push_back(code);
        return found;
    }
    // Otherwise the lowest chosen level is narrowed first, and the upper levels keep what has a
    // survivor below it.
    Codes deepest = on(levels.back(), scope);
    std::erase_if(deepest, [&](const std::string& code) {
        // Categories above an included one pass here only for a single level without choices on
        // another path: with just Group chosen and Item2 included, the groups above Item2 stay.
        return !isChosen(code, levels.size() == 1 && !elsewhere) ||
               std::ranges::any_of(finds,
                                   [&](const FindQuery& find) { return !matches(find, products().member(code)); });
    });
    // The filter comes last, so a count of 3 means the three largest of what the choices and finds
    // have left, not of the whole level.
    if (filter != nullptr) deepest = byValue(deepest, *filter);
    levels.pop_back();
    for (const std::string& level : levels)
        for (const std::string& code : on(level, scope))
            if (std::ranges::any_of(deepest, [&](const std::string& below) { return isBelow(below, code); }))
                found.push_back(code);
    // The upper levels are in the cube's order, but after a filter by count the lowest one is in
    // order of value.
    found.insert(found.end(), deepest.begin(), deepest.end());
    return found;
}

// No category of the subset lies between one and its parent, and only what has none above it hangs below the scope.
// None hangs below another of its level.
void RandomCubes::checkParents(const AdvancedSubset& subset, const cube::Found& found) {
    if (subset.levels.size() < 2) {
        EXPECT_TRUE(found.parents.empty());
        return;
    }
    const std::string scope = subset.drillPath ? "Seasons" : "All";
    const Codes members = codes(found.ids), parents = codes(found.parents);
    const auto isOfItsLevel = [&](const std::string& parent, const std::string& member) {
        return products().member(parent).level == products().member(member).level;
    };
    ASSERT_EQ(members.size(), parents.size());
    for (std::size_t i = 0; i < members.size(); ++i) {
        // Steps up to the nearest categories of the chosen levels.
        std::set<std::string> nearest, at{members[i]};
        while (nearest.empty() && !at.empty()) {
            std::set<std::string> above;
            for (const std::string& code : at)
                for (const std::string& parent : products().member(code).parents)
                    if (isBelow(parent, scope) && !products().member(code).isBeside &&
                        !isOfItsLevel(parent, members[i]))
                        above.insert(parent);
            for (const std::string& code : above) {
                const std::string& level = products().member(code).level;
                if (!level.empty() && std::ranges::find(subset.levels, id("Products:" + level)) != subset.levels.end())
                    nearest.insert(code);
            }
            at = std::move(above);
        }
        // The climb ended at the top without meeting a chosen level, so the parent must be the
        // scope itself.
        if (nearest.empty()) nearest.insert(scope);
        // Several categories can be equally near, and any of them will do.
        EXPECT_TRUE(nearest.contains(parents[i])) << members[i] << " below " << parents[i];
    }
}

TEST_F(RandomCubes, AdvancedSubsetsNarrowLikeLoops) {
    for (int round = 0; round < 8; ++round) {
        open(randomCube(), 10 + round * 100);
        for (int i = 0; i < 30; ++i) {
            AdvancedSubset subset = randomSubset();
            std::vector<FindQuery> finds;
            // Half of the subsets get no find query, a quarter get one and a quarter two. finds
            // keeps copies for the loops, while the subset refers to the queries by key.
            for (int count = upTo(3) - 1; count > 0; --count) {
                finds.push_back(randomFind());
                subset.findQueries.push_back(*queries_->add(finds.back()));
            }
            // The filter is drawn in full even when it is not used. Its bounds are independent, so
            // the lower one may exceed the upper one.
            ValueFilter filter{.dimension = product("All"),
                               .measure = id("Revenue"),
                               .count = upTo(5) + 1,
                               .bound = upTo(3) - 2,
                               .secondBound = upTo(4)};
            filter.mode = upTo(1) == 0 ? ValueFilter::Mode::Count : ValueFilter::Mode::Comparison;
            filter.comparison = filter.mode == ValueFilter::Mode::Comparison ? ValueFilter::Operator::Between
                                                                             : ValueFilter::Operator(upTo(1));
            const bool restricts = upTo(2) == 0;
            if (restricts) subset.valueFilter = queries_->add(filter);
            const Key key = *queries_->add(subset);
            const cube::Found& found = queries_->run(key);
            EXPECT_EQ(codes(found.ids), expected(subset, finds, restricts ? &filter : nullptr))
                << "round " << round << ", subset " << i << "\n"
                << write();
            checkParents(subset, found);
            // The subset goes before the finds and the filter it refers to, so no query left
            // behind names one that is gone.
            queries_->remove(key);
            for (const Key find : subset.findQueries) queries_->remove(find);
            queries_->removeFilter(subset.valueFilter);
            // Stops at the first subset that fails. This also catches a failed ASSERT in
            // checkParents(), which leaves only that function.
            if (HasFailure()) return;
        }
    }
}

}  // namespace
}  // namespace queries
