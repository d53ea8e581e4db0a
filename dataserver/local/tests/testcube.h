// Cubes for tests of the record classes: a file of its own, opened straight through the linked storage library.
#pragma once

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <memory>
#include <string>

#include "dataserver/cubestore/storageops.h"
#include "dataserver/local/context.h"
#include "platform/paths/paths.h"
#include "platform/threads/tests/quietfork.h"

namespace local::testing {

// An empty cube file that goes with the test.
class CubePath {
  public:
    CubePath();
    ~CubePath();
    const std::string& operator*() const { return path_; }

  private:
    std::string folder_, path_;
};

// A driver with one open cube.
class OpenedCube {
  public:
    explicit OpenedCube(const std::string& path, CubeMode mode = CubeMode::Update);

    CubeConnection& operator*() { return *context.cubes.front(); }
    CubeConnection* operator->() { return context.cubes.front().get(); }

    // What the driver's commit and rollback do with records and tables.
    void commit();
    void rollback();
    // Forgets what was read, so that the next reads come from storage.
    void forget() { (*this)->discardRecords(); }

    DriverContext context;

  private:
    void readMain();
};

// A cube that lives in memory only.
class DynamicCube {
  public:
    DynamicCube();
    CubeConnection& operator*() { return *context.cubes.front(); }
    CubeConnection* operator->() { return context.cubes.front().get(); }

    DriverContext context;
};

// Runs `body` in a child process. Its failed expectations fail the test, too.
template <class Body>
void inAnotherProcess(Body body) {
    const pid_t child = ::testing::quietFork();
    if (child == 0) {
        body();
        std::fflush(nullptr);
        ::_exit(::testing::Test::HasFailure() ? 1 : 0);
    }
    int status = 0;
    ASSERT_EQ(::waitpid(child, &status, 0), child);
    EXPECT_EQ(status, 0) << "the other process failed";
}

#define ASSERT_DONE(expression)                                                              \
    do {                                                                                     \
        if (auto done = (expression); !done)                                                 \
            FAIL() << #expression << ": " << static_cast<int>(done.error().number) << " at " \
                   << static_cast<int>(done.error().location) << " " << done.error().text;   \
    } while (false)

// The number that a call failed with; None when it didn't.
template <class T>
Error errorOf(const Result<T>& result) {
    return result ? Error::None : result.error().number;
}

}  // namespace local::testing
