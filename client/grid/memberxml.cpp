/*
 * Stores what a member has of its own in its XML element and reads it back. Values equal to their
 * defaults are mostly left out, and the readers put the same defaults in again, so a default has
 * to be changed on both sides together. Members named inside fixed ranks go through the name pool,
 * as text made by joined and taken apart by split. Writing such text marks the names as used, so
 * it has to happen before the pool itself is written.
 */
#include "client/grid/memberxml.h"

#include <algorithm>

#include "client/support/xml.h"

namespace grid {

namespace {

constexpr int MostExtent = 100000, MostSets = 100000;
constexpr std::size_t MostBlanks = 1000;

void writeFlag(pugi::xml_node element, const char* attribute, bool isSet) {
    if (isSet) element.append_attribute(attribute) = trueText;
}

void writeText(pugi::xml_node element, const char* attribute, const std::string& text) {
    if (!text.empty()) element.append_attribute(attribute) = text.c_str();
}

void writeFixedRanks(pugi::xml_node rankInfo, const FixedRanks& fixed, NamePool& pool) {
    pugi::xml_node cache = rankInfo.append_child("RankCache");
    writeText(cache, "Layer", pool.reference(fixed.layer));
    cache.append_attribute("DimLineFilter") = joined(fixed.filter, pool).c_str();
    for (const auto& [members, ordinal] : fixed.ordinals) {
        pugi::xml_node value = cache.append_child("Value");
        value.append_attribute("RefId") = joined(members, pool).c_str();
        value.append_attribute("Ordinal") = ordinal;
    }
}

FixedRanks readFixedRanks(pugi::xml_node cache, const NamePool& pool) {
    FixedRanks fixed;
    fixed.layer = pool.parse(cache.attribute("Layer").value());
    fixed.filter = split(cache.attribute("DimLineFilter").value(), pool);
    // If two values name the same members, the later ordinal replaces the earlier one.
    for (const pugi::xml_node& value : cache.children("Value"))
        fixed.ordinals[split(value.attribute("RefId").value(), pool)] = support::readNumber<int>(value, "Ordinal", 0);
    return fixed;
}

void writeRank(pugi::xml_node category, const RankInfo& rank, NamePool& pool) {
    // The element is made even when the rank has nothing but defaults, because readMember takes
    // its mere presence as the sign that there is a rank.
    pugi::xml_node element = category.append_child("RankInfo");
    writeFlag(element, "BottomRank", !rank.top);
    if (rank.sortOrder != SortOrder::None) element.append_attribute("SortOrder") = orderText(rank.sortOrder);
    if (rank.count != -1) element.append_attribute("CatCount") = rank.count;
    if (!rank.highestGetsOne) element.append_attribute("Sequence") = "LowestGetsOne";
    if (!rank.repeats) element.append_attribute("AutoReRank") = "false";
    writeFlag(element, "IsGoverning", rank.governs);
    // So spelled in all reports.
    if (rank.orderBefore != SortOrder::None) element.append_attribute("OrginalSortOrder") = orderText(rank.orderBefore);
    writeText(element, "Label", rank.label);
    writeFlag(element, "Summary", rank.ofSummary);
    // A rank that repeats leaves its fixed ordinals out, and readRank ignores a stored cache under
    // the same condition.
    if (!rank.repeats && rank.fixed) writeFixedRanks(element, *rank.fixed, pool);
}

RankInfo readRank(pugi::xml_node element, const NamePool& pool) {
    RankInfo rank;
    rank.top = !element.attribute("BottomRank").as_bool();
    rank.sortOrder = readOrder(element, "SortOrder", SortOrder::None);
    rank.count = support::readNumber<int>(element, "CatCount", -1);
    // The second attribute is asked when CatCount is missing, and also when it says -1, since both
    // look the same here.
    if (rank.count == -1) rank.count = support::readNumber<int>(element, "Pre8020Count", -1);
    // The presence of the attribute decides, whatever its text; writeRank leaves it out when the
    // highest gets one.
    rank.highestGetsOne = !element.attribute("Sequence");
    rank.repeats = element.attribute("AutoReRank").as_bool(true);
    rank.governs = element.attribute("IsGoverning").as_bool();
    rank.orderBefore = readOrder(element, "OrginalSortOrder", SortOrder::None);
    rank.label = element.attribute("Label").value();
    rank.ofSummary = element.attribute("Summary").as_bool();
    const pugi::xml_node cache = element.child("RankCache");
    if (!rank.repeats && cache) rank.fixed = readFixedRanks(cache, pool);
    return rank;
}

}  // namespace

std::string joined(const std::vector<PoolNumber>& numbers, NamePool& pool) {
    std::string text;
    // For the object 4 and the expression 9 this gives "4,T9". The pool makes the text because the
    // mark depends on the kind of the number, and asking it also marks the number as used.
    for (const PoolNumber number : numbers) text += (text.empty() ? "" : ",") + pool.reference(number);
    return text;
}

std::vector<PoolNumber> split(std::string_view text, const NamePool& pool) {
    std::vector<PoolNumber> numbers;
    while (!text.empty()) {
        const std::size_t end = std::min(text.find(','), text.size());
        // A part that the pool can't read becomes 0 but keeps its place: in "4,,7" the middle
        // number is 0. A comma at the very end adds nothing.
        numbers.push_back(pool.parse(text.substr(0, end)));
        // The step goes over the comma as well; behind the last part there is none, and the
        // minimum keeps the view from being cut beyond its end.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return numbers;
}

void writeFormat(pugi::xml_node element, FormatId format) {
    // FormatFromCube is left out just like NoFormat, so readFormat gives NoFormat for both.
    if (format != NoFormat && format != FormatFromCube) element.append_attribute("Format") = format & ~FormatBit;
}

FormatId readFormat(pugi::xml_node element) {
    if (!element.attribute("Format")) return NoFormat;
    // The bound ends one below FormatFromCube without its bit, so that no stored number can turn
    // into that special value when the bit is added again.
    constexpr std::int64_t most = (FormatFromCube & ~FormatBit) - 1;
    return static_cast<FormatId>(support::readNumber(element, "Format", 0, 0, most)) | FormatBit;
}

void writeExtent(pugi::xml_node element, const char* attribute, int extent) {
    if (extent != NoExtent) element.append_attribute(attribute) = extent;
}

int readExtent(pugi::xml_node element, const char* attribute) {
    return static_cast<int>(support::readNumber(element, attribute, NoExtent, NoExtent, MostExtent));
}

const char* orderText(SortOrder order) {
    // SortOrder::None would come out as "descending", so callers have to leave the attribute out
    // for it, as writeRank does.
    return order == SortOrder::Ascending ? "ascending" : "descending";
}

SortOrder readOrder(pugi::xml_node element, const char* attribute, SortOrder missing) {
    const pugi::xml_attribute found = element.attribute(attribute);
    if (!found) return missing;
    // Text other than "ascending" counts as descending; the value for a missing attribute is the
    // caller's choice.
    return std::string_view(found.value()) == "ascending" ? SortOrder::Ascending : SortOrder::Descending;
}

void writeMember(pugi::xml_node category, const Member& own, NamePool& pool) {
    if (own.set != 0) category.append_attribute("Set") = own.set;
    writeFormat(category, own.format);
    writeExtent(category, "RowExtent", own.rowExtent);
    writeExtent(category, "ColExtent", own.columnExtent);
    writeFlag(category, "Hidden", own.hidden);
    writeFlag(category, "Removed", own.removed);
    writeFlag(category, "Precedence", own.precedence);
    writeFlag(category, "Summary", own.summary);
    writeText(category, "Label", own.label);
    writeText(category, "Name", own.name);
    for (const Blank& blank : own.blanks) {
        pugi::xml_node element = category.append_child("Blank");
        writeFormat(element, blank.format);
        writeExtent(element, "Extent", blank.extent);
    }
    if (own.rank) writeRank(category, *own.rank, pool);
}

Member readMember(pugi::xml_node category, const NamePool& pool) {
    Member own;
    own.format = readFormat(category);
    own.rowExtent = readExtent(category, "RowExtent");
    own.columnExtent = readExtent(category, "ColExtent");
    own.hidden = category.attribute("Hidden").as_bool();
    own.removed = category.attribute("Removed").as_bool();
    own.precedence = category.attribute("Precedence").as_bool();
    own.summary = category.attribute("Summary").as_bool();
    own.set = static_cast<int>(support::readNumber(category, "Set", 0, 0, MostSets));
    own.label = category.attribute("Label").value();
    own.name = category.attribute("Name").value();
    for (const pugi::xml_node& blank : category.children("Blank")) {
        // The test comes before the blank is added: 1000 blanks are accepted and the next one
        // throws, so a damaged report can't fill the memory with them.
        if (own.blanks.size() == MostBlanks)
            throw support::ReadError("The report is damaged: a category has more than " + std::to_string(MostBlanks) +
                                     " blanks.");
        own.blanks.push_back({readFormat(blank), readExtent(blank, "Extent")});
    }
    if (const pugi::xml_node rank = category.child("RankInfo"))
        own.rank = std::make_shared<RankInfo>(readRank(rank, pool));
    return own;
}

}  // namespace grid
