// Runs category-set programs: generators push sets of categories, set operations combine them, and a value expression
// between them decides which members stay and in what order.
//
//     children of Drinks;  domain Sales; query;  top count by register 1
//
// A program works on a stack of sets and values; at its end one of either must be left. Sets can be stored under a
// number, for later programs on the same connection.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "dataserver/api/query/categoryset.h"
#include "dataserver/api/query/generators.h"
#include "dataserver/api/query/valueexpression.h"

namespace qmds::api {

// The stored sets of a connection.
struct NamedSets : ConnectionState {
    static constexpr Feature feature = Feature::NamedSets;
    std::array<std::optional<CategorySet>, 256> sets;
};

class SetProgram {
  public:
    // options: SetOption bits.
    SetProgram(QueryRun& run, std::uint32_t options)
        : run_(run),
          options_(options),
          generators_(run, options),
          context_{run, (options & SetUseMissing) != 0, {}, {}} {}

    // The set that the program leaves. A single value comes as the value of one member with id 0.
    Result<CategorySet> run(std::span<const std::uint8_t> program);

  private:
    struct Scalar {
        QmdsValue value;
        std::string text;
    };
    using Entry = std::variant<CategorySet, Scalar>;
    struct NamedBlock {
        std::uint8_t number;
        CategorySet set;
    };

    Result<> step(const Instruction& instruction, std::span<const std::uint8_t> program, bool isLast);
    Result<> stepInBlock(const Instruction& instruction);
    Result<> addToExpression(const Instruction& instruction, std::span<const std::uint8_t> program);
    Result<> closeExpression();

    CategorySet* topSet(std::size_t below = 0);
    Result<> push(Entry entry);
    Result<> combineSets(Opcode opcode);
    Result<> editSet(const Instruction& instruction);
    Result<> changeSet(const Instruction& instruction);
    void store(std::uint8_t number, CategorySet set);

    Result<> applyValues(const Instruction& instruction, bool isLast);
    Result<> summarize(Opcode opcode, const CategorySet& set, const MemberValues& values);
    Result<> chooseMembers(const Instruction& instruction, const MemberValues& values, bool keepsValues,
                           CategorySet& set);
    Result<double> amountIn(std::uint8_t number, Opcode opcode) const;

    QueryRun& run_;
    std::uint32_t options_;
    Generators generators_;
    ValueContext context_;
    ValueExpression expression_;
    std::vector<Entry> stack_;
    std::optional<NamedBlock> block_;
};

// The set as callers get it, in blocks that they free. options: which of its parts.
QmdsCategorySet give(const CategorySet& set, std::uint32_t options);

}  // namespace qmds::api
