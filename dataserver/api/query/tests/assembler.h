// Set programs as text, for tests: instructions by the names that traces write, separated by ";", categories by name.
//
//     children Drinks; domain Sales; query; top count 1
#pragma once

#include <cstdlib>
#include <cstring>
#include <map>
#include <sstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/util/opcodes.h"

namespace qmds {

// Turns each instruction into its opcode byte and then its operands, in the kinds and order that
// the opcode table lists. Operands are separated by white space, so none can contain a blank.
class Assembler {
  public:
    explicit Assembler(std::map<std::string, std::uint32_t> names) : names_(std::move(names)) {}

    // Ends the program, too.
    std::vector<std::uint8_t> assemble(const std::string& text) const {
        std::vector<std::uint8_t> program;
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line, ';');) {
            // The blank after a ";" has to go because names are compared from the first character.
            // In a piece of blanks alone nothing is found, the erase takes the whole piece, and it
            // is skipped.
            line.erase(0, line.find_first_not_of(' '));
            if (!line.empty()) add(line, program);
        }
        program.push_back(static_cast<std::uint8_t>(Opcode::End));
        return program;
    }

  private:
    // Where a name is the beginning of another one, the longer one is meant.
    static unsigned opcodeOf(const std::string& line) {
        unsigned found = 0;
        std::size_t length = 0;
        for (unsigned opcode = 0; opcode < 256; ++opcode) {
            const char* name = opcodeInfo(static_cast<std::uint8_t>(opcode)).name;
            const std::size_t size = name == nullptr ? 0 : std::strlen(name);
            // A name counts if it beats the longest so far, begins the line, and ends there or
            // before a blank, so a name never matches part of a longer word. Opcodes without a
            // name have size 0 and drop out at the first test.
            if (size <= length || line.compare(0, size, name) != 0 || (size < line.size() && line[size] != ' '))
                continue;
            found = opcode;
            length = size;
        }
        // The length tells whether anything matched; found can't, because 0 is an opcode number
        // too.
        if (length == 0) throw std::invalid_argument("no instruction: " + line);
        return found;
    }

    void add(const std::string& line, std::vector<std::uint8_t>& program) const {
        const unsigned opcode = opcodeOf(line);
        const auto& info = opcodeInfo(static_cast<std::uint8_t>(opcode));
        program.push_back(static_cast<std::uint8_t>(opcode));
        std::istringstream operands(line.substr(std::strlen(info.name)));
        const auto put = [&](const void* bytes, std::size_t size) {
            const auto* first = static_cast<const std::uint8_t*>(bytes);
            program.insert(program.end(), first, first + size);
        };
        for (const char* letter = info.operands; *letter != 0; ++letter) {
            std::string word;
            operands >> word;
            const auto kind = static_cast<OperandKind>(*letter);
            if (kind == OperandKind::Text) {
                // Reading a word can't give an empty one, so a pair of quotes stands for empty
                // text. The size plus one takes in the closing zero: "Mix" becomes four bytes.
                if (word == "\"\"") word.clear();
                put(word.c_str(), word.size() + 1);
            } else if (kind == OperandKind::Value) {
                // The decimal point picks the type: "2" becomes an int32 and "2.0" a float64.
                const bool isReal = word.find('.') != std::string::npos;
                const auto value = isReal ? QmdsValue::float64(std::stod(word)) : QmdsValue::int32(std::stoi(word));
                put(&value, sizeof value);
            } else {
                const std::uint32_t number = numberOf(word);
                const bool isWord =
                    kind == OperandKind::TextKind || kind == OperandKind::Measure || kind == OperandKind::Jump;
                // Copies the first bytes of the number, which are its low ones on a little-endian
                // machine. There 300 written as a Byte would come out as 44, without an error.
                put(&number, kind == OperandKind::Byte ? 1 : isWord ? 2 : 4);
            }
        }
    }

    // Names win over digits. A word that is neither, or an operand that is absent, makes std::stol
    // throw, so a misspelt category stops the test instead of giving a wrong program.
    std::uint32_t numberOf(const std::string& word) const {
        const auto name = names_.find(word);
        return name != names_.end() ? name->second : static_cast<std::uint32_t>(std::stol(word));
    }

    std::map<std::string, std::uint32_t> names_;
};

}  // namespace qmds
