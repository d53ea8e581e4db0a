// The stored form of custom subsets:
//
//   <custom_subset subset_name="Cheap" subset_code="..." create_method="2" dim_code="Products" short_name_in_search="0"
//                  subset_crc32="...">
//     <ancestor_path> <ancestor_category category_code="All" category_dim_code="Products"/> </ancestor_path>
//     <search_defn> <by_name search_for="tea" opcode="0" search_scope="1" ancestor_code=... ancestor_dim_code=.../>
//     </search_defn>
//     <search_defn>
//       <by_measure ...> <scope> <filter dim_filter_code=... dim_filter_dim_code=.../> </scope> </by_measure>
//     </search_defn>
//     <category_list type="1"> <category cat_code=... cat_dim_code=.../> </category_list>
//   </custom_subset>
//
// A list of type 1 holds the excluded categories, one of type 0 the included ones.
#include "client/cube/customsubset.h"

namespace cube {

namespace {

// Both pairs of numbers stand in stored reports, so they must keep their values.
constexpr int IncludedList = 0, ExcludedList = 1;
constexpr int RangeCondition = 0, CutoffCondition = 1;

template <class Value>
void set(pugi::xml_node element, const char* name, const Value& value) {
    element.append_attribute(name) = value;
}
// pugixml copies the characters, so the string needn't outlive the call.
void set(pugi::xml_node element, const char* name, const std::string& value) {
    element.append_attribute(name) = value.c_str();
}
// Written as 1 or 0, not as pugixml's "true" or "false": the readers below compare as_int() with
// 1, and "true" would give 0.
void set(pugi::xml_node element, const char* name, bool value) {
    element.append_attribute(name) = value ? 1 : 0;
}

// ---- Names of categories: two attributes with a prefix

void write(pugi::xml_node element, const std::string& prefix, const CategoryName& name) {
    set(element, (prefix + "_code").c_str(), name.code);
    set(element, (prefix + "_dim_code").c_str(), name.dimension);
}
// A missing attribute gives an empty text. A name with an empty code is later never looked up in
// the cube.
CategoryName readName(pugi::xml_node element, const std::string& prefix) {
    return {element.attribute((prefix + "_dim_code").c_str()).value(),
            element.attribute((prefix + "_code").c_str()).value()};
}
void write(pugi::xml_node parent, const char* child, const std::string& prefix,
           const std::vector<CategoryName>& names) {
    for (const CategoryName& name : names) write(parent.append_child(child), prefix, name);
}
// A parent that isn't there has no children in pugixml, so a missing element gives an empty list.
std::vector<CategoryName> readNames(pugi::xml_node parent, const char* child, const std::string& prefix) {
    std::vector<CategoryName> names;
    for (const pugi::xml_node each : parent.children(child)) names.push_back(readName(each, prefix));
    return names;
}

// ---- Searches

template <class Enum>
Enum readEnum(pugi::xml_node element, const char* name) {
    // The number isn't checked here: a missing attribute gives 0, the first value of each of these
    // enums, and a stray number passes through. Code that uses the value must therefore expect one
    // that the enum doesn't name.
    return static_cast<Enum>(element.attribute(name).as_int());
}

void write(pugi::xml_node element, const SearchPlace& place) {
    set(element, "search_scope", std::int32_t{place.scope});
    write(element, "ancestor", place.category);
}
SearchPlace readPlace(pugi::xml_node element) {
    return {readName(element, "ancestor"), readEnum<SearchPlace::Scope>(element, "search_scope")};
}

void write(pugi::xml_node element, const ValueRange& range) {
    set(element, "from", range.from);
    set(element, "to", range.to);
    set(element, "is_from_min", range.withoutLeast);
    set(element, "is_to_max", range.withoutMost);
}
void write(pugi::xml_node element, const ValueCutoff& cutoff) {
    set(element, "cutoff_type", std::int32_t{cutoff.end});
    set(element, "cutoff", cutoff.count);
}

void write(pugi::xml_node element, const MeasureSearch& search) {
    // Measure, condition and place share one element, kept apart by the names of their attributes.
    // Only `elsewhere`, which can hold several categories, gets an element below it.
    write(element, "measure", search.measure);
    set(element, "currency", search.currency);
    set(element, "decimal_digits", search.decimals);
    set(element, "parameter_type", search.condition.index() == 0 ? RangeCondition : CutoffCondition);
    // The type held by the variant picks the overload, and parameter_type tells the reader which
    // one it was.
    std::visit([&](const auto& condition) { write(element, condition); }, search.condition);
    write(element, search.place);
    write(element.append_child("scope"), "filter", "dim_filter", search.elsewhere);
}
MeasureSearch readMeasureSearch(pugi::xml_node element) {
    MeasureSearch search{.measure = readName(element, "measure"),
                         .currency = element.attribute("currency").value(),
                         .decimals = element.attribute("decimal_digits").as_int(),
                         .place = readPlace(element),
                         .elsewhere = readNames(element.child("scope"), "filter", "dim_filter")};
    // Any other parameter_type, or none, means a range. There a missing flag reads as false and a
    // missing number as "0", so an element without these attributes means from 0 to 0, unlike a
    // new ValueRange, which has no limits.
    if (element.attribute("parameter_type").as_int() == CutoffCondition)
        search.condition =
            ValueCutoff{readEnum<ValueCutoff::End>(element, "cutoff_type"), element.attribute("cutoff").as_uint()};
    else
        search.condition =
            ValueRange{element.attribute("from").as_string("0"), element.attribute("to").as_string("0"),
                       element.attribute("is_from_min").as_int() == 1, element.attribute("is_to_max").as_int() == 1};
    return search;
}

// ---- Lists of categories

void writeList(pugi::xml_node element, int type, const std::vector<CategoryName>& names) {
    // An empty list leaves no element, which readLists() reads back as an empty list.
    if (names.empty()) return;
    pugi::xml_node list = element.append_child("category_list");
    set(list, "type", type);
    write(list, "category", "cat", names);
}

void readLists(pugi::xml_node element, CustomSubset& subset) {
    pugi::xml_node included, excluded;
    // Two lists of type 0 are told apart by their order: the first is taken as included, then
    // moves to excluded when the second arrives and takes its place. A single list of type 0 stays
    // the included one, and with types 1 and 0 each goes where its type says.
    for (const pugi::xml_node list : element.children("category_list")) {
        const int type = list.attribute("type").as_int(IncludedList);
        // Reports that were saved at once after making a subset have type 0 on both lists; the excluded ones come
        // first.
        if (type == IncludedList && included && !excluded) excluded = included;
        if (type == IncludedList) included = list;
        if (type == ExcludedList && !excluded) excluded = list;
    }
    // A list that wasn't found is a null node here and gives no names.
    subset.included = readNames(included, "category", "cat");
    subset.excluded = readNames(excluded, "category", "cat");
}

}  // namespace

void CustomSubset::write(pugi::xml_node parent) const {
    // `category` isn't written for the others either: it is an id of the open cube and means
    // nothing in the next.
    if (method == None) return;
    pugi::xml_node element = parent.append_child("custom_subset");
    set(element, "subset_name", name);
    set(element, "subset_code", code);
    set(element, "create_method", std::int32_t{method});
    set(element, "dim_code", dimension);
    set(element, "short_name_in_search", byShortName);
    set(element, "subset_crc32", fingerprint);
    // The prefix is needed, since inside the class the member write() hides the functions of that
    // name above.
    cube::write(element.append_child("ancestor_path"), "ancestor_category", "category", drillPath);
    // What the searches hold is written whatever the method is, so a subset that has both kinds
    // keeps both.
    if (!byName.empty()) {
        pugi::xml_node searches = element.append_child("search_defn");
        for (const NameSearch& search : byName) {
            pugi::xml_node each = searches.append_child("by_name");
            set(each, "search_for", search.text);
            set(each, "opcode", std::int32_t{search.comparison});
            cube::write(each, search.place);
        }
    }
    if (byMeasure) cube::write(element.append_child("search_defn").append_child("by_measure"), *byMeasure);
    // The excluded list must stay in front: readLists() goes by that order when both lists have
    // the same type.
    writeList(element, ExcludedList, excluded);
    writeList(element, IncludedList, included);
}

// Takes what it finds without judging it; create() refuses what can't be used. `category` stays 0,
// so create() adds a new category instead of changing one.
CustomSubset CustomSubset::read(pugi::xml_node element) {
    CustomSubset subset{.code = element.attribute("subset_code").value(),
                        .method = readEnum<Method>(element, "create_method"),
                        .name = element.attribute("subset_name").value(),
                        .dimension = element.attribute("dim_code").value(),
                        .byShortName = element.attribute("short_name_in_search").as_int() == 1,
                        .drillPath = readNames(element.child("ancestor_path"), "ancestor_category", "category"),
                        .fingerprint = element.attribute("subset_crc32").as_uint()};
    // Name searches are gathered from all search_defn elements in their order, however they are
    // spread over them.
    for (const pugi::xml_node searches : element.children("search_defn")) {
        for (const pugi::xml_node each : searches.children("by_name"))
            subset.byName.push_back({each.attribute("search_for").value(),
                                     readEnum<NameSearch::Comparison>(each, "opcode"), readPlace(each)});
        // The first by_measure counts, and later ones are passed over, as a subset has room for
        // one.
        if (const pugi::xml_node measure = searches.child("by_measure"); measure && !subset.byMeasure)
            subset.byMeasure = readMeasureSearch(measure);
    }
    readLists(element, subset);
    return subset;
}

}  // namespace cube
