#include "builder/modelaccess/expression.h"

#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/expressions.h"

namespace modelaccess {

LwExpression::LwExpression(const LwObject& owner) : owner_(owner), text_(expressionText(Record::of(owner))) {}

void LwExpression::verify(std::string_view text) const {
    tryOut([&] {
        const engine::Ref<engine::Object> owner = owner_ ? Record::of(owner_) : state_->make(nullptr);
        if (!owner) return engine::session().error;
        engine::Ref<engine::Calculation> made;
        return makeCalculation(owner, text, made);
    });
}

}  // namespace modelaccess
