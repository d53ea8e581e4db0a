// A file that has changed, lined up with the model's columns; and what uses them.
#include "builder/windows/dialogs/columns/modifycolumns.h"

#include <QLineEdit>

#include "builder/modelaccess/tests/shop.h"
#include "builder/windows/dialogs/columns/columnreference.h"
#include "builder/windows/tests/drags.h"
#include "desktop/lists/tree.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;

// Counts the top rows alone, which is all there is in these two flat lists.
int rowsOf(const Tree& tree) {
    return tree.model()->rowCount();
}

TEST(ModifyColumns, FollowAFileThatHasChanged) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwDataSource sales = builder.model().sources().find("Sales");
    // The column is about to lose its field, and no measure may be left that reads it when the
    // Dimvault is made below.
    builder.model().measures().find("Quantity").remove();
    test::answer("OK");
    test::choose(CheckColumns);  // none differs
    // Taken after the measure is gone, so that it is the state to which Cancel has to lead back.
    const std::string before = builder.text();

    // Quantity is gone, Country has another name, Revenue and Store have changed places, Colour is new.
    std::ofstream(builder.file("sales.csv")) << "Date,Product,Revenue,Store,Land,Colour\n"
                                                "2023-01-05,Lined notebook,12.50,Milan,Italy,red\n"
                                                "2023-01-06,Lined notebook,30.00,Lyon,France,blue\n";
    // Runs the same steps twice. Cancel comes first and has to restore everything, or the run with
    // OK wouldn't find the same differences.
    const auto match = [&](const char* end) {
        test::answer("Yes");
        test::onDialog([=](QWidget& dialog) {
            test::checkWindow(dialog);
            // Match needs a selection in both lists, and there is none yet.
            EXPECT_FALSE(test::find("Match").isEnabled());
            auto& fields = test::find<Tree>("Source");
            auto& columns = test::find<Tree>("Model");
            EXPECT_EQ(rowsOf(fields), 6);
            // Rows count from 1, so this is Land, the fifth field in the new file.
            fields.select(5);
            columns.select(sales.columns().find("Country").id());
            test::press("Match");
            // The column keeps its name Country though it now reads Land, and the selection
            // survives the refresh of the list.
            EXPECT_EQ(columns.current(), sales.columns().find("Country").id());
            // Yes goes on modifying, so this OK doesn't close the dialog. The next answer is for
            // the message that follows Auto Match.
            test::answer("Yes");  // others differ still
            test::press("OK");
            test::answer("OK");
            test::press("Auto Match");
            test::checkWindow(dialog);
            // Date, Product, Revenue, Store and Country remain, Quantity goes and Colour is added.
            EXPECT_EQ(rowsOf(columns), 6);
            // After Cancel the check ends without this message, and an answer prepared for it
            // would be left over.
            if (std::string_view(end) == "OK") test::answer("OK");  // now none differs
            test::press(end);
        });
        test::choose(CheckColumns);
    };
    match("Cancel");
    EXPECT_EQ(builder.text(), before);
    match("OK");
    EXPECT_FALSE(sales.isMismatched());
    EXPECT_TRUE(sales.columns().find("Country"));
    EXPECT_TRUE(sales.columns().find("Colour"));
    EXPECT_FALSE(sales.columns().find("Quantity"));
    builder.document.createCubes();
    // Both rows together make 12.50 + 30.00 = 42.5, and the one for Italy 12.5, so Revenue and
    // Country read their new places.
    EXPECT_EQ(total(builder.file("shop.mdc"), "Revenue"), "42.5");
    EXPECT_EQ(total(builder.file("shop.mdc"), "Revenue", "Stores", "Italy"), "12.5");
}

TEST(ColumnReference, LeadsToWhatUsesAColumn) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwDataSource sales = builder.model().sources().find("Sales");
    const LwColumn revenue = sales.columns().find("Revenue");
    builder.select(SourcesView, revenue);
    test::onDialog([&](QWidget& dialog) {
        test::checkWindow(dialog);
        auto& tree = test::find<Tree>("columns");
        EXPECT_EQ(tree.current(), revenue.id());
        // The dialog has opened the selected column, so the next row down is its first use.
        test::key("Down");
        EXPECT_EQ(utf8(tree.currentIndex().data().toString()), "Measure `Revenue` (Source)");
        test::onDialog([](QWidget&) {
            test::enter("Measure name", "Turnover");
            test::press("OK");
        });
        // Return activates the row and brings up the measure's properties, for which the handler
        // above waits. The new name shows only because the tree is refreshed after them.
        test::key("Return");
        EXPECT_EQ(utf8(tree.currentIndex().data().toString()), "Measure `Turnover` (Source)");
        test::press("Close");
    });
    test::choose(ShowReference);
    EXPECT_TRUE(builder.model().measures().find("Turnover"));
}

}  // namespace
}  // namespace windows
