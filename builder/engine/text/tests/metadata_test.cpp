// What a cube shows of its model: further ways down, specials, calculations, views and user classes.
#include <gmock/gmock.h>

#include "builder/engine/build/tests/buildmodel.h"

namespace engine {
namespace {

using testing::HasSubstr;

// Builds cubes from four rows of sales and a written model, and compares what they answer with
// sums that can be worked out by hand. All tests but one call built(), which writes both as files,
// opens the model, builds the cube and opens that. They then ask for cells by category name, or
// for objects by the ids that the model gives them. Properties passed to built() go into the Cube
// statement and choose a dimension view or a user class. Rows, ids and expected cells belong
// together: who changes a number here must work out the cells again.
constexpr std::string_view Rows = R"(Date,Line,Colour,Product,Revenue,Cost,Stock
2024-01-10,Notebooks,Red,Lined,10,4,3
2024-01-20,Notebooks,Blue,Sketchbook,20,5,7
2024-02-10,Notebooks,Red,Lined,30,6,2
2024-02-11,Paper,Red,Letter,40,7,9
)";

// There is no Cube statement here, because built() adds it with the properties of the test. Drill
// 425 joins the first way down at level 409, so a product hangs below its line and below its
// colour. Sketchbook and the colours aren't listed as categories; they come from the rows. The
// views are declared only, and count once a cube or a user class names their id.
constexpr std::string_view Model = R"(Name "Shop" CharacterSet "nlsCSUnicode"
DataSource 201 "Sales" SourceType FlatFile_ColNames Source "sales.csv"
  OrgName "Date" Origin Source Offset 0 Class Date
  OrgName "Line" Origin Source Offset 1
  OrgName "Colour" Origin Source Offset 2
  OrgName "Product" Origin Source Offset 3
  OrgName "Revenue" Origin Source Offset 4
  OrgName "Cost" Origin Source Offset 5
  OrgName "Stock" Origin Source Offset 6
Dimension 301 "Dates" DimType Date EarliestDate 20230101 LatestDate 20241231 Association "Date"
Categories Root 303 "All dates"
Drill 305 "By date" PrimaryDrill True
Levels 307 "Year" DateFunction Year Generate Need Association "Date"
Levels 309 "Month" DateFunction Month Generate Need Association "Date"
SpecialCategory 317 "Last month" Parent 303 Levels 0 TimeAggregate Single TargetOffset -1 TargetLevel "Month"
Dimension 401 "Products" DimDefaultCategory "Notebooks"
Categories Root 403 "All products"
Drill 405 "By line" PrimaryDrill True
Levels 407 "Line" Association "Line"
Levels 409 "Product" UniqueCategories True Association "Product"
Category 411 "Notebooks" Levels 407 SourceValue "Notebooks" ShortName "N" HideValue True CatInfo "For long letters"
Category 413 "Lined" Parent 411 Levels 409 SourceValue "Lined"
Category 415 "Paper" Levels 407 SourceValue "Paper"
Category 416 "Letter" Parent 415 Levels 409 SourceValue "Letter"
SpecialCategory 423 "Favourites" Levels 0 Primary "Lined" Primary "Letter"
Drill 425 "By colour" JoiningLevel 409
Levels 427 "Colour" Association "Colour"
ViewName 441 "All Categories" Type All
ViewName 443 "Omit Dimension" Type Omit
ViewName 445 "Only notebooks" Type Custom Apex 411
ViewName 446 "None lined" Type Custom Suppressed 413
ViewName 447 "No paper" Type Custom Filter 415
ViewName 449 "Paper without name" Type Custom Suppressed 415
ViewName 448 "Sellers" Type Custom Filter 415 ViewUserClass 701
Measure 501 "Revenue" Association "Revenue"
Measure 503 "Cost" Association "Cost" Parent 507
Measure 505 "Profit" Calc "Revenue" - "Cost" Timing After_Rollup
Measure 507 "Figures" IsFolder True
Measure 509 "Stock" Association "Stock" TimeStateRollup Last
UserClass 701 "Sellers" Id 17 DimensionView 401 448 MeasureInclude 509 No MeasureInclude 503 No
)";

class Metadata : public testing::Test {
  protected:
    // A cube of the model with these properties more.
    BuiltCube& built(const std::string& properties = "") {
        // The cube of an earlier call goes before its file is written anew. References that the
        // earlier call returned are no longer good for it.
        cube.reset();
        std::ofstream(model.file("sales.csv")) << Rows;
        std::string text(Model);
        // The 9 is the length of "sales.csv". Only the first occurrence is replaced, so no earlier
        // text in the model may contain that name.
        text.replace(text.find("sales.csv"), 9, model.file("sales.csv"));
        // The stream is a temporary, so the file is complete and closed at the end of this
        // statement, before the model is opened.
        std::ofstream(model.file("shop.mdl"))
            << text << "Cube 601 \"Shop\" MdcFile \"" << model.file("shop.mdc") << "\" " << properties << "\n";
        Outcome error = ModelFileOpenIL(model.file("shop.mdl"));
        if (error == MessageId::None) error = ILActBuildCubes();
        EXPECT_EQ(error, MessageId::None) << error.text();
        // Whatever the host was shown fails the test, even if the build itself reports no error.
        for (const TestHost::Shown& shown : model.host.shown) ADD_FAILURE() << shown.text;
        cube.emplace(model.file("shop.mdc"));
        return *cube;
    }

    TestModel model{false};
    // Declared after the model and therefore destroyed before it.
    std::optional<BuiltCube> cube;
};

TEST_F(Metadata, HasAllWaysDownAndWhatIsCalculated) {
    BuiltCube& shop = built();
    EXPECT_EQ(shop.cell("Revenue"), "100");
    // Red comes from the second way down: 10 + 30 + 40 = 80.
    EXPECT_EQ(shop.cell("Revenue", {{"Products", "Red"}}), "80");
    EXPECT_EQ(shop.cell("Revenue", {{"Products", "By colour"}}), "100");
    // Lined has 10 + 30 and Letter has 40.
    EXPECT_EQ(shop.cell("Revenue", {{"Products", "Favourites"}}), "80");
    // The last rows are from February, so the offset -1 leads to January, 10 + 20, although the
    // dimension runs to the end of the year.
    EXPECT_EQ(shop.cell("Revenue", {{"Dates", "Last month"}}), "30");
    EXPECT_EQ(shop.cell("Profit", {{"Products", "Lined"}}), "30");
    EXPECT_EQ(shop.cell("Profit"), "78");
    EXPECT_EQ(shop.cell("Cost"), "22");
    // Stock takes the last state in time instead of a sum: February has 2 + 9 = 11, and January
    // below has 3 + 7 = 10.
    EXPECT_EQ(shop.cell("Stock"), "11");
    EXPECT_EQ(shop.cell("Stock", {{"Dates", "202401"}}), "10");

    const QmdsConnection open = shop.connection();
    QmdsCategory first;
    ASSERT_EQ(qmdsGetDefaultCategory(open, 401, &first), 0);
    EXPECT_EQ(first.id, 411u);
    // Who hides a value hides the totals that would tell it, but nothing beside or below.
    for (const auto& [id, hidden] : {std::pair(403, true), {411, true}, {413, false}, {415, false}, {416, false}}) {
        QmdsCategory category;
        ASSERT_EQ(qmdsGetCategory(open, static_cast<QmdsId>(id), &category), 0);
        EXPECT_EQ((category.flags & qmds::FlagHidden) != 0, hidden) << id;
    }
    char text[256] = "";
    ASSERT_EQ(qmdsGetText(open, 411, static_cast<std::uint16_t>(qmds::TextKind::Description), text, sizeof text), 0);
    EXPECT_STREQ(text, "For long letters");
    // There is room for one more than the three parents expected.
    QmdsId current[4];
    std::uint16_t parents = 0;
    ASSERT_EQ(qmdsGetParents(open, 413, current, 4, 1, &parents), 0);
    EXPECT_EQ(parents, 2 + 1);  // its line, its colour, the favourites
}

TEST_F(Metadata, RefusesAProductThatHasTwoPlacesOnOneWayDown) {
    built();
    // Letter is red in the first rows and blue in this one. Its level has unique categories, so it
    // can't stand below both colours. The model is still open, and the second build reads the
    // longer file.
    std::ofstream(model.file("sales.csv"), std::ios::app) << "2024-02-12,Paper,Blue,Letter,1,1,1\n";
    EXPECT_EQ(ILActBuildCubes(), MessageId::UniquenessViolation);
    const std::string given = model.host.textOf(MessageId::SourceValueInTwoPaths);
    EXPECT_THAT(given, HasSubstr("( Blue )"));
    EXPECT_THAT(given, HasSubstr("( Red )"));
}

TEST_F(Metadata, FollowsTheViewsOfTheCube) {
    // With 411 as the apex only notebooks are left, 10 + 20 + 30. The filter in the next view
    // comes to the same 60 by taking away the 40 of paper.
    EXPECT_EQ(built("DimensionView 401 445").cell("Revenue"), "60");
    EXPECT_EQ(built("DimensionView 401 447").cell("Revenue"), "60");
    // A suppressed category can't be asked for, but its values stay in all totals: notebooks keep
    // 60, with the 40 of Lined.
    BuiltCube& suppressed = built("DimensionView 401 446");
    EXPECT_EQ(suppressed.cell("Revenue"), "100");
    EXPECT_EQ(suppressed.cell("Revenue", {{"Products", "Notebooks"}}), "60");
    QmdsCategory lined;
    EXPECT_NE(qmdsGetCategory(suppressed.connection(), 413, &lined), 0);
    EXPECT_EQ(suppressed.cell("Revenue", {{"Products", "Red"}}), "80");
    EXPECT_EQ(suppressed.cell("Revenue", {{"Products", "Favourites"}}), "80");
    // This call replaces the cube that "suppressed" refers to, so the checks on that one must come
    // first.
    EXPECT_EQ(built("DimensionView 401 443").cell("Revenue"), "100");
    QmdsDimension products;
    EXPECT_NE(qmdsGetDimension(cube->connection(), 401, &products), 0);
}

TEST_F(Metadata, NamesTheFunctionThatCubesCannotCompute) {
    std::ofstream(model.file("odd.mdl")) << R"(Name "Odd"
Measure 501 "Price"
Measure 503 "Odd price" Calc floor ( "Price" ) Timing After_Rollup
)";
    // The model opens without an error; it is the build that refuses the function.
    ASSERT_EQ(ModelFileOpenIL(model.file("odd.mdl")), MessageId::None);
    ASSERT_EQ(ILActBuildCubes(), MessageId::FunctionNotValid);
    EXPECT_THAT(session().error.text(), testing::HasSubstr("(floor, Odd price)"));
}

// The Id of user class 701 in the model. The cube's property names the class by 701, but
// qmdsSetUserClass takes this number.
constexpr QmdsId Sellers = 17;  // in the security directory

TEST_F(Metadata, ShowsUserClassesTheirPart) {
    BuiltCube& shop = built("DimvaultUserList 701 EndList");
    ASSERT_EQ(qmdsSetUserClass(shop.connection(), nullptr, Sellers), 0);
    EXPECT_EQ(shop.cell("Revenue"), "60");
    QmdsMeasure stock;
    EXPECT_NE(qmdsGetMeasure(shop.connection(), 509, &stock), 0);
    // The profit is worked out from costs that the class doesn't see.
    EXPECT_EQ(shop.cell("Profit"), "45");
    EXPECT_NE(qmdsGetMeasure(shop.connection(), 503, &stock), 0);
    QmdsCategory paper;
    EXPECT_NE(qmdsGetCategory(shop.connection(), 415, &paper), 0);
}

// A class is denied paper; the cube has none of that name, but the products.
TEST_F(Metadata, HidesWhatLiesBelowDeniedCategoriesThatTheCubeLeavesOut) {
    // The cube's view suppresses the same category 415 that the view of the class filters.
    BuiltCube& shop = built("DimensionView 401 449 DimvaultUserList 701 EndList");
    EXPECT_EQ(shop.cell("Revenue"), "100");
    ASSERT_EQ(qmdsSetUserClass(shop.connection(), nullptr, Sellers), 0);
    // The 40 of Letter must go, though its denied parent isn't in the cube.
    EXPECT_EQ(shop.cell("Revenue"), "60");
}

}  // namespace
}  // namespace engine
