/*
 * Works out again what category records owe to the shape of their dimension's tree. Changes only
 * mark a dimension; run() later walks the marked ones, except that of the measures. A walk
 * collects the nodes, sets class and periods, places the nodes in partitions and at last stores
 * the records that differ from their stored copy. The order of nodes_ carries all this: periods
 * rise from children to parents in list order, heads pass their partition down in reverse. nodes_
 * and places_ start empty for each dimension, while dimensionOfLevel_ lasts through the whole run.
 */
#include "dataserver/local/build/treepass.h"

#include <algorithm>
#include <cstring>
#include <ranges>

#include "dataserver/local/build/insertion.h"
#include "dataserver/local/build/updates/objects.h"

namespace local {
namespace {

constexpr std::uint32_t OnPath = UINT32_MAX;  // as place: its children are being collected
// Size of dimensionOfLevel_, which is indexed by partition level, so levels must lie between 0 and
// 15.
constexpr std::size_t Levels = 16;

// Calculated categories and measures keep the kind of their calculation in firstPeriodOrClass, so
// a walk must not write periods there.
bool isPlain(const CategoryRecord& category) {
    return !(category.flags & (qmds::FlagCalculated | qmds::FlagMeasure));
}

}  // namespace

// An id that has no dimension entry sets the pending bits only.
void walkAtCommit(CubeConnection& cube, std::uint32_t dimension) {
    cube.pending |= Pending::Dimensions | Pending::Periods | Pending::DrillStructure;
    if (DimensionEntry* entry = cube.dimensions.find(dimension)) {
        entry->state.changed = true;
        // New periods may change the rates of those above them.
        if ((entry->flags & qmds::FlagTimeDimension) && cube.main.storedExchangeRates > 0) {
            cube.pending |= Pending::PrepareConversion;
            for (CurrencyEntry& currency : cube.currencies.table()) currency.ratesDerived = false;
        }
    }
}

void treeChanged(CubeConnection& cube, std::uint32_t dimension) {
    walkAtCommit(cube, dimension);
    if (Insertion* insertion = cube.findState<Insertion>()) insertion->treeChanged();
    // Ids that rows hold may be those of other categories now.
    if ((cube.main.content & Content::CategoryCountIds) && holdsRows(cube))
        cube.main.content &= ~std::uint32_t{Content::CategoryCountIds};
}

// The records come with children before their parents, as collected and with nothing derived anew;
// callers that need parents first go through them in reverse. A dimension without a root gives an
// empty list.
Result<std::vector<CategoryRecord>> categoriesOf(CubeConnection& cube, const DimensionEntry& dimension) {
    TreePass pass(cube);
    if (dimension.root != 0) {
        TRY(pass.collect(dimension.root, true));
        TRY(pass.collectSpecials());
    }
    std::vector<CategoryRecord> records;
    for (const TreePass::Node& node : pass.nodes_) records.push_back(node.record);
    return records;
}

Result<> TreePass::run() {
    dimensionOfLevel_.assign(Levels, 0);
    // Partitions with rows bind their level to the dimension of their head, even when that
    // dimension is not walked now. Empty ones leave the level free.
    for (const PartitionEntry& partition : cube_.partitions) {
        if (partition.head == 0 || partition.rows == 0) continue;
        const auto head = TRY(cube_.categories.get(partition.head));
        dimensionOfLevel_[partition.level] = head.dimension;
    }
    for (const DimensionEntry& dimension : cube_.dimensions)
        if ((dimension.state.changed || dimension.state.isNew) && !(dimension.flags & qmds::FlagMeasure))
            TRY(walk(dimension));
    return {};
}

Result<> TreePass::walk(const DimensionEntry& dimension) {
    nodes_.clear();
    places_.clear();
    if (dimension.root == 0) return {};
    TRY(collect(dimension.root, true));
    TRY(collectSpecials());
    for (Node& node : nodes_) {
        CategoryRecord& record = node.record;
        // A category may have turned from regular to special or back since the last walk, so the
        // old class goes first. Calculated categories end up with neither bit.
        record.linkFlags &= ~std::uint32_t{LinkFlag::ClassBits};
        if (isPlain(record)) record.linkFlags |= node.regular ? LinkFlag::Regular : LinkFlag::Special;
        if (dimension.flags & qmds::FlagTimeDimension)
            findPeriods(node);
        else if (isPlain(record))
            record.firstPeriodOrClass = record.lastPeriod = record.currentPeriod = 0;
        if (record.related != 0) {  // it may have been deleted
            const auto related = TRY(ifPresent(cube_.categories.get(record.related)));
            if (!related) record.related = 0;
        }
    }
    TRY(placeInPartitions());
    for (const Node& node : nodes_)
        if (std::memcmp(&node.record, &node.stored, sizeof node.record) != 0) TRY(cube_.categories.update(node.record));
    return {};
}

// Goes depth-first with a stack of its own and adds a node once its children are done. Root 1 with
// children 2 and 3, and 4 below 2, gives the order 4, 2, 3, 1; node 1 then has the children
// indices 1 and 2. A category that is already known is not added again, so what was first reached
// from the root stays regular.
Result<> TreePass::collect(std::uint32_t category, bool regular) {
    struct Open {
        Node node;
        std::vector<std::uint32_t> children;
        std::size_t next = 0;
    };
    std::vector<Open> path;
    const auto enter = [&](std::uint32_t id) -> Result<> {
        auto record = TRY(cube_.categories.get(id));
        auto children = TRY(cube_.links.children(record, Link::Main));
        places_[id] = OnPath;
        path.push_back({{record, record, {}, regular, {}}, std::move(children)});
        return {};
    };
    if (!places_.contains(category)) TRY(enter(category));
    while (!path.empty()) {
        // Valid only until enter adds to path, which may move the elements.
        Open& open = path.back();
        if (open.next == open.children.size()) {
            // Each child has been finished by now, so places_ holds its index and no longer
            // OnPath.
            for (const std::uint32_t child : open.children) open.node.children.push_back(places_[child]);
            places_[open.node.record.id] = static_cast<std::uint32_t>(nodes_.size());
            nodes_.push_back(std::move(open.node));
            path.pop_back();
            continue;
        }
        const std::uint32_t child = open.children[open.next++];
        // A child that is still on the path lies above the open node or is that node, so the link
        // closes a cycle. One that is finished merely has another parent and is kept once.
        const auto known = places_.find(child);
        if (known == places_.end())
            TRY(enter(child));
        else if (known->second == OnPath)
            return fail(Error::Cycle, Location::Object, child);
    }
    return {};
}

// Special categories hang on others by alternate links, or only hold members.
Result<> TreePass::collectSpecials() {
    // Indices stay valid while collect appends, and the added nodes get their turn too, so
    // specials that hang on other specials are found.
    for (std::size_t i = 0; i < nodes_.size(); ++i) {  // the list grows
        const CategoryRecord record = nodes_[i].record;
        std::vector<std::uint32_t> found;
        if (record.alternateChildren > 0) {
            found = TRY(cube_.links.children(record, Link::Alternate));
        }
        // The single parent of a regular node is the one it was reached from. Further parents, or
        // those of a special node, may not have been collected yet.
        if (record.parents > 1 || !nodes_[i].regular) {
            auto parents = TRY(cube_.links.parents(record, Link::Main));
            found.insert(found.end(), parents.begin(), parents.end());
        }
        for (const std::uint32_t special : found) TRY(collect(special, false));
    }
    return {};
}

// Needs the children's periods to be done, and the children in order of time. Months 5 and 6
// without children are their own periods; the year above them begins with 5 and ends with 6.
void TreePass::findPeriods(Node& node) const {
    CategoryRecord& record = node.record;
    record.lastPeriod = record.currentPeriod = 0;
    if (!isPlain(record)) return;
    record.firstPeriodOrClass = 0;
    for (const std::uint32_t place : node.children) {
        const CategoryRecord& child = nodes_[place].record;
        // A last period of 0 marks a child without periods, such as a special category without
        // members; it must not reset what earlier children gave.
        if (!isPlain(child) || isRemnant(child.id) || child.lastPeriod == 0) continue;
        if (record.firstPeriod() == 0) record.firstPeriodOrClass = child.firstPeriod();
        record.lastPeriod = child.lastPeriod;
        if (record.currentPeriod == 0) record.currentPeriod = child.currentPeriod;
    }
    // A special category without members is no period.
    const bool isPeriod = node.regular || !node.children.empty();
    if (record.firstPeriod() == 0 && isPeriod) record.firstPeriodOrClass = record.lastPeriod = record.id;
    // The category's own flag counts only when no child has brought a current period.
    if (record.currentPeriod == 0 && (record.flags & qmds::FlagCurrentPeriod)) record.currentPeriod = record.id;
}

// Categories below a head lie in its partition, the head itself in that of the head above.
Result<> TreePass::placeInPartitions() {
    for (Node& node : nodes_ | std::views::reverse) {  // parents before their children
        const std::uint16_t level = partitionLevel(node.record);
        Place below = node.place;
        // Without a head the distance is UINT32_MAX, and adding one would wrap it to 0, nearer
        // than any real head.
        if (below.head != 0) ++below.distance;
        if (level > 0) {
            if (!node.regular) return fail(Error::SpecialCategoryRefused, Location::Drill, node.record.id);
            // Levels must rise on the way down. Below a head of level 2, one of level 3 is
            // accepted, another of level 2 overlaps and one of level 1 breaks the order. With no
            // head above, the level is 0 and both tests pass.
            if (level == node.place.level) return fail(Error::PartitionsOverlap, Location::InsertData, node.record.id);
            if (level < node.place.level) return fail(Error::PartitionLevelOrder, Location::Category, node.record.id);
            auto partition = TRY(partitionOf(node));
            below = {node.record.id, partition, level, 1};
        }
        for (const std::uint32_t place : node.children) {
            Place& child = nodes_[place].place;
            // With several parents the nearest head wins: one at distance 1 replaces one at
            // distance 3. Special parents pass nothing on.
            if (node.regular && below.distance < child.distance) child = below;
        }
        node.record.partition = node.place.partition;
        node.record.partitionLevel = node.place.level;
        TRY(checkOldRows(node));
    }
    // With a single partition there is nothing to choose, and special categories keep the 0 set
    // above.
    if (cube_.partitions.size() < 2) return {};
    // Children first again, so special members are placed before the special categories that hold
    // them.
    for (Node& node : nodes_)
        if (!node.regular && isPlain(node.record)) TRY(placeSpecial(node));
    return {};
}

// Rows stay in the partition that they were inserted into, so their category must stay there, too.
Result<> TreePass::checkOldRows(const Node& node) {
    const CategoryRecord& before = node.stored;
    // Only a category that an earlier walk classed as regular has a partition that it could leave.
    const bool wasPlaced = (before.linkFlags & LinkFlag::ClassBits) == LinkFlag::Regular;
    if (!wasPlaced || before.partition == node.record.partition) return {};
    const PartitionEntry* partition = cube_.partitions.find(before.partition);
    if (!partition || partition->rows == 0) return {};
    PackedRun rows;
    TRY(cube_.bitmaps.read({before.id, before.partition, 0, Plane::Rows}, Bitmaps::blocksOf(partition->rows), rows));
    return rows.size() == 0 ? Result<>() : fail(Error::PartitionsOverlap, Location::InsertData, before.id);
}

// Each head has a partition, with rows or without.
Result<std::uint16_t> TreePass::partitionOf(const Node& head) {
    const std::uint16_t level = partitionLevel(head.record);
    // A reference, so the first head of a level claims it for its dimension and later heads in the
    // same run are held to that.
    std::uint32_t& dimension = dimensionOfLevel_[level];
    if (dimension != 0 && dimension != head.record.dimension)
        return fail(Error::PartitionDimensionTwice, Location::Category, head.record.id);
    dimension = head.record.dimension;
    const auto known = std::ranges::find(cube_.partitions, head.record.id, &PartitionEntry::head);
    if (known != cube_.partitions.end()) return known->number;
    // Rows that came before it lie elsewhere.
    auto filled = TRY(hasRows(cube_, head.record.id));
    if (filled) return fail(Error::PartitionsOverlap, Location::InsertData, head.record.id);
    // The default entry comes first, so that number 0 stays for what lies below no head and the
    // first head gets 1.
    if (cube_.partitions.empty()) cube_.partitions.append({});
    PartitionEntry partition;
    partition.number = static_cast<std::uint16_t>(cube_.partitions.size());
    partition.level = level;
    partition.head = head.record.id;
    cube_.partitions.append(partition);
    cube_.pending |= Pending::Partitions;
    return partition.number;
}

// A special category takes the partition of its members; a list when there are several.
Result<> TreePass::placeSpecial(Node& special) {
    std::vector<const CategoryRecord*> members;
    // Special members that are themselves marked SpecialFolder have no partition to contribute.
    for (const std::uint32_t place : special.children)
        if (nodes_[place].regular || nodes_[place].record.partition != SpecialFolder)
            members.push_back(&nodes_[place].record);
    if (members.empty()) {
        special.record.partition = SpecialFolder;
        return {};
    }
    // A member with a list lies in several partitions, so it rules out the simple case even when
    // its partition field matches.
    const auto alike = [&](const CategoryRecord* member) {
        return member->partition == members.front()->partition && member->partitionList == 0;
    };
    if (std::ranges::all_of(members, alike)) {
        special.record.partition = members.front()->partition;
        special.record.partitionLevel = members.front()->partitionLevel;
        return {};
    }
    // addPartition gets only the id, so the changes made in memory are stored before it and the
    // record is read again afterwards.
    TRY(cube_.categories.update(special.record));
    auto listed = TRY(cube_.links.partitions(special.record));
    for (const CategoryRecord* member : members) {
        std::vector<std::uint16_t> partitions{member->partition};
        if (member->partitionList != 0) {
            partitions = TRY(cube_.links.partitions(*member));
        }
        for (const std::uint16_t partition : partitions) {
            // Members in partitions 1 and 2 and a special member that lists 2 and 3 lead to one
            // link each for 1, 2 and 3.
            if (std::ranges::find(listed, partition) != listed.end()) continue;
            TRY(cube_.links.addPartition(special.record.id, partition));
            listed.push_back(partition);
        }
    }
    const auto record = TRY(cube_.categories.get(special.record.id));
    // Both copies are replaced, so the comparison at the end of the walk finds nothing left to
    // write.
    special.record = special.stored = record;
    return {};
}

}  // namespace local
