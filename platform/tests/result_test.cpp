#include "platform/result.h"

#include <cerrno>

#include <gtest/gtest.h>

namespace platform {

TEST(Result, SystemFailureSaysWhatHappenedToWhat) {
    errno = ENOENT;
    Failure failure = systemFailure("open", "sales.mdc");
    EXPECT_EQ(failure.number, ENOENT);
    EXPECT_EQ(failure.text, "Can't open sales.mdc: No such file or directory");
}

}  // namespace platform
