/*
 * Writes the category sets of a state as XML and reads them back. For a file, what the members of
 * a set share goes to the `Set` element, and members that differ from it get an entry of their
 * own; calculations are written for undo texts too. Reading adds the members of entries and
 * calculations to the state at once, but returns the sets to the caller, who has to put them in
 * place.
 */
#include "client/grid/setxml.h"

#include <algorithm>

#include "client/grid/categorysets.h"
#include "client/grid/memberxml.h"
#include "client/support/xml.h"

namespace grid {

namespace {

// Limits for reading: query keys run from 0 to 255, set numbers from 1 to 100000.
constexpr int MostQueries = 256, MostSets = 100000;

}  // namespace

// Starts as a copy of the first member and loses whatever another one has differently: formats 3,
// 3, 5 give `NoFormat`, while 3, 3 give 3. Label and summary are cleared in any case, as they
// belong to a single member. No members give a default `Member`.
Member commonOf(const GridState& state, const std::vector<MemberId>& members) {
    if (members.empty()) return {};
    Member common = state.members[members.front()];
    common.label.clear();
    common.summary = false;
    for (const MemberId member : members) {
        const Member& own = state.members[member];
        if (own.format != common.format) common.format = NoFormat;
        if (own.rowExtent != common.rowExtent) common.rowExtent = NoExtent;
        if (own.columnExtent != common.columnExtent) common.columnExtent = NoExtent;
        if (own.blanks != common.blanks) common.blanks.clear();
        // Hidden only if all members are; one visible member is enough to clear it.
        common.hidden = common.hidden && own.hidden;
    }
    return common;
}

namespace {

// `own` is a copy, so clearing its set number doesn't touch the state. The number stands at the
// enclosing `Set`, from where `readSets` gives it back to each member.
void writeWithoutSet(pugi::xml_node element, Member own, NamePool& pool) {
    own.set = 0;
    writeMember(element, own, pool);
}

// Writes the calculation's member and, in a child `CalcOp`, what is calculated. Names used here
// must match those in `readRequest`.
void writeCalculation(pugi::xml_node set, const CategorySet::Calculation& calculation, GridState& state) {
    pugi::xml_node element = set.append_child("SetCalculation");
    writeWithoutSet(element, state.members[calculation.member], state.pool);
    const CalculationRequest& request = calculation.request;
    pugi::xml_node operation = element.append_child("CalcOp");
    operation.append_attribute("Operations") = static_cast<unsigned>(request.operation);
    // The second operand is written only if it is a number; otherwise `readRequest` finds no
    // `Value` and leaves the default.
    if (const auto* number = std::get_if<double>(&request.second)) support::writeReal(operation, "Value", *number);
    // Flags that are off are left out, which `as_bool` reads as false.
    for (const auto& [name, flag] : {std::pair{"ReverseOrder", request.reversed},
                                     {"Group", request.eachAlone},
                                     {"Subtotals", request.ofSubtotals},
                                     {"ExcludeBase", request.withoutBase}})
        if (flag) operation.append_attribute(name) = trueText;
}

CalculationRequest readRequest(pugi::xml_node operation) {
    CalculationRequest request;
    request.operation = CalculationRequest::Operation(support::readNumber<std::uint32_t>(operation, "Operations", 1));
    if (const auto number = support::readReal(operation, "Value")) request.second = *number;
    request.reversed = operation.attribute("ReverseOrder").as_bool();
    request.eachAlone = operation.attribute("Group").as_bool();
    request.ofSubtotals = operation.attribute("Subtotals").as_bool();
    request.withoutBase = operation.attribute("ExcludeBase").as_bool();
    return request;
}

}  // namespace

// Archives get nothing at all, not even an empty parent element.
void writeSets(pugi::xml_node settings, GridState& state, TextUse use) {
    if (state.sets.empty() || use == TextUse::Archive) return;
    pugi::xml_node parent = settings.append_child("StandardReporting");
    const CategorySets sets(state);
    int place = 0;
    for (const CategorySet& set : state.sets) {
        pugi::xml_node element = parent.append_child("Set");
        // Files number the sets afresh from 1 in their order, so sets 4 and 9 become 1 and 2. Undo
        // texts keep the real numbers, because the members written there still refer to them.
        element.append_attribute("Number") = use == TextUse::File ? ++place : set.number;
        element.append_attribute("QueryKey") = set.query;
        element.append_attribute("SetDimension") = static_cast<int>(sets.axisOf(set));
        if (use == TextUse::File) {
            const std::vector<MemberId> members = sets.membersOf(set);
            const Member common = commonOf(state, members);
            writeWithoutSet(element, common, state.pool);
            const Axis& axis = state.axis(sets.axisOf(set));
            for (const MemberId member : members) {
                // Members that match the common part need no entry, which keeps the file short.
                if (state.members[member] == common) continue;
                pugi::xml_node entry = element.append_child("SetFormatEntries");
                entry.append_attribute("RefId") = state.pool.reference(axis.expression(member)).c_str();
                writeWithoutSet(entry, state.members[member], state.pool);
            }
        }
        for (const CategorySet::Calculation& each : set.calculations) writeCalculation(element, each, state);
    }
}

// Returns no sets if the parent element is missing, since pugixml then gives an empty range of
// children.
std::vector<CategorySet> readSets(pugi::xml_node settings, GridState& state) {
    std::vector<CategorySet> sets;
    for (const pugi::xml_node& element : settings.child("StandardReporting").children("Set")) {
        // The reference holds for this round only: the next `emplace_back` may move the sets.
        CategorySet& set = sets.emplace_back();
        // Must be read before the entries and calculations below, which take their set number from
        // it.
        set.number = static_cast<int>(support::readNumber(element, "Number", 0, 1, MostSets));
        set.query = static_cast<int>(support::readNumber(element, "QueryKey", 0, 0, MostQueries - 1));
        set.common = readMember(element, state.pool);
        for (const pugi::xml_node& entry : element.children("SetFormatEntries")) {
            Member own = readMember(entry, state.pool);
            own.set = set.number;
            // Keeps the pool's reference beside the new member's number, so that these settings
            // can later be matched to the member they were written for.
            set.kept.push_back({state.pool.needed(entry), state.members.add(own)});
        }
        for (const pugi::xml_node& calculation : element.children("SetCalculation")) {
            Member own = readMember(calculation, state.pool);
            own.set = set.number;
            set.calculations.push_back({readRequest(calculation.child("CalcOp")), state.members.add(own)});
        }
    }
    return sets;
}

}  // namespace grid
