// Calculations as people type them.
//
//     const LwExpression margin(model.measures().find("Margin"));
//     print(margin.text());                              // "Revenue" - "Cost"
//     margin.verify("\"Revenue\" - \"Margin\"");         // throws LwError: it refers to itself
#pragma once

#include "builder/modelaccess/edit.h"

namespace modelaccess {

// The calculation of a measure, category, calculation definition or column, or of an edit copy of one, which may not be
// in the model yet. It holds a text only: what the engine makes of a text to check it is gone right afterwards.
class LwExpression {
  public:
    explicit LwExpression(const LwObject& owner);
    template <class T>
    explicit LwExpression(const Edit<T>& edit) : LwExpression(edit.object(), edit->expression, edit.state_) {}

    const LwObject& owner() const { return owner_; }  // empty while it isn't in the model
    const std::string& text() const { return text_; }

    // Throws LwError with the reason when the owner can't have this calculation: it can't be read, doesn't fit, or
    // leads back to the owner. An empty text is always good.
    void verify(std::string_view text) const;

  private:
    LwExpression(const LwObject& owner, std::string text, std::shared_ptr<EditState> state)
        : owner_(owner), text_(std::move(text)), state_(std::move(state)) {}

    LwObject owner_;
    std::string text_;
    std::shared_ptr<EditState> state_;  // makes an owner for a moment
};

}  // namespace modelaccess
