// Where arrow keys lead from a box.
#include "builder/diagram/layout/layout.h"

namespace diagram {

// Empty when no child stands on this row.
BoxName DiagramLayout::childOn(const BoxName& parent, std::int64_t row) const {
    const std::optional<Box> box = find(parent);
    if (!box || row < 0 || box->kind != BoxKind::Category || !showsChildren(box->node)) return {};
    const auto at = static_cast<std::uint32_t>(row);
    const std::vector<DiagramNode> children = diagram_.children(box->node, at, at + 1);
    if (children.empty()) return {};
    BoxName name = parent;
    name.path.push_back(children.front().row.category.id());
    return name;
}

BoxName DiagramLayout::firstChild(const BoxName& name) const {
    const BoxName child = childOn(name, 0);
    return child ? child : name;
}

BoxName DiagramLayout::headAbove(const BoxName& name) const {
    const std::optional<Box> box = find(name);
    std::vector<Box> heads = this->heads();
    BoxName owner{BoxKind::Level, {name.path.front()}};
    for (std::size_t length = name.path.size() - 1; heads.empty() && length > 0; --length) {
        owner.path.assign(name.path.begin(), name.path.begin() + static_cast<std::ptrdiff_t>(length));
        const std::optional<Box> above = find({BoxKind::Category, owner.path});
        if (above && above->node.levelRow) heads = headsOf(*above);
    }
    for (const Box& head : heads)
        if (box && head.centre.x == box->centre.x) {
            owner.path.push_back(head.object().id());
            return owner;
        }
    return name;
}

BoxName DiagramLayout::beside(const BoxName& name, int step) const {
    if (name.kind == BoxKind::Level) {
        // Down to the first category of the level.
        const std::optional<Box> head = find(name);
        BoxName below{BoxKind::Category, {name.path.begin(), name.path.end() - 1}};
        for (BoxName child = childOn(below, 0); step > 0 && head && child; child = childOn(below, 0)) {
            below = child;
            if (find(below)->centre.x >= head->centre.x) return below;
        }
        return name;
    }
    if (name.kind == BoxKind::Parent) return name;
    BoxName own = name;
    while (own.path.size() > 1) {
        const std::optional<Box> box = find(own);
        own.path.pop_back();
        if (!box) continue;
        const std::int64_t first = box->node.firstRow;
        BoxName next = childOn(own, step > 0 ? first + box->node.breadth : first - 1);
        if (!next) continue;
        while (next.path.size() < name.path.size()) {
            const BoxName child =
                childOn(next, step > 0 ? 0 : std::int64_t{find(next)->node.breadth} - 1 - find(next)->node.levelRow);
            if (!child) break;
            next = child;
        }
        return next;
    }
    return step < 0 ? headAbove(name) : name;
}

}  // namespace diagram
