/*
 * Writes what CellComposer puts out as postfix code for the data server, each operand in front of
 * the opcode that uses it. appendProgram runs the composer over a ProgramOutput and closes a
 * complete program with End.
 */
#include "client/formats/calculations/cellprogram.h"

#include "client/support/bytes.h"

namespace formats {

using qmds::Opcode;

void ProgramOutput::cell(const std::vector<Coordinate>& coordinates) {
    const auto put = [this](Opcode opcode, QmdsId id) {
        this->put(opcode);
        support::append(bytes_, id);
    };
    for (const Coordinate& coordinate : coordinates) {
        // A rollup of 3 and 4 becomes RollupGroup 3, RollupGroup 4, EndRollupGroup; the
        // coordinate's id isn't written besides.
        for (const QmdsId id : coordinate.rollup) put(Opcode::RollupGroup, id);
        if (coordinate.rollup.empty())
            put(Opcode::Domain, coordinate.id);
        else
            this->put(Opcode::EndRollupGroup);
    }
    this->put(Opcode::Query);
}

void ProgramOutput::number(const QmdsValue& value) {
    put(Opcode::PushNumber);
    support::append(bytes_, value);
}

// An average divides the sum by a counter that goes up with each argument.
void ProgramOutput::begin(Token operation) {
    if (operation != Token::Average) return;
    put(Opcode::OpenCounter);
    number(QmdsValue::float64(0));
}

void ProgramOutput::operand(Token operation, std::size_t index) {
    if (operation == Token::Average) {
        put(Opcode::Add);
        put(Opcode::IncrementCounter);
    } else if (operation == Token::Growth) {  // (later - earlier) / |earlier|
        constexpr Opcode opcodes[] = {Opcode::Noop, Opcode::Subtract, Opcode::Magnitude};
        if (index > 0) put(opcodes[index]);
    } else if (index > 0 && infoOf(operation)->shape == Shape::Chain) {
        // From the second operand on, so that A - B - C becomes A B - C -, which is (A - B) - C.
        put(infoOf(operation)->opcode);
    }
}

void ProgramOutput::end(Token operation) {
    // For 4 and 8 the sum is 12 and the counter 2; Swap puts them in order for 12 / 2 = 6.
    if (operation == Token::Average) put(Opcode::Swap);
    if (operation == Token::Negate)
        put(Opcode::Negate);
    else if (infoOf(operation)->shape != Shape::Chain)
        put(Opcode::Divide);
}

grid::CellProgram appendProgram(Calculator& calculator, const CellPlace& place, CellTerms terms,
                                std::vector<std::uint8_t>& bytes, bool showsShares) {
    // Bytes are written even when the result turns out Missing or Error; the old length cuts them
    // off again.
    const std::size_t before = bytes.size();
    ProgramOutput output(bytes);
    const grid::CellProgram result = CellComposer(calculator, place, output, showsShares).compose(std::move(terms));
    if (result == grid::CellProgram::Program)
        bytes.push_back(static_cast<std::uint8_t>(Opcode::End));
    else
        bytes.resize(before);
    return result;
}

}  // namespace formats
