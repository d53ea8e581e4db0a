// A report that is opened again after its cube was built anew: other ids, and a product that isn't there any more.
#include "client/formats/calculations/calculator.h"
#include "client/grid/tests/gridfixture.h"
#include "client/queries/queries.h"
#include "client/queries/tests/treecube.h"

namespace formats {
namespace {

using grid::AxisId;
using grid::Insert;
using grid::Outcome;
using queries::TreeCube;
using testing::ElementsAre;
using testing::IsEmpty;

// A report with all that its document gives it.
struct Report {
    Report(const cube::DataServer& server, const std::string& path)
        : cube(server, {.source = path}), queries(cube), grid(cube, host, grid::Mode::Reporter), calculator(grid) {
        grid.use(queries);
        grid.use(calculator);
    }
    // The ASSERT leaves this method before done() if the edit fails. It doesn't end the test that
    // called it.
    template <class Edit>
    void change(Edit&& edit) {
        grid::Change change(grid, grid::UndoText::AddSubset);
        ASSERT_EQ(edit(grid.edit()), Outcome::Done);
        change.done();
    }
    // The whole grid on one line, for comparing: a space between columns, "|" after each line. The
    // text starts with a space because the corner before "Y1" is empty.
    std::string shown() const {
        std::ostringstream out;
        grid.writeText(out, {.column = " ", .line = "|", .quote = ""});
        return out.str();
    }
    std::string save() {
        pugi::xml_document document;
        pugi::xml_node root = document.append_child("Report");
        pugi::xml_node specification = root.append_child("ReportSpecification");
        // The grid writes first: the queries go into the "ReportSettings" child, and nothing else
        // here makes one.
        grid.write(specification);
        queries.write(specification.child("ReportSettings"), grid.pool());
        grid.writeNames(root);
        std::ostringstream out;
        document.print(out);
        return out.str();
    }
    void open(const std::string& file) {
        pugi::xml_document document;
        ASSERT_TRUE(document.load_string(file.c_str()));
        const pugi::xml_node specification = document.first_child().child("ReportSpecification");
        // Names, then queries, then the grid. The rows of the specification come from a query, so
        // the queries must be there when the grid reads it.
        grid.readNames(document.first_child());
        queries.read(specification.child("ReportSettings"), grid.pool());
        grid.read(specification);
    }

    // The order matters: queries and grid are made from the cube and the calculator from the grid,
    // and they are destroyed the other way round.
    cube::Cube cube;
    queries::Queries queries;
    grid::Host host;
    grid::Grid grid;
    Calculator calculator;
};

class ReopenedTest : public testing::Test {
  protected:
    // Each build gives its objects other ids.
    std::unique_ptr<Report> build(TreeCube& shop) {
        // The first id is part of the file name, so builds don't overwrite each other. Three
        // builds make shop10, shop147 and shop284, with ids that start at these numbers.
        const std::string path = settings_.file(("shop" + std::to_string(firstId_) + ".mdc").c_str());
        shop.build(server_.client(), path, firstId_);
        firstId_ += 137;
        return std::make_unique<Report>(server_, path);
    }
    static TreeCube shop(bool withAle) {
        TreeCube shop{{{"Products", {}, {{.code = "All"}, {.code = "Tea", .parents = {"All"}}}},
                       {"Years", {}, {{.code = "Ever"}, {.code = "Y1", .parents = {"Ever"}}}}}};
        auto& products = shop.trees[0].members;
        // Ale goes between Tea and Bread, so it is row 1 of the query below when it exists.
        if (withAle) products.push_back({.code = "Ale", .parents = {"All"}});
        products.push_back({.code = "Bread", .parents = {"All"}});
        double value = 1;
        for (const char* code : {"Tea", "Ale", "Bread"}) {
            // Doubled even for a product that is left out, so the others keep their values in both
            // shops: Tea 2, Ale 4, Bread 8.
            value *= 2;
            if (withAle || code != std::string("Ale")) shop.rows.push_back({{code, "Y1"}, {value}});
        }
        return shop;
    }

    platform::SettingsFolder settings_;
    cube::DataServer server_;
    QmdsId firstId_ = 10;
};

// Three reports follow each other, and only the text in "file" passes between them. The second
// lacks Ale but must save what it knew of it, or the third, which has Ale again, couldn't show the
// same as the first.
TEST_F(ReopenedTest, KeepsWhatTheCubeStillHasAndNamesTheRest) {
    TreeCube whole = shop(true), smaller = shop(false);
    auto first = build(whole);
    const int query =
        *first->queries.add(queries::ParentageQuery{whole.id(whole.trees[0], "All"), queries::Reach::Lowest});
    const auto year = whole.id(whole.trees[1], "Y1");
    first->change([&](grid::Editor&) {
        return first->grid.sets().insert({AxisId::Rows, -1, 0}, query, Insert::After);
    });
    first->change([&](grid::Editor& editor) {
        return editor.insert({AxisId::Columns, -1, 0}, {&year, 1}, Insert::After);
    });
    const grid::Axis& rows = first->grid.axis(AxisId::Rows);
    // Taken as members and not as positions, so they can be used after the name has changed and
    // the sum has been added.
    const grid::MemberRef tea{AxisId::Rows, rows.at(0, 0)}, ale{AxisId::Rows, rows.at(1, 0)};
    first->change([&](grid::Editor& editor) { return editor.rename(tea, "Green tea"); });
    first->change(
        [&](grid::Editor&) { return first->grid.sets().addCalculation(*first->grid.sets().of(query)[0], {}); });
    first->change([&](grid::Editor& editor) {
        // Unlike the sum, the ratio names its two members: Ale / Tea is 4 / 2 = 2. It goes behind
        // the last row, which is the sum.
        grid::CalculationRequest ratio{.operation = grid::CalculationRequest::Operation::Divide, .members = {ale, tea}};
        return editor.addCalculated({AxisId::Rows, rows.count() - 1, 0}, ratio);
    });
    const std::string shown = first->shown();
    EXPECT_EQ(shown, " Y1|Green tea 2|Ale 4|Bread 8|Green tea + Ale + Bread 14|Ale / Green tea 2|");
    std::string file = first->save();
    first.reset();

    auto second = build(smaller);
    second->open(file);
    // The missing product is told by its tree and code, since its old id says nothing in the new
    // cube.
    EXPECT_THAT(second->grid.missing(), ElementsAre("Products/Ale"));
    // The sum goes on without Ale, also in its name. The ratio stays with its name but has no
    // value, as one of its members is gone.
    EXPECT_EQ(second->shown(), " Y1|Green tea 2|Bread 8|Green tea + Bread 10|Ale / Green tea na|");
    file = second->save();
    second.reset();

    auto third = build(whole);
    // Read from the second report's file, so the new name, the sum and the ratio have been through
    // two savings.
    third->open(file);
    EXPECT_THAT(third->grid.missing(), IsEmpty());
    EXPECT_EQ(third->shown(), shown);
}

}  // namespace
}  // namespace formats
