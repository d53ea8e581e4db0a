/*
 * Turns the choice of a category and a reach below it into a description, a set of categories and
 * two attributes of XML. Only the reach of two levels depends on the cube: query() looks at how
 * many levels lie below the category and settles for less where there are fewer.
 */
#include "client/queries/parentagequery.h"

#include "client/cube/cube.h"
#include "client/queries/queries.h"
#include "client/support/options.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"

namespace queries {

using support::SetQuery;
using support::TextId;

bool offers(const cube::Category& category, Reach reach) {
    const std::size_t levels = category.levels().size();
    if (reach == Reach::NextTwoLevels) return levels >= 2;
    // A root passes even without levels below it.
    return levels >= 1 || category.isRoot();
}

std::string describe(const ParentageQuery& parentage, const Queries& queries) {
    // Indexed by Reach: 0 is the lowest level, 1 the next one, 2 the next two.
    constexpr TextId texts[] = {TextId::LowestLevelChildren, TextId::NextLevelChildren, TextId::NextTwoLevelsChildren};
    return text(texts[static_cast<std::size_t>(parentage.reach)], {nameOf(parentage.category, queries.cube())});
}

bool isComplete(const ParentageQuery& parentage, const Queries&) {
    return static_cast<bool>(parentage.category);
}

SetQuery query(const ParentageQuery& parentage, const Queries& queries) {
    const QmdsId category = parentage.category.id;
    if (parentage.reach == Reach::Lowest) return SetQuery::descendants(category);
    if (parentage.reach == Reach::NextLevel) return SetQuery::children(category);
    const std::vector<cube::Level> levels = queries.cube().category(category).levels();
    // With fewer than two levels, levels[1] below wouldn't exist: none gives the category itself,
    // one gives its children.
    if (levels.empty()) return SetQuery::of(category);
    if (levels.size() == 1) return SetQuery::children(category);
    // The option decides whether two steps down are counted or the second level below sets the
    // limit.
    const bool byDepth = support::reportOption("DepthBasedParentageSubset", 0) != 0;
    const SetQuery withItself =
        byDepth ? SetQuery::withDepth(category, 2) : SetQuery::withDescendants(category, levels[1].id());
    // Both sets contain the category itself, which is not one of its children.
    return withItself - SetQuery::of(category);
}

// ---- <ParentageQuery Type="2" RefId="4"/>

void write(const ParentageQuery& parentage, pugi::xml_node element, FileObjects& objects) {
    element.append_attribute("Type") = static_cast<int>(parentage.reach);
    element.append_attribute("RefId") = objects.number(parentage.category);
}

void read(ParentageQuery& parentage, pugi::xml_node element, FileObjects& objects) {
    // Without the attribute the reach is Lowest, although a new ParentageQuery begins with
    // NextLevel.
    parentage.reach = support::readChoice(element, "Type", Reach::Lowest, Reach::Lowest, Reach::NextTwoLevels);
    parentage.category = objects.needed(element, "RefId");
}

}  // namespace queries
