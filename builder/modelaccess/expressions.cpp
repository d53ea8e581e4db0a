/*
 * Turns the calculations of measures, columns, categories and calculation definitions into text
 * and back. On the way back, typedFor() describes the owner, makeCalculation() has the engine read
 * the text, and fits() then checks the result against that owner. When reading fails, reasonFor()
 * reads the text once more to find words for the user. Refusals are returned as an Outcome, with
 * the details added as service messages.
 */
#include "builder/modelaccess/expressions.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"
#include "builder/engine/session/engine.h"
#include "builder/modelaccess/record.h"
#include "platform/text/text.h"

namespace modelaccess {
namespace {

using engine::as;
using engine::Ref;

// The message depends on the kind of owner; categories and calculation definitions share the last
// one, which carries the name.
Outcome refuseUnreadable(Ref<engine::Object> owner) {
    if (as<engine::Measure>(owner)) return MessageId::MeasureExpressionNeeded;
    if (as<engine::Column>(owner)) return MessageId::ColumnCalculationError;
    return Outcome(MessageId::CalculationDefinitionInvalid, nameOf(owner));
}

// Categories and definitions are verified by the engine against their dimension. Measures and
// columns need one check here, that the calculation doesn't refer to its owner.
Outcome fits(Ref<engine::Object> owner, Ref<engine::Calculation> calculation) {
    if (const Ref<engine::Category> category = as<engine::Category>(owner))
        return engine::CalcVerification(category->dimension, calculation, owner);
    if (const Ref<engine::CalculationDefinition> definition = as<engine::CalculationDefinition>(owner))
        return engine::CalcVerification(definition->dimension, calculation, owner);
    if (!engine::refersTo(calculation, owner)) return MessageId::None;
    return owner->type == engine::ObjectType::Measure ? MessageId::MeasureRefersToItself
                                                      : MessageId::ColumnRefersToItself;
}

}  // namespace

// The data class goes before the storage: a Date column stored as Text still gives Date, and a
// Description is Char however it is stored. Other classes follow the storage, where all but Text
// count as Number.
engine::ValueKind resultOf(engine::DataClass dataClass, engine::ColumnStorage storage) {
    switch (dataClass) {
        case engine::DataClass::Date:
            return engine::ValueKind::Date;
        case engine::DataClass::Description:
            return engine::ValueKind::Char;
        default:
            return storage == engine::ColumnStorage::Text ? engine::ValueKind::Char : engine::ValueKind::Number;
    }
}

engine::TypedExpression typedFor(Ref<engine::Object> owner, std::string_view text) {
    engine::TypedExpression typed{.owner = owner->type, .id = owner->id, .text = text};
    if (const Ref<engine::Category> category = as<engine::Category>(owner)) typed.parent = category->dimension->id;
    if (const Ref<engine::CalculationDefinition> definition = as<engine::CalculationDefinition>(owner)) {
        // Definitions are read as calculations of their dimension. expressionText() uses the same
        // context and LwExpression::kind() maps it back, so the three must stay in step.
        typed.owner = engine::ObjectType::Dimension;
        typed.parent = definition->dimension->id;
    }
    if (const Ref<engine::Column> column = as<engine::Column>(owner)) {
        typed.parent = column->query->id;
        // Columns alone ask for a certain result; for other owners it keeps its default.
        typed.result = resultOf(column->dataClass, column->storage);
    }
    return typed;
}

std::string expressionText(Ref<engine::Calculation> calculation, engine::ObjectType context) {
    if (!calculation) return {};
    return std::string(platform::trim(
        engine::CalculationGetExpressionText(calculation, context, {.codes = true, .displayWords = true})));
}

std::string expressionText(Ref<engine::Object> owner) {
    if (const auto measure = as<engine::Measure>(owner)) return expressionText(measure->calculation, owner->type);
    if (const auto column = as<engine::Column>(owner)) return expressionText(column->calculation, owner->type);
    if (const auto definition = as<engine::CalculationDefinition>(owner))
        return expressionText(definition->calculation, engine::ObjectType::Dimension);
    // Last of the four kinds; an object of another kind gives an empty text, not an error.
    const auto category = as<engine::Category>(owner);
    return category ? expressionText(engine::CategoryExpVal(category), owner->type) : std::string();
}

namespace {

// Which name nobody has, or what else can't be read.
std::string reasonFor(const engine::TypedExpression& expression) {
    // The first word with one of these four faults decides, so an unknown name ahead of an open
    // quote is what gets reported. Other faults are passed over and, if nothing else is found, end
    // in the general sentence below.
    for (const engine::TypedWord& word : engine::readTyped(expression).words) {
        const std::string typed(expression.text.substr(word.begin, word.length));
        switch (word.fault) {
            case engine::Fault::UnknownWord:
                return "Here " + typed + " means nothing. Names stand in double quotes.";
            case engine::Fault::UnknownName:
                return "Nothing here is called " + typed + ".";
            case engine::Fault::AmbiguousName:
                return "More than one category or level is called " + typed + ".";
            case engine::Fault::OpenQuote:
                return "The closing quote is missing: " + typed;
            default:
                break;
        }
    }
    return "This can't be worked out: " + std::string(expression.text);
}

}  // namespace

Outcome makeCalculation(Ref<engine::Object> owner, const engine::TypedExpression& typed,
                        Ref<engine::Calculation>& made) {
    // Cleared first, so that after a refusal the caller doesn't hold an earlier calculation.
    made = {};
    // A text of blanks counts as empty: it succeeds and made stays empty, so callers must test
    // made as well as the outcome.
    if (platform::trim(typed.text).empty()) return MessageId::None;
    const Ref<engine::Calculation> calculation = engine::CalcCreate();
    bool understood = false;
    const Outcome unread = engine::ProcessExpressionBuf(calculation, typed, understood);
    // Two cases count as unreadable: the engine didn't understand the text, or it reported no
    // error but the value kind stayed Null. The first replaces whatever error came with it by the
    // owner's own message.
    if (!understood || (unread == MessageId::None && calculation->valueKind == engine::ValueKind::Null)) {
        engine::AddServiceMessage(reasonFor(typed));
        return refuseUnreadable(owner);
    }
    // Here the text was understood but refused for a reason of the engine's, which is passed on
    // unchanged.
    if (unread != MessageId::None) return unread;
    const Outcome error = fits(owner, calculation);
    // Handed out only after fits() agrees, so a calculation that was refused never reaches the
    // caller.
    if (error == MessageId::None) made = calculation;
    return error;
}

}  // namespace modelaccess
