/*
 * Opens diagrams over a tree of categories, reads the nodes and level heads that they show, and
 * folds, hides and restores their branches. An LwDiagram holds only two numbers, for its record
 * and its model, and diagramOf() checks both before a method works on the diagram. Nodes and heads
 * go out as plain values that carry record numbers; when a caller hands one back, alive() tests
 * its number again. Changes to what is folded or hidden run through arrange(). What branches()
 * collects names categories and levels by id, so that unfold() can apply it to another diagram.
 */
#include "builder/modelaccess/diagram.h"

#include <algorithm>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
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
using engine::ShownCategory;

// Unfold has to stay 0, as gather() and branches() take a node with `hideChildren` 0 for an open
// one.
constexpr int Unfold = 0, Fold = 1;  // by the user

// A record of a diagram, which may have gone with an undo.
template <class T>
Ref<T> alive(std::uint32_t number) {
    // Nodes and heads that a caller keeps can outlive their records, so the number is tested for
    // its type before a reference is made of it.
    if (!engine::isA<T>(number)) raise(MessageId::ObjectNotFound);
    return Ref<T>(number);
}

// Diagrams are no part of what a model says: changing them marks nothing, and tells nobody.
void arrange(const std::function<void()>& change) {
    // The change returns nothing, so the comma runs it and then reports success. It can fail only
    // by throwing from within, as recordOf() and alive() do.
    check(engine::allOrNothing([&] { return change(), MessageId::None; }));
}

}  // namespace

LwDiagram LwDiagram::open(const LwCategory& base, const LwView& view) {
    const Ref<engine::Category> category = recordOf<engine::Category>(base);
    const Ref<engine::View> shown = recordOrNone<engine::View>(view);
    const Ref<engine::Diagram> diagram = engine::DiagramCreate(category, shown);
    // A failed creation gives an empty reference and leaves its reason in the session, which is
    // read at once, before other engine calls.
    if (!diagram) raise(engine::session().error);
    LwDiagram opened;
    opened.record_ = diagram.number;
    // The model is noted beside the record, because a number from one model could name a diagram
    // in another one. exists() compares the model first for this reason.
    opened.model_ = access().model;
    return opened;
}

std::vector<LwDiagram> LwDiagram::all(const LwModel& model) {
    Record::of(model);
    std::vector<LwDiagram> found;
    for (Ref<engine::Visual> visual; (visual = engine::VisualNextVisual(visual));) {
        // Diagrams are only one sort of visual, so the walk passes over the others.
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

// The private number comes in as an argument, since a free function can't read it. Methods such as
// children() drop the result and call this only to raise when the diagram is gone.
Ref<engine::Diagram> diagramOf(const LwDiagram& diagram, std::uint32_t record) {
    if (!diagram.exists()) raise(MessageId::ObjectNotFound);
    return Ref<engine::Diagram>(record);
}

// Summaries and what a view leaves out hide what lies below them.
bool canUnfold(const ShownCategory& place, NodeKind kind) {
    if (kind == NodeKind::Summarized || kind == NodeKind::Filtered || kind == NodeKind::Cloaked) return false;
    const bool folded = kind == NodeKind::Collapsed || kind == NodeKind::SuppressedCollapsed;
    // This settles two cases at once: a folded node can be unfolded without a further look, and
    // one that isn't folded and has no children can't.
    if (folded || engine::CategoryKidCount(place.category) == 0) return folded;
    bool any = false;
    // Having children isn't enough, as the view may leave all of them out. Only the rows from 0 up
    // to 1 are visited, so one shown child gives the answer, however many there are. A node
    // without a record can't be asked and counts as having none.
    if (place.node) engine::visitShown(place.node, 0, 1, 1, [&any](const ShownCategory&) { any = true; });
    return any;
}

// The root of a new dimension has no name of its own, only a code that nobody gave it.
CategoryRow rowIn(Ref<engine::Category> category) {
    CategoryRow row = rowOf(category, 0);
    const bool isRoot = category->kind == CategoryKind::Root && !category->parents;
    // A root with id 17, code "17" and no label in a dimension named Years shows as Years. A
    // label, or a code that differs from the id, is left alone.
    if (isRoot && row.label.empty() && row.code == std::to_string(category->id))
        row.label = category->dimension->name.view();
    return row;
}

DiagramNode shown(const ShownCategory& place) {
    const NodeKind kind = engine::kindOf(place);
    const Ref<engine::Category> path = engine::drillPathOf(place);
    // The base has no parent, so this stays empty for it and its column is 0.
    const Ref<engine::Category> above = place.parent ? place.parent->category : Ref<engine::Category>();
    // A member is an ordinary category right below a special one. A special category below another
    // one isn't marked so.
    const bool special = place.category->kind == CategoryKind::Special;
    // A child that was never unfolded may have no node, and then its parent's node leads to the
    // diagram. One of the two must be there; for the base it is its own node.
    const Ref<engine::View> view = (place.node ? place.node : place.parent)->diagram->view;
    return {
        .row = rowIn(place.category),
        .kind = kind,
        .drillDown = handleOf<LwDrillDown>(path),
        .breadth = engine::breadthOf(place),
        .firstRow = place.firstRow,
        .column = above ? engine::columnsBetween(above, place.category, path) : 0,
        .canUnfold = canUnfold(place, kind),
        .apex = view && engine::ViewCategoryStatus(view, place.category) == ViewStatus::Apex,
        .levelRow = (kind == NodeKind::WithLevel || kind == NodeKind::Suppressed) && engine::hasLevelRow(place.node),
        .member = above && above->kind == CategoryKind::Special && !special,
        .sumsOverTime = special && engine::SpecialAggregate(place.category) != engine::TimeAggregate::None,
        .place = place.node.number,
        .parent = place.parent.number};
}

// What a view says of a level, else what holds in all cubes.
NodeKind stateOf(Ref<engine::Level> level, Ref<engine::View> view) {
    // The view goes first, and only a status that isn't listed here falls through to the level's
    // own. A level that is clipped in all cubes but suppressed in the view thus shows as
    // Suppressed; without a word from the view it shows as Filtered.
    switch (engine::ViewLevelStatus(view, level)) {
        case ViewStatus::Summarized:
            return NodeKind::Summarized;
        case ViewStatus::Filtered:
            return NodeKind::Filtered;
        case ViewStatus::Suppressed:
            return NodeKind::Suppressed;
        case ViewStatus::Cloaked:
            return NodeKind::Cloaked;
        default:
            break;
    }
    const LevelStatus status = engine::LevelCategoryStatus(level);
    return status == LevelStatus::Clipped      ? NodeKind::Filtered
           : status == LevelStatus::Suppressed ? NodeKind::Suppressed
                                               : NodeKind::Plain;
}

DiagramLevel shown(Ref<LevelNode> node) {
    const Ref<engine::Category> path = engine::LevelNodeDrill(node);
    // A head without a category node belongs to the whole diagram and is measured from the base.
    // Both depths are taken on the same drill path: a level at depth 3 below a category at depth 1
    // stands in column 2.
    const Ref<engine::Category> top = (node->category ? node->category : node->diagram->base)->category;
    return {.level = handleOf<LwLevel>(node->level),
            .drillDown = handleOf<LwDrillDown>(path),
            .hidden = engine::LevelNodeHideStatus(node) != 0,
            .state = stateOf(node->level, node->diagram->view),
            .column = engine::LevelDepth(node->level, path) - engine::depthOn(top, path),
            .place = node.number};
}

// The record of a node, which one gets that is unfolded for the first time.
Ref<CategoryNode> recordOf(const DiagramNode& node) {
    if (node.place != 0) return alive<CategoryNode>(node.place);
    // Place 0 means that the node has no record yet, so it is looked for among the children of its
    // parent, and nodeFor() then supplies the record. The callers do this inside arrange(), so it
    // belongs to the same change. The namespace is written out because this function hides the
    // template of the same name.
    const ShownCategory place =
        engine::findShown(alive<CategoryNode>(node.parent), modelaccess::recordOf<engine::Category>(node.row.category));
    // The category may have left the tree or the view since the node was read.
    if (!place) raise(MessageId::ObjectNotFound);
    return engine::nodeFor(place);
}

}  // namespace

void LwDiagram::close() const {
    engine::DiagramDelete(diagramOf(*this, record_));
}

LwView LwDiagram::view() const {
    return handleOf<LwView>(engine::DiagramView(diagramOf(*this, record_)));
}

LwCategory LwDiagram::baseCategory() const {
    const Ref<CategoryNode> node = engine::DiagramBaseCategoryNode(diagramOf(*this, record_));
    return node ? handleOf<LwCategory>(node->category) : LwCategory();
}
DiagramNode LwDiagram::base() const {
    const Ref<CategoryNode> node = engine::DiagramBaseCategoryNode(diagramOf(*this, record_));
    // With its category deleted a diagram has no base node. baseCategory() answers that with an
    // empty handle, but here there is nothing to describe.
    if (!node) raise(MessageId::ObjectNotFound);
    return shown(engine::placeOf(node));
}

std::vector<DiagramNode> LwDiagram::children(const DiagramNode& node, std::uint32_t firstRow, std::uint32_t endRow,
                                             std::uint32_t step) const {
    diagramOf(*this, record_);
    std::vector<DiagramNode> children;
    // The kind is the one that the node had when it was read. After folding or unfolding, callers
    // must read the node again, or this test goes by the old state.
    const bool open =
        node.kind == NodeKind::Plain || node.kind == NodeKind::WithLevel || node.kind == NodeKind::Suppressed;
    if (node.place == 0 || !open) return children;
    engine::visitShown(alive<CategoryNode>(node.place), firstRow, endRow, step,
                       [&](const ShownCategory& child) { children.push_back(shown(child)); });
    return children;
}

DiagramNode LwDiagram::child(const DiagramNode& node, std::uint32_t id) const {
    diagramOf(*this, record_);
    // The id may be any number: one that names no category gives an empty node instead of an
    // error. The node's kind isn't tested, so a folded parent answers too.
    const Ref<engine::Category> category = engine::as<engine::Category>(engine::UniqueObject(id));
    if (node.place == 0 || !category) return {};
    const ShownCategory place = engine::findShown(alive<CategoryNode>(node.place), category);
    return place ? shown(place) : DiagramNode{};
}

std::uint32_t LwDiagram::columns() const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    std::uint32_t columns = diagram->base ? engine::columnsBelow(diagram->base) : 0;
    // Heads can reach farther right than the categories that are unfolded: with categories up to
    // column 2 and a head in column 3 the result is 3.
    for (const DiagramLevel& head : levels()) columns = std::max(columns, head.column);
    return columns;
}

std::vector<DiagramLevel> LwDiagram::levels() const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    std::vector<DiagramLevel> heads;
    if (!diagram->base) return heads;  // its category was deleted
    for (Ref<LevelNode> node; (node = engine::DiagramNextLevelNode(diagram, node));) heads.push_back(shown(node));
    return heads;
}
std::vector<DiagramLevel> LwDiagram::levels(const DiagramNode& node) const {
    diagramOf(*this, record_);
    std::vector<DiagramLevel> heads;
    if (node.place == 0) return heads;
    const Ref<CategoryNode> path = alive<CategoryNode>(node.place);
    for (Ref<LevelNode> one; (one = engine::CategoryNodeNextLevelNode(path, one));) heads.push_back(shown(one));
    return heads;
}

void LwDiagram::setFolded(const DiagramNode& node, bool folded) const {
    diagramOf(*this, record_);
    // recordOf() runs within the change, as it may have to make the record that is then folded.
    arrange([&] { engine::CategoryNodeSetHideKids(recordOf(node), folded ? Fold : Unfold); });
}
void LwDiagram::unfoldTo(const DiagramNode& node, int depth) const {
    diagramOf(*this, record_);
    arrange([&] { engine::CategoryNodeUnhideKidsToDepth(recordOf(node), depth); });
}
void LwDiagram::foldAt(const DiagramNode& node, int depth) const {
    diagramOf(*this, record_);
    arrange([&] { engine::CategoryNodeHideKidsAtDepth(recordOf(node), depth); });
}
void LwDiagram::setHidden(const DiagramLevel& level, bool hidden) const {
    diagramOf(*this, record_);
    arrange([&] { engine::LevelNodeSetHideLevel(alive<LevelNode>(level.place), hidden); });
}

std::uint32_t LwDiagram::countAt(const DiagramNode& node, int depth, bool& more) const {
    diagramOf(*this, record_);
    // The flag is cleared before the count, so a value from an earlier call can't remain. Unlike
    // folding, counting makes no records and needs a node that already has a place.
    more = false;
    return engine::CategoryNodeCountKidsAtDepth(alive<CategoryNode>(node.place), depth, more);
}

// ---- Branches

namespace {

void gather(Ref<CategoryNode> node, std::uint32_t entry, DiagramBranches& branches) {
    for (Ref<LevelNode> level; (level = engine::CategoryNodeNextLevelNode(node, level));)
        if (engine::LevelNodeHideStatus(level) != 0) branches.hiddenLevels.push_back({level->level->id, entry});
    for (const Ref<CategoryNode> child : engine::childNodes.of(node)) {
        // A folded child ends the walk, so whatever is still unfolded below it isn't noted.
        if (child->hideChildren != 0) continue;
        branches.open.push_back({child->category->id, entry});
        // The child's own index is passed down, which puts every entry behind the one above it. If
        // the base has children A and C, and A has B, all open, the list is base 0, A 1 (above 0),
        // B 2 (above 1), C 3 (above 0).
        gather(child, static_cast<std::uint32_t>(branches.open.size() - 1), branches);
    }
}

}  // namespace

DiagramBranches LwDiagram::branches() const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    DiagramBranches branches;
    if (!diagram->base) return branches;
    branches.baseOpen = diagram->base->hideChildren == 0;
    // The base is entry 0 even when it is folded, because the indices of all others count from it;
    // `baseOpen` tells the two cases apart.
    branches.open.push_back({diagram->base->category->id, 0});
    // Heads of the whole diagram are noted when they are shown, those of drill paths in gather()
    // when they are hidden.
    for (Ref<LevelNode> level; (level = engine::DiagramNextLevelNode(diagram, level));)
        if (engine::LevelNodeHideStatus(level) == 0) branches.shownHeads.push_back(level->level->id);
    gather(diagram->base, 0, branches);
    return branches;
}

void LwDiagram::unfold(const DiagramBranches& branches) const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    if (!diagram->base || branches.open.empty()) return;
    arrange([&] {
        // This list runs beside `branches.open`: nodes[i] is the record for entry i, or empty when
        // it wasn't found.
        std::vector<Ref<CategoryNode>> nodes{diagram->base};
        // A base that was folded is left as it is here, not folded.
        if (branches.baseOpen) engine::CategoryNodeSetHideKids(diagram->base, Unfold);
        for (std::size_t i = 1; i < branches.open.size(); ++i) {
            const auto [id, above] = branches.open[i];
            const Ref<engine::Category> category = engine::as<engine::Category>(engine::UniqueObject(id));
            const ShownCategory place =
                category && nodes[above] ? engine::findShown(nodes[above], category) : ShownCategory{};
            // A missing category still adds an empty reference, or all later indices would be off
            // by one. If entry 3 is gone, entry 5 with `above` 3 is passed over as well, while
            // entry 6 with `above` 0 is still found.
            nodes.push_back(place ? engine::nodeFor(place) : Ref<CategoryNode>());
            if (place) engine::CategoryNodeSetHideKids(nodes.back(), Unfold);
        }
        // Only heads that are on the list are changed; others keep the state that they have in
        // this diagram.
        for (Ref<LevelNode> level; (level = engine::DiagramNextLevelNode(diagram, level));)
            if (std::ranges::find(branches.shownHeads, level->level->id) != branches.shownHeads.end())
                engine::edit(level).hideLevel = 0;
        // This has to follow the loop over the open entries, since `above` points into the
        // finished `nodes`. Levels below a node that wasn't found are skipped by the test in the
        // loop's condition.
        for (const auto& [id, above] : branches.hiddenLevels)
            for (Ref<LevelNode> level;
                 nodes[above] && (level = engine::CategoryNodeNextLevelNode(nodes[above], level));)
                if (level->level->id == id) engine::edit(level).hideLevel = 1;
    });
}

LwDiagram::Place LwDiagram::place() const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    // Filled by position, so the order has to stay that of Place: x, y, then the two scales.
    return {diagram->xOrigin, diagram->yOrigin, diagram->xScale, diagram->yScale};
}
void LwDiagram::setPlace(const Place& place) const {
    const Ref<engine::Diagram> diagram = diagramOf(*this, record_);
    // The values go to the engine as they are, without a test of their range here.
    engine::DiagramSetXOrigin(diagram, place.x);
    engine::DiagramSetYOrigin(diagram, place.y);
    engine::DiagramSetXScale(diagram, place.xScale);
    engine::DiagramSetYScale(diagram, place.yScale);
}

}  // namespace modelaccess
