// A question for categories: which ones, and in what order. The data server answers it.
//
//     SetQuery best = SetQuery::children(drinks).named("We", Match::AtStart).top(3, revenue);
//     best = (best | SetQuery::of(chosen)) - SetQuery::subtree(ale);
//
// A query is a value: each call gives a new one and leaves the old as it was. It holds ids, so it is good while its
// cube is open. Inside it is a program of dataserver/util/opcodes.h.
//
// A level of 0 stands for the ends of the tree: its lowest categories going down, its root going up.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/util/opcodes.h"

namespace support {

enum class Match : std::uint8_t { Anywhere, AtStart, AtEnd, Whole };

enum class NameKind : std::uint8_t { Long, Short, Description, ShortElseLong };

// Which texts count as equal. With wildcards ("C*a") the whole name has to match.
struct MatchOptions {
    bool matchCase = false;
    bool wildcards = false;
};

enum class Comparison : std::uint8_t { Above, AtLeast, Below, AtMost, Equal };

class SetQuery {
  public:
    using Ids = std::span<const QmdsId>;

    SetQuery() = default;  // names nothing, and stays so whatever is asked of it
    static SetQuery of(QmdsId category);
    static SetQuery of(Ids categories);

    // ---- Relatives of one category
    static SetQuery children(QmdsId category, qmds::Link link = qmds::Link::Main);
    static SetQuery parents(QmdsId category, qmds::Link link = qmds::Link::Main);
    static SetQuery siblings(QmdsId category, QmdsId level);  // level: its own; it is among them
    // What lies at a level above or below it. Below the root that is the whole level.
    static SetQuery ancestors(QmdsId category, QmdsId level = 0);
    static SetQuery descendants(QmdsId category, QmdsId level = 0);
    // Itself and everything down to the level, over main links; a subtree goes over alternate ones, too.
    static SetQuery withDescendants(QmdsId category, QmdsId level = 0);
    static SetQuery subtree(QmdsId category, QmdsId level = 0);
    // What lies so many steps below. The link is that of the first step, the others are main links.
    static SetQuery atDepth(QmdsId category, std::uint8_t depth, qmds::Link link = qmds::Link::Main);
    static SetQuery atDepthOrEnd(QmdsId category, std::uint8_t depth, qmds::Link link = qmds::Link::Main);
    static SetQuery withDepth(QmdsId category, std::uint8_t depth, qmds::Link link = qmds::Link::Main);  // and itself
    // atDepthOrEnd, unless the administrator's option "DescendantsPlusLeaves" wants only what lies at the depth.
    static SetQuery generation(QmdsId category, std::uint8_t depth, qmds::Link link = qmds::Link::Main);
    static SetQuery aboveLevel(QmdsId root, QmdsId level);
    static SetQuery belowLevel(QmdsId root, QmdsId level);

    // Whose name matches, below a category; 0 looks through all dimensions.
    static SetQuery find(QmdsId below, std::string_view text, Match match, NameKind kind = NameKind::Long,
                         MatchOptions options = {});

    // ---- Relatives of all members
    SetQuery ancestorsOfAll(QmdsId level = 0) const;
    // What lies at `level` below each member; with `through`, only what is reached over that level in between.
    SetQuery descendantsOfAll(QmdsId level, QmdsId through = 0) const;
    // What lies `depth` steps below each member, going by what lies `from` steps below; `from` is less than `depth`.
    SetQuery depthBelowAll(std::uint8_t depth, std::uint8_t from = 0) const;
    SetQuery depthOrEndBelowAll(std::uint8_t depth, std::uint8_t from = 0) const;
    SetQuery generationBelowAll(std::uint8_t depth, std::uint8_t from = 0) const;  // as generation()
    // The members, and before them, level by level, what lies above one of them and below `root`.
    SetQuery withAncestors(Ids levels, QmdsId root) const;

    // ---- Members that stay
    SetQuery range(std::uint32_t first, std::uint32_t last) const;  // by place, from 0
    SetQuery named(std::string_view text, Match match, NameKind kind = NameKind::Long, MatchOptions options = {}) const;

    // By their values for a measure. `elsewhere`: the categories of other dimensions for which these are taken.
    SetQuery where(QmdsId measure, Comparison comparison, double number, Ids elsewhere = {}) const;
    SetQuery between(QmdsId measure, double least, double most, Ids elsewhere = {}) const;
    SetQuery withValue(QmdsId measure, Ids elsewhere = {}) const;
    // Best first. A count of 0 keeps all. Members are taken until they make up so many percent of the sum.
    SetQuery top(std::int32_t count, QmdsId measure, Ids elsewhere = {}) const;
    SetQuery bottom(std::int32_t count, QmdsId measure, Ids elsewhere = {}) const;
    SetQuery topPercent(std::int32_t percent, QmdsId measure, Ids elsewhere = {}) const;
    SetQuery bottomPercent(std::int32_t percent, QmdsId measure, Ids elsewhere = {}) const;

    // ---- Joined: union, intersection and difference. All keep the first query's order.
    SetQuery& operator|=(const SetQuery& other);
    SetQuery& operator&=(const SetQuery& other);
    SetQuery& operator-=(const SetQuery& other);
    friend SetQuery operator|(SetQuery left, const SetQuery& right) { return left |= right; }
    friend SetQuery operator&(SetQuery left, const SetQuery& right) { return left &= right; }
    friend SetQuery operator-(SetQuery left, const SetQuery& right) { return left -= right; }

    // There is no program that names nothing: ask before running one.
    bool empty() const { return bytes_.empty(); }
    // The whole program. Its set names each category once; else one that is reached over several parents comes with
    // each of them, unless the query ranks.
    enum class Repeated : bool { Dropped, Kept };
    std::vector<std::uint8_t> program(Repeated repeated = Repeated::Dropped) const;

    friend bool operator==(const SetQuery&, const SetQuery&) = default;

  private:
    template <class... Operands>
    SetQuery& write(qmds::Opcode opcode, const Operands&... operands);
    template <class... Operands>
    static SetQuery made(qmds::Opcode opcode, const Operands&... operands);
    template <class... Operands>
    SetQuery refined(qmds::Opcode opcode, const Operands&... operands) const;

    void writeCell(QmdsId measure, Ids elsewhere);
    void writeMatch(qmds::TextKind kind, std::string_view text, std::uint8_t options);
    void writeMatch(NameKind kind, std::string_view text, std::uint8_t options);
    void writeNoShortName();
    SetQuery ranked(qmds::Opcode opcode, std::int32_t amount, QmdsId measure, Ids elsewhere) const;

    std::vector<std::uint8_t> bytes_;
};

}  // namespace support
