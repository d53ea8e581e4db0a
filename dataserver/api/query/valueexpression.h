// One value expression of a set program: collected instruction by instruction, then run for each member of a set, or
// once without any.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "dataserver/api/query/categoryset.h"
#include "dataserver/api/query/queryrun.h"
#include "dataserver/util/program.h"

namespace qmds::api {

// What the values of one program share. Values of type Text hold offsets into the texts.
struct ValueContext {
    QueryRun& run;
    bool missingIsZero = false;
    Registers registers;
    std::string texts;

    QmdsValue keepText(QmdsValue value, std::string_view text);
    std::string_view textOf(const QmdsValue& value) const;
    Number numberOf(const QmdsValue& value) const;
};

class ValueExpression {
  public:
    bool isOpen() const { return open_; }
    bool marksCurrent() const { return marksCurrent_; }
    bool usesCurrent() const { return usesCurrent_; }

    // Begins with a value, as if it had been pushed.
    void beginWith(const QmdsValue& value, std::string_view text);
    // `program`: the bytes in which the instruction stands.
    Result<> add(const Instruction& instruction, std::span<const std::uint8_t> program);
    // The collected program; the expression is empty afterwards.
    Result<Program> close();

  private:
    std::vector<std::uint8_t> bytes_;
    std::size_t prefix_ = 0;  // jumps count from behind it
    bool open_ = false, marksCurrent_ = false, usesCurrent_ = false;
};

struct MemberValues {
    std::vector<QmdsValue> results;
    std::vector<QmdsValue> current;  // what was marked or used as the current value; empty when nothing was
};

// `keepsCurrent`: the program marks or uses the current value; the set's own values are what it finds there.
Result<MemberValues> evaluateMembers(ValueContext& context, const Program& program, const CategorySet& set,
                                     bool keepsCurrent);
// Without a member. The state is Skipped when the expression leaves no value.
Result<QmdsValue> evaluateOnce(ValueContext& context, const Program& program);

}  // namespace qmds::api
