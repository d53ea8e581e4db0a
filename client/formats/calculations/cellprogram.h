// The program of a cell in the data server's byte code.
#pragma once

#include <cstdint>
#include <vector>

#include "client/formats/calculations/cellcomposer.h"

namespace formats {

class ProgramOutput : public CellOutput {
  public:
    explicit ProgramOutput(std::vector<std::uint8_t>& bytes) : bytes_(bytes) {}

    void cell(const std::vector<Coordinate>& coordinates) override;
    void number(const QmdsValue& value) override;
    void begin(Token operation) override;
    void operand(Token operation, std::size_t index) override;
    void end(Token operation) override;

  private:
    void put(qmds::Opcode opcode) { bytes_.push_back(static_cast<std::uint8_t>(opcode)); }

    std::vector<std::uint8_t>& bytes_;
};

// Appends a whole program; nothing when the answer is another one.
grid::CellProgram appendProgram(Calculator& calculator, const CellPlace& place, CellTerms terms,
                                std::vector<std::uint8_t>& bytes, bool showsShares = true);

}  // namespace formats
