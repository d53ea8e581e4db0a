/*
 * Builds the entries of a flyout as plain data from a category and the path by which the user
 * reached it. flyoutOf makes the first list, listBehind the one behind an arrow, and wayTo turns a
 * chosen place back into a drill path. They share one layout: way, category, then what lies below.
 */
#include "client/windows/dimensions/flyoutcontent.h"

#include <algorithm>

#include "client/cube/cube.h"

namespace windows {
namespace {

// The way from the root by main links, as far as there are such.
std::vector<QmdsId> usualWay(const cube::Category& category) {
    // The result is turned round because the callers need the root in front and the parent at the
    // back.
    std::vector<QmdsId> way = category.cube().path(category.id());
    std::ranges::reverse(way);
    return way;
}

// The way that the user went, while it still begins at the root and leads to the category.
std::vector<QmdsId> wayOf(const cube::Category& category, std::span<const QmdsId> drillPath) {
    const cube::Cube& cube = category.cube();
    bool leadsThere = !drillPath.empty() && cube.category(drillPath.front()).allParents().empty();
    // Checks link by link that the next step has this one as a parent; the last step is checked
    // against the category itself. One broken link gives up the whole path for the usual way.
    for (std::size_t i = 0; leadsThere && i < drillPath.size(); ++i) {
        const cube::Category next = i + 1 < drillPath.size() ? cube.category(drillPath[i + 1]) : category;
        leadsThere = next.allParents().contains(cube.category(drillPath[i]));
    }
    return leadsThere ? std::vector(drillPath.begin(), drillPath.end()) : usualWay(category);
}

void addBelow(const cube::Category& parent, const cube::Category& except, FlyoutContent& content) {
    const cube::Categories children = parent.allChildren();
    const std::size_t mainCount = parent.children().size();
    content.ids.reserve(content.ids.size() + children.size());
    for (std::size_t i = 0; i < children.size(); ++i) {
        // Relies on allChildren() listing the main children first. With three main children, the
        // fourth marks where alternate links begin; without a fourth, alternate stays None.
        if (i == mainCount) content.alternate = content.ids.size();
        if (children.ids()[i] != except.id()) content.ids.push_back(children.ids()[i]);
    }
}

}  // namespace

FlyoutContent flyoutOf(const cube::Category& shown, std::span<const QmdsId> drillPath) {
    FlyoutContent content;
    if (!shown) return content;
    const std::vector<QmdsId> way = wayOf(shown, drillPath);
    content.own = way.size();
    content.ids = way;
    content.ids.push_back(shown.id());
    const bool isLowest = shown.allChildren().empty();
    // A category with children belongs to the way to them; a lowest one doesn't, as its siblings
    // hang below its parent.
    content.above = isLowest ? way : content.ids;
    if (!shown.isSpecial())
        for (const cube::Category parent : shown.allParents())
            if (way.empty() || parent.id() != way.back()) content.moreParents.push_back(parent.id());
    if (!isLowest)
        addBelow(shown, {}, content);
    else if (!way.empty())
        addBelow(shown.cube().category(way.back()), shown, content);
    return content;
}

FlyoutContent listBehind(const cube::Cube& cube, const FlyoutContent& content, std::size_t place) {
    FlyoutContent list;
    // Other parents don't share one way, so above stays empty and wayTo looks up the usual one.
    if (place == content.own) {
        list.ids = content.moreParents;
        return list;
    }
    list.above.assign(content.ids.begin(), content.ids.begin() + static_cast<std::ptrdiff_t>(place) + 1);
    addBelow(cube.category(content.ids[place]), {}, list);
    return list;
}

// With root, year, quarter in ids and own = 2, place 1 yields just the root. Places behind own
// share the way in above.
std::vector<QmdsId> wayTo(const cube::Cube& cube, const FlyoutContent& content, std::size_t place) {
    if (content.own != FlyoutContent::None && place <= content.own)
        return {content.ids.begin(), content.ids.begin() + static_cast<std::ptrdiff_t>(place)};
    return content.above.empty() ? usualWay(cube.category(content.ids[place])) : content.above;
}

}  // namespace windows
