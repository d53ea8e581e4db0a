/*
 * Builds programs of bytes that describe a set of categories. Operands come before their operator:
 * each set writes its instructions, and a union, intersection, difference or filter is appended
 * behind them. A query without bytes is the empty set, and the methods that refine or join check
 * for it, so that no operator lacks a set to work on. Conditions are written behind a set and
 * taken up by Filter. program() adds the end and hands the bytes over; the query itself stays as
 * it was and can be joined further.
 */
#include "client/support/setquery.h"

#include "client/support/bytes.h"
#include "client/support/options.h"
#include "platform/pattern/pattern.h"

namespace support {

namespace {

using qmds::Link;
using qmds::Opcode;
using qmds::TextKind;

// Where a ranking finds how many members it shall keep.
constexpr std::uint8_t AmountRegister = 1;
// Where a set waits that is needed more than once.
constexpr std::uint8_t WaitingSet = 255;

constexpr std::uint8_t WholeText = platform::PatternAtStart | platform::PatternAtEnd;

std::uint8_t patternOptions(Match match, MatchOptions options) {
    // Indexed by Match, so the order must follow that enum.
    constexpr std::uint8_t places[] = {0, platform::PatternAtStart, platform::PatternAtEnd, WholeText};
    std::uint8_t bits = places[static_cast<std::size_t>(match)];
    // A wildcard pattern is an expression, so neither a place nor plain text is set for it.
    // patternText must get the same options, because it makes that expression.
    if (options.wildcards) bits = 0;
    if (options.matchCase) bits |= platform::PatternMatchCase;
    if (!options.wildcards) bits |= platform::PatternPlainText;
    return bits;
}

std::string patternText(std::string_view text, MatchOptions options) {
    return options.wildcards ? platform::wildcardExpression(text) : std::string(text);
}

bool takesLeavesAlong() {
    return reportOption("DescendantsPlusLeaves", 1) != 0;
}

constexpr std::uint8_t linkOperand(Link link) {
    return link == Link::Main ? 1 : 0;
}

// A text ends at its first zero byte: nothing behind it may be taken for instructions.
void append(std::vector<std::uint8_t>& bytes, std::string_view text) {
    text = text.substr(0, text.find('\0'));
    bytes.insert(bytes.end(), text.begin(), text.end());
    bytes.push_back(0);
}

}  // namespace

// ---- Instructions. The types of the operands are their widths.

template <class... Operands>
SetQuery& SetQuery::write(Opcode opcode, const Operands&... operands) {
    // Operands are appended from left to right, so the order of the arguments is that of the
    // bytes.
    bytes_.push_back(static_cast<std::uint8_t>(opcode));
    (append(bytes_, operands), ...);
    return *this;
}
template <class... Operands>
SetQuery SetQuery::made(Opcode opcode, const Operands&... operands) {
    return std::move(SetQuery().write(opcode, operands...));
}
template <class... Operands>
SetQuery SetQuery::refined(Opcode opcode, const Operands&... operands) const {
    SetQuery result = *this;
    // Nothing is written behind an empty set, which stays empty.
    if (!empty()) result.write(opcode, operands...);
    return result;
}

std::vector<std::uint8_t> SetQuery::program(Repeated repeated) const {
    // For an empty set the program is End alone, whether or not repeated members are kept.
    SetQuery whole = repeated == Repeated::Kept ? *this : refined(Opcode::Distinct);
    return std::move(whole.write(Opcode::End).bytes_);
}

// ---- Sets out of nothing

SetQuery SetQuery::of(QmdsId category) {
    return category == 0 ? SetQuery() : made(Opcode::SetMember, category);
}
SetQuery SetQuery::of(Ids categories) {
    SetQuery result;
    // An id of 0 gives an empty query and drops out: 5, 0, 7 becomes member 5, member 7, union.
    for (const QmdsId category : categories) result |= of(category);
    return result;
}

SetQuery SetQuery::children(QmdsId category, Link link) {
    return made(link == Link::Main ? Opcode::Children : Opcode::StepChildren, category);
}
SetQuery SetQuery::parents(QmdsId category, Link link) {
    return made(link == Link::Main ? Opcode::Parents : Opcode::StepParents, category);
}
SetQuery SetQuery::siblings(QmdsId category, QmdsId level) {
    // Goes up to the parents and down again to `level`; nothing takes `category` itself out of the
    // result.
    return parents(category).refined(Opcode::DescendantsOfSet, level);
}
SetQuery SetQuery::ancestors(QmdsId category, QmdsId level) {
    return made(Opcode::Ancestors, category, level);
}
SetQuery SetQuery::descendants(QmdsId category, QmdsId level) {
    return made(Opcode::Descendants, category, level);
}
SetQuery SetQuery::withDescendants(QmdsId category, QmdsId level) {
    return made(Opcode::AllDescendants, category, level);
}
SetQuery SetQuery::subtree(QmdsId category, QmdsId level) {
    return made(Opcode::FullSubtree, category, level);
}
SetQuery SetQuery::atDepth(QmdsId category, std::uint8_t depth, Link link) {
    // The link goes before the depth, unlike in the parameters.
    return made(Opcode::Progeny, category, linkOperand(link), depth);
}
SetQuery SetQuery::atDepthOrEnd(QmdsId category, std::uint8_t depth, Link link) {
    return made(Opcode::ProgenyPlusLeaves, category, linkOperand(link), depth);
}
SetQuery SetQuery::withDepth(QmdsId category, std::uint8_t depth, Link link) {
    return made(Opcode::AllProgeny, category, linkOperand(link), depth);
}
SetQuery SetQuery::generation(QmdsId category, std::uint8_t depth, Link link) {
    return takesLeavesAlong() ? atDepthOrEnd(category, depth, link) : atDepth(category, depth, link);
}
SetQuery SetQuery::aboveLevel(QmdsId root, QmdsId level) {
    // Everything from the root to `level`, less what stands on `level`. The order matters, as a
    // difference isn't symmetric.
    return withDescendants(root, level) - descendants(root, level);
}
SetQuery SetQuery::belowLevel(QmdsId root, QmdsId level) {
    return withDescendants(root) - withDescendants(root, level);
}

// ---- Relatives of sets

SetQuery SetQuery::ancestorsOfAll(QmdsId level) const {
    return refined(Opcode::AncestorsOfSet, level);
}
SetQuery SetQuery::descendantsOfAll(QmdsId level, QmdsId through) const {
    return refined(Opcode::ProgenyOfSetAtLevel, level, through);
}
SetQuery SetQuery::depthBelowAll(std::uint8_t depth, std::uint8_t from) const {
    return refined(Opcode::ProgenyOfSetAtDepth, depth, from);
}
SetQuery SetQuery::depthOrEndBelowAll(std::uint8_t depth, std::uint8_t from) const {
    return refined(Opcode::ProgenyOfSetPlusLeaves, depth, from);
}
// The set is worked out once and waits under a number for each level.
SetQuery SetQuery::withAncestors(Ids levels, QmdsId root) const {
    if (levels.empty() || empty()) return *this;
    // For levels A and B the program is: store; descendants of the root on A, load, ancestors on
    // A, intersection; the same for B, union; load, union. The intersection keeps those ancestors
    // that also lie below `root`.
    SetQuery result = refined(Opcode::StoreSet, WaitingSet);
    bool isFirst = true;
    for (const QmdsId level : levels) {
        result.write(Opcode::Descendants, root, level).write(Opcode::LoadSet, WaitingSet);
        result.write(Opcode::AncestorsOfSet, level).write(Opcode::Intersection);
        // The first level has nothing before it to be joined with.
        if (!std::exchange(isFirst, false)) result.write(Opcode::Union);
    }
    // The members themselves join last, so they stay in the result even without a fitting
    // ancestor.
    result.write(Opcode::LoadSet, WaitingSet).write(Opcode::Union);
    // An empty one is forgotten.
    return std::move(result.write(Opcode::NamedSet, WaitingSet).write(Opcode::NamedSetEnd));
}
SetQuery SetQuery::generationBelowAll(std::uint8_t depth, std::uint8_t from) const {
    return takesLeavesAlong() ? depthOrEndBelowAll(depth, from) : depthBelowAll(depth, from);
}
SetQuery SetQuery::range(std::uint32_t first, std::uint32_t last) const {
    return refined(Opcode::ExtractMembers, first, last);
}

// ---- Names. Our cubes keep a category's short name as its alias, and a measure's as its tag; other servers keep all
// as tags. No object has both.

void SetQuery::writeMatch(TextKind kind, std::string_view text, std::uint8_t options) {
    // Leaves one condition for And, Or or Filter to take: the member's text, then the sought text,
    // then the comparison.
    write(Opcode::PushCategoryText, QmdsId{0}, kind).write(Opcode::PushText, text).write(Opcode::Match, options);
}

void SetQuery::writeMatch(NameKind kind, std::string_view text, std::uint8_t options) {
    switch (kind) {
        case NameKind::Long:
            return writeMatch(TextKind::Label, text, options);
        case NameKind::Description:
            return writeMatch(TextKind::Description, text, options);
        case NameKind::Short:
            // Each kind of name must leave a single condition, so the two matches are joined at
            // once.
            writeMatch(TextKind::Alias, text, options);
            writeMatch(TextKind::Tag, text, options);
            write(Opcode::Or);
            return;
        case NameKind::ShortElseLong:
            // The short name fits, or there is none and the long one fits. Written as short, none,
            // long, And, Or: And takes the last two, and Or joins their result with the first.
            writeMatch(NameKind::Short, text, options);
            writeNoShortName();
            writeMatch(NameKind::Long, text, options);
            write(Opcode::And).write(Opcode::Or);
    }
}

void SetQuery::writeNoShortName() {
    // For each of the two kinds an Or joins the test for null with the match; the And at the end
    // asks it of both, which leaves one condition.
    for (const TextKind kind : {TextKind::Alias, TextKind::Tag}) {
        write(Opcode::PushCategoryText, QmdsId{0}, kind).write(Opcode::IsNull);
        writeMatch(kind, "", platform::PatternPlainText | WholeText);
        write(Opcode::Or);
    }
    write(Opcode::And);
}

SetQuery SetQuery::named(std::string_view text, Match match, NameKind kind, MatchOptions options) const {
    // An empty set has no members to filter, so no condition is written.
    if (empty()) return {};
    SetQuery result = *this;
    result.writeMatch(kind, patternText(text, options), patternOptions(match, options));
    return std::move(result.write(Opcode::Filter));
}

SetQuery SetQuery::find(QmdsId below, std::string_view text, Match match, NameKind kind, MatchOptions options) {
    // Four bytes here, while Match takes the same options in one: the type decides the width.
    const std::uint32_t bits = patternOptions(match, options);
    const std::string pattern = patternText(text, options);
    const auto search = [&](TextKind in) { return made(Opcode::Find, below, std::string_view(pattern), bits, in); };
    switch (kind) {
        case NameKind::Long:
            return search(TextKind::Label);
        case NameKind::Description:
            return search(TextKind::Description);
        default:
            break;
    }
    const SetQuery byShortName = search(TextKind::Alias) | search(TextKind::Tag);
    if (kind == NameKind::Short) return byShortName;
    SetQuery byLongName = search(TextKind::Label);
    // The filter is written behind the search by long name alone, before the union, so what was
    // found by short name isn't tested again.
    byLongName.writeNoShortName();
    return byShortName | byLongName.write(Opcode::Filter);
}

// ---- Values

void SetQuery::writeCell(QmdsId measure, Ids elsewhere) {
    // Measure and categories are written one after the other, and zeros are passed over. With none
    // at all only Query is written.
    if (measure != 0) write(Opcode::Domain, measure);
    for (const QmdsId category : elsewhere)
        if (category != 0) write(Opcode::Domain, category);
    write(Opcode::Query);
}

SetQuery SetQuery::where(QmdsId measure, Comparison comparison, double number, Ids elsewhere) const {
    // Indexed by Comparison, so the order must follow that enum.
    constexpr Opcode opcodes[] = {Opcode::Greater, Opcode::GreaterOrEqual, Opcode::Less, Opcode::LessOrEqual,
                                  Opcode::Equal};
    if (empty()) return {};
    SetQuery result = *this;
    // The cell comes before the number: the other way round, Greater would compare the number with
    // the value.
    result.writeCell(measure, elsewhere);
    result.write(Opcode::PushNumber, QmdsValue::float64(number));
    result.write(opcodes[static_cast<std::size_t>(comparison)]).write(Opcode::Filter);
    return result;
}

SetQuery SetQuery::between(QmdsId measure, double least, double most, Ids elsewhere) const {
    if (empty()) return {};
    // Both limits count as inside. For 3 to 5 the first filter keeps values from 3 up, and the
    // second keeps those of them up to 5. The cell is queried once.
    SetQuery result = *this;
    result.writeCell(measure, elsewhere);
    // The members keep their values for the second comparison.
    result.write(Opcode::MarkCurrentValue).write(Opcode::PushNumber, QmdsValue::float64(least));
    result.write(Opcode::GreaterOrEqual).write(Opcode::Filter);
    result.write(Opcode::UseCurrentValue).write(Opcode::PushNumber, QmdsValue::float64(most));
    result.write(Opcode::LessOrEqual).write(Opcode::Filter);
    return result;
}

SetQuery SetQuery::withValue(QmdsId measure, Ids elsewhere) const {
    if (empty()) return {};
    SetQuery result = *this;
    result.writeCell(measure, elsewhere);
    // Filter keeps what the condition affirms, so Not is needed to keep the members whose value
    // isn't null.
    return std::move(result.write(Opcode::IsNull).write(Opcode::Not).write(Opcode::Filter));
}

// Members that stand in the set twice would take two places. "distinct" also ends the expression that stores the
// amount.
SetQuery SetQuery::ranked(Opcode opcode, std::int32_t amount, QmdsId measure, Ids elsewhere) const {
    if (empty()) return {};
    SetQuery result = *this;
    // The ranking instruction takes the number of a register, not the amount, so the amount must
    // be stored first. Counts and percentages go the same way.
    result.write(Opcode::PushNumber, QmdsValue::int32(amount)).write(Opcode::StoreValue, AmountRegister);
    result.write(Opcode::Distinct);
    result.writeCell(measure, elsewhere);
    return std::move(result.write(opcode, AmountRegister));
}

SetQuery SetQuery::top(std::int32_t count, QmdsId measure, Ids elsewhere) const {
    return ranked(Opcode::TopCount, count, measure, elsewhere);
}
SetQuery SetQuery::bottom(std::int32_t count, QmdsId measure, Ids elsewhere) const {
    return ranked(Opcode::BottomCount, count, measure, elsewhere);
}
SetQuery SetQuery::topPercent(std::int32_t percent, QmdsId measure, Ids elsewhere) const {
    return ranked(Opcode::TopPercentile, percent, measure, elsewhere);
}
SetQuery SetQuery::bottomPercent(std::int32_t percent, QmdsId measure, Ids elsewhere) const {
    return ranked(Opcode::BottomPercentile, percent, measure, elsewhere);
}

// ---- Joined queries

SetQuery& SetQuery::operator|=(const SetQuery& other) {
    if (other.empty()) return *this;
    // Asked before the bytes are added, since after that the query is no longer empty. A first set
    // needs no union.
    const bool first = empty();
    bytes_.insert(bytes_.end(), other.bytes_.begin(), other.bytes_.end());
    return first ? *this : write(Opcode::Union);
}
SetQuery& SetQuery::operator&=(const SetQuery& other) {
    // One empty side makes the intersection empty, whatever the other holds.
    if (empty() || other.empty()) return *this = {};
    bytes_.insert(bytes_.end(), other.bytes_.begin(), other.bytes_.end());
    return write(Opcode::Intersection);
}
SetQuery& SetQuery::operator-=(const SetQuery& other) {
    // Taking nothing away, or taking from nothing, changes nothing. Otherwise the other set is
    // written second, as the one that Difference takes away.
    if (empty() || other.empty()) return *this;
    bytes_.insert(bytes_.end(), other.bytes_.begin(), other.bytes_.end());
    return write(Opcode::Difference);
}

}  // namespace support
