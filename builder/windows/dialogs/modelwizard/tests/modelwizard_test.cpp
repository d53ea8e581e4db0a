// The way from "New" to a model, as a person goes it.
#include "builder/windows/dialogs/modelwizard/modelwizard.h"

#include <cmath>
#include <fstream>

#include <gmock/gmock.h>
#include <QLineEdit>

#include "builder/modelaccess/testhost/testmodel.h"
#include "builder/modelaccess/tests/shop.h"
#include "builder/windows/tests/builderfixture.h"
#include "desktop/text.h"

namespace windows {
namespace {

using namespace desktop;
using testing::Contains;
using testing::ElementsAre;

constexpr auto TextKind = "Delimited-field text with column titles";

// The sum of a column of a text file, by adding up its texts.
double sumOf(const std::string& path, const std::string& column) {
    std::ifstream rows(path);
    const auto fields = [&](std::string row) {
        std::vector<std::string> all;
        std::istringstream parts(row);
        for (std::string part; std::getline(parts, part, ',');) all.push_back(part);
        return all;
    };
    std::string row;
    std::getline(rows, row);
    const std::vector<std::string> names = fields(row);
    const auto place = std::ranges::find(names, column) - names.begin();
    double sum = 0;
    while (std::getline(rows, row)) sum += std::atof(fields(row).at(static_cast<std::size_t>(place)).c_str());
    return sum;
}

TEST(ModelWizard, LeadsFromNewToAModelWithTheKeyboardAlone) {
    Builder builder;
    test::onDialog([&](QWidget& wizard) {
        test::checkWindow(wizard);
        test::key("Return");
        test::checkWindow(wizard);
        test::type("Camping");
        test::key("Return");
        test::checkWindow(wizard);
        test::key("Tab");
        test::key("Down");  // the first kind of text
        EXPECT_EQ(utf8(test::find<QLineEdit>("Data source name").text()), "<New Flat file>");
        test::key("Return");
        EXPECT_FALSE(test::find("Next").isEnabled());
        test::type(builder.file("sales.csv"));
        EXPECT_EQ(utf8(test::find<QLineEdit>("Field delimiter").text()), ",");
        test::checkWindow(wizard);
        test::key("Return");
        test::checkWindow(wizard);
        test::key("Return");
    });
    test::answer("Yes");  // dates are read as they are written
    test::choose(NewModel);

    const LwModel model = builder.model();
    EXPECT_EQ(model.name(), "Camping");
    const LwDataSource source = model.sources().find("sales");
    ASSERT_TRUE(source);
    EXPECT_EQ(source.columns().count(), 6u);
    EXPECT_GE(model.dimensions().count(), 3u);
    ASSERT_TRUE(model.measures().find("Revenue"));
    test::checkWindow(builder.window);

    Edit<LwCube> cube = model.newCube();
    cube->name = "Camping";
    cube->file = builder.file("camping.mdc");
    cube.update();
    builder.document.createCubes();
    EXPECT_NEAR(std::atof(total(builder.file("camping.mdc"), "Revenue").c_str()),
                sumOf(builder.file("sales.csv"), "Revenue"), 0.005);
}

}  // namespace
}  // namespace windows
