/*
 * Checks the number and text of a system failure, and that TRY hands on a value or returns the
 * failure across functions with different result types.
 */
#include "platform/result.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <memory>

namespace platform {

TEST(Result, SystemFailureSaysWhatHappenedToWhat) {
    errno = ENOENT;
    Failure failure = systemFailure("open", "sales.mdc");
    EXPECT_EQ(failure.number, ENOENT);
    EXPECT_EQ(failure.text, "Can't open sales.mdc: No such file or directory");
}

Result<std::unique_ptr<int>> half(int number) {
    if (number % 2) return fail(Failure{number, "odd"});
    return std::make_unique<int>(number / 2);
}
Result<void> check(int number) {
    TRY(half(number));
    return {};
}
Result<int> quarter(int number) {
    TRY(check(number));
    // A unique_ptr can't be copied, so TRY has to move the value out.
    const std::unique_ptr<int> once = TRY(half(number));
    const auto twice = TRY(half(*once));
    return *twice;
}

TEST(Result, TryGivesTheValueOrReturnsTheFailure) {
    EXPECT_EQ(quarter(12), 3);
    // 3 fails at once in check(); 6 passes it, and its half, 3, fails.
    for (const auto& [number, failing] : {std::pair(3, 3), std::pair(6, 3)})
        EXPECT_EQ(quarter(number).error().number, failing);
}

}  // namespace platform
