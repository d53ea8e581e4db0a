// Databases for tests: an SQLite file, and a PostgreSQL server of the test's own on a socket.
//
//     TestServer server;
//     if (!server.isRunning()) GTEST_SKIP() << server.whyNot();
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>

#include "platform/sqlite/sqlite.h"

namespace platform::sql {

// Makes a database file by its statements; returns the text to connect with.
inline std::string sqliteFile(const std::string& path, const std::string& statements) {
    auto database = Database::open(path, OpenMode::Create);
    if (!database || !database->execute(statements)) throw std::runtime_error("can't make " + path);
    return "Driver=SQLite3;Database=" + path;
}

class TestServer {
  public:
    static constexpr const char* Password = "open} sesame;";  // as hard to quote as they come

    TestServer() {
        std::error_code error;
        for (const auto& version : std::filesystem::directory_iterator("/usr/lib/postgresql", error))
            programs_ = version.path() / "bin";
        if (!std::filesystem::exists(programs_ / "initdb")) {
            whyNot_ = "PostgreSQL isn't installed (packages.txt names it)";
            return;
        }
        char folder[] = "/tmp/pgXXXXXX";  // short: the path of a socket has at most 107 bytes
        folder_ = mkdtemp(folder);
        std::ofstream(folder_ / "password") << Password;
        // The server refuses to run as root.
        if (geteuid() == 0) {
            as_ = "runuser -u postgres -- ";
            run("chown -R postgres " + folder_.string());
        }
        const std::string data = " -D " + (folder_ / "data").string();
        isRunning_ =
            runAsUser("initdb" + data + " -U tester -A scram-sha-256 --pwfile=" + (folder_ / "password").string() +
                      " -E UTF8 --locale=C.UTF-8 --no-sync") &&
            runAsUser("pg_ctl" + data + " -w -l " + (folder_ / "log").string() +
                      " -o \"-c listen_addresses= -c fsync=off -k " + folder_.string() + "\" start");
        if (!isRunning_) whyNot_ = "PostgreSQL doesn't start";
    }
    ~TestServer() {
        if (isRunning_) runAsUser("pg_ctl -D " + (folder_ / "data").string() + " -m immediate stop");
        std::error_code error;
        if (!folder_.empty()) std::filesystem::remove_all(folder_, error);
    }
    TestServer(const TestServer&) = delete;

    bool isRunning() const { return isRunning_; }
    const std::string& whyNot() const { return whyNot_; }
    // Without user and password.
    std::string place() const {
        return "Driver=PostgreSQL Unicode;Servername=" + folder_.string() + ";Database=postgres;";
    }

  private:
    static bool run(const std::string& command) { return std::system((command + " >/dev/null 2>&1").c_str()) == 0; }
    bool runAsUser(const std::string& command) { return run("cd / && " + as_ + (programs_ / command).string()); }

    std::filesystem::path programs_, folder_;
    std::string as_, whyNot_;
    bool isRunning_ = false;
};

}  // namespace platform::sql
