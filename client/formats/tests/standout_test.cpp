/*
 * Checks which figures of a table are marked as high or low against what totals or neighbours in
 * time let expect. The fewer deviations are allowed, the more is marked.
 */
#include "client/formats/standout.h"

#include <limits>
#include <string>

#include <gtest/gtest.h>

namespace formats {
namespace {

// One letter for each figure: H, L or a point.
std::string marks(const std::vector<double>& values, std::size_t columns, Expectation expectation, double deviations) {
    // The values are given row by row; the number of rows follows from the columns.
    std::string marks;
    for (const Verdict verdict : standOut({values, values.size() / columns, columns}, expectation, deviations))
        marks += verdict == Verdict::High ? 'H' : verdict == Verdict::Low ? 'L' : '.';
    return marks;
}

TEST(StandOut, ComparesWithTotals) {
    const std::vector<double> values{10, 20, 30, 20, 40, 60, 30, 60, 200};
    EXPECT_EQ(marks(values, 3, Expectation::Totals, 1.5), "........H");
    // Expected is row total times column total by grand total. The first is 60 * 60 / 470, about
    // 7.7, so 10 is high; the third is 60 * 290 / 470, about 37, so 30 is low.
    EXPECT_EQ(marks(values, 3, Expectation::Totals, 0), "HHLHHLLLH");
    EXPECT_EQ(marks(values, 3, Expectation::Totals, deviationsOf(1)), ".........");
    EXPECT_EQ(marks({10, 20, 20, 40}, 2, Expectation::Totals, 1), "....");  // all as expected
    EXPECT_EQ(marks({0, 0, 0, 0}, 2, Expectation::Totals, 0), "....");
    EXPECT_EQ(marks({0, 7, 0, 0}, 2, Expectation::Totals, 1), "....");  // nothing to compare with
}

// A month without a value is no low one.
TEST(StandOut, ComparesAlongTime) {
    const double none = std::numeric_limits<double>::quiet_NaN();
    const std::vector<double> months{10, 11, 12, none, 13, 14, 60, 15, 16, 17};
    const std::string along = marks(months, months.size(), Expectation::AlongRows, 1);
    EXPECT_EQ(along[6], 'H');
    EXPECT_EQ(along[3], '.');
    // The same months as a single column must give the same marks.
    EXPECT_EQ(marks(months, 1, Expectation::DownColumns, 1), along);
}

TEST(StandOut, HasTenDegrees) {
    EXPECT_DOUBLE_EQ(deviationsOf(5), 1.5);
    EXPECT_EQ(deviationsOf(10), 0);
    // So large that degree 1 marks nothing.
    EXPECT_GT(deviationsOf(1), 1e19);
}

}  // namespace
}  // namespace formats
