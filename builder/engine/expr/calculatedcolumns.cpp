/*
 * Turns the calculated columns of a query into programs in a ColumnSet. It first registers them
 * with name and type, then compiles their expressions one by one, and at last prepares the set.
 * While an expression is compiled, a callback gives the numbers of the columns it reads; ordinary
 * columns become inputs the first time they are needed. The set and the ColumnsOfSet are filled in
 * step, so that one position means the same column in both.
 */
#include "builder/engine/expr/calculatedcolumns.h"

#include <algorithm>

#include "builder/engine/expr/compiler.h"
#include "builder/engine/expr/tokens.h"
#include "builder/engine/model/source.h"
#include "builder/language/outcome.h"

namespace engine {
namespace {

using calc::ValueType;

ValueType typeOf(Ref<Column> column) {
    return column->dataClass == DataClass::Description ? ValueType::Text
           : column->dataClass == DataClass::Date      ? ValueType::Date
                                                       : ValueType::Number;
}
ValueKind kindOf(ValueType type) {
    return type == ValueType::Text ? ValueKind::Char : type == ValueType::Date ? ValueKind::Date : ValueKind::Number;
}

class Preparation {
  public:
    Preparation(calc::ColumnSet& set, ColumnsOfSet& columns) : set_(set), columns_(columns) {}

    Outcome run(Ref<Query> query) {
        // All are registered before the first is compiled, so that a column can use one that comes
        // later in the query: numberOf already finds it.
        for (Ref<Column> column : columnsOf.of(query))
            if (column->calculation) {
                set_.addCalculated(ColumnGetName(column), typeOf(column));
                columns_.calculated.push_back(column);
            }
        for (std::size_t i = 0; i < columns_.calculated.size(); ++i) {
            auto program = compiled(columns_.calculated[i]);
            if (!program) {
                return Outcome(MessageId::ColumnNotCalculable, ColumnGetName(columns_.calculated[i]));
            }
            set_.setProgram(calc::ColumnSet::calculatedColumn(i), std::move(*program));
        }
        return set_.prepare();
    }

  private:
    std::optional<calc::Program> compiled(Ref<Column> column) {
        std::vector<Ref<ExpressionToken>> owners;
        std::vector<PlainToken> tokens = plainTokens(column->calculation->expression, {}, &owners);
        const auto columnAt = [&owners](std::size_t token) { return as<Column>(TokenObject(owners[token])); };
        // What is calculated has a type, also when its class doesn't tell one.
        for (std::size_t i = 0; i < tokens.size(); ++i)
            if (const Ref<Column> used = columnAt(i); used && used->calculation) tokens[i].kind = kindOf(typeOf(used));
        // Has to follow the loop above, which changes kinds in the tokens that are walked and
        // compiled.
        const Walked walked = walk(tokens, {.result = kindOf(typeOf(column))});
        return compile(tokens, walked, typeOf(column), [&](std::size_t token, ValueType type) {
            return numberOf(columnAt(token), column->query, type);
        });
    }

    // Empty for a token without a column and for a column of another query.
    std::optional<std::uint16_t> numberOf(Ref<Column> column, Ref<Query> query, ValueType type) {
        if (!column || column->query != query) return {};
        const auto calculated = std::ranges::find(columns_.calculated, column);
        if (calculated != columns_.calculated.end())
            return calc::ColumnSet::calculatedColumn(
                static_cast<std::size_t>(calculated - columns_.calculated.begin()));
        // Column and type must both match. A column read as number and then as text fills two
        // places, say 0 and 1, and a further use as text gives 1 again.
        for (std::size_t input = 0; input < columns_.inputs.size(); ++input)
            if (columns_.inputs[input] == column && set_.inputs()[input] == type)
                return static_cast<std::uint16_t>(input);
        // Both lists grow by one here; the search above relies on it, as it uses one index for
        // both.
        columns_.inputs.push_back(column);
        return set_.addInput(type);
    }

    calc::ColumnSet& set_;
    ColumnsOfSet& columns_;
};

}  // namespace

Outcome columnSetOf(Ref<Query> query, calc::ColumnSet& set, ColumnsOfSet& columns) {
    return Preparation(set, columns).run(query);
}

}  // namespace engine
