/*
 * Turns a report's sets and its suppression into archive records and back. Fields are put without
 * names, so each put function has a counterpart that takes the same fields with the same widths in
 * the same order, and the two can only change together. The record of a set holds the look that
 * its members share, then the members that differ from it, then its calculations. Reading adds
 * members to the state's table as they come, but replaces the list of sets only when the whole
 * record has been read.
 */
#include "client/grid/gridarchive.h"

#include <algorithm>

#include "client/grid/categorysets.h"
#include "client/grid/gridstate.h"
#include "client/grid/setxml.h"

namespace grid {

namespace {

using support::ArchiveReader;
using support::ArchiveWriter;

// Sets, looks and calculations are read only with exactly these schemas, whereas suppression is
// also read in its older layouts, so a change to its fields needs another case in
// readSuppressionRecord().
constexpr std::int32_t SetSchema = 2, LookSchema = 2, CalculationSchema = 1, SuppressionSchema = 4;
constexpr std::int32_t InsertBehind = 16, NoCategory = -1;
constexpr std::uint32_t BlankGroup = 0;  // the one kind of properties that members have in a list

// ---- What members look like

void putLook(ArchiveWriter& archive, const Member& own) {
    archive.put<std::int32_t>(static_cast<std::int32_t>(own.format));
    archive.put<std::int16_t>(static_cast<std::int16_t>(own.rowExtent));
    archive.put<std::int16_t>(static_cast<std::int16_t>(own.columnExtent));
    archive.put<std::int32_t>(own.hidden);
    // The number of property groups: 0 without blanks, else 1, followed by the group's kind and
    // its blanks. Two blanks thus give 1, 0, the count 2 and two pairs of format and extent.
    archive.put<std::uint32_t>(own.blanks.empty() ? 0 : 1);
    if (own.blanks.empty()) return;
    archive.put<std::uint32_t>(BlankGroup);
    archive.putCount(static_cast<std::uint32_t>(own.blanks.size()));
    for (const Blank& blank : own.blanks) {
        archive.put<std::int32_t>(static_cast<std::int32_t>(blank.format));
        archive.put<std::int32_t>(blank.extent);
    }
}

void getLook(ArchiveReader& archive, Member& own) {
    own.format = static_cast<FormatId>(archive.get<std::int32_t>());
    own.rowExtent = archive.get<std::int16_t>();
    own.columnExtent = archive.get<std::int16_t>();
    // Only 1 means hidden; any other number reads as shown.
    own.hidden = archive.get<std::int32_t>() == 1;
    const auto groups = archive.get<std::uint32_t>();
    if (groups == 0) return;
    if (groups != 1 || archive.get<std::uint32_t>() != BlankGroup)
        archive.fail("A category has properties of an unknown kind");
    own.blanks.resize(archive.getCount(sizeof(FormatId) + sizeof(std::int32_t)));
    for (Blank& blank : own.blanks) {
        blank.format = static_cast<FormatId>(archive.get<std::int32_t>());
        blank.extent = archive.get<std::int32_t>();
    }
}

// Equality, not a minimum: an older schema is refused just as a newer one, because the get
// functions know a single layout.
void require(ArchiveReader& archive, std::int32_t schema) {
    if (archive.getSchema() != schema) archive.fail("The report's subsets were written by another version");
}

// One member's, with its category.
void putEntry(ArchiveWriter& archive, const Member& own, PoolNumber category) {
    archive.putSchema(LookSchema);
    putLook(archive, own);
    archive.put<std::uint32_t>(category);
}

// Returns the pool number that stands behind the look. Only the look is filled in, so set, label
// and expression are left to the caller.
PoolNumber getEntry(ArchiveReader& archive, Member& own) {
    require(archive, LookSchema);
    getLook(archive, own);
    return archive.get<std::uint32_t>();
}

// ---- Calculations

void putCalculation(ArchiveWriter& archive, const CategorySet::Calculation& calculation, const GridState& state) {
    const CalculationRequest& request = calculation.request;
    const Member& own = state.members[calculation.member];
    archive.putSchema(CalculationSchema);
    archive.put<std::int32_t>(request.ofSubtotals);
    archive.put<std::int32_t>(request.withoutBase);
    archive.put<std::int32_t>(static_cast<std::int32_t>(request.operation));
    archive.put<std::int32_t>(request.eachAlone);
    archive.put<std::int32_t>(request.reversed);
    // A number as second operand gives 1 and the number; without one, 0 and a filler stand there,
    // so the fields behind keep their places.
    const auto* number = std::get_if<double>(&request.second);
    archive.put<std::int32_t>(number != nullptr);
    archive.put<double>(number == nullptr ? 0 : *number);
    archive.put<std::int32_t>(0);
    archive.put<std::int32_t>(NoCategory);
    // An empty label is followed by 1, and getCalculation() then leaves the label empty whatever
    // the text was.
    archive.putText(own.label);
    archive.put<std::int32_t>(own.label.empty());
    // The category is 0, as a calculation has none; getCalculation() drops it.
    putEntry(archive, own, 0);
    archive.put<std::int32_t>(own.precedence);
}

CategorySet::Calculation getCalculation(ArchiveReader& archive, int set, GridState& state) {
    require(archive, CalculationSchema);
    CategorySet::Calculation calculation;
    CalculationRequest& request = calculation.request;
    request.ofSubtotals = archive.get<std::int32_t>() != 0;
    request.withoutBase = archive.get<std::int32_t>() != 0;
    request.operation = CalculationRequest::Operation(archive.get<std::int32_t>());
    request.eachAlone = archive.get<std::int32_t>() != 0;
    request.reversed = archive.get<std::int32_t>() != 0;
    const bool hasNumber = archive.get<std::int32_t>() != 0;
    const auto number = archive.get<double>();
    if (hasNumber) request.second = number;
    archive.getBytes(2 * sizeof(std::int32_t));  // the place of a second operand, which no set has
    const std::string label = archive.getText();
    const bool isUsual = archive.get<std::int32_t>() != 0;
    Member own;
    getEntry(archive, own);
    own.set = set;
    if (!isUsual) own.label = label;
    own.precedence = archive.get<std::int32_t>() != 0;
    calculation.member = state.members.add(own);
    return calculation;
}

// ---- Sets

void putSet(ArchiveWriter& archive, const CategorySet& set, GridState& state) {
    const CategorySets sets(state);
    const Axis& axis = state.axis(sets.axisOf(set));
    const std::vector<MemberId> members = sets.membersOf(set);
    const Member common = commonOf(state, members);
    archive.putSchema(SetSchema);
    // getSet() skips this number and the next three as 16 bytes, so they must stay four of this
    // width.
    archive.put<std::int32_t>(static_cast<std::int32_t>(axis.id()));
    archive.put<std::int32_t>(members.empty() ? NoPosition : axis.next(members.front()));
    archive.put<std::int32_t>(0);
    archive.put<std::int32_t>(InsertBehind);
    archive.put<std::uint8_t>(static_cast<std::uint8_t>(set.query));
    // What a member without a look of its own equals. If the common one does, 1 is written and no
    // look follows.
    Member plain;
    plain.set = set.number;
    archive.put<std::int32_t>(common == plain);
    if (common != plain) putLook(archive, common);
    std::vector<MemberId> others;
    // Members are compared whole, so one that differs in its label alone gets an entry too. Of 40
    // members, 38 of them like the common one, 2 are written.
    std::ranges::copy_if(members, std::back_inserter(others),
                         [&](MemberId member) { return state.members[member] != common; });
    archive.put<std::uint32_t>(static_cast<std::uint32_t>(others.size()));
    for (const MemberId member : others) {
        putEntry(archive, state.members[member], axis.expression(member));
        archive.putText(state.members[member].label);
    }
    const auto calculations = static_cast<std::uint32_t>(set.calculations.size());
    // Three calculations give 3, 3 and their records; none gives a single 0.
    archive.put<std::uint32_t>(calculations);
    if (calculations == 0) return;
    archive.put<std::uint32_t>(calculations);  // so it stands in all reports
    for (const CategorySet::Calculation& each : set.calculations) putCalculation(archive, each, state);
}

CategorySet getSet(ArchiveReader& archive, int number, GridState& state) {
    require(archive, SetSchema);
    CategorySet set;
    set.number = number;
    archive.getBytes(4 * sizeof(std::int32_t));  // its place, which a member in the grid's record holds
    set.query = archive.get<std::uint8_t>();
    if (archive.get<std::int32_t>() == 0) getLook(archive, set.common);
    for (auto entries = archive.get<std::uint32_t>(); entries > 0; --entries) {
        Member own;
        const PoolNumber category = getEntry(archive, own);
        own.label = archive.getText();
        own.set = number;
        set.kept.push_back({category, state.members.add(own)});
    }
    auto calculations = archive.get<std::uint32_t>();
    if (calculations > 0) calculations = archive.get<std::uint32_t>();
    for (; calculations > 0; --calculations) set.calculations.push_back(getCalculation(archive, number, state));
    return set;
}

}  // namespace

// Numbers of sets aren't stored. readSetRecord() counts from 1, so the order here decides them: a
// set numbered 5 that stands second comes back as 2.
void writeSetRecord(ArchiveWriter& archive, GridState& state) {
    archive.put<std::uint32_t>(static_cast<std::uint32_t>(state.sets.size()));
    for (const CategorySet& set : state.sets) putSet(archive, set, state);
}

void readSetRecord(ArchiveReader& archive, GridState& state) {
    std::vector<CategorySet> sets;
    const auto count = archive.get<std::uint32_t>();
    for (std::uint32_t number = 1; number <= count; ++number)
        sets.push_back(getSet(archive, static_cast<int>(number), state));
    state.sets = std::move(sets);
}

// ---- Suppression

void writeSuppressionRecord(ArchiveWriter& archive, const GridState& state) {
    constexpr std::int32_t percent = 80;
    archive.putSchema(SuppressionSchema);
    archive.put<std::int16_t>(static_cast<std::int16_t>(state.settings.suppress));
    archive.put<std::int32_t>(percent);
    archive.put<std::int32_t>(static_cast<std::int32_t>(state.settings.shares));
}

// Schema 4 is what is written. Below 4 another 16-bit number comes first; below 3 the record ends
// after the direction, and shares stay as they were; below 2 that direction is a mere yes or no,
// so any number but 0 means both.
void readSuppressionRecord(ArchiveReader& archive, GridState& state) {
    const std::int32_t schema = archive.getSchema();
    const auto directions = [&](std::int32_t number) {
        if (number < 0 || number > static_cast<std::int32_t>(Directions::Columns))
            archive.fail("The report suppresses in an unknown direction");
        return Directions(number);
    };
    if (schema < 4) archive.getBytes(sizeof(std::int16_t));
    const auto suppress = archive.get<std::int16_t>();
    state.settings.suppress = schema < 2 && suppress != 0 ? Directions::Both : directions(suppress);
    if (schema < 3) return;
    archive.getBytes(sizeof(std::int32_t));  // any other percentage counts as 80
    state.settings.shares = directions(archive.get<std::int32_t>());
}

}  // namespace grid
