/*
 * Turns a filter on the values of a measure into a restriction of a set query, and also names,
 * checks, saves and reads such filters. A table of the allowed pairs of mode and operator drives
 * the naming, the parsing and the check for completeness. restricted() passes a set through for an
 * unset filter, throws for an incomplete one and otherwise picks the matching call of the set
 * query. The functions for the window work out a category for each of the other dimensions.
 * write() leaves out what is unset or has its default value, and read() fills it in again.
 */
#include "client/queries/valuefilter.h"

#include <algorithm>

#include "client/cube/cube.h"
#include "client/support/region.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"

namespace queries {

using support::Comparison;
using support::SetQuery;
using support::TextId;
using Mode = ValueFilter::Mode;
using Operator = ValueFilter::Operator;

namespace {

// The mode and the operator identify a row only together, as Largest and Smallest occur with both
// Count and Percent.
struct OperatorInfo {
    Operator comparison;
    Mode mode;
    std::string_view word;  // of automation
    TextId description;
};
// A pair without a row here makes a filter incomplete, so a new operator needs a row as well as a
// branch in restricted(). The percent rows have no word, so parseOperator() cannot return them.
constexpr OperatorInfo operators[] = {
    {Operator::Largest, Mode::Count, "Largest", TextId::LargestValues},
    {Operator::Smallest, Mode::Count, "Smallest", TextId::SmallestValues},
    {Operator::Above, Mode::Comparison, ">", TextId::GreaterThan},
    {Operator::AtLeast, Mode::Comparison, ">=", TextId::GreaterOrEqual},
    {Operator::Below, Mode::Comparison, "<", TextId::LessThan},
    {Operator::AtMost, Mode::Comparison, "<=", TextId::LessOrEqual},
    {Operator::Equal, Mode::Comparison, "=", TextId::EqualTo},
    {Operator::Between, Mode::Comparison, "Between", TextId::BetweenValues},
    {Operator::Largest, Mode::Percent, "", TextId::TopPercent},
    {Operator::Smallest, Mode::Percent, "", TextId::BottomPercent},
};

// Gives null for a pair that is not allowed, such as Comparison with Largest. Otherwise the result
// points into the constant table and stays valid.
const OperatorInfo* infoOf(const ValueFilter& filter) {
    const auto* found = std::ranges::find_if(operators, [&](const OperatorInfo& info) {
        return info.mode == filter.mode && info.comparison == filter.comparison;
    });
    return found == std::end(operators) ? nullptr : found;
}

std::string numberText(std::optional<double> number, const support::Region& region) {
    std::string text = platform::numberText(number.value_or(0));
    // Only the decimal point is replaced, by the whole text of the region's setting: 2.5 becomes
    // 2,5 where that is a comma. A number that is not set was already turned into 0.
    if (const std::size_t point = text.find('.'); point != std::string::npos)
        text.replace(point, 1, region.value("sDecimal", "."));
    return text;
}

}  // namespace

std::string describe(const ValueFilter& filter, const cube::Cube& cube, const support::Region& region) {
    const OperatorInfo* info = infoOf(filter);
    // Without a row there is no text to fill in. A comparison then has an empty name, while the
    // other modes, the unset one included, give a fixed word.
    if (info == nullptr) return filter.mode == Mode::Comparison ? "" : "ValueFilterNameError";
    const std::string measure = nameOf(filter.measure, cube);
    if (info->mode != Mode::Comparison) return text(info->description, {std::to_string(filter.count), measure});
    // Both bounds are passed for all comparisons, so an unset second one goes along as 0.
    return text(info->description, {measure, numberText(filter.bound, region), numberText(filter.secondBound, region)});
}

std::optional<std::pair<Mode, Operator>> parseOperator(std::string_view text) {
    // Rows without a word are skipped, or an empty text would be taken for the first percent row.
    for (const OperatorInfo& info : operators)
        if (!info.word.empty() && platform::equalIgnoringCase(info.word, text)) return {{info.mode, info.comparison}};
    return std::nullopt;
}

bool isSet(const ValueFilter& filter) {
    return filter.mode != Mode::Unset;
}

// What restricted() relies on before it reads the bounds and picks an operator.
bool isComplete(const ValueFilter& filter) {
    if (infoOf(filter) == nullptr || !filter.dimension || !filter.measure) return false;
    // A category with the id 0 cannot be looked up in the cube, so one of them is enough to make
    // the filter unusable.
    if (!std::ranges::all_of(filter.basedOn, [](const CubeObject& category) { return category.id != 0; })) return false;
    // Count and Percent need a large enough count and ignore the bounds. A comparison ignores the
    // count: with Above, a first bound of 5 is enough, while Between needs the second one, too.
    if (filter.mode != Mode::Comparison) return filter.count >= LeastCount;
    return filter.bound && (filter.secondBound || filter.comparison != Operator::Between);
}

namespace {

// Starts with a general reason and replaces it with the name of a missing object, if there is one.
// The last one found wins, so a missing measure comes before missing categories. It always throws,
// so the caller need not handle a return.
[[noreturn]] void refuse(const ValueFilter& filter) {
    std::string reason(text(TextId::ValueFilterIncomplete));
    const auto lacks = [&](const CubeObject& object) {
        if (object.isMissing)
            reason =
                text(TextId::ValueFilterLacks, {filter.name, object.code.empty() ? object.dimension : object.code});
    };
    std::ranges::for_each(filter.basedOn, lacks);
    lacks(filter.measure);
    throw cube::CubeError(cube::Cause::Incompatible, 0, reason);
}

}  // namespace

SetQuery restricted(const SetQuery& set, const ValueFilter& filter) {
    // Has to come before the check, as an unset filter is not complete either and would be
    // refused.
    if (!isSet(filter)) return set;
    if (!isComplete(filter)) refuse(filter);
    std::vector<QmdsId> elsewhere;
    for (const CubeObject& category : filter.basedOn) elsewhere.push_back(category.id);
    const QmdsId measure = filter.measure.id;
    const bool largest = filter.comparison == Operator::Largest;
    if (filter.mode == Mode::Count)
        return largest ? set.top(filter.count, measure, elsewhere) : set.bottom(filter.count, measure, elsewhere);
    if (filter.mode == Mode::Percent)
        return largest ? set.topPercent(filter.count, measure, elsewhere)
                       : set.bottomPercent(filter.count, measure, elsewhere);
    // Both bounds can be read here without a test, because isComplete() has made sure of them.
    if (filter.comparison == Operator::Between)
        return set.between(measure, *filter.bound, *filter.secondBound, elsewhere);
    // In the order of the operators from Above on, because the index is the distance from it:
    // AtLeast directly follows Above, so it gives 1 and picks the second entry. Between has
    // already returned, and isComplete() has ruled out Largest and Smallest for this mode.
    constexpr Comparison comparisons[] = {Comparison::Above, Comparison::AtLeast, Comparison::Below, Comparison::AtMost,
                                          Comparison::Equal};
    const auto index = static_cast<std::size_t>(filter.comparison) - static_cast<std::size_t>(Operator::Above);
    return set.where(measure, comparisons[index], *filter.bound, elsewhere);
}

// ---- What the window shows

std::vector<DimensionSetting> settingsOf(const ValueFilter* filter, const cube::Dimension& restricted) {
    std::vector<DimensionSetting> settings;
    const cube::Cube& cube = restricted.cube();
    for (const cube::Dimension& dimension : cube.dimensions()) {
        // The measures and the dimension being filtered are left out, as the filter sets the
        // measure by itself and ranks categories of that dimension.
        if (dimension.isMeasures() || dimension == restricted) continue;
        DimensionSetting setting{dimension, {}};
        // A new filter starts from what the dimension line shows at the moment. An existing one
        // uses its own categories, and a dimension it has none for keeps an empty setting.
        if (filter == nullptr) {
            const std::size_t place = cube.line().find(dimension);
            if (place != cube::DimensionLine::None) setting.category = cube.line().shown(place);
        } else {
            const auto found = std::ranges::find_if(filter->basedOn, [&](const CubeObject& category) {
                // A missing category cannot be looked up by its id, so it is matched by the code
                // of the dimension saved with it.
                return category.isMissing ? category.dimension == dimension.code()
                                          : cube.category(category.id).dimension() == dimension;
            });
            if (found != filter->basedOn.end()) setting.category = *found;
        }
        settings.push_back(std::move(setting));
    }
    return settings;
}

std::string describe(const DimensionSetting& setting) {
    if (setting.category) return nameOf(setting.category, setting.dimension.cube());
    // Two cases lead here: a category that is missing still shows its code, while a dimension for
    // which the filter has none is shown as new. Both are marked as not valid.
    const std::string name =
        setting.category.isMissing ? setting.category.code : "< " + std::string(text(TextId::NewDimension)) + " >";
    return name + " - " + std::string(text(TextId::NotValid));
}

std::string basedOnText(const ValueFilter& filter, const cube::Cube& cube) {
    std::string names;
    for (const CubeObject& category : filter.basedOn) names += (names.empty() ? "" : ", ") + nameOf(category, cube);
    return names;
}

// ---- <ValueFilter Name="10 largest values of Revenue" Dimension="2" Measure="3" Type="0" Operator="0" UniqueId="0">
//          <SelectedCat RefId="7"/> </ValueFilter>

void write(const ValueFilter& filter, pugi::xml_node element, FileObjects& objects) {
    element.append_attribute("Name") = filter.name.c_str();
    element.append_attribute("Dimension") = objects.number(filter.dimension);
    element.append_attribute("Measure") = objects.number(filter.measure);
    // Unset choices are left out, and read() takes an absent attribute for Unset, so they survive
    // saving and reading.
    if (filter.mode != Mode::Unset) element.append_attribute("Type") = static_cast<int>(filter.mode);
    if (filter.comparison != Operator::Unset)
        element.append_attribute("Operator") = static_cast<int>(filter.comparison);
    // Compared with a fresh filter, so the default is kept in one place and the attribute appears
    // only when the count differs.
    if (filter.count != ValueFilter().count) element.append_attribute("Count") = filter.count;
    if (filter.bound) support::writeReal(element, "Value", *filter.bound);
    if (filter.secondBound) support::writeReal(element, "BetweenValue", *filter.secondBound);
    element.append_attribute("UniqueId") = filter.id;
    for (const CubeObject& category : filter.basedOn)
        element.append_child("SelectedCat").append_attribute("RefId") = objects.number(category);
}

// Meant for a fresh filter: an absent count or id keeps the value the filter already has, and the
// categories are added to those already there.
void read(ValueFilter& filter, pugi::xml_node element, FileObjects& objects) {
    filter.name = element.attribute("Name").value();
    // The dimension and the measure are read as optional, unlike the categories below. A filter
    // that lacks either can still be loaded, and isComplete() rejects it when it is to be used.
    filter.dimension = objects.optional(element, "Dimension");
    filter.measure = objects.optional(element, "Measure");
    filter.mode = support::readChoice(element, "Type", Mode::Unset, Mode::Unset, Mode::Comparison);
    filter.comparison = support::readChoice(element, "Operator", Operator::Unset, Operator::Unset, Operator::Between);
    filter.count = support::readNumber(element, "Count", filter.count);
    filter.bound = support::readReal(element, "Value");
    filter.secondBound = support::readReal(element, "BetweenValue");
    filter.id = static_cast<int>(support::readNumber(element, "UniqueId", filter.id, 0, MostFilterId));
    for (const pugi::xml_node category : element.children("SelectedCat"))
        filter.basedOn.push_back(objects.needed(category, "RefId"));
}

}  // namespace queries
