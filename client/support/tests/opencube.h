// A data server with settings of its own and one open cube, for a test.
#pragma once

#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "client/support/setquery.h"
#include "dataserver/api/qmds.h"
#include "platform/tests/settingsfolder.h"

namespace support {

// The constructor starts the process, has the caller's build write the cube file and opens that
// file; the destructor closes the cube before it terminates the process. settings_ is a member, so
// its folder is there before the first of these calls and goes only after the last.
class OpenCube {
  public:
    // build(client, path) makes the cube.
    template <class Build>
    explicit OpenCube(Build&& build) {
        EXPECT_EQ(qmdsProcessInitialize("test"), qmds::StatusOk);
        client_ = qmdsInitial();
        const std::string path = settings_.file("test.mdc");
        build(client_, path);
        cube = qmdsOpen(client_, path.c_str(), nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        EXPECT_NE(cube, 0) << explain(0);
    }
    ~OpenCube() {
        EXPECT_EQ(qmdsClose(cube), qmds::StatusOk);
        EXPECT_EQ(qmdsProcessTerminate("test"), qmds::StatusOk);
    }

    // With 0 it can be asked even when qmdsOpen gave no connection.
    static std::string explain(QmdsConnection connection) {
        char text[512] = "";
        return qmdsExplain(connection, text, sizeof text) == qmds::StatusOk ? text : "no error";
    }

    std::vector<QmdsId> run(const SetQuery& query) const {
        // An empty query gives an empty answer without a call to the server.
        if (query.empty()) return {};
        QmdsCategorySet set;
        const auto status = qmdsGetCategorySet(cube, query.program().data(), qmds::SetReturnAllTies, nullptr, &set);
        EXPECT_EQ(status, qmds::StatusOk) << explain(cube);
        // The ids are copied because the set they come from is released right after. After a
        // failed call the count is taken as 0, whatever set holds.
        const std::vector<QmdsId> ids(set.members, set.members + (status == qmds::StatusOk ? set.count : 0));
        EXPECT_EQ(qmdsDestroyAllocatedObject(cube, 1, &set), qmds::StatusOk);
        return ids;
    }

    QmdsConnection cube = 0;

  private:
    platform::SettingsFolder settings_;
    QmdsClient client_ = 0;
};

}  // namespace support
