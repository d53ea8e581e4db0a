/*
 * Turns a search for categories by name into a description, a set of categories for the cube and
 * attributes of XML, and reads it back from those. An object's scope decides most branches: an id
 * is a dimension's root or a category, no id means everywhere, and a missing one makes the search
 * incomplete. query() expects a complete search, and among() applies the same text and options to
 * a set that is already given. Writing and reading share one table of yes-or-no settings, and
 * settings with their default value are left out of the file.
 */
#include "client/queries/findquery.h"

#include "client/cube/cube.h"
#include "client/queries/queries.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"
#include "platform/text/text.h"

namespace queries {

using support::Match;
using support::NameKind;
using support::SetQuery;
using support::TextId;

namespace {

// The whole name wins over the place, but find.match keeps its value, so both go into the file
// independently.
Match placeOf(const FindQuery& find) {
    return find.wholeName ? Match::Whole : find.match;
}
support::MatchOptions optionsOf(const FindQuery& find) {
    return {.matchCase = find.matchCase, .wildcards = find.wildcards};
}

// All dimensions; "Products"; "Drinks"
std::string scopeName(const CubeObject& scope, const cube::Cube& cube) {
    // A missing scope has id 0 as well, so only isMissing tells it from a search everywhere.
    if (!scope && !scope.isMissing) return std::string(text(TextId::AllDimensions));
    const cube::Category category = cube.category(scope.id);
    return '"' + (category.isRoot() ? category.dimension().label() : nameOf(scope, cube)) + '"';
}

}  // namespace

std::string describe(const FindQuery& find, const Queries& queries) {
    // Both arrays are indexed by the values of Match and NameKind, so their order must follow
    // these enums.
    constexpr TextId places[] = {TextId::FindContains, TextId::FindBeginsWith, TextId::FindEndsWith};
    constexpr TextId names[] = {TextId::LongName, TextId::ShortName, TextId::Description};
    std::string how;
    // The first part gets a capital letter and no joint, later ones follow in lower case. substr
    // counts bytes, hence the question for the length of the first character.
    const auto add = [&how](const char* joint, TextId id) {
        const std::string word = platform::toLower(text(id));
        const std::size_t first = platform::characterLength(word, 0);
        how += how.empty() ? platform::toUpper(word.substr(0, first)) + word.substr(first) : joint + word;
    };
    if (find.matchCase) add(", ", TextId::FindMatchCase);
    if (find.wildcards) add(", ", TextId::FindWildcards);
    if (find.wholeName) add(", ", TextId::FindWholeCategory);
    if (!find.wildcards && !find.wholeName) add(" ", places[static_cast<std::size_t>(find.match)]);
    return text(TextId::FindDescription, {how, find.text, text(names[static_cast<std::size_t>(find.name)]),
                                          scopeName(find.scope, queries.cube())});
}

bool isComplete(const FindQuery& find, const Queries&) {
    // Without the test for a missing scope, its id 0 would let the search run over all dimensions.
    return !find.text.empty() && !find.scope.isMissing;
}

SetQuery among(const SetQuery& set, const FindQuery& find) {
    return set.named(find.text, placeOf(find), find.name, optionsOf(find));
}

SetQuery query(const FindQuery& find, const Queries& queries) {
    if (find.name != NameKind::Short)
        return SetQuery::find(find.scope.id, find.text, placeOf(find), find.name, optionsOf(find));
    // Two kinds of text hold short names. Asked one after the other, they would mix up the cube's order.
    if (find.scope) return among(SetQuery::subtree(find.scope.id), find);
    // The dimensions are joined first and narrowed once, so that one request covers them all.
    SetQuery all;
    for (const cube::Dimension& dimension : queries.cube().dimensions())
        all |= SetQuery::subtree(dimension.root().id());
    return among(all, find);
}

// ---- <FindQuery QueryString="We" PatternMatch="1" MatchCase="true" SearchDim="2"/>

namespace {

struct Flag {
    const char* name;
    bool FindQuery::*field;
};
// An attribute that is absent reads as false, which is why write() puts down only those that are
// true.
constexpr Flag flags[] = {{"MatchWhole", &FindQuery::wholeName},
                          {"MatchCase", &FindQuery::matchCase},
                          {"ContextSensitive", &FindQuery::isContextSensitive},
                          {"WildCards", &FindQuery::wildcards},
                          {"ShowOptions", &FindQuery::showsOptions}};

}  // namespace

void write(const FindQuery& find, pugi::xml_node element, FileObjects& objects) {
    element.append_attribute("QueryString") = find.text.c_str();
    // The defaults left out here and in the next line must stay the ones that read() falls back
    // on.
    if (find.match != Match::Anywhere) element.append_attribute("PatternMatch") = static_cast<int>(find.match);
    if (find.name != NameKind::Long) element.append_attribute("LongNames") = static_cast<int>(find.name);
    for (const auto& [name, field] : flags)
        if (find.*field) element.append_attribute(name) = true;
    const CubeObject& scope = find.scope;
    if (!scope && !scope.isMissing) return;
    // The cube can't be asked about a missing scope; there, an empty code marks a whole dimension.
    const bool isDimension = scope.isMissing ? scope.code.empty() : objects.cube.category(scope.id).isRoot();
    if (isDimension)
        element.append_attribute("SearchDim") = objects.dimension(scope);
    else
        element.append_attribute("SearchCat") = objects.number(scope);
}

void read(FindQuery& find, pugi::xml_node element, FileObjects& objects) {
    find.text = element.attribute("QueryString").value();
    find.match = support::readChoice(element, "PatternMatch", Match::Anywhere, Match::Anywhere, Match::AtEnd);
    find.name = support::readChoice(element, "LongNames", NameKind::Long, NameKind::Long, NameKind::Description);
    for (const auto& [name, field] : flags) find.*field = element.attribute(name).as_bool();
    // With neither attribute the scope stays empty, which means all dimensions. The fallback -1
    // instead gives a missing scope, and so an incomplete search.
    if (element.attribute("SearchCat"))
        find.scope = objects.needed(element, "SearchCat");
    else if (element.attribute("SearchDim"))
        find.scope = objects.root(support::readNumber(element, "SearchDim", -1));
}

}  // namespace queries
