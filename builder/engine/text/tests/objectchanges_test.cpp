// What the host hears of changes: one list for each, with every object once.
#include "builder/engine/model/changenotice.h"
#include "builder/engine/session/changescope.h"

#include <gtest/gtest.h>

#include <map>

#include "builder/engine/build/tests/updates.h"
#include "builder/engine/text/textmodel.h"

namespace engine {
namespace {

class Heard : public Updates {
  protected:
    // What was heard since the last call, such as "Changed Notebooks, Made Lined;" for each list.
    std::string heard() {
        std::string text;
        for (const ObjectChanges& list : build.model.host.changes) {
            if (list.everything()) text += "everything ";
            for (const auto& [id, change] : std::map(list.objects().begin(), list.objects().end())) {
                constexpr const char* Fates[] = {"Changed ", "Moved ", "Made ", "Deleted "};
                const Ref<Object> object = UniqueObject(id);
                const auto category = as<Category>(object);
                if (!text.empty()) text += text.back() == ';' ? " " : ", ";
                text += Fates[static_cast<int>(change.fate)];
                text += category ? CategoryGetLabelOrCode(category) : object ? object->name.str() : "it";
            }
            text += ';';
        }
        build.model.host.changes.clear();
        return text;
    }
};

TEST_F(Heard, OneListForEachChange) {
    const Ref<Measure> revenue = MeasureFindByRpName("Revenue");
    const Ref<Dimension> products = DimensionFindByName("Products");
    makeMeasure("Cost");
    makeMeasure("Stock");
    heard();
    MeasureListMove(revenue, LastPosition);
    EXPECT_EQ(heard(), "Moved Revenue;");
    EXPECT_EQ(ApplicationImportModelBuffer(
                  "DimUpdate \"Products\" CatAdd \"Notebooks\" CatAdd \"Lined\" Parent \"Notebooks\" "
                  "MeasureUpdate \"Cost\" Decimals 2"),
              MessageId::None);
    EXPECT_EQ(heard(), "Changed Products, Changed Cost, Made Notebooks, Made Lined;");
    const Ref<Category> notebooks = category(products, "Notebooks");
    CategorySetLabel(notebooks, "All notebooks");
    EXPECT_EQ(heard(), "Changed All notebooks;");
    EXPECT_EQ(MeasureDelete(revenue), MessageId::None);
    EXPECT_EQ(heard(), "Deleted it, Deleted it;");  // and what bound it to its column
    // What fails is taken back, and was never there.
    EXPECT_NE(allOrNothing([&] { return CategoryDelete(notebooks), MessageId::Cancelled; }), MessageId::None);
    EXPECT_EQ(heard(), "");
}

TEST_F(Heard, OneListForABuild) {
    heard();
    ASSERT_EQ(made(), "");
    EXPECT_EQ(heard(), "Changed Sales, Made Notebooks, Made Lined, Made Paper, Made Letter;");
}

}  // namespace
}  // namespace engine
