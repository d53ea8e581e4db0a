#include "builder/engine/text/textmodel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/association.h"

namespace engine {
namespace {

using testing::HasSubstr;

std::string read(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}
void write(const std::string& path, std::string_view text) {
    std::ofstream(path, std::ios::binary) << text;
}

class TextModelTest : public testing::Test {
  protected:
    // The open model as text.
    std::string exported(const char* name = "exported.mdl") {
        const std::string path = model.file(name);
        EXPECT_EQ(PromptForSavedQMDIL(path), MessageId::None);
        return read(path);
    }
    std::string error(MessageId error) { return language::Message_SubstituteParameters(error).text; }

    TestModel model;
};

constexpr std::string_view Shop = R"(
nAME "Shop" /* a small one */
DataSource "Sales" SourceType FlatFile_ColNames Source "sales.csv" Separator ";"
  OrgName "Product" Origin Source Offset 0
  OrgName "Revenue" Origin Source Offset 1 Storage Float64 InputScale -2 // cents
Dimension "Products" DimInfo "All that " 'the "shop" sells'
Categories Root "Products"
  Levels "Line" Association "Line"
  Levels "Product" UniqueCategories True Association "Product" Label "Product"
  Category "Tents" Levels "Line" Label "All Tents"
  Category "Dome" Parent "Tents" Levels "Product" SourceValue "Dome tent"
  Category "Tunnel" Parent "Tents" Levels "Product"
  Category "Bags" Levels "Line"
  Level 3 Code "Summer bag"
Measure "Revenue" Rollup Sum Decimals 2 Association "Revenue"
Measure "Margin" Parent "Figures"
Measure "Figures" IsFolder True
)";

TEST_F(TextModelTest, AFileWrittenByHandGivesItsModel) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error);
    EXPECT_EQ(ApplicationGetName(), "Shop");

    const Ref<Query> sales = QueryGetQueryId("Sales");
    EXPECT_EQ(QuerySourceType(sales), SourceType::DelimitedWithNames);
    EXPECT_EQ(QueryFieldSeparator(sales), ';');
    EXPECT_EQ(QueryColumnCount(sales), 2u);
    EXPECT_EQ(ColumnInputScale(QueryFindColumnByName(sales, "Revenue")), -2);

    const Ref<Dimension> products = DimensionFindByName("Products");
    EXPECT_EQ(UniqueDescription(products->id), "All that the \"shop\" sells");
    EXPECT_EQ(treeOf(RootPrimaryDrill(products->root)), "All Tents(Dome tent Tunnel) Bags(Summer bag)");
    EXPECT_EQ(findInUniqueLevel(level(products, "Product"), "Dome tent"), category(products, "Dome"));
    EXPECT_EQ(ViewGetName(DimensionFindViewByIndex(products, 1)), "Omit Dimension");

    const Ref<Measure> revenue = ApplicationFindMeasureByName("Revenue");
    EXPECT_EQ(MeasureDecimals(revenue), 2);
    EXPECT_TRUE(MeasureIsRegular(revenue));
    EXPECT_EQ(MeasureGetParentId(ApplicationFindMeasureByName("Margin")), ApplicationFindMeasureByName("Figures"));
}

TEST_F(TextModelTest, WhatIsExportedReadsBackToTheSame) {
    write(model.file("shop.mdl"), Shop);
    ASSERT_EQ(ModelFileOpenIL(model.file("shop.mdl")), MessageId::None) << error(session().error);
    const std::string first = exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(exported("again.mdl"), first);
}

TEST_F(TextModelTest, TheShopOfTheExamplesOpens) {
    ASSERT_EQ(ModelFileOpenIL(MIRVANE_SOURCE_DIR "/examples/shop/shop.mdl"), MessageId::None) << error(session().error);
    EXPECT_TRUE(DimensionTime(DimensionFindByName("Dates")));
    const std::string first = exported();
    ASSERT_EQ(ModelFileOpenIL(model.file("exported.mdl")), MessageId::None) << error(session().error) << first;
    EXPECT_EQ(exported("again.mdl"), first);
}

}  // namespace
}  // namespace engine
