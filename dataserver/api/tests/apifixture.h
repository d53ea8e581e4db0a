// A data server for one test: settings of its own, and the test driver in place of the default one.
#pragma once

#include <filesystem>
#include <string>

#include <gtest/gtest.h>

#include "dataserver/api/qmds.h"
#include "dataserver/messages/messages.h"
#include "dataserver/util/value.h"
#include "platform/loader/loader.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

class ApiTest : public testing::Test {
  protected:
    static std::string driverPath(const std::string& letters) {
        return platform::joinPath(platform::programDirectory(), "libtestdriver_" + letters + ".so");
    }

    // Runs after the member settings has been set up. A test can still replace the entry in its
    // body, as those do that want another driver.
    ApiTest() { setting("Quellmark Server - Dimvault", "Library", driverPath("mv")); }
    void TearDown() override {
        // Without a client the server never came up, and there is nothing to end.
        if (client != 0) {
            EXPECT_EQ(qmdsProcessTerminate("test"), qmds::StatusOk);
        }
    }

    // ASSERT_TRUE needs a function that returns nothing. A failure leaves only this function, and
    // the test goes on; the same holds for start().
    void setting(const char* section, const char* key, const std::string& value) {
        ASSERT_TRUE(platform::IniFile("mirvane.ini").set(section, key, value));
    }
    void start() {
        ASSERT_EQ(qmdsProcessInitialize("test"), qmds::StatusOk) << explain(0);
        client = qmdsInitial();
        ASSERT_NE(client, 0u);
    }

    // Number 0 asks for the last failure of the process, such as that of an open that gave no
    // connection.
    static std::string explain(QmdsConnection connection) {
        char text[512] = "";
        return qmdsExplain(connection, text, sizeof text) == qmds::StatusOk ? text : "no error";
    }
    static qmds::Error error(QmdsConnection connection) { return qmds::Error(qmdsGetError(connection)); }
    QmdsConnection open(const std::string& source, const char* password = nullptr) {
        return qmdsOpen(client, source.c_str(), nullptr, nullptr, password, nullptr, nullptr, nullptr);
    }
    // How many operations on connections have reached the driver.
    static unsigned driverCalls() {
        // Static, so the library is opened once and stays open for all tests of the program.
        static const auto library = platform::Library::open(driverPath("mv"));
        return library->symbol<unsigned()>("qmdsmvTestCalls")();
    }

    platform::SettingsFolder settings;
    QmdsClient client = 0;
};
