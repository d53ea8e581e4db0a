// Rows of a database: those of one statement on one connection.
#pragma once

#include <optional>

#include "builder/engine/sources/read/reader.h"
#include "builder/engine/sources/read/textdecoder.h"
#include "platform/sql/sql.h"

namespace engine {

class SqlReader : public SourceReader {
  public:
    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    Outcome describe(std::vector<FieldDescription>& fields) override;

  private:
    Outcome failed(Outcome outcome, const platform::sql::SqlFailure& failure);
    Outcome cannotRead(const SourceSpec& spec, const platform::sql::SqlFailure& failure);
    Field field(RowBlock& block, std::size_t row, std::size_t column, std::size_t longestText) const;

    std::function<void(const std::string&)> tell_;
    std::optional<platform::sql::Connection> connection_;
    std::optional<platform::sql::Cursor> cursor_;
    TextDecoder decoder_{CharacterType::Default};
    mutable std::string buffer_;
};

// A statement that may ask for the current user: ":user_name" and ":user_classes" outside quotes and comments are
// parameters, so their values never become part of the statement.
struct BoundStatement {
    std::string text;
    std::vector<std::string> parameters;
};
BoundStatement bindUser(std::string_view sql, const std::string& userName, const std::string& userClasses);

}  // namespace engine
