// The operations of set programs that find categories: relatives of one category, of a whole set, or by text. Each is
// offered to the driver; what that can't do, a walk through the tree does.
#pragma once

#include "dataserver/api/queries.h"
#include "dataserver/api/query/categoryset.h"
#include "dataserver/api/query/queryrun.h"
#include "dataserver/util/opcodes.h"

namespace qmds::api {

class Generators {
  public:
    // options: SetOption bits.
    Generators(QueryRun& run, std::uint32_t options) : run_(run), options_(options) {}

    // Whether the instruction makes a set out of nothing but its operands.
    static bool makesSet(Opcode opcode);
    Result<> make(const Instruction& instruction, CategorySet& set);

    // Whether it turns a set of single categories into their relatives.
    static bool replacesSet(Opcode opcode);
    Result<> replace(const Instruction& instruction, CategorySet& set);

  private:
    struct Route;

    static Route routeOf(Opcode opcode, std::span<const std::uint32_t> operands);
    Result<> find(const Instruction& instruction, CategorySet& set);
    Result<> make(Opcode opcode, QmdsId category, std::span<const std::uint32_t> operands, CategorySet& set);
    Result<> relatives(QmdsId category, Direction direction, Link link, CategorySet& set);
    Result<> walk(QmdsId start, const Route& route, CategorySet& set);
    std::optional<Result<>> askDriver(Opcode opcode, QmdsId category, std::span<const std::uint32_t> operands,
                                      CategorySet& set);
    std::optional<Result<>> askDriverOfSet(Opcode opcode, QmdsId level, CategorySet& set);
    template <class... Parameters, class... Arguments>
    std::optional<Result<>> ask(CategorySet& set,
                                QmdsStatus (*QmdsDriverOps::*operation)(void*, QmdsConnection, Parameters...),
                                Arguments... arguments);
    Result<> ancestorsOfSet(QmdsId target, CategorySet& set);
    Result<> commonDescendants(QmdsId target, CategorySet& set);
    // Replaces each member by what two steps after each other make of it; the first may be left out.
    struct Step {
        Opcode opcode;
        std::vector<std::uint32_t> operands;
    };
    Result<> replaceEach(const std::vector<Step>& steps, CategorySet& set);
    Result<> dropEmpty(CategorySet& set) const;
    void add(QmdsId member, QmdsId parent, CategorySet& set) const;
    bool keepsParents() const { return (options_ & SetReturnParents) != 0; }

    QueryRun& run_;
    std::uint32_t options_;
};

}  // namespace qmds::api
