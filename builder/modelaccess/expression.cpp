/*
 * Answers questions about a calculation typed as text: what its words mean, which names it could
 * use, and whether its owner can have it. Reading and listing start from typed(), which describes
 * the owner to the engine's reader, while verify() builds the calculation on a live object inside
 * tryOut. An edit copy whose object isn't in the model yet gets one from its EditState for that
 * moment. Copies of an expression share one Memory, so names found through one serve the others
 * too.
 */
#include "builder/modelaccess/expression.h"

#include "builder/engine/expr/calc/functions.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/text/typed.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/expressions.h"
#include "builder/modelaccess/model.h"
#include "platform/text/text.h"

namespace modelaccess {

using engine::Ref;

// What names stand for, until the model changes.
struct LwExpression::Memory {
    engine::KnownNames names{};
    // The value of access().changes at the last read(); a different one means that the names are
    // out of date.
    std::uint64_t changes = 0;
    engine::TypedExpression newOwner{};  // of one that isn't in the model yet
};

// With no state given, the owner must not be empty: typed() and verify() ask the state for an
// object when there is no owner.
LwExpression::LwExpression(const LwObject& owner) : LwExpression(owner, expressionText(Record::of(owner)), nullptr) {}

LwExpression::LwExpression(const LwObject& owner, std::string text, std::shared_ptr<EditState> state)
    : owner_(owner), text_(std::move(text)), state_(std::move(state)), memory_(std::make_shared<Memory>()) {}

LwObject LwExpression::place() const {
    return Record::handle(engine::UniqueObject(typed().parent));
}
LwModel LwExpression::model() const {
    return handleOf<LwModel>(engine::session().application);
}

// Without an owner in the model, the first call makes one within tryOut and keeps its description,
// not the object; later calls find fresh.owner set and skip that. For an edit copy of a column the
// result kind follows the edited settings, not the stored ones: a numeric column switched to
// ColumnStorage::Text now gives Char, unless its data class is Date.
engine::TypedExpression LwExpression::typed() const {
    engine::TypedExpression& fresh = memory_->newOwner;
    if (!owner_ && fresh.owner == engine::ObjectType::None)
        tryOut([&] {
            const Ref<engine::Object> owner = state_->make(nullptr);
            if (!owner) return engine::session().error;
            fresh = typedFor(owner, {});
            return Outcome(MessageId::None);
        });
    engine::TypedExpression typed = owner_ ? typedFor(Record::of(owner_), {}) : fresh;
    if (column_) typed.result = resultOf(column_->first, column_->second);
    return typed;
}

ObjectType LwExpression::kind() const {
    switch (typed().owner) {
        case engine::ObjectType::Measure:
            return ObjectType::Measure;
        case engine::ObjectType::Column:
            return ObjectType::Column;
        // typedFor() reports a calculation definition as a Dimension, so this turns it back.
        case engine::ObjectType::Dimension:
            return ObjectType::CalculationDefinition;
        default:
            return ObjectType::Category;
    }
}

std::vector<ExpressionWord> LwExpression::read(std::string_view text) const {
    engine::TypedExpression typed = this->typed();
    typed.text = text;
    Memory& memory = *memory_;
    // After a change to the model a remembered name may stand for another object or for none, so
    // reading starts afresh.
    if (memory.changes != access().changes) memory.names.clear();
    memory.changes = access().changes;
    std::vector<ExpressionWord> words;
    for (const engine::TypedWord& word : engine::readTyped(typed, &memory.names).words)
        words.push_back(
            {word.begin, word.length, word.code, Record::handle(word.object), word.fault, word.expected, word.allowed});
    return words;
}

std::vector<ExpressionOperand> LwExpression::operands() const {
    const engine::TypedExpression typed = this->typed();
    std::vector<ExpressionOperand> operands;
    const auto add = [&](auto object, bool calculated) {
        // An owner isn't offered to itself. Without owner_ the id came from an object made for a
        // moment, so it says nothing about those in the model.
        if (object->id == typed.id && owner_) return;
        operands.push_back(
            {Record::handle(object), engine::ObjectGetNameEx(object), engine::operandKind(object), calculated});
    };
    // A measure with its folder set is listed only if it has a calculation.
    if (typed.owner == engine::ObjectType::Measure)
        for (const Ref<engine::Measure> measure : engine::modelMeasures.of(engine::session().application))
            if (!measure->folder || measure->calculation) add(measure, bool(measure->calculation));
    // For categories and definitions the parent is a dimension, not a query, so they get no
    // operands.
    if (const auto query = engine::as<engine::Query>(engine::UniqueObject(typed.parent)))
        for (const Ref<engine::Column> column : engine::columnsOf.of(query))
            if (column->dataClass != DataClass::Ignore && column->dataClass != DataClass::Member)
                add(column, bool(column->calculation));
    return operands;
}

void LwExpression::verify(std::string_view text) const {
    tryOut([&] {
        // typed() keeps no object, but the checks below need a live one, so a missing owner is
        // made again here.
        const Ref<engine::Object> owner = owner_ ? Record::of(owner_) : state_->make(nullptr);
        if (!owner) return engine::session().error;
        engine::TypedExpression typed = typedFor(owner, text);
        if (column_) typed.result = resultOf(column_->first, column_->second);
        Ref<engine::Calculation> made;
        const Outcome error = makeCalculation(owner, typed, made);
        const auto definition = engine::as<engine::CalculationDefinition>(owner);
        // Other kinds are done here, and so is an empty text, which leaves made empty without an
        // error.
        if (error != MessageId::None || !made || !definition) return error;
        // It is to make categories, too.
        TRY(engine::CalcDefSetExpVal(definition, made));
        // Generating works on the definition itself, so the calculation had to be set first. A
        // text that makeCalculation() accepts can still be refused here.
        const Outcome failed = engine::generateQuietly(definition);
        if (failed == MessageId::CalculationDefinitionInvalid)
            engine::AddServiceMessage("It can name one set or level, or two in a share.");
        return failed;
    });
}

WordInfo wordInfo(TokenCode code) {
    const calc::Word& word = calc::word(code);
    WordInfo info{.text = std::string(platform::trim(calc::textOf(code, true)))};
    if (word.tip != MessageId::None) info.tip = language::LoadStringT(word.tip);
    // Words of other roles have no arguments to tell, so text and tip are enough.
    if (word.role != calc::Role::Function && word.role != calc::Role::Summary) return info;
    const calc::Form& form = word.forms[0];
    info.takesMore = form.count == calc::Form::List;
    // List is a marker, not a number of arguments: one kind is given, and takesMore says that it
    // repeats.
    const std::size_t count = info.takesMore ? 1 : form.count;
    for (std::size_t i = 0; i < count; ++i) {
        // The order must match the numbers in form.arguments, which serve as the index: 0 and 2
        // give Number and Date.
        constexpr ValueKind Kinds[]{ValueKind::Number, ValueKind::Char, ValueKind::Date, ValueKind::Bool};
        info.arguments.push_back(Kinds[static_cast<std::size_t>(form.arguments[i])]);
    }
    return info;
}

}  // namespace modelaccess
