// Thin owners over SQLite: a database, a prepared statement, a transaction. Failures carry SQLite's (extended) number
// and a text that names the file.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/result.h"

struct sqlite3;
struct sqlite3_stmt;

namespace platform {

// To be called before anything else of SQLite's; Database does so itself.
void startSqlite();

class Statement {
  public:
    Statement() = default;
    Statement(Statement&&) noexcept;
    Statement& operator=(Statement&&) noexcept;
    ~Statement();

    // Parameters count from 1. Texts and blobs are not copied: they must live until the next reset().
    Statement& bind(int parameter, std::int64_t value);
    Statement& bind(int parameter, double value);
    Statement& bind(int parameter, std::string_view text);
    Statement& bind(int parameter, std::span<const std::uint8_t> blob);
    Statement& bindNull(int parameter);

    // True: a row is there. False: the statement is done and has been reset. A bind that failed fails here.
    Result<bool> step();
    // Runs to the end and resets.
    Result<void> run();
    void reset();

    // Columns count from 0; views are good until the next step or reset.
    std::int64_t integer(int column) const;
    double real(int column) const;
    std::string_view text(int column) const;
    std::span<const std::uint8_t> blob(int column) const;
    bool isNull(int column) const;

  private:
    friend class Database;
    Statement& bound(int status);
    sqlite3_stmt* statement_ = nullptr;
    int badBinding_ = 0;
};

enum class OpenMode { Read, Write, Create };  // Create: fails when the file exists

class Database {
  public:
    // `vfs`: the name of a registered file layer of SQLite's; null is the usual one.
    static Result<Database> open(const std::string& path, OpenMode mode, const char* vfs = nullptr);
    static Result<Database> inMemory();
    Database() = default;
    Database(Database&&) noexcept;
    Database& operator=(Database&&) noexcept;
    ~Database();

    explicit operator bool() const { return handle_ != nullptr; }

    Result<void> execute(const std::string& sql);
    Result<Statement> prepare(std::string_view sql);
    Result<std::int64_t> integer(const std::string& sql);  // first column of the first row
    Failure failure(std::string_view doing) const;         // of the last call
    Result<void> close();

    sqlite3* handle() const { return handle_; }
    const std::string& path() const { return path_; }

  private:
    sqlite3* handle_ = nullptr;
    std::string path_;
};

// Rolls back unless committed.
class Transaction {
  public:
    static Result<Transaction> begin(Database& database, bool immediate = true);
    Transaction(Transaction&&) noexcept;
    ~Transaction();
    Result<void> commit();

  private:
    explicit Transaction(sqlite3* handle) : handle_(handle) {}
    sqlite3* handle_;
};

}  // namespace platform
