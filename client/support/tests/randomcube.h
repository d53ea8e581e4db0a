// A small cube whose categories hang together at random: several parents, alternate drill paths, branches of unequal
// depth, names and short names that look alike, cells without a value. What it holds is also here, in plain lists.
#pragma once

#include <array>
#include <map>
#include <random>
#include <set>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace support {

// The constructor only makes the lists; build writes them to a cube file. Both draw from random,
// and so do later callers of below and word, so one extra draw changes everything that comes after
// it, cell values included.
struct RandomCube {
    // Levels are FirstLevel + 1 to FirstLevel + Levels, so 21 to 23; 20 itself is never inserted.
    // The categories of Products are 100 to 124, Root included. Larger constants mustn't make
    // these ranges run into one another.
    enum Id : QmdsId {
        Measures = 2,
        AllMeasures,
        Amount,
        Products = 10,
        Years,
        Ever,
        Year,
        FirstLevel = 20,
        Root = 100
    };
    static constexpr int Levels = 3, Categories = 24;

    struct Category {
        QmdsId level = 0;
        std::string name, shortName;
        std::array<std::vector<QmdsId>, 2> children, parents;  // over main links, over alternate ones
        bool isLeaf() const { return children[0].empty() && children[1].empty(); }
    };
    std::map<QmdsId, Category> categories;

    // Each category gets a depth from 1 to 3 and a parent of any smaller depth, so one of depth 3
    // may hang right below Root. Parents are therefore made earlier and have smaller ids, which
    // rules out cycles; recursive walks over the links count on that to end.
    explicit RandomCube(unsigned seed) : random(seed) {
        categories[Root].name = "root";
        std::vector<QmdsId> above[Levels + 1];
        above[0] = {Root};
        for (QmdsId id = Root + 1; id <= Root + Categories; ++id) {
            const std::size_t depth = 1 + below(Levels);
            Category& category = categories[id];
            category.level = static_cast<QmdsId>(FirstLevel + depth);
            category.name = word();
            if (below(3) == 0) category.shortName = word();
            std::vector<QmdsId> candidates;
            for (std::size_t i = 0; i < depth; ++i)
                candidates.insert(candidates.end(), above[i].begin(), above[i].end());
            // Root is always a candidate, so the limit is never 0 here. About one first link in
            // eight is alternate, and the category then has no main parent unless the second link
            // gives it one.
            link(candidates[below(candidates.size())], id, below(8) == 0);
            if (below(4) == 0) link(candidates[below(candidates.size())], id, below(2) == 0);
            above[depth].push_back(id);
        }
    }

    // The limit must be above 0, as it divides.
    std::size_t below(std::size_t limit) { return random() % limit; }
    // Two letters out of three make nine words, so 24 categories can't all have different names.
    std::string word() { return {static_cast<char>('a' + below(3)), static_cast<char>('a' + below(3))}; }

    // A second link between the same two categories, of either kind, is dropped and the first one
    // stays. The constructor's second pick may well hit the same parent again.
    void link(QmdsId parent, QmdsId child, bool alternate) {
        for (const auto& parents : categories[child].parents)
            if (std::find(parents.begin(), parents.end(), parent) != parents.end()) return;
        categories[parent].children[alternate].push_back(child);
        categories[child].parents[alternate].push_back(parent);
    }

    void build(QmdsClient client, const std::string& path) {
        const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Random", nullptr,
                                     qmds::CreateSubcube, nullptr, nullptr, nullptr, nullptr);
        // The ASSERT leaves only this lambda: build goes on after a failed call, and the failure
        // stays recorded with the test.
        const auto done = [&](QmdsStatus status) {
            char text[512] = "";
            if (status != qmds::StatusOk) qmdsExplain(cube, text, sizeof text);
            ASSERT_EQ(status, qmds::StatusOk) << text;
        };
        const QmdsDimension dimensions[] = {{Products, 0, Root, 0},
                                            {Years, qmds::FlagTimeDimension, Ever, 0},
                                            {Measures, qmds::FlagMeasure, AllMeasures, 0}};
        for (const auto& dimension : dimensions) done(qmdsInsertDimension(cube, &dimension));
        for (QmdsId id = FirstLevel + 1; id <= FirstLevel + Levels; ++id) {
            const QmdsLevel level{id, Products, 0};
            done(qmdsInsertLevel(cube, &level));
        }
        const auto addText = [&](qmds::ObjectKind object, QmdsId id, qmds::TextKind kind, const std::string& text) {
            done(qmdsInsertText(cube, std::uint16_t(object), id, std::uint16_t(kind), text.c_str()));
        };
        const auto addCategory = [&](QmdsId id, QmdsId dimension, QmdsId level) {
            const QmdsCategory record{id, level, dimension, 0, 0, 0, 0, 0, 0};
            done(qmdsInsertCategory(cube, &record));
            addText(qmds::ObjectKind::Category, id, qmds::TextKind::Code, std::to_string(id));
        };
        addCategory(Ever, Years, 0);
        addCategory(Year, Years, 0);
        done(qmdsInsertDrill(cube, Ever, Year, 0));
        addCategory(AllMeasures, Measures, 0);
        const QmdsMeasure amount{Amount,
                                 qmds::FlagMissing,
                                 0,
                                 0,
                                 std::uint16_t(qmds::RollupKind::Sum),
                                 std::uint16_t(qmds::RollupKind::LikeMeasure),
                                 0};
        done(qmdsInsertMeasure(cube, &amount));
        done(qmdsInsertDrill(cube, AllMeasures, Amount, 0));
        for (const auto& [id, category] : categories) {
            addCategory(id, Products, category.level);
            addText(qmds::ObjectKind::Category, id, qmds::TextKind::Label, category.name);
            if (!category.shortName.empty())
                addText(qmds::ObjectKind::Category, id, qmds::TextKind::Alias, category.shortName);
        }
        // A child's id is larger than its parent's, so drills wait for a pass of their own, when
        // both ends have been inserted.
        for (const auto& [id, category] : categories)
            for (const std::uint8_t alternate : {0, 1})
                for (const QmdsId child : category.children[alternate])
                    done(qmdsInsertDrill(cube, id, child, alternate));
        for (const auto& [id, category] : categories) {
            // Only leaves get a cell, and about one leaf in five goes without. For the other
            // categories below isn't called, so they use up no draw.
            if (!category.isLeaf() || below(5) == 0) continue;
            const QmdsId cell[] = {id, Year, 0};
            // From -4 to 7, so 0 occurs as a value and differs from having none. The cast comes
            // before the subtraction, since an unsigned 0 - 4 would wrap.
            const QmdsValue value = QmdsValue::int32(static_cast<std::int32_t>(below(12)) - 4);
            done(qmdsInsertData(cube, cell, &value));
        }
        done(qmdsCommit(cube));
        done(qmdsClose(cube));
    }

    std::mt19937 random;
};

}  // namespace support
