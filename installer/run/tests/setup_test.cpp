// Whole runs, from the command line to the exit code.
#include <gtest/gtest.h>

#include "installer/run/tests/setuprun.h"

namespace installer {
namespace {

struct Setup : SetupRuns {};

TEST_F(Setup, InstallsAndRemovesByAnswers) {
    TestPackage{}.write(scratch);
    const Contents before = scratch.contents();
    EXPECT_EQ(install(answers("VIEWER=1\n")), 0) << printed;
    EXPECT_EQ(scratch.read("opt/test/bin/viewer"), "viewer 7.5.2008.1\n");
    EXPECT_EQ(scratch.read("opt/test/bin/editor"), "");
    EXPECT_EQ(install(answers("VIEWER=1\nEDITOR=1\n")), 0) << printed;
    EXPECT_EQ(scratch.read("opt/test/bin/editor"), "editor 7.5.2008.1\n");
    EXPECT_EQ(install(answers("VIEWER=1\nEDITOR=1\n")), 0) << "all is there already" << printed;

    EXPECT_EQ(remove(), 0) << printed;
    Contents left = scratch.contents();
    left.erase("site.ans");
    EXPECT_EQ(left, before);
}

}  // namespace
}  // namespace installer
