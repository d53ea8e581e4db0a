// What windows that draw trees and expressions get.
#include "builder/modelaccess/diagram.h"

#include "builder/modelaccess/expression.h"
#include "builder/modelaccess/tests/checks.h"

namespace modelaccess {
namespace {

using testing::ElementsAre;

// The unfolded tree, a line for each row that it takes.
std::string drawn(const LwDiagram& diagram, const DiagramNode& node, int depth = 0) {
    // The depth becomes that many leading spaces. The count is unsigned in std::string, so a
    // negative depth would turn into a huge length.
    std::string text(static_cast<std::size_t>(depth), ' ');
    // The " +" marks a node that is still folded, so the expected texts check the folding along
    // with the names.
    text += std::string(node.row.name()) + (node.kind == NodeKind::Collapsed ? " +" : "") + "\n";
    // A collapsed node must give no children here: "Notebooks +\n" in the first test would
    // otherwise be followed by the rows below it.
    for (const DiagramNode& child : diagram.children(node)) text += drawn(diagram, child, depth + 1);
    return text;
}

TEST(Diagrams, KeepWhatIsFoldedAndWhereTheyWere) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    const LwDiagram diagram = LwDiagram::open(products.findCategory("Notebooks"));
    EXPECT_EQ(drawn(diagram, diagram.base()), "Notebooks +\n");
    EXPECT_TRUE(diagram.base().canUnfold);
    // Each check asks for base() again instead of keeping a node, so that it sees the state after
    // the change before it.
    diagram.setFolded(diagram.base(), false);
    EXPECT_EQ(drawn(diagram, diagram.base()), "Notebooks\n Lined\n Sketchbook\n Share of notebooks\n");
    EXPECT_EQ(diagram.base().breadth, 3u);
    // One of three children comes back, as for places from 1 up to but not including 2. A start of
    // 1 with a count of 2 would give two.
    EXPECT_EQ(diagram.children(diagram.base(), 1, 2).size(), 1u);
    // Unfolding belongs to the diagram and must not make the model count as changed.
    EXPECT_FALSE(test.model.isChanged());

    diagram.setPlace({10, 20, 30, 40});
    EXPECT_THAT(LwDiagram::all(test.model), ElementsAre(diagram));
    EXPECT_EQ(diagram.place(), (LwDiagram::Place{10, 20, 30, 40}));

    // It follows the model.
    products.findCategory("Sketchbook").remove();
    // The base stays unfolded, so nothing has to be opened again: one row goes, and a calculated
    // one appears at the end.
    EXPECT_EQ(drawn(diagram, diagram.base()), "Notebooks\n Lined\n Share of notebooks\n average ( \"Lined\" )\n");
    diagram.close();
    EXPECT_FALSE(diagram.exists());
    EXPECT_EQ(failureOf([&] { diagram.base(); }).number, MessageId::ObjectNotFound);
}

TEST(Diagrams, ShowCategoriesAsAViewDoes) {
    const TestModel test;
    const LwDimension products = test.model.dimensions().find("Products");
    const LwView view = products.newView().update();
    view.setStatus(products.findCategory("Lined"), ViewStatus::Suppressed);
    view.setStatus(products.findCategory("Pens"), ViewStatus::Summarized);
    const LwDiagram diagram = LwDiagram::open(products.root(), view);
    // The walk below reaches what children() gives, so the levels have to be unfolded before it
    // starts.
    diagram.unfoldTo(diagram.base(), 3);
    EXPECT_EQ(diagram.view(), view);
    std::map<std::string, NodeKind> kinds;
    const auto gather = [&](const auto& self, const DiagramNode& node) -> void {
        // emplace keeps the kind met first, so a later row of the same name doesn't replace it.
        kinds.emplace(node.row.name(), node.kind);
        for (const DiagramNode& child : diagram.children(node)) self(self, child);
    };
    // The lambda gets itself as an argument because it can't use its own name while its auto type
    // is still being worked out.
    gather(gather, diagram.base());
    EXPECT_EQ(kinds["Lined"], NodeKind::Suppressed);
    EXPECT_EQ(kinds["Pens"], NodeKind::Summarized);
    std::vector<std::string> heads;
    for (const DiagramLevel& head : diagram.levels()) heads.push_back(head.level.name());
    EXPECT_THAT(heads, testing::Contains("Line"));
}

TEST(Expressions, AreCheckedForAnObjectOrAnEditCopy) {
    const TestModel test;
    const LwExpression margin(test.model.measures().find("Margin"));
    EXPECT_EQ(margin.text(), "\"Revenue\" - \"Cost\" * 0.5");
    const std::string before = test.text();
    // A good expression has no result to compare: verify() throws for a bad one, and that would
    // fail the test.
    margin.verify("\"Revenue\" / 2");
    EXPECT_EQ(failureOf([&] { margin.verify("\"Margin\" + 1"); }).number, MessageId::MeasureRefersToItself);
    EXPECT_THAT(failureOf([&] { margin.verify("\"Revenue\" +"); }).details,
                ElementsAre("This can't be worked out: \"Revenue\" +"));
    EXPECT_THAT(failureOf([&] { margin.verify("\"Revenue\" / \"Nobody\""); }).details,
                ElementsAre("Nothing here is called \"Nobody\"."));

    Edit<LwMeasure> fresh = test.model.newMeasure();
    fresh->name = "Fresh";
    fresh->expression = "\"Revenue\"";
    // This edit is never updated, so the expression has to work from its fields and not from a
    // measure in the model.
    const LwExpression typed(fresh);
    EXPECT_EQ(typed.text(), "\"Revenue\"");
    typed.verify("\"Revenue\" * 3");
    // Comparing inside EXPECT_TRUE keeps a failure from printing two whole models.
    EXPECT_TRUE(test.text() == before);
}

}  // namespace
}  // namespace modelaccess
