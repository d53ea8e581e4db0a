/*
 * Builds a small cube with known amounts and checks that a custom subset becomes a category in it
 * with the expected members. create() stores the category and the code in the subset, so members()
 * and value() can be asked only afterwards. One table of definitions serves two tests: the first
 * creates them directly, the second sends them through XML into a cube with other ids. That works
 * because a definition names its categories by code, and ids come in with create().
 */
#include "client/cube/customsubset.h"

#include <map>
#include <optional>

#include <gmock/gmock.h>
#include <zlib.h>

#include "dataserver/api/qmds.h"
#include "platform/tests/settingsfolder.h"

namespace cube {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Products: All > Drinks > Tea, Ale, Cola; Food > Bread, Salt. Sales in dollars of Y1 and Y2, a crown is half a dollar.
//
//            Tea  Ale  Cola  Bread  Salt
//   Y1        10    6     4      2     -
//   Y2         1    2     3      4     -
class Shop {
  public:
    // Each build gives its objects other ids. Tea has "hot" as its short name.
    explicit Shop(QmdsId firstId, bool withSalt = true) : first_(firstId) {
        const std::string path = settings_.file("shop.mdc");
        number_ = qmdsCreate(server_.client(), path.c_str(), ("Local;" + path).c_str(), "Shop", nullptr,
                             qmds::CreateSubcube, nullptr, nullptr, nullptr, nullptr);
        addDimension("Products", 0, "All");
        // A parent stands before its children, because addCategory links to the parent at once.
        for (const auto& [parent, child] : {std::pair{"All", "Drinks"},
                                            {"All", "Food"},
                                            {"Drinks", "Tea"},
                                            {"Drinks", "Ale"},
                                            {"Drinks", "Cola"},
                                            {"Food", "Bread"},
                                            {"Food", "Salt"}})
            if (withSalt || child != std::string("Salt")) addCategory("Products", parent, child);
        addText(qmds::ObjectKind::Category, "Tea", qmds::TextKind::Alias, "hot");
        addDimension("Years", qmds::FlagTimeDimension, "Ever");
        for (const char* year : {"Y1", "Y2"}) addCategory("Years", "Ever", year);
        addDimension("Measures", qmds::FlagMeasure, "Totals");
        const QmdsMeasure sales{id("Sales"),
                                qmds::FlagMissing,
                                0,
                                0,
                                static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                                static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                0};
        done(qmdsInsertMeasure(number_, &sales));
        addText(qmds::ObjectKind::Measure, "Sales", qmds::TextKind::Code, "Sales");
        done(qmdsInsertDrill(number_, id("Totals"), id("Sales"), 0));
        addCurrencies();
        // Salt gets no amount, so a search by measure can't find it, not even one without limits.
        const std::pair<const char*, std::pair<int, int>> amounts[] = {
            {"Tea", {10, 1}}, {"Ale", {6, 2}}, {"Cola", {4, 3}}, {"Bread", {2, 4}}};
        for (const auto& [product, ofYears] : amounts)
            for (const auto& [year, amount] : {std::pair{"Y1", ofYears.first}, {"Y2", ofYears.second}}) {
                const QmdsId cell[] = {id(product), id(year), 0};
                const QmdsValue value = QmdsValue::int32(amount);
                done(qmdsInsertData(number_, cell, &value));
            }
        done(qmdsCommit(number_));
        done(qmdsClose(number_));
        cube_.emplace(server_, OpenRequest{.source = path});
    }

    Cube& cube() { return *cube_; }
    // A name gets its id when it is first asked for: with 100 as the first id, Products is 100,
    // All 102 and Drinks 104. The argument is worked out before the insertion, so size() doesn't
    // count the new name. Dimensions, categories, measures and currencies share the map, so their
    // names must differ.
    QmdsId id(const std::string& name) {
        return ids_.try_emplace(name, first_ + 2 * QmdsId(ids_.size())).first->second;
    }

    // The members of a subset that stands in the cube, by name.
    std::vector<std::string> members(const CustomSubset& subset) {
        std::vector<std::string> names;
        for (const Category member : cube_->category(subset.category).allChildren()) names.push_back(member.code());
        return names;
    }
    double value(const CustomSubset& subset, const std::string& year) {
        const QmdsId cell[] = {subset.category, id(year), id("Sales")};
        const std::span<const QmdsId> all(cell);
        return qmds::unpack(cube_->values({all.subspan(0, 1), all.subspan(1, 1), all.subspan(2, 1)})[0]).toDouble();
    }

  private:
    // ASSERT leaves only this function, so after a failure the build goes on, and later steps may
    // report errors that follow from the first.
    void done(QmdsStatus status) {
        char text[512] = "";
        if (status != qmds::StatusOk) qmdsExplain(number_, text, sizeof text);
        ASSERT_EQ(status, qmds::StatusOk) << text;
    }
    void addText(qmds::ObjectKind object, const std::string& name, qmds::TextKind kind, const std::string& text) {
        done(qmdsInsertText(number_, static_cast<std::uint16_t>(object), id(name), static_cast<std::uint16_t>(kind),
                            text.c_str()));
    }
    void addDimension(const std::string& name, std::uint32_t flags, const std::string& root) {
        // The record names the root's id before the root exists; addCategory then inserts it, with
        // an empty parent so that no link is made.
        const QmdsDimension record{id(name), flags, id(root), 0};
        done(qmdsInsertDimension(number_, &record));
        addText(qmds::ObjectKind::Dimension, name, qmds::TextKind::Code, name);
        addCategory(name, "", root);
    }
    void addCategory(const std::string& dimension, const std::string& parent, const std::string& name) {
        const QmdsCategory record{id(name), 0, id(dimension), 0, 0, 0, 0, 0, 0};
        done(qmdsInsertCategory(number_, &record));
        // Code and label are the same, so a search by label can be checked against the codes that
        // members() returns.
        for (const auto kind : {qmds::TextKind::Code, qmds::TextKind::Label})
            addText(qmds::ObjectKind::Category, name, kind, name);
        if (!parent.empty()) done(qmdsInsertDrill(number_, id(parent), id(name), 0));
    }
    void addCurrencies() {
        const QmdsCurrency currencies[] = {{"USA", id("USA"), 0, 0, 2, "Dollar"}, {"NOR", id("NOR"), 0, 0, 2, "Crown"}};
        for (const QmdsCurrency& currency : currencies) done(qmdsInsertCurrency(number_, &currency));
        done(qmdsSetDefaultCurrency(number_, id("USA")));
        for (const char* year : {"Y1", "Y2"}) {
            // Two crowns to the dollar in both years, so ale's 6 in Y1 count as 12.
            const QmdsExchangeRate rate{id(year), id("NOR"), 2};
            done(qmdsInsertExchangeRate(number_, &rate));
        }
    }

    platform::SettingsFolder settings_;
    DataServer server_;
    QmdsId first_;
    std::map<std::string, QmdsId> ids_;
    QmdsConnection number_ = 0;
    std::optional<Cube> cube_;
};

CategoryName product(const char* code) {
    return {"Products", code};
}
SearchPlace below(const char* code, SearchPlace::Scope scope = SearchPlace::Lowest) {
    return {product(code), scope};
}

// Looks at the lowest products and at Y1 alone, so the amounts to compare are tea 10, ale 6, cola
// 4, bread 2 and none for salt.
CustomSubset byMeasure(std::variant<ValueRange, ValueCutoff> condition, const std::string& currency = "") {
    return {.method = CustomSubset::ByMeasure,
            .name = "By sales",
            .dimension = "Products",
            .byMeasure = MeasureSearch{.measure = {"Measures", "Sales"},
                                       .currency = currency,
                                       .decimals = 2,
                                       .condition = std::move(condition),
                                       .place = below("All"),
                                       .elsewhere = {{"Years", "Y1"}}}};
}
CustomSubset byName(std::vector<NameSearch> searches) {
    return {.method = CustomSubset::ByName, .name = "By name", .dimension = "Products", .byName = std::move(searches)};
}

struct Case {
    const char* what;
    CustomSubset subset;
    std::vector<std::string> members;
};

std::vector<Case> casesOfAllMethods() {
    CustomSubset picked{.method = CustomSubset::PickList, .name = "Picked", .dimension = "Products"};
    // The root is picked too but doesn't become a member; the others keep the order in which they
    // were picked.
    picked.included = {product("All"), product("Salt"), product("Ale")};
    // Both limits belong to the range: 4 to 10 finds tea, ale and cola. Then ale is taken out, and
    // Food, which the search didn't find, is put at the end.
    CustomSubset corrected = byMeasure(ValueRange{"4", "10", false, false});
    corrected.excluded = {product("Ale")};
    corrected.included = {product("Food")};
    // Tea is found by its short name hot. Cola has no short name and is found by its ordinary one.
    CustomSubset shortNames = byName({{"o", NameSearch::Contains, below("Drinks", SearchPlace::Children)}});
    shortNames.byShortName = true;
    // Letter case doesn't count: a finds Ale. The two flags of a ValueRange leave an end open, so
    // {5.5, 0.0, false, true} has no upper limit. The limit 4,9 must be read as 4.9; as 49 it
    // would let tea and ale in as well. In crowns the amounts double to 20, 12, 8 and 4, so 10 to
    // 15 holds ale alone, where in dollars it would hold tea.
    return {
        {"picked by hand, without the root", picked, {"Salt", "Ale"}},
        {"a name contains", byName({{"a", NameSearch::Contains, below("Drinks")}}), {"Tea", "Ale", "Cola"}},
        {"two searches",
         byName(
             {{"d", NameSearch::EndsWith, below("All", SearchPlace::AllBelow)}, {"ale", NameSearch::Is, below("All")}}),
         {"Food", "Bread", "Ale"}},
        {"above the lowest",
         byName({{"", NameSearch::BeginsWith, below("All", SearchPlace::AllButLowest)}}),
         {"Drinks", "Food"}},
        {"by short names", shortNames, {"Tea", "Cola"}},
        {"the best two", byMeasure(ValueCutoff{ValueCutoff::Top, 2}), {"Tea", "Ale"}},
        {"the last one", byMeasure(ValueCutoff{ValueCutoff::Bottom, 1}), {"Bread"}},
        {"from", byMeasure(ValueRange{"5.5", "0.0", false, true}), {"Tea", "Ale"}},
        {"up to", byMeasure(ValueRange{"0.0", "4,9", true, false}), {"Cola", "Bread"}},
        {"with a value", byMeasure(ValueRange{}), {"Tea", "Ale", "Cola", "Bread"}},
        {"corrected by hand", corrected, {"Tea", "Cola", "Food"}},
        {"in crowns", byMeasure(ValueRange{"10", "15", false, false}, "NOR"), {"Ale"}},
    };
}

TEST(CustomSubset, StandsInTheCubeLikeACategory) {
    Shop shop(100);
    // The case in crowns must leave the measure's display currency as it found it.
    const DisplayCurrency before = shop.cube().displayCurrency(shop.id("Sales"));
    for (auto& [what, subset, members] : casesOfAllMethods()) {
        subset.create(shop.cube());
        EXPECT_EQ(shop.members(subset), members) << what;
        EXPECT_EQ(shop.cube().category(subset.category).label(), subset.name);
        EXPECT_EQ(shop.cube().category(subset.category).code(), subset.code);
    }
    EXPECT_EQ(shop.cube().displayCurrency(shop.id("Sales")), before);

    CustomSubset subset = byMeasure(ValueCutoff{ValueCutoff::Top, 2});
    subset.create(shop.cube());
    // Tea and ale are the best two of Y1, with 10 and 6. The same members count for Y2, 1 and 2,
    // although bread and cola sold more then.
    EXPECT_EQ(shop.value(subset, "Y1"), 16);
    EXPECT_EQ(shop.value(subset, "Y2"), 3);
    // Changed, it stays the same category.
    const QmdsId category = subset.category;
    subset.byMeasure->condition = ValueCutoff{ValueCutoff::Top, 1};
    subset.create(shop.cube());
    EXPECT_EQ(subset.category, category);
    EXPECT_EQ(shop.value(subset, "Y1"), 10);
}

// Other programs compare it.
TEST(CustomSubset, HasAFingerprint) {
    Shop shop(100);
    const auto id = [&](const char* name) { return std::to_string(shop.id(name)); };
    const auto check = [&](CustomSubset subset, const std::string& definition) {
        subset.create(shop.cube());
        // The checksum runs over the parts of the definition without separators. With ids from 100
        // on, the first text is 1By name1000102a2104201. Ids go in, so a cube with other ids gives
        // another text.
        EXPECT_EQ(subset.fingerprint,
                  crc32_z(0, reinterpret_cast<const unsigned char*>(definition.data()), definition.size()))
            << definition;
    };
    const std::string home = id("Products"), all = id("All");
    check(byName({{"a", NameSearch::EndsWith, below("Drinks")}}),
          "1By name" + home + "0" + all + "a2" + id("Drinks") + "2" + "01");
    // The currency's id follows the measure's; without a currency a 0 stands there. What is
    // excluded comes last.
    CustomSubset searched = byMeasure(ValueRange{"1", "5", false, true}, "NOR");
    searched.excluded = {product("Tea")};
    check(searched, "2By sales" + home + "0" + all + id("Sales") + id("NOR") + "20" + "15" + "01" + all + "2" +
                        id("Y1") + "01" + id("Tea"));
    check(byMeasure(ValueCutoff{ValueCutoff::Bottom, 7}),
          "2By sales" + home + "0" + all + id("Sales") + "0" + "21" + "17" + all + "2" + id("Y1") + "01");
}

TEST(CustomSubset, HoldsInACubeWithOtherIds) {
    pugi::xml_document report;
    {
        Shop shop(100);
        for (auto& [what, subset, members] : casesOfAllMethods()) {
            subset.create(shop.cube());
            subset.write(report);
        }
    }
    // Ids from 5001 in steps of two are odd, those from 100 even, so a product's id carried over
    // from the first shop would match no product here.
    Shop rebuilt(5001);
    const std::vector<Case> expected = casesOfAllMethods();
    std::size_t index = 0;
    for (const pugi::xml_node element : report.children("custom_subset")) {
        CustomSubset subset = CustomSubset::read(element);
        subset.create(rebuilt.cube());
        EXPECT_EQ(rebuilt.members(subset), expected[index].members) << expected[index].what;
        ++index;
    }
    // An empty report would pass the loop, so the count is checked as well.
    EXPECT_EQ(index, expected.size());
}

TEST(CustomSubset, LosesNothingThatOneCubeLacks) {
    Shop shop(100, false);
    CustomSubset picked{.method = CustomSubset::PickList, .name = "Picked", .dimension = "Products"};
    picked.included = {product("Salt"), product("Ale")};
    picked.create(shop.cube());
    EXPECT_THAT(shop.members(picked), ElementsAre("Ale"));
    pugi::xml_document report;
    picked.write(report);
    // Salt is missing in this cube, yet it stays in the definition for a cube that has it.
    EXPECT_EQ(CustomSubset::read(report.first_child()).included, picked.included);

    // Only what a search can't do without keeps a subset out, and that one alone.
    std::vector<CustomSubset> subsets{byName({{"a", NameSearch::Contains, below("Salt")}}),
                                      picked,
                                      {.name = "Empty"},
                                      byMeasure(ValueCutoff{ValueCutoff::Top, 1})};
    // picked has a category from create() above; 0 makes it as new as the others.
    for (CustomSubset& subset : subsets) subset.category = 0;
    // A missing category to search below is fatal, a missing pick isn't. picked and the last
    // subset are created although a failing one stands before each.
    EXPECT_THAT(createAll(subsets, shop.cube()), ElementsAre(HasSubstr("\"Salt\""), HasSubstr("\"Empty\"")));
    EXPECT_THAT(shop.members(subsets[1]), ElementsAre("Ale"));
    EXPECT_THAT(shop.members(subsets[3]), ElementsAre("Tea"));
}

// Its category can be searched like any other.
TEST(CustomSubset, StandsOnAnotherOne) {
    std::vector<CustomSubset> saved;
    {
        Shop shop(100);
        CustomSubset best = byMeasure(ValueCutoff{ValueCutoff::Top, 3});
        best.create(shop.cube());
        // The search goes below the code of best, which is known only after its create(). Of tea,
        // ale and cola, two end with a.
        CustomSubset within = byName({{"a", NameSearch::EndsWith, below(best.code.c_str(), SearchPlace::Children)}});
        within.create(shop.cube());
        EXPECT_THAT(shop.members(within), ElementsAre("Tea", "Cola"));
        saved = {within, best};  // in an order that needs a second look
    }
    Shop rebuilt(200);
    for (CustomSubset& subset : saved) subset.category = 0;
    // The first subset searches below the second, so it can succeed only once that one stands in
    // the new cube under its old code.
    EXPECT_THAT(createAll(saved, rebuilt.cube()), IsEmpty());
    EXPECT_THAT(rebuilt.members(saved[0]), ElementsAre("Tea", "Cola"));
}

TEST(CustomSubset, ReadsWhatOthersWrote) {
    pugi::xml_document report;
    ASSERT_TRUE(report.load_string(R"(
        <custom_subset subset_name="Old" subset_code="x" create_method="1" dim_code="Products">
          <ancestor_path><ancestor_category category_code="Tea" category_dim_code="Products"/></ancestor_path>
          <search_defn><by_name search_for="a" ancestor_code="Drinks" ancestor_dim_code="Products"/></search_defn>
          <search_defn><by_measure parameter_type="1" cutoff="3" measure_code="Sales"/></search_defn>
          <category_list type="0"><category cat_code="Ale" cat_dim_code="Products"/></category_list>
          <category_list type="0"><category cat_code="Bread" cat_dim_code="Products"/></category_list>
          <category_list type="2"><category cat_code="Salt" cat_dim_code="Products"/></category_list>
        </custom_subset>)"));
    // Below Drinks the name search finds tea, ale and cola. Of the two lists of type 0 the first
    // takes ale out and the second adds bread; the list of type 2 doesn't bring salt in.
    CustomSubset subset = CustomSubset::read(report.first_child());
    EXPECT_EQ(std::get<ValueCutoff>(subset.byMeasure->condition).count, 3u);
    EXPECT_THAT(subset.excluded, ElementsAre(product("Ale")));
    Shop shop(100);
    subset.create(shop.cube());
    EXPECT_THAT(shop.members(subset), ElementsAre("Tea", "Cola", "Bread"));
    // The file gave Tea as the ancestor path; after create() it is the one that holds in this
    // cube.
    EXPECT_THAT(subset.drillPath, ElementsAre(product("All")));

    pugi::xml_document empty;
    // A subset without any definition writes no element at all.
    CustomSubset{}.write(empty);
    EXPECT_FALSE(empty.first_child());
}

}  // namespace
}  // namespace cube
