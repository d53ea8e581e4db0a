// Cubes made of plain lists, so that a test can work out what a query should find. The same cube can be built again
// with other ids.
//
//     TreeCube shop{{{"Products", {"Line", "Item"}, {{.code = "All"}, {.code = "Drinks", .level = "Line", .parents =
//     {"All"}}}}}};
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace queries {

// A plain model of a cube that answers what lies below what without the real cube, and that
// build() writes out through the qmds functions. The ids exist only after build(), which assigns
// them in order; id() throws for a code that was not built.
struct TreeCube {
    struct Member {
        std::string code = {};
        std::string level = {};
        std::vector<std::string> parents = {};
        bool isBeside = false;  // hangs below its parents over alternate links
        // The name falls back to the code when a test leaves it out. This works because members
        // are initialized in the order of their declaration, so code has to stay in front.
        std::string name = code, shortName = {}, description = {};
    };
    struct Tree {
        std::string name;
        std::vector<std::string> levels;
        std::vector<Member> members;  // the root first, parents before children
        std::uint32_t flags = 0;      // of the dimension

        // The code must be in the tree, as the result of the search is used without a check.
        const Member& member(const std::string& code) const { return *std::ranges::find(members, code, &Member::code); }
        using Codes = std::vector<std::string>;
        // Looks at one kind of link at a time. The mark belongs to the member, so all links to its
        // parents are of the same kind. The result follows the order of members.
        Codes children(const std::string& code, bool beside = false) const {
            Codes found;
            for (const Member& member : members)
                if (member.isBeside == beside && std::ranges::find(member.parents, code) != member.parents.end())
                    found.push_back(member.code);
            return found;
        }
        // A category and all below it, each once, in the cube's order; over alternate links, too, when asked.
        Codes below(const std::string& code, bool everywhere = false) const {
            Codes found;
            const std::function<void(const std::string&)> visit = [&](const std::string& at) {
                // A category with several parents is listed where the walk first meets it, and its
                // branch is not walked again.
                if (std::ranges::find(found, at) != found.end()) return;
                found.push_back(at);
                std::ranges::for_each(children(at), visit);
                // Alternate children follow the whole branch of normal ones, so in a walk from the
                // root they come after everything reached normally.
                if (everywhere) std::ranges::for_each(children(at, true), visit);
            };
            visit(code);
            return found;
        }
    };
    // A row: a category of each tree, and a value of each measure; none for a missing one.
    struct Row {
        // In the order of trees, one for each; the values follow the order of measures in the same
        // way.
        std::vector<std::string> codes;
        std::vector<std::optional<double>> values;
    };

    struct Measure {
        // Not explicit, so a list of measures can be written as plain names.
        Measure(const char* name, qmds::RollupKind rollup = qmds::RollupKind::Sum,
                qmds::RollupKind time = qmds::RollupKind::LikeMeasure)
            : name(name), rollup(rollup), time(time) {}

        std::string name;
        qmds::RollupKind rollup, time;
    };

    std::vector<Tree> trees;
    std::vector<Measure> measures = {"Revenue"};
    std::vector<Row> rows = {};
    // Levels are entered as well, with a colon, as in "Products:Line", so a level and a category
    // with the same code do not clash.
    std::map<std::string, QmdsId> ids = {};  // "Products/Tea", "Products" and "Revenue"

    QmdsId id(const Tree& tree, const std::string& code) const { return ids.at(tree.name + "/" + code); }

    // Numbers everything upwards from firstId in the order of insertion. With 10, the first tree
    // is 10 and its root 11, its levels start at 12, and the other categories follow them. The
    // same lists and the same firstId therefore give the same ids.
    void build(QmdsClient client, const std::string& path, QmdsId firstId = 10) {
        const auto done = [](QmdsStatus status) {
            char text[512] = "";
            if (status != qmds::StatusOk) qmdsExplain(1, text, sizeof text);
            return status == qmds::StatusOk ? testing::AssertionSuccess() : testing::AssertionFailure() << text;
        };
        const auto kind = [](qmds::ObjectKind of) { return static_cast<std::uint16_t>(of); };
        // Drops the ids of an earlier build, which would otherwise remain beside the new ones.
        ids.clear();
        QmdsId next = firstId;
        const auto cube = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Trees", nullptr,
                                     qmds::CreateSubcube, nullptr, nullptr, nullptr, nullptr);
        ASSERT_NE(cube, 0) << qmdsGetError(0);
        const auto putText = [&](qmds::ObjectKind of, QmdsId id, qmds::TextKind text, const std::string& value) {
            // An empty text is left out of the cube instead of being stored as an empty string.
            if (value.empty()) return;
            ASSERT_TRUE(done(qmdsInsertText(cube, kind(of), id, static_cast<std::uint16_t>(text), value.c_str())));
        };
        const auto putDimension = [&](const std::string& name, std::uint32_t flags) {
            // Takes two ids at once: the dimension's own and, right after it, that of its root
            // category. Braces evaluate from left to right, which makes the root's id the
            // dimension's plus 1.
            const QmdsDimension record{next++, flags, next++, 0};
            ids[name] = record.id;
            ASSERT_TRUE(done(qmdsInsertDimension(cube, &record)));
            putText(qmds::ObjectKind::Dimension, record.id, qmds::TextKind::Code, name);
            putText(qmds::ObjectKind::Dimension, record.id, qmds::TextKind::Label, name);
        };
        for (const Tree& tree : trees) {
            putDimension(tree.name, tree.flags);
            const QmdsId dimension = ids[tree.name];
            for (const std::string& name : tree.levels) {
                const QmdsLevel level{ids[tree.name + ":" + name] = next++, dimension, 0};
                ASSERT_TRUE(done(qmdsInsertLevel(cube, &level)));
                putText(qmds::ObjectKind::Level, level.id, qmds::TextKind::Code, name);
            }
            for (const Member& member : tree.members) {
                // A member without parents is the root and gets the id reserved with the
                // dimension. A tree can have just one such member, as a second would get the same
                // id.
                const QmdsId id = member.parents.empty() ? dimension + 1 : next++;
                ids[tree.name + "/" + member.code] = id;
                const QmdsId level = member.level.empty() ? 0 : ids.at(tree.name + ":" + member.level);
                const QmdsCategory record{id, level, dimension, 0, 0, 0, 0, 0, 0};
                ASSERT_TRUE(done(qmdsInsertCategory(cube, &record)));
                // at() throws if a parent has not been inserted yet, which is why parents must
                // precede their children in the list.
                for (const std::string& parent : member.parents)
                    ASSERT_TRUE(done(qmdsInsertDrill(cube, ids.at(tree.name + "/" + parent), id, member.isBeside)));
                for (const auto& [text, value] : {std::pair{qmds::TextKind::Code, &member.code},
                                                  {qmds::TextKind::Label, &member.name},
                                                  {qmds::TextKind::Alias, &member.shortName},
                                                  {qmds::TextKind::Description, &member.description}})
                    putText(qmds::ObjectKind::Category, id, text, *value);
            }
        }
        putDimension("Measures", qmds::FlagMeasure);
        // The measures are not among the trees, so their root is made by hand, with the id that
        // putDimension() has set aside for it.
        const QmdsId root = ids["Measures"] + 1;
        const QmdsCategory all{root, 0, ids["Measures"], 0, 0, 0, 0, 0, 0};
        ASSERT_TRUE(done(qmdsInsertCategory(cube, &all)));
        putText(qmds::ObjectKind::Category, root, qmds::TextKind::Code, "All measures");
        for (const auto& [name, rollup, time] : measures) {
            const QmdsMeasure record{ids[name] = next++,
                                     qmds::FlagMissing,
                                     0,
                                     0,
                                     static_cast<std::uint16_t>(rollup),
                                     static_cast<std::uint16_t>(time),
                                     0};
            ASSERT_TRUE(done(qmdsInsertMeasure(cube, &record)));
            ASSERT_TRUE(done(qmdsInsertDrill(cube, root, record.id, 0)));
            putText(qmds::ObjectKind::Measure, record.id, qmds::TextKind::Code, name);
            putText(qmds::ObjectKind::Measure, record.id, qmds::TextKind::Label, name);
        }
        for (const Row& row : rows) {
            // A place has one category for each tree, in the order in which the dimensions were
            // inserted, and then a 0 for the measures, whose dimension came last.
            std::vector<QmdsId> place;
            for (std::size_t i = 0; i < trees.size(); ++i) place.push_back(id(trees[i], row.codes[i]));
            place.push_back(0);
            std::vector<QmdsValue> values;
            // A missing value is stored as missing and not as 0, so that filters and sorting can
            // tell the two apart.
            for (const auto& value : row.values)
                values.push_back(value ? QmdsValue::float64(*value) : QmdsValue::absent(qmds::State::Missing));
            ASSERT_TRUE(done(qmdsInsertData(cube, place.data(), values.data())));
        }
        ASSERT_TRUE(done(qmdsCommit(cube)));
        ASSERT_TRUE(done(qmdsClose(cube)));
    }
};

}  // namespace queries
