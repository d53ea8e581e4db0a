// Rows of a database: those of one statement on one connection.
//
// All that a database may take its time for happens in threads of their own, so that the caller can go on asking
// whether somebody still waits; if not, the database hears of it. Who reads all rows gets some while the next ones
// come.
#pragma once

#include <future>

#include "builder/engine/sources/read/reader.h"
#include "platform/sql/sql.h"

namespace engine {

class SqlReader : public SourceReader {
  public:
    ~SqlReader() override { close(); }

    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    Outcome describe(std::vector<FieldDescription>& fields) override;

  private:
    class Conversation;  // what the other thread has
    using Step = platform::sql::Result<void>;

    void begin(std::function<Step(Conversation&)> step);
    Step wait();
    void giveUp();
    Outcome failed(Outcome outcome, const platform::sql::SqlFailure& failure);
    Outcome cannotRead(const SourceSpec& spec, const platform::sql::SqlFailure& failure);

    std::function<void(const std::string&)> tell_;
    SourceSpec::Wait wait_;
    std::shared_ptr<Conversation> talk_;
    std::future<Step> step_;  // under way while it is valid
};

// A statement that may ask for the current user: ":user_name" and ":user_classes" outside quotes and comments are
// parameters, so their values never become part of the statement.
struct BoundStatement {
    std::string text;
    std::vector<std::string> parameters;
};
BoundStatement bindUser(std::string_view sql, const std::string& userName, const std::string& userClasses);

}  // namespace engine
