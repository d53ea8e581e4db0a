/*
 * Drives the table dialog by keys and buttons, then imports its list and checks the model's
 * sources.
 */
#include "builder/windows/dialogs/tableimport/tableimport.h"

#include <fstream>

#include "builder/windows/tests/builderfixture.h"

namespace windows {
namespace {

using namespace desktop;

TEST(TableImport, MakesSourcesOfChosenTables) {
    Builder builder;
    ASSERT_TRUE(builder.openShop());
    const LwModel model = builder.model();
    // Under this name the model has the first table already, so the dialog starts with it chosen.
    model.sources().find("Sales").rename("Shop_dbo_Orders");
    const std::vector<ImportTable> tables{{"dbo", "Orders", {"Date", "Product"}}, {"dbo", "Stock", {"Product"}}};
    test::onDialog([](QWidget& dialog) {
        test::find("tables").setFocus();
        test::checkWindow(dialog);
        // The two presses leave nothing chosen, whatever the start was. The keys then walk to the
        // second table and tick it.
        test::press("Select All");
        test::press("Deselect All");
        test::key("Down");
        test::key("Down");
        test::key("Space");
        test::press("OK");
    });
    TableImportDialog dialog(model, "Shop", tables, &builder.window);
    ASSERT_TRUE(dialog.run());
    EXPECT_FALSE(dialog.tables[0].chosen);
    ASSERT_TRUE(dialog.tables[1].chosen);
    importTables(model, "Shop", builder.file("products.csv"), dialog.tables);
    EXPECT_TRUE(model.sources().find("Shop_dbo_Stock"));
    EXPECT_TRUE(model.sources().find("Shop_dbo_Orders"));  // what isn't chosen any more stays
    // Nothing is chosen in `tables` itself; the mark comes from the constructor's search in the
    // model.
    EXPECT_TRUE(TableImportDialog(model, "Shop", tables, nullptr).tables[0].chosen);
}

}  // namespace
}  // namespace windows
