// Calculations as the editor takes them, in a cube that is built with them.
#include "builder/expression/modellanguage.h"
#include "builder/modelaccess/tests/shop.h"

namespace expressions {
namespace {

using namespace modelaccess;

// What was accepted in the window, as its callers store it.
template <class T>
T store(Edit<T> edit, const char* text) {
    // The text is verified before it goes into the copy, so a refused calculation is reported with
    // its text. EXPECT doesn't end the test, and the text is then stored all the same.
    ModelLanguage language{LwExpression(edit)};
    EXPECT_NO_THROW(language.verify(text)) << text;
    edit->expression = text;
    return edit.update();
}

TEST(Figures, AreThoseThatWereWritten) {
    Sales shop;
    Edit<LwColumn> column = shop.model.sources()[0].newColumn();
    column->name = "Net";
    column->dataClass = DataClass::Quantity;
    column->origin = ColumnOrigin::Calculated;
    store(column, "floor ( \"Revenue\" / 2 ) + 1");
    shop.measure("Net", MeasureStorage::Float64);
    for (const auto& [name, text] :
         {std::pair("Half", "\"Revenue\" / 2"), std::pair("Large", "if ( \"Revenue\" > 15 ) then ( 1 ) else ( 0 )")}) {
        Edit<LwMeasure> measure = shop.model.newMeasure();
        measure->name = name;
        store(measure, text);
    }
    // The text of Ratio below names two categories, so they are generated before it is verified.
    generateCategories(shop.model);
    const LwDimension products = shop.model.dimensions()[0];
    store(Edit<LwCalcDef>(products.addCalculation("Ratio")), "\"Lined\" / \"Sketchbook\"");
    buildCubes(shop.model);

    const std::string path = shop.sales.file();
    EXPECT_EQ(total(path, "Half"), "21");
    EXPECT_EQ(total(path, "Large"), "1");
    EXPECT_EQ(total(path, "Large", "Stores", "Dallas"), "0");
    // Worked out from the total of 42 it would be floor ( 21 ) + 1 = 22, so 24 shows that the
    // column is calculated row by row and summed afterwards.
    EXPECT_EQ(total(path, "Net"), "24");  // 10, 20, 5 and 7 give 6, 11, 3 and 4
    std::string ratio;
    // The test doesn't choose the code of the calculated category, so it is looked up among the
    // children by its flag.
    for (const LwCategory& category : products.findCategory("Notebooks").children())
        if (category.isCalculated()) ratio = Edit<LwCategory>(category)->code;
    EXPECT_EQ(total(path, "Revenue", "Products", ratio.c_str()), "0.85");
}

}  // namespace
}  // namespace expressions
