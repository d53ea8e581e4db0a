/*
 * Checks the lookup by number through the C function, with an unknown number and no buffer too,
 * and by a location's enum.
 */
#include "dataserver/messages/messages.h"

#include <gtest/gtest.h>

TEST(Messages, TextsComeByNumberAndAreCutToTheBuffer) {
    char buffer[8] = "xxxxxxx";
    // Beside the ending zero, 7 characters are all that 8 bytes can hold.
    EXPECT_EQ(qmdsGetMessage(600, buffer, sizeof buffer), 7);
    EXPECT_STREQ(buffer, "mirvane");
    EXPECT_EQ(qmdsGetMessage(604, buffer, sizeof buffer), 6);
    EXPECT_STREQ(buffer, "Update");
    EXPECT_EQ(qmdsGetMessage(999, buffer, sizeof buffer), 0);  // no such number
    EXPECT_STREQ(buffer, "");
    EXPECT_EQ(qmdsGetMessage(604, nullptr, 8), 0);
    EXPECT_EQ(qmds::messageText(qmds::Location::Category), "[categories]");
}
