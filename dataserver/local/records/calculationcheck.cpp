/*
 * Follows the references between calculated objects depth first and fails when one leads back into
 * the path being followed. operandsOf gives the ids that one compiled program pushes;
 * checkCalculation keeps the ids still to visit on a stack of its own, so long chains don't use up
 * the call stack. A finished id isn't opened again, however many calculations share it.
 */
#include "dataserver/local/records/calculationcheck.h"

#include <unordered_map>

#include "dataserver/local/context.h"
#include "dataserver/util/opcodes.h"

namespace local {

Result<std::vector<std::uint32_t>> operandsOf(CubeConnection& cube, std::uint32_t id) {
    std::vector<std::uint32_t> operands;
    const MeasureEntry* measure = cube.measures.find(id);
    auto category = TRY(cube.categories.get(id));
    if (!((measure ? measure->flags : category.flags) & qmds::FlagCalculated)) return operands;
    auto code = TRY(cube.texts.byteCode(id));
    qmds::ProgramReader reader(code, measure ? qmds::Kind::MeasureCalculation : qmds::Kind::CategoryCalculation);
    while (reader.next()) {
        const qmds::Opcode opcode = reader.instruction().opcode;
        if (opcode == qmds::Opcode::PushCategoryId || opcode == qmds::Opcode::PushMeasureId)
            operands.push_back(reader.instruction().numbers[0]);
    }
    // The loop ends in the same way at the end of the program and at an unreadable instruction;
    // only this tells them apart.
    if (reader.error() != Error::None) return fail(Error::InvalidInstruction, Location::Object, id);
    return operands;
}

Result<> checkCalculation(CubeConnection& cube, std::uint32_t object) {
    // Each category comes up twice: it opens its operands, and is done when these are.
    enum class State { OnPath, Done };
    std::unordered_map<std::uint32_t, State> states;
    for (std::vector<std::uint32_t> open{object}; !open.empty();) {
        const std::uint32_t id = open.back();
        const auto [place, isNew] = states.try_emplace(id, State::OnPath);
        if (!isNew) {
            place->second = State::Done;
            open.pop_back();
            continue;
        }
        auto operands = TRY(operandsOf(cube, id));
        for (const std::uint32_t operand : operands) {
            const auto seen = states.find(operand);
            // If 1 uses 2 and 3, and 3 uses 2, then 2 is stacked twice: the upper one is opened
            // and finished, the lower one just popped. If 2 used 1, it would find 1 OnPath.
            if (seen == states.end())
                open.push_back(operand);
            else if (seen->second == State::OnPath)
                return fail(Error::Cycle, Location::Object, operand);
        }
    }
    return {};
}

}  // namespace local
