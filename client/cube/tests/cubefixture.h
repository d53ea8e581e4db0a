// The sales cube of dataserver/api/tests/salescube.h as the client opens it, and a host that follows a script.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/cube/cube.h"
#include "client/support/setquery.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/tests/settingsfolder.h"

namespace cube {

// Gives each test a folder, a server and a sales cube file of its own. The file is built in SetUp
// but opened only when sales() is first called, so alter() has to come before that.
class CubeTest : public testing::Test {
  protected:
    using Ids = std::vector<QmdsId>;

    void SetUp() override { salescube::build(server.client(), path); }
    Cube& sales() {
        if (!cube_) cube_.emplace(server, OpenRequest{.source = path});
        return *cube_;
    }
    // Changes a cube before it is opened.
    template <class Change>
    void alter(Change&& change) const {
        alter(path, change);
    }
    // The change is committed and closed here, so that a Cube opened later finds it in the file. A
    // failed ASSERT leaves just this function, and the test itself goes on.
    template <class Change>
    void alter(const std::string& file, Change&& change, std::uint32_t flags = qmds::CreateSubcube) const {
        const QmdsConnection cube = qmdsAlter(server.client(), file.c_str(), nullptr, flags, nullptr, nullptr, nullptr,
                                              nullptr, nullptr, nullptr);
        ASSERT_NE(cube, 0);
        change(cube);
        ASSERT_EQ(qmdsCommit(cube), qmds::StatusOk);
        ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);
    }
    static std::vector<double> numbers(const std::vector<QmdsValue>& values) {
        std::vector<double> result;
        for (const QmdsValue& value : values) result.push_back(qmds::unpack(value).toDouble());
        return result;
    }
    static Ids ids(const Categories& categories) { return {categories.ids().begin(), categories.ids().end()}; }

    // The order counts: path needs settings to exist, and cube_, declared last, is destroyed
    // before the server and the folder it uses.
    platform::SettingsFolder settings;
    DataServer server;
    std::string path = settings.file("sales.mdc");

  private:
    std::optional<Cube> cube_;
};

}  // namespace cube
