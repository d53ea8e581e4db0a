// Calculations as people type them.
//
//     const LwExpression margin(model.measures().find("Margin"));
//     print(margin.text());                              // "Revenue" - "Cost"
//     for (const ExpressionWord& word : margin.read("\"Revenue\" - avg"))
//         if (word.fault != Fault::None) mark(word);     // avg
//     margin.verify("\"Revenue\" - \"Margin\"");         // throws LwError: it refers to itself
#pragma once

#include <optional>
#include <vector>

#include "builder/engine/expr/expected.h"
#include "builder/modelaccess/edit.h"

namespace engine {
struct TypedExpression;
}

namespace modelaccess {

using engine::Fault;
using engine::TokenCode;
using engine::ValueKind;

// A word of a typed text.
struct ExpressionWord {
    std::size_t begin = 0, length = 0;  // bytes
    TokenCode code = TokenCode::None;   // None: unknown
    LwObject object{};                  // what a name stands for
    Fault fault = Fault::None;
    std::uint32_t expected = 0;  // what may stand here (engine::Expected),
    std::uint16_t kinds = 0;     // and of which kinds

    std::size_t end() const { return begin + length; }
};

// A measure or column that a calculation can name.
struct ExpressionOperand {
    LwObject object{};
    std::string name{};
    ValueKind kind = ValueKind::Null;  // of its values; Null: nothing tells
    bool calculated = false;
};

// The calculation of a measure, category, calculation definition or column, or of an edit copy of one, which may not be
// in the model yet. It holds a text only: what the engine makes of a text to check it is gone right afterwards.
class LwExpression {
  public:
    explicit LwExpression(const LwObject& owner);
    template <class T>
    explicit LwExpression(const Edit<T>& edit) : LwExpression(edit.object(), edit->expression, edit.state_) {
        if constexpr (std::is_same_v<T, LwColumn>) column_ = {edit->dataClass, edit->storage};
    }

    const LwObject& owner() const { return owner_; }  // empty while it isn't in the model
    const std::string& text() const { return text_; }
    ObjectType kind() const;  // of the owner: Measure, Column, Category or CalculationDefinition
    LwObject place() const;   // the dimension or source whose objects it names; empty for measures
    LwModel model() const;

    // What a text consists of. The last word stands for its end, where something can be missing. Nothing is stored or
    // changed, so it can be asked for each key that is pressed.
    std::vector<ExpressionWord> read(std::string_view text) const;
    // The other measures of the model, or columns of the source that count; none for categories and
    // definitions.
    std::vector<ExpressionOperand> operands() const;
    // Throws LwError with the reason when the owner can't have this calculation: it can't be read, doesn't fit, or
    // leads back to the owner. An empty text is always good.
    void verify(std::string_view text) const;

  private:
    struct Memory;
    engine::TypedExpression typed() const;
    LwExpression(const LwObject& owner, std::string text, std::shared_ptr<EditState> state);

    LwObject owner_;
    std::string text_;
    std::optional<std::pair<DataClass, ColumnStorage>> column_;  // of an edit copy: what it is to be
    std::shared_ptr<EditState> state_;                           // makes an owner for a moment
    std::shared_ptr<Memory> memory_;
};

// A word of expressions as the user's language has it.
struct WordInfo {
    std::string text{};
    std::string tip{};                   // what it does
    std::vector<ValueKind> arguments{};  // of a function
    bool takesMore = false;              // as many as are given
};
WordInfo wordInfo(TokenCode code);

}  // namespace modelaccess
