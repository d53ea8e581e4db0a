// Calculations in the model's store, and the calculated columns of a query.
#include <gtest/gtest.h>

#include "builder/engine/expr/calculatedcolumns.h"
#include "builder/engine/expr/tests/typed.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/language/outcome.h"

namespace engine {
namespace {

class ExpressionRecords : public testing::Test {
  protected:
    static Ref<Object> measure(std::string_view name) { return MeasureFindByRpName(name); }
    // Shares its name with the namespace, which works because only namespaces and types are looked
    // up before "::". Words in the text are resolved as names of measures, so these must exist
    // beforehand.
    static Ref<Calculation> typed(std::string_view text) { return typed::calculation(text, measure); }
    static std::string print(Ref<Calculation> calculation, PrintMode mode = PrintMode::Plain) {
        return CalculationGetExpressionText(calculation, ObjectType::Measure, {.mode = mode});
    }
    TestModel model;
};

TEST_F(ExpressionRecords, ASavedCalculationPrintsTheSame) {
    makeMeasure("Revenue");
    makeMeasure("The \"best\"");
    // Written just as the printer does it, with a blank behind every token, the last one included,
    // and with doubled quotes inside the name. Otherwise the comparisons below would fail on form
    // alone.
    constexpr std::string_view Text = "if ( \"Revenue\" > 1.5 ) then ( \"The \"\"best\"\"\" ) else ( NULL ) ";
    const std::string id = std::to_string(measure("Revenue")->id);
    MeasureSettings settings;
    settings.calculation = typed(Text);
    EXPECT_EQ(CalculationCheck(settings.calculation, ObjectType::Measure), ValueKind::Number);
    EXPECT_EQ(print(settings.calculation), Text);
    // The 15 characters are those of the expected start without the id: 14 up to and including the
    // @, and the closing quote.
    EXPECT_EQ(print(settings.calculation, PrintMode::WithIds).substr(0, 15 + id.size()), "if ( \"Revenue@" + id + "\"");
    makeMeasure("Rate", "", settings);
    const std::string file = model.file("rates.lmi");
    ASSERT_EQ(SaveDocument(file), MessageId::None);
    // Closed before it is opened again, so that the text can only come from the file. The measure
    // is then looked up anew by its name.
    CloseModelIL();
    ASSERT_EQ(ModelFileOpenIL(file), MessageId::None);
    EXPECT_EQ(print(MeasureExpVal(MeasureFindByRpName("Rate"))), Text);
}

TEST_F(ExpressionRecords, CalculationsStandInEachOther) {
    makeMeasure("Revenue");
    const Ref<Calculation> inner = typed("Revenue + 1"), outer = typed("2");
    // An empty token asks for the first one, here the "2", which gives way to a reference to the
    // inner calculation. Printing shows what stands behind the reference, in parentheses.
    CalculationReplace(outer, CalculationNextToken(outer, {}),
                       ExpTokCreate(TokenCode::Item, ValueKind::Null, ItmRefCreate(0, inner)));
    EXPECT_EQ(print(outer), "( \"Revenue\" + 1 ) ");
    EXPECT_TRUE(refersTo(outer, measure("Revenue")));

    // Two ways to copy: CalcClone gives a calculation equal to the outer one, while ExprDeepClone
    // puts the inner tokens in place of the reference, equal to the same text typed with
    // parentheses.
    const Ref<Calculation> copy = CalcClone(outer), flat = CalcCreate();
    edit(flat).expression = ExprDeepClone(outer->expression);
    EXPECT_TRUE(sameCalculation(copy, outer));
    EXPECT_TRUE(sameCalculation(flat, typed("( Revenue + 1 )")));
    // The copy must not depend on the tokens of its original, so it is printed after that is
    // removed.
    CalcRemove(outer);
    EXPECT_EQ(print(copy), print(flat));
}

TEST_F(ExpressionRecords, MissingObjectsMakeACalculationWrong) {
    const Ref<Measure> revenue = makeMeasure("Revenue");
    const Ref<Calculation> calculation = typed("Revenue * 2");
    // Deleting a measure succeeds although a calculation uses it. The calculation stays, and the
    // next check gives Null and marks the token that named the measure.
    EXPECT_EQ(MeasureDelete(revenue), MessageId::None);
    EXPECT_EQ(CalculationCheck(calculation, ObjectType::Measure), ValueKind::Null);
    EXPECT_TRUE(TokenExpected(CalculationNextToken(calculation, {})) & KindError);
}

TEST_F(ExpressionRecords, TokensAreFoundByTheirPlace) {
    const Ref<Calculation> calculation = typed("1 + 2");
    CalculationCheck(calculation, ObjectType::Measure);
    // The plus begins at 1, straight behind the one character of the first number, and position 2
    // is its end. What is expected there is what may follow it, such as a literal.
    const TokenAt plus = CalculationFindTokenByPos(calculation, 2);
    EXPECT_EQ(plus.token->code, TokenCode::Plus);
    EXPECT_EQ(plus.begin, 1);
    EXPECT_TRUE(plus.expected & ExpectLiteral);
    // In front of everything there is no token, but the answer still tells what an expression may
    // begin with.
    const TokenAt start = CalculationFindTokenByPos(calculation, 0);
    EXPECT_FALSE(start.token);
    EXPECT_TRUE(start.expected & ExpectFunction);
}

TEST_F(ExpressionRecords, TellWhatCubesCantComputeAndHowValuesAreShown) {
    // Gives the word of the first token that cubes can't compute, or an empty text if they can
    // compute all of them.
    const auto unknown = [](std::string_view text) {
        const Ref<ExpressionToken> token = firstUnknownToCubes(typed(text));
        return token ? calc::textOf(token->code, true) : "";
    };
    EXPECT_EQ(unknown("if ( isnull ( 1 ) or 1 <> 2 ) then ( max ( 1 , 2 ) ) else ( NULL )"), "");
    EXPECT_EQ(unknown("1 + sqrt ( 2 )"), "sqrt");
    EXPECT_EQ(CalculationGetDefaultFormat(typed("1 + 2")), "1111");
    EXPECT_EQ(CalculationGetDefaultFormat(typed("share ( 1 , 2 )")), "11110%~2");
}

// ---- Calculated columns

class CalculatedColumns : public testing::Test {
  protected:
    Ref<Column> column(std::string_view name) const { return QueryFindColumnByName(query, name); }
    // The column is linked and its settings are accepted before the expression is set, so it can
    // be found by name from then on.
    Ref<Column> addCalculated(const char* name, std::string_view text,
                              DataClass dataClass = DataClass::Quantity) const {
        const Ref<Column> added = ColumnCreate(0, query, name, ColumnOrigin::Calculated);
        ColumnListLink(added);
        ColumnSettings settings = columnSettings(added);
        settings.name = name;
        settings.dataClass = dataClass;
        EXPECT_EQ(ColumnOk(added, settings), MessageId::None);
        setExpression(added, text);
        return added;
    }
    // Names are looked up among the query's columns at once, so a column must exist before an
    // expression uses it.
    void setExpression(Ref<Column> to, std::string_view text) const {
        ColumnSetExpVal(to, typed::calculation(text, [this](std::string_view used) { return column(used); }), true);
    }

    TestModel model;
    Ref<Query> query = makeQuery("Sales", {"Price", "Product"});
};

TEST_F(CalculatedColumns, AreCompiledWithTheColumnsThatTheyUse) {
    // Starts with "0" because Net doesn't exist yet; the real expression follows below.
    const Ref<Column> gross = addCalculated("Gross", "0");
    const Ref<Column> net = addCalculated("Net", "Price / 1.25", DataClass::Default);
    const Ref<Column> label =
        addCalculated("Label", "left ( Product , 3 ) + number-to-string ( Price )", DataClass::Description);
    setExpression(gross, "Net + Price");
    calc::ColumnSet set(20040305);
    ColumnsOfSet columns;
    ASSERT_EQ(columnSetOf(query, set, columns), MessageId::None);
    // Only columns from the source are inputs, and Price is listed once although all three
    // calculations use it.
    EXPECT_EQ(columns.inputs, (std::vector{column("Price"), column("Product")}));
    EXPECT_EQ(set.inputs()[1], calc::ValueType::Text);  // its class doesn't tell, but the calculation needs a text
    // Gross stays first although it needs Net: the list follows the order in which the columns
    // were added, not the one in which they depend on each other.
    EXPECT_EQ(columns.calculated, (std::vector{gross, net, label}));
}

TEST_F(CalculatedColumns, ThatCantBeCalculatedAreNamed) {
    // The message alone isn't enough: it must also name the column First.
    const auto refused = [this] {
        calc::ColumnSet set(20040305);
        ColumnsOfSet columns;
        const Outcome error = columnSetOf(query, set, columns);
        return error == MessageId::ColumnNotCalculable && error.text().find("First") != std::string::npos;
    };
    const Ref<Column> first = addCalculated("First", "Price + )");
    EXPECT_TRUE(refused());
    addCalculated("Second", "First");
    // Closes a circle, First by Second and Second by First. It takes two steps, since Second could
    // only be typed once First was there.
    setExpression(first, "Second * 2");
    EXPECT_TRUE(refused());
    // With the circle broken, Second can be calculated again without being changed itself.
    setExpression(first, "Price");
    EXPECT_FALSE(refused());
}

}  // namespace
}  // namespace engine
