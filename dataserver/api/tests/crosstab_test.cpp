// Filter queries and drill-through: what the API works out itself for most drivers.
#include "dataserver/api/drillthrough.h"
#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"
#include "dataserver/util/opcodes.h"
#include "platform/stream/stream.h"

using namespace qmds;
using namespace salescube;

namespace {

using Bytes = std::vector<std::uint8_t>;

// The opcode and then the id's own bytes, in the byte order of the machine. A program is read back
// in the same process, so no conversion is needed.
Bytes domain(QmdsId id) {
    Bytes bytes{static_cast<std::uint8_t>(Opcode::Domain)};
    bytes.insert(bytes.end(), reinterpret_cast<const std::uint8_t*>(&id),
                 reinterpret_cast<const std::uint8_t*>(&id + 1));
    return bytes;
}

// The opcode is followed by a whole QmdsValue as it lies in memory, not by a bare double.
Bytes push(double number) {
    Bytes bytes{static_cast<std::uint8_t>(Opcode::PushNumber)};
    const auto value = QmdsValue::float64(number);
    const auto* first = reinterpret_cast<const std::uint8_t*>(&value);
    bytes.insert(bytes.end(), first, first + sizeof value);
    return bytes;
}

// Joins parts of a program. Operands come before their operator, so a comparison is written as
// value, number, operator.
Bytes operator+(Bytes left, const Bytes& right) {
    left.insert(left.end(), right.begin(), right.end());
    return left;
}
Bytes op(Opcode opcode) {
    return {static_cast<std::uint8_t>(opcode)};
}

// Collects the members of one axis and a single program that holds the parts of all of them, one
// after the other.
struct Axis {
    std::vector<QmdsFilterAxisMember> members;
    Bytes program;

    // An empty part: the member stays.
    void add(QmdsId member, const Bytes& part) {
        // The start of a part is the program's size before the part is added. The first member has
        // 0, and the second begins right behind the first part. For an empty part -1 is stored,
        // since 0 would point to another member's part.
        members.push_back({member, part.empty() ? -1 : static_cast<std::int32_t>(program.size())});
        program = program + part;
    }
    // The result only points into the two vectors. The Axis has to outlive it, and nothing may be
    // added in between, because that could move the data.
    QmdsFilterAxis axis() const {
        return {static_cast<std::uint32_t>(members.size()), 0, static_cast<std::uint32_t>(program.size()),
                members.data(), program.data()};
    }
};

class CrosstabTest : public ApiTest {
  protected:
    void SetUp() override {
        start();
        path = settings.file("sales.mdc");
        build(client, path);
        // The cube is built and closed first, then opened again for changes. Connection 1 is
        // expected, and the calls below and in change() rely on that number.
        ASSERT_EQ(qmdsAlter(client, path.c_str(), nullptr, CreateSubcube, nullptr, nullptr, nullptr, nullptr, nullptr,
                            nullptr),
                  1);
        const QmdsCategory cake{Cake, 0, Products, 0, 0, 0, 0, 0, 0};
        EXPECT_EQ(qmdsInsertCategory(1, &cake), StatusOk);
        EXPECT_EQ(qmdsInsertDrill(1, AllProducts, Cake, 0), StatusOk);
        // Called while the cube is still open for changes, so a derived test can add to it before
        // the close stores everything.
        change();
        EXPECT_EQ(qmdsClose(1), StatusOk);
        // Opened anew, so the tests read the cube as it was stored.
        cube = open(path);
        ASSERT_EQ(cube, 1) << explain(0);
    }
    virtual void change() {}

    static constexpr QmdsId Cake = 40;  // nobody bought any
    std::string path;
    QmdsConnection cube = 0;
};

TEST_F(CrosstabTest, MarksRowsAndColumnsThatMayGo) {
    Axis rows, columns;
    for (const QmdsId id : {Tea, Ale, Bread}) rows.add(id, domain(id));
    // The category without sales must come out as empty, and as not needed either.
    rows.add(Cake, domain(Cake));
    // Has no program of its own and so can't be dropped, whatever its cells hold.
    rows.add(AllProducts, {});
    columns.add(Year2024, domain(Year2024));
    // An expression of its own: twice the sales of 2025.
    columns.add(Year2025, domain(Year2025) + op(Opcode::Query) + push(2) + op(Opcode::Multiply));
    // Condition 3: the value lies between 0 and 4.
    const auto filter = op(Opcode::UseCurrentValue) + push(0) + op(Opcode::GreaterOrEqual) +
                        op(Opcode::UseCurrentValue) + push(4) + op(Opcode::LessOrEqual) + op(Opcode::And) +
                        op(Opcode::Condition) + Bytes{3};
    // Condition 5: not needed for 60 percent of the sum.
    platform::StreamWriter parameters(22, 1);
    // Token 11 is switched off explicitly here, not just left out.
    for (const auto& [token, flag] : {std::pair{10u, true}, {11u, false}}) {
        parameters.putToken(token);
        parameters.putBool(flag);
    }
    // The 5 is the number of the condition, which comes back as bit 5, or 32, in the masks. In the
    // same way condition 3 comes back as 8, and empty is bit 0.
    parameters.putToken(12);
    parameters.putUnsigned(5);
    parameters.putUnsigned(2);
    parameters.putToken(13);
    parameters.putUnsigned(145);
    parameters.putUnsigned(60);
    parameters.putToken(14);
    parameters.close();

    // Made only after all members have been added, because they point into the axes.
    const auto rowAxis = rows.axis(), columnAxis = columns.axis();
    // Lists of ids end with 0, here and in the other calls.
    const QmdsId context[] = {Sales, 0};
    QmdsFilterResult result;
    ASSERT_EQ(qmdsFilterQuery(cube, filter.data(), static_cast<std::uint32_t>(filter.size()), parameters.bytes().data(),
                              context, nullptr, 0, &rowAxis, &columnAxis, nullptr, &result),
              StatusOk)
        << explain(cube);
    // All five rows and both columns come back. The query only marks what may go and drops nothing
    // itself.
    ASSERT_EQ(result.rowCount, 5u);
    ASSERT_EQ(result.columnCount, 2u);
    const auto number = [](const QmdsValue& value) { return unpack(value).toDouble(); };
    EXPECT_EQ(number(result.rows[1].cells[0]), 4);
    // Already the doubled value, so ale sold 40 in 2025.
    EXPECT_EQ(number(result.rows[1].cells[1]), 80);
    // The same cells can be reached by column: column 1, row 2 is bread in 2025, twice 60.
    EXPECT_EQ(number(result.columns[1].cells[2]), 120);

    constexpr std::uint32_t empty = 1, small = 8, surplus = 32;
    // Sums: tea 42, ale 84, bread 126 of 252; 60 percent need bread and ale.
    EXPECT_EQ(result.rows[0].mask & (empty | small | surplus), surplus);
    // Ale is needed: bread alone has 126, and 60 percent of 252 is 151.2. With ale it is 210, and
    // tea is left over. Ale's 4 in 2024 fits condition 3, but its 80 does not, so the row is not
    // marked as small.
    EXPECT_EQ(result.rows[1].mask & (empty | small | surplus), 0u);
    EXPECT_EQ(result.rows[2].mask & (empty | small | surplus), 0u);
    EXPECT_EQ(result.rows[3].mask & (empty | small | surplus), empty | surplus);
    EXPECT_EQ(result.rows[4].mask, 0u);
    // The second column has at least 80 and 120, which is more than 151.2, so the first is not
    // needed.
    EXPECT_EQ(result.columns[0].mask & (empty | small | surplus), surplus);
    EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 4, &result), StatusOk);
    // The result is cleared as well as freed, so no pointer to the old rows stays behind.
    EXPECT_EQ(result.rows, nullptr);

    // Cells are counted row by row. With two columns, 3 is row 1, column 1 (ale in 2025) and 4 is
    // row 2, column 0 (bread in 2024). Five rows make numbers 0 to 9, so 10 is the first one
    // beyond.
    const std::uint32_t cells[] = {3, 4}, beyond[] = {10};
    QmdsValue values[2];
    EXPECT_EQ(qmdsFilterDataQuery(cube, nullptr, 2, cells, 0, 0, values), StatusOk);
    EXPECT_EQ(number(values[0]), 80);
    EXPECT_EQ(number(values[1]), 6);
    EXPECT_EQ(qmdsFilterDataQuery(cube, nullptr, 1, beyond, 0, 0, values), StatusFailed);
    EXPECT_EQ(qmdsDeleteFQCache(cube), StatusOk);
    // The cells come from what the last filter query kept, so nothing can be asked once that is
    // deleted.
    EXPECT_EQ(qmdsFilterDataQuery(cube, nullptr, 1, cells, 0, 0, values), StatusFailed);

    // Five rows by two columns are 10 cells, one more than allowed. The setting works on a server
    // that is already running.
    setting("Quellmark DataServer", "MaxCrosstabZC_Cells", "9");
    EXPECT_EQ(qmdsFilterQuery(cube, nullptr, 0, nullptr, context, nullptr, 0, &rowAxis, &columnAxis, nullptr, &result),
              StatusNotSupported);
}

TEST_F(CrosstabTest, PassesOverMarksInParameters) {
    Axis rows;
    rows.add(Tea, domain(Tea));
    const auto axis = rows.axis();
    const std::uint8_t parameters[] = {0, 0, 0, 14, 200, 22, 210, 1, 224, 10, 202, 1, 224, 201};
    QmdsFilterResult result;
    // One axis serves as rows and columns, as only the reading of the parameters matters here.
    EXPECT_EQ(qmdsFilterQuery(cube, nullptr, 0, parameters, nullptr, nullptr, 0, &axis, &axis, nullptr, &result),
              StatusOk);
    qmdsDestroyAllocatedObject(cube, 4, &result);
}

// The same masks as with cells, whatever counts as empty.
TEST_F(CrosstabTest, GivesMasksWithoutKeepingCells) {
    // Builds the last but one argument of qmdsFilterQuery. The bytes are copied out, because the
    // writer ends with the function.
    const auto options = [](std::initializer_list<std::pair<unsigned, bool>> items) {
        platform::StreamWriter message(25, 1);
        for (const auto& [token, flag] : items) {
            message.putToken(token);
            message.putBool(flag);
        }
        message.close();
        return Bytes(message.bytes().begin(), message.bytes().end());
    };
    // The two numbers are the masks expected for the rows of cake and of bread, in this order.
    // With options 3 and 5 switched off, not even the cells without a sale count as empty.
    const struct {
        Bytes options;
        std::uint32_t cake, mocha;
    } cases[] = {{options({{1, true}}), 1, 0},
                 {options({{1, true}, {2, true}}), 1, 1},  // a division by zero counts, too
                 {options({{1, true}, {3, false}, {5, false}}), 0, 0}};
    // Cake was never sold, and dividing by what was sold of it fails.
    Axis rows, columns;
    rows.add(Tea, domain(Tea));
    rows.add(Cake, domain(Cake));
    // Divides 1 by the sales of cake. Those are null, and NullsAreZero makes them 0, so the
    // division fails in the row itself.
    rows.add(Bread, push(1) + domain(Cake) + op(Opcode::Query) + op(Opcode::NullsAreZero) + op(Opcode::Divide));
    columns.add(Year2024, domain(Year2024));
    const auto rowAxis = rows.axis(), columnAxis = columns.axis();
    const QmdsId context[] = {Sales, 0};
    for (const auto& each : cases) {
        QmdsFilterResult result;
        ASSERT_EQ(qmdsFilterQuery(cube, nullptr, 0, nullptr, context, nullptr, 0, &rowAxis, &columnAxis,
                                  each.options.data(), &result),
                  StatusOk)
            << explain(cube);
        EXPECT_EQ(result.rows[0].mask, 0u);
        // The point of the options: the masks are there, but no cells have been kept for the row.
        EXPECT_EQ(result.rows[0].cells, nullptr);
        EXPECT_EQ(result.rows[1].mask, each.cake);
        EXPECT_EQ(result.rows[2].mask, each.mocha);
        qmdsDestroyAllocatedObject(cube, 4, &result);
    }
}

TEST_F(CrosstabTest, LetsTheDriverFindEmptyRows) {
    setting("Quellmark Server - Testcubes", "Library", driverPath("te"));
    const auto demo = open("Testcubes;demo");
    ASSERT_NE(demo, 0) << explain(0);
    // The ids of the demo cube, which hide those of the sales cube: ale is 13 and mead 14.
    enum : QmdsId { Tea = 12, Ale, Mead, Sales = 22 };
    Axis rows, columns;
    // Not in the order of the ids, so a mask that is stored by id order and not by position would
    // show up in the wrong row.
    for (const QmdsId id : {Tea, Mead, Ale}) rows.add(id, domain(id));
    columns.add(Sales, domain(Sales));
    const auto rowAxis = rows.axis(), columnAxis = columns.axis();
    const QmdsId context[] = {11, 0};
    QmdsFilterResult result;
    ASSERT_EQ(qmdsFilterQuery(demo, nullptr, 0, nullptr, context, nullptr, 0, &rowAxis, &columnAxis, nullptr, &result),
              StatusOk)
        << explain(demo);
    EXPECT_EQ(result.rows[0].mask & 1, 0u);
    // Row 1 is mead, the one product that the driver reports as empty.
    EXPECT_EQ(result.rows[1].mask & 1, 1u);
    EXPECT_EQ(result.rows[2].mask & 1, 0u);
    EXPECT_EQ(result.columns[0].mask & 1, 0u);
    qmdsDestroyAllocatedObject(demo, 4, &result);
}

TEST_F(CrosstabTest, StopsAFilterQueryWhenAsked) {
    Axis rows;
    rows.add(Tea, domain(Tea));
    const auto axis = rows.axis();
    QmdsFilterResult result;
    const auto run = [&] {
        return qmdsFilterQuery(cube, nullptr, 0, nullptr, nullptr, nullptr, 0, &axis, &axis, nullptr, &result);
    };
    // A callback that returns 0 asks to stop.
    qmdsRegisterCallback(cube, [](std::uint32_t, void*) -> std::uint8_t { return 0; });
    EXPECT_EQ(run(), StatusFailed);
    EXPECT_EQ(error(cube), Error::Interrupted);
    // Registers a second time, with no callback, and the query runs through again.
    qmdsRegisterCallback(cube, nullptr);
    EXPECT_EQ(run(), StatusOk) << explain(cube);
    qmdsDestroyAllocatedObject(cube, 4, &result);
    // Each registration has to be taken back once, the one with a null pointer included. There
    // were two, so the third call fails.
    EXPECT_EQ(qmdsDeregisterCallback(cube), StatusOk);
    EXPECT_EQ(qmdsDeregisterCallback(cube), StatusOk);
    EXPECT_EQ(qmdsDeregisterCallback(cube), StatusFailed);
}

// The driver answers late, and would write to where the cells were.
TEST_F(CrosstabTest, LeavesNoCellWithTheDriverWhenOneFails) {
    constexpr QmdsId Refused = 999;  // by the test driver
    Axis rows, columns;
    rows.add(Tea, domain(Tea));
    // The good column comes first, so its query may already be with the driver when the refused
    // one fails.
    for (const QmdsId id : {QmdsId{Year2024}, Refused})
        columns.add(id, domain(id) + op(Opcode::Query) + push(2) + op(Opcode::Multiply));
    const auto rowAxis = rows.axis(), columnAxis = columns.axis();
    const QmdsId context[] = {Sales, 0};
    QmdsFilterResult result;
    EXPECT_EQ(qmdsFilterQuery(cube, nullptr, 0, nullptr, context, nullptr, 0, &rowAxis, &columnAxis, nullptr, &result),
              StatusFailed);
    EXPECT_NE(error(cube), Error::None);
    // Makes the driver finish what it still holds. That must work without touching the cells of
    // the failed query, which no longer exist.
    EXPECT_EQ(qmdsFlushQueries(cube), StatusOk);
}

TEST(DrillTargets, AreReadWithIdsAndLevelMap) {
    const auto found =
        api::parseDrillTargets(R"("a.qmr","First, with comma",D10,5,"b.rvr","",LEVEL_MAP:Group=GRP:x:Year=Y=Z)");
    // Two targets, though the comma inside the first description could be taken for a separator,
    // and the second has an empty description.
    ASSERT_EQ(found.targets.size(), 2u);
    EXPECT_EQ(found.targets[0].description, "First, with comma");
    EXPECT_EQ(found.targets[1].file, "b.rvr");
    // The map is split at colons, and the part "x" is dropped because it has no equals sign.
    EXPECT_EQ(found.columns.size(), 2u);
    // Split at the first equals sign only, so the rest of the text keeps its own.
    EXPECT_EQ(found.columns.at("Year"), "Y=Z");
    // Texts that break off in the middle only have to be read without a crash; what comes out is
    // not checked.
    for (const char* damaged : {"", "\"", "\"a", "\"a\",", "\"a\",\"b", "LEVEL_MAP:", ",,,", "LEVEL_MAP:="})
        api::parseDrillTargets(damaged);
}

class DrillTest : public CrosstabTest {
    // Runs on connection 1, which the fixture has opened for changes. Gives products and years a
    // level each, with a column name for the level and keys for some of the categories.
    void change() override {
        const auto addText = [](ObjectKind kind, QmdsId id, TextKind textKind, const char* text) {
            EXPECT_EQ(
                qmdsInsertText(1, static_cast<std::uint16_t>(kind), id, static_cast<std::uint16_t>(textKind), text),
                StatusOk);
        };
        const QmdsLevel levels[] = {{Item, Products, 0}, {Day, Years, 0}};
        for (const auto& level : levels) EXPECT_EQ(qmdsInsertLevel(1, &level), StatusOk);
        const std::pair<QmdsId, QmdsId> levelOf[] = {{Tea, Item}, {Ale, Item}, {Year2024, Day}, {Year2025, Day}};
        for (const auto& [id, level] : levelOf) {
            // The dimension has to match the level: products for Item, years for Day.
            const QmdsCategory record{id, level, level == Item ? Products : Years, 0, 0, 0, 0, 0, 0};
            EXPECT_EQ(qmdsUpdateCategory(1, &record), StatusOk);
        }
        const QmdsCategory special{Special, 0, Products, 0, 0, 0, 0, 0, 0};
        EXPECT_EQ(qmdsInsertCategory(1, &special), StatusOk);
        EXPECT_EQ(qmdsInsertDrill(1, AllProducts, Special, 1), StatusOk);
        // Special gets tea and ale as children but no level and no key, so its rows can be found
        // only through theirs.
        for (const QmdsId id : {Tea, Ale}) EXPECT_EQ(qmdsInsertDrill(1, Special, id, 0), StatusOk);
        // The quotation mark inside the name shows whether it is doubled when it gets into the
        // SQL.
        addText(ObjectKind::Level, Item, TextKind::Query, "IT\"EM");
        addText(ObjectKind::Level, Day, TextKind::Query, "SOLD");
        // The apostrophe has to be doubled, and the blank at the end must go, because the column
        // is trimmed too.
        addText(ObjectKind::Category, Tea, TextKind::Query, "Tea o'clock ");
        // Two dates with a dash between them are a key that stands for a range of days.
        addText(ObjectKind::Category, Year2024, TextKind::Query, "20240101-20241231");
        addText(ObjectKind::Measure, Sales, TextKind::Query, "\"detail.qmx\",\"Each sale\",5");
        // Belongs to the cube and not to a measure, so it is offered for every measure. Its
        // description is empty on purpose.
        addText(ObjectKind::Application, CubeItself, TextKind::Query, "\"/r/all.rvr\",\"\",5");
    }

  protected:
    // Day is 51 and Special 52, numbers that must stay clear of the categories already in the
    // cube.
    enum : QmdsId { Item = 50, Day, Special };

    // Takes the cell by value, so that the final 0 can be added here and the tests write only the
    // ids.
    std::string conditions(std::vector<QmdsId> cell) {
        cell.push_back(0);
        char text[256];
        std::uint32_t length = 0;
        EXPECT_EQ(qmdsGetSQL(cube, Sales, cell.data(), 1, "", sizeof text, text, &length), StatusOk);
        EXPECT_EQ(length, std::strlen(text));
        return text;
    }
};

TEST_F(DrillTest, ListsTheTargetsOfMeasureAndCube) {
    const QmdsId cell[] = {Tea, 0};
    char list[128];
    std::uint16_t length = 0, count = 0;
    ASSERT_EQ(qmdsGetDrillList(cube, Sales, cell, sizeof list, list, &length, &count), StatusOk);
    EXPECT_EQ(count, 2);
    // Fields end with 1C, and 1E stands between two targets. The measure's own target comes before
    // the cube's. The name is the file name without folder and ending: "/r/all.rvr" gives "all".
    EXPECT_EQ(std::string(list, length),
              "2\x1C"
              "2\x1C"
              "detail.qmx\x1C"
              "Each sale\x1C"
              "Name=detail\x1C\x1E"
              "1\x1C"
              "1\x1C"
              "/r/all.rvr\x1C\x1C"
              "Name=all\x1C");
    // Costs has no target of its own, so only the cube's is counted. The call succeeds although a
    // size of 2 can't hold it.
    EXPECT_EQ(qmdsGetDrillList(cube, Costs, cell, 2, list, &length, &count), StatusOk);
    EXPECT_EQ(count, 1);
    EXPECT_STREQ(list, "");  // too small: only the length is told
}

TEST_F(DrillTest, SelectsTheRowsOfACell) {
    // Ale has no key and is found by its name, while tea is found by its key.
    const std::string tea = "TRIM(\"IT\"\"EM\") LIKE 'Tea o''clock'", ale = "TRIM(\"IT\"\"EM\") LIKE 'Ale'";
    // The measure in the cell adds no condition, and neither do the totals in the next check.
    EXPECT_EQ(conditions({Tea, Sales}), tea);
    EXPECT_EQ(conditions({AllProducts, AllYears}), "");
    // Special is replaced by its children, joined with OR. The parentheses keep the AND with the
    // year from binding to ale alone. A range of days is compared with the bare column, without
    // TRIM.
    EXPECT_EQ(conditions({Special, Year2024}),
              "(" + tea + " OR " + ale + ") AND \"SOLD\" BETWEEN DATE '2024-01-01' AND DATE '2024-12-31'");
    EXPECT_EQ(conditions({Year2025}), "TRIM(\"SOLD\") LIKE '2025'");  // its key is no date

    const QmdsId cell[] = {Tea, 0};
    char link[128], text[8];
    std::uint32_t length = 0;
    // Starts at 9, so that the 0 expected below must have been written by the call.
    std::uint16_t textLength = 9;
    EXPECT_EQ(qmdsGetDrillLinkEx(cube, Sales, cell, 1, "a.rvr", sizeof link, link, &length, sizeof text, text,
                                 &textLength, nullptr, nullptr),
              StatusOk);
    // The target, a line break and then the same conditions that qmdsGetSQL gives.
    EXPECT_EQ(link, "a.rvr\n" + tea);
    EXPECT_EQ(textLength, 0);
    std::uint16_t shortLength = 0;
    // Asks for form 2 where the call above asked for form 1, and gets the length in 16 bits, not
    // 32.
    EXPECT_EQ(qmdsGetDrillLink(cube, Sales, cell, 2, "a.qmr", sizeof link, link, &shortLength, 0, nullptr, nullptr),
              StatusOk);
    EXPECT_STREQ(link, "a.qmr\nTea\n");  // the driver's encoded context
}

}  // namespace
