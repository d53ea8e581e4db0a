// A cube that is built through the driver's exported operations.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <utility>
#include <vector>

#include "dataserver/local/operation.h"
#include "dataserver/local/tests/testcube.h"
#include "dataserver/util/value.h"

// The header below takes the prefix of the operations from this macro, so it has to be defined
// before the include.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local::testing {

// A place for a cube that doesn't exist yet.
class NewPath {
  public:
    // Gives only the name; the file appears when a cube is built there. The reference holds as
    // long as this object.
    const std::string& operator*() const { return path_; }

  private:
    // Has to be declared before path_, whose initializer reads it. Only the folder of its path is
    // used.
    CubePath folder_;
    std::string path_ = platform::joinPath(platform::splitPath(*folder_).folder, "built.mdc");
};

// Owns one driver context from qmdsmvInitial to qmdsmvFinal. It converts to the bare handle, so it
// can be passed directly to the exported operations.
class Driver {
  public:
    Driver() : driver_(qmdsmvInitial("Local")) {}
    ~Driver() { qmdsmvFinal(driver_); }
    operator void*() const { return driver_; }

    // The handle is the context itself, which lets tests look behind the exported operations.
    DriverContext& context() const { return *static_cast<DriverContext*>(driver_); }
    std::string error() const {
        // Starts empty, so that the result is a valid string even if nothing is written to it.
        char text[512] = "";
        qmdsmvExplain(driver_, 1, text, sizeof text);
        return text;
    }
    Error errorNumber() const { return context().error.number; }

  private:
    void* driver_;
};

// Each function expects the operation to succeed.
class CubeBuild {
  public:
    // measure() links each measure below AllMeasures, so the dimension with this root has to be
    // inserted before the first measure.
    static constexpr QmdsId Measures = 1000, AllMeasures = 1001;

    // The options follow the path without a separator. Connection 0 means failure; a constructor
    // can't use ASSERT, so the failure is recorded and the test goes on.
    explicit CubeBuild(const std::string& path, const std::string& options = {}, std::uint32_t flags = 0)
        : connection_(qmdsmvCreate(driver_, nullptr, 1, ("Local;" + path + options).c_str(), nullptr, flags, "", "")) {
        EXPECT_NE(connection_, 0) << driver_.error();
    }
    // An empty tag that chooses the constructor for a cube that is already there.
    struct Existing {};
    CubeBuild(Existing, const std::string& path)
        : connection_(qmdsmvAlter(driver_, nullptr, 1, ("Local;" + path).c_str(), nullptr, 0, "", "", "", "", "")) {
        EXPECT_NE(connection_, 0) << driver_.error();
    }

    struct Dynamic {};
    // Tests that write use mode 1; those that only read pass 0.
    CubeBuild(Dynamic, const std::string& path, std::uint16_t mode = 1)
        : connection_(qmdsmvOpenDynamicCube(driver_, path.c_str(), mode, 0)) {
        EXPECT_NE(connection_, 0) << driver_.error();
    }

    Driver& driver() { return driver_; }
    QmdsConnection connection() const { return connection_; }
    // Looks the connection up at each call; it must still be open.
    CubeConnection& cube() { return *driver_.context().find(connection_); }

    // The record names its root before that category exists; the root follows at once, with parent
    // 0 and so without a link upwards.
    void dimension(QmdsId id, QmdsId root, std::uint32_t flags = 0) {
        const QmdsDimension record{id, flags, root, 0};
        done(qmdsmvInsertDimension(driver_, connection_, &record));
        category(root, id, 0);
    }
    // The parent must have been inserted already, unless it is 0. A partition level goes into the
    // flags shifted by two bits: level 1 is 1 << 2.
    void category(QmdsId id, QmdsId dimension, QmdsId parent, std::uint32_t flags = 0, QmdsId level = 0) {
        const QmdsCategory record{id, level, dimension, flags, 0, 0, 0, 0, 0};
        done(qmdsmvInsertCategory(driver_, connection_, &record));
        code(qmds::ObjectKind::Category, id);
        if (parent != 0) done(qmdsmvInsertDrill(driver_, connection_, parent, id, 0));
    }
    // For a category count, weight takes the id of a level instead of a measure.
    void measure(QmdsId id, qmds::RollupKind rollup, std::uint16_t decimals = 0, QmdsId weight = 0,
                 std::uint32_t flags = 0, std::int16_t scale = 0) {
        const QmdsMeasure record{id,
                                 flags,
                                 decimals,
                                 scale,
                                 static_cast<std::uint16_t>(rollup),
                                 static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                 weight};
        done(qmdsmvInsertMeasure(driver_, connection_, &record));
        code(qmds::ObjectKind::Measure, id);
        done(qmdsmvInsertDrill(driver_, connection_, AllMeasures, id, 0));
    }
    // No lengths are passed on. There must be a category for each dimension other than the
    // measures and a value for each measure, both in the order of their insertion.
    void row(const std::vector<QmdsId>& categories, const std::vector<QmdsValue>& values) {
        done(qmdsmvInsertData(driver_, connection_, categories.data(), values.data()));
    }
    void commit() { done(qmdsmvCommit(driver_, connection_)); }
    void close() { done(qmdsmvClose(driver_, connection_)); }
    // ASSERT leaves only this function, so a test goes on after a failed operation.
    void done(QmdsStatus status) { ASSERT_EQ(status, qmds::StatusOk) << driver_.error(); }

  private:
    // Its id in words.
    void code(qmds::ObjectKind kind, QmdsId id) {
        done(qmdsmvInsertText(driver_, connection_, static_cast<std::uint16_t>(kind), id, 0,
                              std::to_string(id).c_str()));
    }

    // Declared before connection_, whose initializer needs it.
    Driver driver_;
    QmdsConnection connection_;
};

// A committed cube, opened to be read.
class ReadCube {
  public:
    // Has a driver of its own, so it shares no context with the connection that built the cube.
    explicit ReadCube(const std::string& path)
        : connection_(
              qmdsmvOpen(driver_, nullptr, 1, ("Local;" + path).c_str(), "", "", "", "", "", nullptr, nullptr, 0)) {
        EXPECT_NE(connection_, 0) << driver_.error();
    }
    CubeConnection& operator*() { return *driver_.context().find(connection_); }

  private:
    Driver driver_;
    QmdsConnection connection_;
};

// Puts user classes into force; none: all is open.
inline void useClasses(CubeConnection& cube, const std::vector<QmdsId>& classes) {
    // Only points to the ids in classes, which must live until the call returns.
    const QmdsClassUnion inForce{static_cast<std::uint16_t>(classes.size()), classes.data(), nullptr};
    EXPECT_EQ(qmdsmvSetUserClassUnion(&cube.context, cube.number, &inForce), 0);
}

}  // namespace local::testing
