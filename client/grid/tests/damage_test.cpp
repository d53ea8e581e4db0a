// Report texts that are damaged, or made to do harm.
#include <random>

#include "client/grid/expressions.h"
#include "client/grid/tests/gridfixture.h"
#include "client/queries/queries.h"
#include "client/support/xml.h"

namespace grid {
namespace {

// A damaged text may end in two ways: reading throws a std::runtime_error with a message, or the
// report can be shown and written again. refused_ and taken_ count these ends.
class DamageTest : public GridTest {
  protected:
    void SetUp() override {
        GridTest::SetUp();
        // The grid that writes the texts and the ones that open() builds use this same object, so
        // the query that fillReporter() adds is there for both.
        queries_ = std::make_unique<queries::Queries>(sales());
    }
    template <class Edit>
    static void change(Grid& grid, Edit&& edit) {
        Change change(grid, UndoText::AddSubset);
        ASSERT_EQ(edit(grid.edit()), Outcome::Done);
        change.done();
    }
    static std::string file(Grid& grid) {
        pugi::xml_document document;
        pugi::xml_node root = document.append_child("Report");
        grid.write(root.append_child("ReportSpecification"));
        grid.writeNames(root);
        std::ostringstream out;
        document.print(out, "", pugi::format_raw);
        return out.str();
    }
    // As another report would open it.
    void open(const pugi::xml_document& document) {
        Grid grid(sales(), host);
        grid.use(*queries_);
        try {
            // Names are read before the specification, although file() writes them after it; the
            // specification is looked up by its name, so the order in the text doesn't matter.
            grid.readNames(document.first_child());
            grid.read(document.first_child().child("ReportSpecification"));
        } catch (const std::runtime_error& error) {
            ++refused_;
            EXPECT_STRNE(error.what(), "");
            return;
        }
        ++taken_;
        // Both calls stand outside the try block: an exception from a report that was already
        // accepted fails the test and isn't taken for a refusal.
        text(grid);
        file(grid);
    }

    // A report with something of everything.
    void fillExplorer(Grid& grid) {
        grid.fillByDefault();
        const Place first{AxisId::Rows, 0, 0};
        const Axis& rows = grid.axis(AxisId::Rows);
        const MemberRef drinks{AxisId::Rows, rows.at(0, 0)};
        change(grid, [&](Editor& editor) { return editor.rename(drinks, "Drinks & more"); });
        change(grid, [&](Editor& editor) { return editor.hide({&drinks, 1}); });
        change(grid, [&](Editor& editor) { return editor.forecast(ForecastMethod::Trend, 2); });
        change(grid, [&](Editor& editor) { return editor.rank(first, {}); });
        change(grid, [&](Editor& editor) { return editor.sort(AxisId::Rows, {SortBy::Label}); });
    }
    void fillReporter(Grid& grid) {
        const int query = *queries_->add(queries::ParentageQuery{salescube::AllProducts, queries::Reach::Lowest});
        const std::vector<QmdsId> years{salescube::Year2024, salescube::Year2025}, drinks{salescube::Drinks};
        change(grid, [&](Editor&) { return grid.sets().insert({AxisId::Rows, -1, 0}, query, Insert::After); });
        // Drinks must come to stand in row 0: the next edit drills down there, and change()
        // accepts nothing but Done.
        change(grid, [&](Editor& editor) { return editor.insert({AxisId::Rows, -1, 0}, drinks, Insert::Before); });
        change(grid, [&](Editor& editor) { return editor.drillDown({AxisId::Rows, 0, 0}); });
        change(grid, [&](Editor& editor) { return editor.insert({AxisId::Rows, 0, 0}, years, Insert::OutsideAll); });
        change(grid, [&](Editor& editor) { return editor.insert({AxisId::Columns, -1, 0}, years, Insert::After); });
        const MemberRef blank{AxisId::Rows, grid.axis(AxisId::Rows).at(0, 0)};
        change(grid, [&](Editor& editor) { return editor.insertBlanks({&blank, 1}); });
        change(grid, [&](Editor& editor) { return editor.rank({AxisId::Columns, 0, 0}, {}); });
    }

    std::unique_ptr<queries::Queries> queries_;
    int refused_ = 0, taken_ = 0;
};

TEST_F(DamageTest, EndsInAMessageOrAReport) {
    // With a fixed seed each run does the same damage, so a failure comes back in the same round.
    std::mt19937 random(5);
    const auto below = [&](std::size_t most) { return random() % most; };
    // Some values lie at or beyond a limit: 4294967295 is the largest number that 32 unsigned bits
    // hold, and 99999999999 no longer fits in them.
    const char* const values[] = {"0",          "1",           "2", "3", "5-900", "T3",  "T9",          "-1",
                                  "4294967295", "99999999999", "x", "",  "true",  "2,3", "1-4000000000"};
    for (const Mode mode : {Mode::Explorer, Mode::Reporter}) {
        Grid grid(sales(), host, mode);
        grid.use(*queries_);
        mode == Mode::Explorer ? fillExplorer(grid) : fillReporter(grid);
        const std::string whole = file(grid), before = stored(grid);
        pugi::xml_document undo;
        grid.writeUndo(undo);
        std::ostringstream undoText;
        undo.print(undoText, "", pugi::format_raw);
        for (int round = 0; round < 1500; ++round) {
            const bool isUndo = round % 3 == 0;
            pugi::xml_document document;
            // Parsing afresh keeps damage from adding up over the rounds. The undo text gets a
            // root around it, because the nodes are collected from below first_child() only.
            ASSERT_TRUE(document.load_string((isUndo ? "<Undo>" + undoText.str() + "</Undo>" : whole).c_str()));
            for (std::size_t count = below(3) + 1; count > 0; --count) {
                std::vector<pugi::xml_node> nodes;
                // The root isn't in the list and so is never removed. The list is made anew for
                // each damage, since the one before may have removed nodes or added some.
                const auto collect = [&](const auto& self, pugi::xml_node parent) -> void {
                    for (const pugi::xml_node& node : parent) nodes.push_back(node), self(self, node);
                };
                collect(collect, document.first_child());
                if (nodes.empty()) break;
                pugi::xml_node node = nodes[below(nodes.size())], other = nodes[below(nodes.size())];
                std::vector<pugi::xml_attribute> attributes(node.attributes_begin(), node.attributes_end());
                // A node with attributes gets an odd value three times in four. Otherwise it is
                // removed or takes in a copy of a drawn node, with even chances.
                if (!attributes.empty() && below(4) != 0)
                    attributes[below(attributes.size())] = values[below(std::size(values))];
                else if (below(2) == 0)
                    node.parent().remove_child(node);
                else
                    node.append_copy(other);
            }
            if (!isUndo) {
                open(document);
                continue;
            }
            // An undo state goes into the grid that wrote it. If it is refused, even halfway, the
            // comparison below demands that the report is as it was; if it is taken, reading the
            // intact undo must bring that back.
            try {  // in the open report
                grid.read(document.first_child());
                ++taken_;
                text(grid);
                grid.read(undo);
            } catch (const std::runtime_error& error) {
                ++refused_;
            }
            ASSERT_EQ(stored(grid), before) << round;
        }
    }
    // Of 3000 rounds in both modes, more than 300 must end each way; otherwise the damage would be
    // too harsh or too mild to try both paths.
    EXPECT_GT(refused_, 300);
    EXPECT_GT(taken_, 300);
}

}  // namespace
}  // namespace grid
