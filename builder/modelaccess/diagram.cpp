#include "builder/modelaccess/diagram.h"

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/changescope.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/rows.h"

namespace modelaccess {
namespace {

using engine::CategoryNode;
using engine::LevelNode;
using engine::Ref;

constexpr int Unfold = 0, Fold = 1;  // by the user

// A record of a diagram, which may have gone with an undo.
template <class T>
Ref<T> alive(std::uint32_t number) {
    if (!engine::isA<T>(number)) raise(MessageId::ObjectNotFound);
    return Ref<T>(number);
}

// Diagrams are no part of what a model says: changing them marks nothing, and tells nobody.
void arrange(const std::function<void()>& change) {
    check(engine::allOrNothing([&] { return change(), MessageId::None; }));
}

}  // namespace

LwDiagram LwDiagram::open(const LwCategory& base, const LwView& view) {
    const Ref<engine::Category> category = recordOf<engine::Category>(base);
    const Ref<engine::View> shown = recordOrNone<engine::View>(view);
    const Ref<engine::Diagram> diagram = engine::DiagramCreate(category, shown);
    if (!diagram) raise(engine::session().error);
    LwDiagram opened;
    opened.record_ = diagram.number;
    opened.model_ = access().model;
    return opened;
}

std::vector<LwDiagram> LwDiagram::all(const LwModel& model) {
    Record::of(model);
    std::vector<LwDiagram> found;
    for (Ref<engine::Visual> visual; (visual = engine::VisualNextVisual(visual));) {
        if (!engine::as<engine::Diagram>(visual)) continue;
        LwDiagram& diagram = found.emplace_back();
        diagram.record_ = visual.number;
        diagram.model_ = access().model;
    }
    return found;
}

bool LwDiagram::exists() const {
    return model_ == access().model && engine::isA<engine::Diagram>(record_);
}

namespace {

Ref<engine::Diagram> diagramOf(const LwDiagram& diagram, std::uint32_t record) {
    if (!diagram.exists()) raise(MessageId::ObjectNotFound);
    return Ref<engine::Diagram>(record);
}

bool canUnfold(Ref<CategoryNode> node) {
    return engine::CategoryNodeKidsSet(node) ? bool(engine::CategoryNodeNextKid(node, {}))
                                             : engine::CategoryKidCount(node->category) != 0;
}

DiagramNode shown(Ref<CategoryNode> node, std::uint32_t firstRow) {
    return {.row = rowOf(node->category, 0),
            .kind = node->kind,
            .drillDown = handleOf<LwDrillDown>(node->drillPath),
            .breadth = engine::CategoryNodeBreadth(node),
            .firstRow = firstRow,
            .canUnfold = canUnfold(node),
            .place = node.number};
}

DiagramLevel shown(Ref<LevelNode> node) {
    return {.level = handleOf<LwLevel>(node->level),
            .drillDown = handleOf<LwDrillDown>(engine::LevelNodeDrill(node)),
            .hidden = engine::LevelNodeHideStatus(node) != 0,
            .place = node.number};
}

}  // namespace

void LwDiagram::close() const {
    engine::DiagramDelete(diagramOf(*this, record_));
}

LwView LwDiagram::view() const {
    return handleOf<LwView>(engine::DiagramView(diagramOf(*this, record_)));
}

DiagramNode LwDiagram::base() const {
    const Ref<CategoryNode> node = engine::DiagramBaseCategoryNode(diagramOf(*this, record_));
    if (!node) raise(MessageId::ObjectNotFound);
    return shown(node, 0);
}

std::vector<DiagramNode> LwDiagram::children(const DiagramNode& node, std::uint32_t firstRow,
                                             std::uint32_t endRow) const {
    diagramOf(*this, record_);
    const Ref<CategoryNode> parent = alive<CategoryNode>(node.place);
    std::vector<DiagramNode> children;
    if (engine::CategoryNodeHideKids(parent) != 0) return children;
    std::uint32_t row = 0;
    for (Ref<CategoryNode> child; row < endRow && (child = engine::CategoryNodeNextKid(parent, child));) {
        const std::uint32_t breadth = engine::CategoryNodeBreadth(child);
        if (breadth != 0 && row + breadth > firstRow) children.push_back(shown(child, row));
        row += breadth;
    }
    return children;
}

std::vector<DiagramLevel> LwDiagram::levels() const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    std::vector<DiagramLevel> heads;
    for (Ref<LevelNode> node; (node = engine::DiagramNextLevelNode(diagram, node));) heads.push_back(shown(node));
    return heads;
}
std::vector<DiagramLevel> LwDiagram::levels(const DiagramNode& node) const {
    diagramOf(*this, record_);
    const Ref<CategoryNode> path = alive<CategoryNode>(node.place);
    std::vector<DiagramLevel> heads;
    for (Ref<LevelNode> one; (one = engine::CategoryNodeNextLevelNode(path, one));) heads.push_back(shown(one));
    return heads;
}

void LwDiagram::setFolded(const DiagramNode& node, bool folded) const {
    diagramOf(*this, record_);
    arrange([&] { engine::CategoryNodeSetHideKids(alive<CategoryNode>(node.place), folded ? Fold : Unfold); });
}
void LwDiagram::unfoldTo(const DiagramNode& node, int depth) const {
    diagramOf(*this, record_);
    arrange([&] { engine::CategoryNodeUnhideKidsToDepth(alive<CategoryNode>(node.place), depth); });
}
void LwDiagram::foldAt(const DiagramNode& node, int depth) const {
    diagramOf(*this, record_);
    arrange([&] { engine::CategoryNodeHideKidsAtDepth(alive<CategoryNode>(node.place), depth); });
}
void LwDiagram::setHidden(const DiagramLevel& level, bool hidden) const {
    diagramOf(*this, record_);
    arrange([&] { engine::LevelNodeSetHideLevel(alive<LevelNode>(level.place), hidden); });
}

std::uint32_t LwDiagram::countAt(const DiagramNode& node, int depth, bool& more) const {
    diagramOf(*this, record_);
    more = false;
    return engine::CategoryNodeCountKidsAtDepth(alive<CategoryNode>(node.place), depth, more);
}

LwDiagram::Place LwDiagram::place() const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    return {diagram->xOrigin, diagram->yOrigin, diagram->xScale, diagram->yScale};
}
void LwDiagram::setPlace(const Place& place) const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    engine::DiagramSetXOrigin(diagram, place.x);
    engine::DiagramSetYOrigin(diagram, place.y);
    engine::DiagramSetXScale(diagram, place.xScale);
    engine::DiagramSetYScale(diagram, place.yScale);
}

}  // namespace modelaccess
