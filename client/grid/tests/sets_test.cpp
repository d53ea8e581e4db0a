// Results of saved queries on an axis.
#include "client/grid/categorysets.h"

#include "client/grid/expressions.h"
#include "client/grid/tests/gridfixture.h"
#include "client/queries/queries.h"

namespace grid {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Adds up members, as the first calculation that anybody makes.
class Sums : public PlainCalculations {
  public:
    explicit Sums(Grid& grid) : PlainCalculations(grid.pool()), grid_(grid) {}
    // Each member's expression is looked up on the axis that the member itself names, so a request
    // may mix axes.
    std::vector<NewCalculation> make(const CalculationRequest& request) override {
        std::vector<PoolNumber> operands;
        for (const MemberRef& each : request.members) operands.push_back(grid_.axis(each.axis).expression(each.member));
        std::vector<std::uint8_t> bytes = intersectionExpression(operands);
        // The bytes of an intersection already list the operands. Overwriting the first two turns
        // them into a sum before they go into the pool.
        bytes[0] = bytes[1] = '+';
        // The label carries the number of operands, which lets a test see from the row labels how
        // many members were added up.
        return {{grid_.pool().expression(bytes), "Sum of " + std::to_string(operands.size())}};
    }

  private:
    // Held by reference, so the grid has to outlive the calculations made for it.
    Grid& grid_;
};

// Works on a Reporter grid of its own. Each test starts with one saved query, whose number is in
// query, and puts its results on the rows.
class SetsTest : public GridTest {
  protected:
    void SetUp() override {
        GridTest::SetUp();
        grid = std::make_unique<Grid>(sales(), host, Mode::Reporter);
        queries = std::make_unique<queries::Queries>(sales());
        grid->use(*queries);
        query = *queries->add(queries::ParentageQuery{salescube::AllProducts, queries::Reach::Lowest});
    }
    // Closes the Change only when the edit is Done, and hands back any outcome. The ASSERT can
    // therefore stand in the test and stop it there.
    template <class Edit>
    Outcome change(Edit&& edit) {
        Change change(*grid, UndoText::AddSubset);
        const Outcome outcome = edit();
        if (outcome == Outcome::Done) change.done();
        return outcome;
    }
    // Joins the full labels in row order, each followed by a space. Comparing two such strings
    // checks members, order and count together.
    std::string rows() {
        std::string labels;
        for (Position row = 0; row < grid->axis(AxisId::Rows).count(); ++row)
            labels += grid->axis(AxisId::Rows).fullLabel(row) + " ";
        return labels;
    }

    // Declared before the grid, which was given a reference to it: members are destroyed in
    // reverse order, so the grid goes first.
    std::unique_ptr<queries::Queries> queries;
    std::unique_ptr<Grid> grid;
    int query = 0;
};

TEST_F(SetsTest, StandOnAnAxisUntilTheyAreBroken) {
    ASSERT_EQ(change([&] { return grid->sets().insert({AxisId::Rows, -1, 0}, query, Insert::After); }), Outcome::Done);
    const std::string found = rows();
    EXPECT_THAT(found, testing::HasSubstr("Tea "));
    EXPECT_EQ(grid->sets().of(query).size(), 1);
    // In front of it and behind it there is room; in its middle it would break.
    const QmdsId year = salescube::Year2024;
    // Taken while the set is still alone on the axis, so it is the row of the set's last member.
    const Position last = grid->axis(AxisId::Rows).count() - 1;
    ASSERT_EQ(change([&] {
                  return grid->edit().insert({AxisId::Rows, last, 0}, {&year, 1}, Insert::After);
              }),
              Outcome::Done);
    EXPECT_EQ(rows(), found + "2024 ");
    EXPECT_EQ(grid->sets().on(AxisId::Rows).size(), 1);
    ASSERT_EQ(change([&] {
                  // After row 0 means between the first and second members of the set, so the set
                  // no longer stands in one piece and is dropped from the axis.
                  return grid->edit().insert({AxisId::Rows, 0, 0}, {&year, 1}, Insert::After);
              }),
              Outcome::Done);
    EXPECT_THAT(grid->sets().on(AxisId::Rows), IsEmpty());
}

TEST_F(SetsTest, GoWithAllTheirMembers) {
    const auto insert = [this](Insert how) {
        return change([&] { return grid->sets().insert({AxisId::Rows, -1, 0}, query, how); });
    };
    ASSERT_EQ(insert(Insert::After), Outcome::Done);
    // Replacing takes the first set away along with its members; otherwise of(query) would find
    // two.
    ASSERT_EQ(insert(Insert::Replace), Outcome::Done);
    EXPECT_EQ(grid->sets().of(query).size(), 1);
    ASSERT_EQ(change([&] { return grid->edit().removeLevel(AxisId::Rows, 0); }), Outcome::Done);
    EXPECT_THAT(grid->sets().of(query), IsEmpty());
}

TEST_F(SetsTest, ComeBackWithWhatTheirMembersHad) {
    Sums sums(*grid);
    grid->use(sums);
    // A reference, so count() and at() below read what the rows hold at that moment, also after
    // the set has been run again.
    const Axis& axis = grid->axis(AxisId::Rows);
    ASSERT_EQ(change([&] { return grid->sets().insert({AxisId::Rows, -1, 0}, query, Insert::After); }), Outcome::Done);
    const MemberRef second{AxisId::Rows, axis.at(1, 0)};
    // Marks one member with a format, so that the checks below can tell whether it survives a new
    // run and a reading from the file.
    ASSERT_EQ(change([&] { return grid->edit().setFormat({&second, 1}, FormatBit | 7); }), Outcome::Done);
    // The empty list of members stands for the whole set. The sum takes a row of its own, hence
    // the count less one: 8 members make 9 rows and the label "Sum of 8".
    ASSERT_EQ(change([&] { return grid->sets().addCalculation(*grid->sets().of(query)[0], {}); }), Outcome::Done);
    const std::string before = rows();
    EXPECT_THAT(before, testing::EndsWith("Sum of " + std::to_string(axis.count() - 1) + " "));

    // Run again, with what the cube has now.
    ASSERT_EQ(change([&] { return grid->sets().rerun(query); }), Outcome::Done);
    // The calculation isn't a result of the query, so equal labels show that it was put back
    // behind the new members.
    EXPECT_EQ(rows(), before);
    EXPECT_EQ(axis.format(axis.at(1, 0)), FormatBit | 7);

    // In another program, from the file.
    pugi::xml_document file;
    grid->write(file.append_child("Specification"));
    grid->writeNames(file.append_child("Connection"));
    Grid read(sales(), host);
    Sums theirs(read);
    // Queries and calculations are handed over before anything is read, and the names are read
    // before the specification. The other new grids below keep this order as well.
    read.use(*queries);
    read.use(theirs);
    read.readNames(file.child("Connection"));
    read.read(file.child("Specification"));
    EXPECT_THAT(read.unplacedSets(), IsEmpty());
    EXPECT_EQ(stored(read), stored(*grid));
    EXPECT_EQ(read.axis(AxisId::Rows).count(), axis.count());
    EXPECT_EQ(read.axis(AxisId::Rows).format(read.axis(AxisId::Rows).at(1, 0)), FormatBit | 7);

    // From an archive, where the sets have a record of their own.
    support::ArchiveWriter writer;
    grid->pool().beginWriting();
    grid->write(writer, Grid::Record::Sets);
    pugi::xml_document text;
    // The text for the archive is written by writeArchived, as the sets are in the record above.
    // When unpacking, that record is read last, after the specification.
    grid->writeArchived(text.append_child("Specification"));
    grid->writeNames(text.append_child("Connection"));
    Grid unpacked(sales(), host);
    Sums more(unpacked);
    unpacked.use(*queries);
    unpacked.use(more);
    unpacked.readNames(text.child("Connection"));
    unpacked.read(text.child("Specification"));
    support::ArchiveReader reader(writer.bytes());
    unpacked.read(reader, Grid::Record::Sets);
    // Nothing may be left over: the reader has to take exactly what the writer put into the
    // record.
    EXPECT_EQ(reader.left(), 0);
    EXPECT_EQ(stored(unpacked), stored(*grid));

    // Undone.
    pugi::xml_document undo;
    grid->writeUndo(undo);
    // Read back by the same grid that wrote it, without names.
    grid->read(undo);
    EXPECT_EQ(rows(), before);
    EXPECT_EQ(grid->sets().of(query).size(), 1);

    // A query that isn't there leaves the set its place.
    queries::Queries none(sales());
    Grid without(sales(), host);
    without.use(none);
    without.readNames(file.child("Connection"));
    without.read(file.child("Specification"));
    // The set is reported under its query's number and still counts as one of the grid's sets,
    // although none has no such query.
    EXPECT_THAT(without.unplacedSets(), ElementsAre(query));
    EXPECT_EQ(without.sets().of(query).size(), 1);
}

}  // namespace
}  // namespace grid
