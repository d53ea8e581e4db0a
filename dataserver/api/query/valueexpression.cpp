/*
 * Collects the instructions of one expression into a program of its own and runs it over the
 * members of a set, or once without a member. The cells of all its queries are computed in one
 * batch first; then a runner lines up cells and member texts as operands for the evaluator. Text
 * values are offsets into a string: the runner's own string during a run, the context's string
 * once a result is kept. Registers live in the context and so carry over from one member to the
 * next.
 */
#include "dataserver/api/query/valueexpression.h"

#include <cstring>
#include <limits>

#include "dataserver/api/query/cellbatch.h"
#include "dataserver/api/query/textsearch.h"

namespace qmds::api {

namespace {

bool isText(const QmdsValue& value) {
    return value.type == ValueType::Text && value.state == State::Number;
}

}  // namespace

// Gives a text value a place in the context's texts and returns it with the new offset; other
// values pass unchanged. If "hot" is the first text it gets offset 0, and the next one gets 4.
// Texts are appended and not removed, so offsets stay good, but an append may move the string and
// end the life of views from textOf.
QmdsValue ValueContext::keepText(QmdsValue value, std::string_view text) {
    if (!isText(value)) return value;
    value.bits = texts.size();
    texts.append(text);
    // textOf makes its view from a bare pointer, so this zero is what ends the text.
    texts += '\0';
    return value;
}

std::string_view ValueContext::textOf(const QmdsValue& value) const {
    return isText(value) && value.bits < texts.size() ? std::string_view(texts.data() + value.bits)
                                                      : std::string_view();
}

Number ValueContext::numberOf(const QmdsValue& value) const {
    return isText(value) ? Number::ofText(textOf(value).data()) : unpack(value);
}

// Must come before the first add, because the number branch writes from the start of the bytes and
// the prefix is taken from their whole length. It leaves the expression not open: only add does
// that.
void ValueExpression::beginWith(const QmdsValue& value, std::string_view text) {
    if (isText(value)) {
        bytes_.push_back(static_cast<std::uint8_t>(Opcode::PushText));
        bytes_.insert(bytes_.end(), text.begin(), text.end());
        bytes_.push_back(0);
    } else {
        bytes_.resize(1 + sizeof value);
        bytes_[0] = static_cast<std::uint8_t>(Opcode::PushNumber);
        std::memcpy(&bytes_[1], &value, sizeof value);
    }
    prefix_ = bytes_.size();
}

Result<> ValueExpression::add(const Instruction& instruction, std::span<const std::uint8_t> program) {
    const auto bytes = program.subspan(instruction.position, instruction.length);
    const std::size_t at = bytes_.size();
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
    open_ = true;
    marksCurrent_ |= instruction.opcode == Opcode::MarkCurrentValue;
    usesCurrent_ |= instruction.opcode == Opcode::UseCurrentValue;
    // Jump targets count from the first added instruction, so they move by the length of the
    // prefix. Behind a pushed "hot", which takes 5 bytes, target 12 becomes 17. The operand is 16
    // bits, signed, and stands right behind the opcode; a target above 32767 can't be written and
    // fails.
    if (instruction.opcode == Opcode::Jump || instruction.opcode == Opcode::JumpUnless) {
        const std::size_t target = instruction.numbers[0] + prefix_;
        if (target > std::numeric_limits<std::int16_t>::max()) return fail(Error::MalformedExpression);
        const auto operand = static_cast<std::int16_t>(target);
        std::memcpy(&bytes_[at + 1], &operand, sizeof operand);
    }
    return {};
}

// Decodes before the reset, which happens even when decoding fails. The reset also clears the
// flags, so marksCurrent() and usesCurrent() have to be asked before closing.
Result<Program> ValueExpression::close() {
    bytes_.push_back(static_cast<std::uint8_t>(Opcode::End));
    auto program = Program::decode(bytes_, Kind::SetExpression);
    *this = {};
    return program;
}

namespace {

// Runs a program whose cells are there already.
class Runner {
  public:
    Runner(ValueContext& context, const Program& program) : context_(context), program_(program) {}

    // member: 0 for none. cells(n): the value of the n-th query.
    template <class Cells>
    Result<QmdsValue> run(QmdsId member, Cells&& cells) {
        operands_.clear();
        texts_.clear();
        std::size_t query = 0;
        // Operands go in program order, while queries are counted apart: for query, text, query
        // the cells asked for are 0 and 1.
        for (const Operand& operand : program_.operands()) {
            if (operand.opcode == Opcode::Query) {
                operands_.push_back(cells(query++));
                continue;
            }
            const auto text = TRY(readMemberText(operand, member));
            operands_.push_back(text);
        }
        const Outcome outcome = evaluator_.run(program_, {{}, operands_, &context_.registers, texts_});
        // ResultStands is let through with its value; evaluateMembers then judges the value by its
        // state.
        if (outcome.status != Error::None && outcome.status != Error::ResultStands) return fail(outcome.status);
        // Replaces just the final result. Missing values inside the calculation reach the
        // evaluator as they are.
        if (outcome.value.state == State::Missing && context_.missingIsZero) return QmdsValue::int32(0);
        // The next run clears texts_, so a text result has to move to the context now.
        return context_.keepText(outcome.value, outcome.text);
    }

  private:
    Result<QmdsValue> readMemberText(const Operand& operand, QmdsId member) {
        // An operand without an id means the member at hand. When there is none either, as in
        // evaluateOnce, the text is missing.
        const QmdsId id = operand.id != 0 ? operand.id : member;
        if (id == 0) return QmdsValue::absent(State::Missing);
        const auto text = TRY(readText(context_.run.connection, id, static_cast<std::uint16_t>(operand.textKind)));
        QmdsValue value{State::Number, 0, ValueType::Text, 0, texts_.size()};
        texts_.append(text.text);
        texts_ += '\0';
        return value;
    }

    ValueContext& context_;
    const Program& program_;
    Evaluator evaluator_;
    std::vector<QmdsValue> operands_;
    std::string texts_;
};

// The cells of all queries of a program, for each of the members; the members of one query lie side by side.
Result<std::vector<QmdsValue>> readCells(ValueContext& context, const Program& program, const CategorySet& set) {
    // The order of adding fixes the layout that evaluateMembers relies on: with 3 members, query 1
    // of member 2 is cell 1 * 3 + 2 = 5.
    CellBatch batch(context.run);
    for (const Operand& operand : program.operands())
        for (std::size_t i = 0; operand.opcode == Opcode::Query && i < set.size(); ++i)
            batch.add(operand.domain, set.member(i));
    std::vector<QmdsValue> cells(batch.size());
    TRY(batch.compute(cells));
    return cells;
}

}  // namespace

Result<MemberValues> evaluateMembers(ValueContext& context, const Program& program, const CategorySet& set,
                                     bool keepsCurrent) {
    const auto cells = TRY(readCells(context, program, set));
    MemberValues values;
    values.results.reserve(set.size());
    Runner runner(context, program);
    for (std::size_t i = 0; i < set.size(); ++i) {
        // Asked before each member, so that a long evaluation can end between two of them.
        TRY(context.run.goOn());
        if (keepsCurrent && !set.values.empty())
            context.registers.store(Registers::CurrentValue, set.values[i], context.textOf(set.values[i]));
        const auto value =
            TRY(runner.run(set.member(i)[0], [&](std::size_t query) { return cells[query * set.size() + i]; }));
        // A result without a usable value fails the whole set, and the results so far are dropped.
        // Missing is not among these states and stays a valid result.
        if (value.state == State::Skipped) return fail(Error::NoValueExpression);
        if (value.state == State::Unset || value.state == State::Error) return fail(Error::ResultStands);
        values.results.push_back(value);
        // Copied for each member because the next one may overwrite the register. The entries run
        // parallel to the results.
        if (keepsCurrent)
            values.current.push_back(context.keepText(context.registers.value(Registers::CurrentValue),
                                                      context.registers.text(Registers::CurrentValue)));
    }
    return values;
}

// There is one cell for each query, so the query's number is its index. A skipped result is
// returned to the caller here, not turned into an error.
Result<QmdsValue> evaluateOnce(ValueContext& context, const Program& program) {
    CellBatch batch(context.run);
    for (const Operand& operand : program.operands())
        if (operand.opcode == Opcode::Query) batch.add(operand.domain);
    std::vector<QmdsValue> cells(batch.size());
    TRY(batch.compute(cells));
    return Runner(context, program).run(0, [&](std::size_t query) { return cells[query]; });
}

}  // namespace qmds::api
