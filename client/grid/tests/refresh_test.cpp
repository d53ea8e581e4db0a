// What follows from a change: order, ranks, shares, forecasts, and what values hide.
#include "client/grid/tests/gridfixture.h"

namespace grid {
namespace {

using qmds::Opcode;

// Makes one change at a time to a small report and compares the whole picture, written as text,
// with what has to follow. Edits go through change(), which hands back the outcome so that
// refusals can be tested as well, and settings go through set(). Rows in the text end with a bar,
// and the first one holds the headings of the columns.
class RefreshTest : public GridTest {
  protected:
    template <class Edit>
    Outcome change(Edit&& edit) {
        Change change(report(), UndoText::AddCategory);
        const Outcome outcome = edit(report().edit());
        // Only an edit that was carried out is completed; for other outcomes done() is left out.
        if (outcome == Outcome::Done) change.done();
        return outcome;
    }
    template <class Edit>
    void set(Edit&& edit) {
        Change change(report(), UndoText::AddCategory);
        // Works on a copy and sets it as a whole. If refreshing throws, done() isn't reached and
        // the error goes on to the caller.
        Settings settings = report().settings();
        edit(settings);
        report().set(settings);
        change.done();
    }
    // Sorting names its deciding category by this number, not by the cube's id.
    PoolNumber number(QmdsId id) { return report().pool().number(id); }
    std::string text() { return GridTest::text(report()); }
    static std::vector<QmdsId> ids(std::vector<QmdsId> all) { return all; }
    // Shares with three digits.
    static std::string rounded(const std::string& text) {
        std::string result;
        for (std::size_t i = 0; i < text.size();) {
            // Behind the number that starts at i, or i itself if there is none. The minimum turns
            // npos into the end of the text.
            const std::size_t end = std::min(text.find_first_not_of("0123456789.", i), text.size());
            // Shares below 1 are rounded; years, whole numbers and labels are copied as they are.
            if (text.substr(i, 2) == "0.") {
                char number[32];
                // Three significant digits, not decimals: 6/132 becomes 0.0455, while 0.5 gets no
                // zeros behind it.
                std::snprintf(number, sizeof number, "%.3g", std::stod(text.substr(i, end - i)));
                result += number;
                i = end;
            } else {
                result += text[i++];
            }
        }
        return result;
    }
};

TEST_F(RefreshTest, SortsAndKeepsTotalsInTheirPlace) {
    // Shows Tea and Ale, with Drinks as their total, which must stay last in whatever order.
    ASSERT_EQ(change([](Editor& edit) { return edit.drillDown({AxisId::Rows, 0, 0}); }), Outcome::Done);
    const auto sort = [&](SortSettings settings) {
        return change([&](Editor& edit) { return edit.sort(AxisId::Rows, settings); });
    };
    ASSERT_EQ(sort({.by = SortBy::Label, .order = SortOrder::Ascending}), Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Ale 4 40 44|Tea 2 20 22|Drinks 6 60 66|");
    // The values for 2025 decide, 20 for Tea before 40 for Ale, against the order by label.
    ASSERT_EQ(sort({.by = SortBy::Value, .order = SortOrder::Ascending, .decider = number(salescube::Year2025)}),
              Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Tea 2 20 22|Ale 4 40 44|Drinks 6 60 66|");
    ASSERT_EQ(sort({.by = SortBy::Value,
                    .order = SortOrder::Descending,
                    .decider = number(salescube::Year2025),
                    .repeats = true}),
              Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Ale 4 40 44|Tea 2 20 22|Drinks 6 60 66|");
    // It is automatic, so the members of another owner are sorted, too.
    ASSERT_EQ(change([](Editor& edit) { return edit.drillUp({AxisId::Rows, 0, 0}); }), Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|All products 12 120 132|");
    // Default settings end the sorting.
    ASSERT_EQ(sort({}), Outcome::Done);
    // Tea stands on no column, so there is nothing to take values from.
    EXPECT_EQ(sort({.by = SortBy::Value, .decider = number(salescube::Tea)}), Outcome::NoTarget);
}

TEST_F(RefreshTest, RanksTheRowsByAColumn) {
    ASSERT_EQ(change([](Editor& edit) { return edit.drillDown({AxisId::Rows, 0, 0}); }), Outcome::Done);
    MemberId rank = 0;
    ASSERT_EQ(change([&](Editor& edit) { return edit.rank({AxisId::Columns, 0, 0}, {}, &rank); }), Outcome::Done);
    // The total takes no part in the ranking and shows na.
    EXPECT_EQ(text(), " 2024 Rank(2024) 2025 All years|Ale 4 1 40 44|Tea 2 2 20 22|Drinks 6 na 60 66|");
    // Only the best one: the other row goes, the total stays.
    const Position place = report().axis(AxisId::Columns).next(rank);
    ASSERT_EQ(change([&](Editor& edit) {
                  // Aimed at the ranking's own column, this alters the ranking there is: a second
                  // column doesn't appear.
                  return edit.rank({AxisId::Columns, place, 0}, {.count = 1});
              }),
              Outcome::Done);
    EXPECT_EQ(text(), " 2024 Rank(2024) 2025 All years|Ale 4 1 40 44|Drinks 6 na 60 66|");
    // Tea is gone from between Ale and the total, which now has position 1, and the ranking is the
    // sole reason given for it.
    EXPECT_EQ(report().axis(AxisId::Rows).hiddenAt(1), HideReasons(HideReason::Ranked));
    // Undone and redone, it looks the same.
    const std::string before = text();
    pugi::xml_document undo;
    // The state is written and read back into the same report, so hidden rows and ordinals both
    // have to survive the trip.
    report().writeUndo(undo);
    report().read(undo);
    EXPECT_EQ(text(), before);
}

// In a Reporter report totals and categories of other dimensions can stand among the periods.
TEST_F(RefreshTest, ForecastsFromPeriodsAlone) {
    ASSERT_EQ(change([](Editor& edit) { return edit.forecast(ForecastMethod::Trend, 1); }), Outcome::Done);
    ASSERT_EQ(change([](Editor& edit) { return edit.setMode(Mode::Reporter); }), Outcome::Done);
    // Needs the Reporter mode set just before, as this puts a product among the years.
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.insert({AxisId::Columns, 0, 0},
                                     std::vector<QmdsId>{salescube::Bread, salescube::AllYears}, Insert::After);
              }),
              Outcome::Done);
    // The trend still goes from 6 to 60 and on to 114, 54 more each time. The Bread column and the
    // total of 66 stand between the two years and must not count as periods.
    EXPECT_EQ(text(),
              " 2024 Bread All years 2025 Forecast 1 All years|Drinks 6 0 66 60 114 66|"
              "Bread 6 66 66 60 114 66|All products 12 66 132 120 228 132|");
}

TEST_F(RefreshTest, ForecastsBehindTheLastPeriod) {
    // Two periods ahead: 6 and 60 go on to 114 and 168.
    ASSERT_EQ(change([](Editor& edit) { return edit.forecast(ForecastMethod::Trend, 2); }), Outcome::Done);
    EXPECT_EQ(text(),
              " 2024 2025 Forecast 1 Forecast 2 All years|"
              "Drinks 6 60 114 168 66|Bread 6 60 114 168 66|All products 12 120 228 336 132|");
    // Also where the periods are sorted.
    const auto sort = [&](SortSettings settings) {
        return change([&](Editor& edit) { return edit.sort(AxisId::Columns, settings); });
    };
    ASSERT_EQ(sort({.by = SortBy::Label, .order = SortOrder::Descending}), Outcome::Done);
    // The forecasts stay the same with the years turned round, so they follow time and not the
    // order shown. Taken as shown, 60 and 6 would lead to -48.
    EXPECT_EQ(text(),
              " 2025 2024 Forecast 1 Forecast 2 All years|"
              "Drinks 60 6 114 168 66|Bread 60 6 114 168 66|All products 120 12 228 336 132|");
    ASSERT_EQ(sort({}), Outcome::Done);
    // Replaces the two forecasts by one. Two periods are too few for this method here, so it gives
    // na rather than a number.
    ASSERT_EQ(change([](Editor& edit) { return edit.forecast(ForecastMethod::Autoregression, 1); }), Outcome::Done);
    EXPECT_EQ(text(),
              " 2024 2025 Forecast 1 All years|"
              "Drinks 6 60 na 66|Bread 6 60 na 66|All products 12 120 na 132|");
    // No periods to forecast takes the column away.
    ASSERT_EQ(change([](Editor& edit) { return edit.forecast(ForecastMethod::Trend, 0); }), Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|All products 12 120 132|");
}

TEST_F(RefreshTest, SharesAddUpToTheWhole) {
    // Years replace the products on the rows, and the products then stand on the columns.
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.insert({AxisId::Rows, -1, 0}, ids({salescube::AllYears}), Insert::Replace);
              }),
              Outcome::Done);
    // The measures go to the layers, so that what is on the sheet belongs to a single measure.
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.insert({AxisId::Layers, -1, 0}, ids({salescube::AllMeasures}), Insert::Replace);
              }),
              Outcome::Done);
    EXPECT_EQ(text(), " Drinks Bread All products|2024 6 6 12|2025 60 60 120|All years 66 66 132|");
    // For Drinks in 2024 the value is 6: of the row's 12 that is 0.5, of the column's 66 it is
    // 0.0909 and of the layer's 132 it is 0.0455.
    const struct {
        ValueMode mode;
        const char* text;
    } cases[] = {
        {ValueMode::RowTotal, " Drinks Bread All products|2024 0.5 0.5 1|2025 0.5 0.5 1|All years 0.5 0.5 1|"},
        {ValueMode::ColumnTotal,
         " Drinks Bread All products|2024 0.0909 0.0909 0.0909|2025 0.909 0.909 0.909|All years 1 1 1|"},
        {ValueMode::LayerTotal,
         " Drinks Bread All products|2024 0.0455 0.0455 0.0909|2025 0.455 0.455 0.909|All years 0.5 0.5 1|"},
        // Measures have no total, so the grand total is that of the layer.
        {ValueMode::GrandTotal,
         " Drinks Bread All products|2024 0.0455 0.0455 0.0909|2025 0.455 0.455 0.909|All years 0.5 0.5 1|"},
        // There is one level, so a subtotal is the total.
        {ValueMode::RowSubtotal, " Drinks Bread All products|2024 0.5 0.5 1|2025 0.5 0.5 1|All years 0.5 0.5 1|"},
    };
    for (const auto& [mode, expected] : cases) {
        set([&](Settings& settings) { settings.valueMode = mode; });
        // The modes follow one another without a reset, so each has to start from the values and
        // not from the shares shown before.
        EXPECT_EQ(rounded(text()), expected);
    }
    // The last case asked for RowSubtotal. With one level the setting itself is turned into the
    // total, not just the figures.
    EXPECT_EQ(report().settings().valueMode, ValueMode::RowTotal);
}

// A product that nobody bought, beside the others.
class SuppressionTest : public RefreshTest {
  protected:
    static constexpr QmdsId Cake = 40, Milk = 41;

    // Both products get a category, a place below the total and a name, but just Milk gets data,
    // and for 2025 alone. So Cake is an empty row, and Milk a row with one empty cell.
    void SetUp() override {
        RefreshTest::SetUp();
        alter([](QmdsConnection cube) {
            for (const auto& [id, name] : {std::pair{Cake, "Cake"}, {Milk, "Milk"}}) {
                const QmdsCategory record{id, 0, salescube::Products, 0, 0, 0, 0, 0, 0};
                ASSERT_EQ(qmdsInsertCategory(cube, &record), qmds::StatusOk);
                ASSERT_EQ(qmdsInsertDrill(cube, salescube::AllProducts, id, 0), qmds::StatusOk);
                ASSERT_EQ(qmdsInsertText(cube, static_cast<std::uint16_t>(qmds::ObjectKind::Category), id, 0, name),
                          qmds::StatusOk);
            }
            const QmdsId sold[] = {Milk, salescube::Year2025, 0};
            // Sales of 3 and costs of 1, which bring the total for 2025 from 120 to 123.
            const QmdsValue values[] = {QmdsValue::int32(3), QmdsValue::int32(1)};
            ASSERT_EQ(qmdsInsertData(cube, sold, values), qmds::StatusOk);
        });
    }
};

TEST_F(SuppressionTest, HidesWhatHasNoValuesAndNothingElse) {
    const std::string all = text();
    // Without suppression, missing values show as 0 in this cube.
    EXPECT_EQ(all, " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|Cake 0 0 0|Milk 0 3 3|All products 12 123 135|");
    set([](Settings& settings) { settings.suppress = Directions::Both; });
    // Cake goes, but Milk keeps its 0 for 2024, because one value is enough to hold a row.
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|Milk 0 3 3|All products 12 123 135|");
    // Combinations go on their own: nobody bought milk in 2024.
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.insert({AxisId::Rows, 0, 0}, ids({salescube::AllYears}), Insert::InsideAll);
              }),
              Outcome::Refused);  // the years are all that stands on the columns
    // With measures on the columns instead, the years are free to go inside the products.
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.insert({AxisId::Columns, 0, 0}, ids({salescube::AllMeasures}), Insert::Replace);
              }),
              Outcome::Done);
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.insert({AxisId::Rows, 0, 0}, ids({salescube::AllYears}), Insert::InsideAll);
              }),
              Outcome::Done);
    // Milk loses its row for 2024 alone, and Cake goes with its years and total. An empty label
    // stands where the product is the same as above.
    EXPECT_EQ(text(),
              "  Sales Costs|Drinks 2024 6 3| 2025 60 30| All years 66 33|Bread 2024 6 3| 2025 60 30| All years 66 33|"
              "Milk 2025 3 1| All years 3 1|All products 2024 12 6| 2025 123 61| All years 135 67|");
    set([](Settings& settings) { settings.suppress = Directions::None; });
    // Once nothing is suppressed, the axis is back on its actual list.
    EXPECT_EQ(report().axis(AxisId::Rows).currentList(), ListKind::Actual);
}

// Whenever that is.
TEST_F(SuppressionTest, LeavesThePictureToWhoPressesEscape) {
    // An automatic sorting, so that each refresh has more to do, and thus more places to be
    // interrupted at.
    ASSERT_EQ(change([](Editor& edit) {
                  return edit.sort(AxisId::Rows, {.by = SortBy::Label, .order = SortOrder::Ascending, .repeats = true});
              }),
              Outcome::Done);
    const std::string all = text();
    const auto suppress = [&] {
        set([](Settings& settings) {
            settings.suppress = Directions::Both;
            settings.shares = Directions::Rows;
        });
    };
    // Raises the host's patience by one until the change gets through, so the interruption comes a
    // little later in each round.
    int patience = 0;
    for (bool isDone = false; !isDone; ++patience) {
        host.patience = patience;
        try {
            suppress();
            isDone = true;
        } catch (const cube::CubeError&) {
            // Lifts the limit, or reading the text for the comparison could be interrupted, too.
            host.patience = -1;
            // Picture and settings must both be as before; a setting left behind would not match
            // what is shown.
            ASSERT_EQ(text(), all);
            ASSERT_EQ(report().settings().suppress, Directions::None);
            // One restoration for each interrupted round: patience starts at 0, so this is the
            // round's number counted from 1.
            ASSERT_EQ(host.restored, patience + 1);
        }
    }
    // The loop counts once more after the round that succeeds, so this asks for at least two
    // interrupted ones. Otherwise the test would have shown little.
    EXPECT_GT(patience, 2);
    // The change that got through did have an effect, so the comparisons above weren't between
    // equal pictures by chance.
    EXPECT_NE(text(), all);
}

TEST_F(SuppressionTest, ForecastsNothingFromAHistoryWithGaps) {
    alter([](QmdsConnection cube) {
        const auto sum = static_cast<std::uint16_t>(qmds::RollupKind::Sum);
        const auto likeMeasure = static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure);
        // With this flag missing sales show as na instead of 0, which makes a gap in the history
        // visible.
        const QmdsMeasure sales{salescube::Sales, qmds::FlagMissing, 0, 0, sum, likeMeasure, 0};
        ASSERT_EQ(qmdsUpdateMeasure(cube, &sales), qmds::StatusOk);
    });
    ASSERT_EQ(change([](Editor& edit) { return edit.forecast(ForecastMethod::Trend, 1); }), Outcome::Done);
    // Milk has 3 for 2025 but nothing for 2024, and a trend from that is na. The total has both
    // years, 12 and 123, and goes on to 234.
    EXPECT_EQ(text(),
              " 2024 2025 Forecast 1 All years|Drinks 6 60 114 66|Bread 6 60 114 66|Cake na na na na|"
              "Milk na 3 na 3|All products 12 123 234 135|");
}

TEST_F(SuppressionTest, GathersWhatIsNotNeededForMostOfTheSum) {
    // Made before the change, to see that it follows when the new member gets selected.
    Selection selection(report());
    ASSERT_EQ(change([](Editor& edit) { return edit.setOther(AxisId::Rows, {.select = true}); }), Outcome::Done);
    set([](Settings& settings) { settings.shares = Directions::Rows; });
    EXPECT_TRUE(selection.has(Place{AxisId::Rows, 2, 0}));
    // Drinks and bread make more than 80 percent.
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|Other 0 3 3|All products 12 123 135|");
    Selection all(report());
    all.selectAll(AxisId::Rows);
    // Four rows, so Other at position 2 is selected along with the products and the total.
    for (Position row = 0; row < 4; ++row) EXPECT_TRUE(all.has(Place{AxisId::Rows, row, 0})) << row;
    const MemberRef other{AxisId::Rows, report().axis(AxisId::Rows).at(2, 0)};
    EXPECT_EQ(report().axis(AxisId::Rows).kind(other.member), MemberKind::Other);
    // It is sized and hidden like a member.
    ASSERT_EQ(change([&](Editor& edit) { return edit.setExtent({&other, 1}, 60); }), Outcome::Done);
    // Taken after sizing and before hiding, so reading it back must restore the row together with
    // its extent.
    pugi::xml_document before;
    report().writeUndo(before);
    ASSERT_EQ(change([&](Editor& edit) { return edit.hide({&other, 1}); }), Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Bread 6 60 66|All products 12 123 135|");
    EXPECT_TRUE(report().axis(AxisId::Rows).hasHidden());
    report().read(before);
    // Just one position differs from the ordinary, which shows that the extent went to Other and
    // not to its neighbours.
    const std::vector<SpecialPosition> sized = report().axis(AxisId::Rows).special({0, 3});
    ASSERT_EQ(sized.size(), 1u);
    EXPECT_EQ(sized[0].position, 2);
    EXPECT_EQ(sized[0].extent, 60);
    // It moves with the members that it stands for, and goes with them.
    ASSERT_EQ(change([&](Editor& edit) {
                  const MemberRef bread{AxisId::Rows, report().axis(AxisId::Rows).at(1, 0)};
                  return edit.hide({&bread, 1});
              }),
              Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Drinks 6 60 66|Other 0 3 3|All products 12 123 135|");
    ASSERT_EQ(change([](Editor& edit) { return edit.drillDown({AxisId::Rows, 0, 0}); }), Outcome::Done);
    EXPECT_EQ(text(), " 2024 2025 All years|Tea 2 20 22|Ale 4 40 44|Drinks 6 60 66|");
}

}  // namespace
}  // namespace grid
