#include "client/page/pageplace.h"

#include <gtest/gtest.h>

namespace page {
namespace {

TEST(PagePlace, KeepsAMarginAndThePapersProportions) {
    constexpr Size letter{850, 1100};
    EXPECT_EQ(placePage({2000, 1500}, letter, Fit::Whole), (Rect{575, 15, 1425, 1115}));  // as large as it is
    EXPECT_EQ(placePage({485, 1500}, letter, Fit::Whole), (Rect{30, 15, 455, 565}));      // half as wide
    EXPECT_EQ(placePage({2000, 580}, letter, Fit::Whole), (Rect{787, 15, 1213, 565}));    // half as high
    EXPECT_EQ(placePage({1760, 500}, letter, Fit::Width), (Rect{30, 15, 1730, 2215}));    // goes on below the window
    EXPECT_FALSE(placePage({1, 1}, letter, Fit::Whole).isEmpty());
}

}  // namespace
}  // namespace page
