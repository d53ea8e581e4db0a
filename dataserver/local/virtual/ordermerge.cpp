/*
 * Merges lists by building a graph with an edge between neighbours in a list, and then taking
 * vertices that wait for no other, the first seen first. add() fills the graph; take() counts what
 * each vertex waits for, and release() counts down behind each one taken. If none is ready, the
 * lists contradict one another, and claims_ tells which vertex goes first regardless. take()
 * empties the object, so it can be filled again.
 */
#include "dataserver/local/virtual/ordermerge.h"

#include <algorithm>
#include <memory>

#include "dataserver/local/engine/idlist.h"
#include "dataserver/messages/messages.h"

namespace local {

std::uint32_t OrderMerge::vertexOf(const Item& item) {
    // A place is an index into vertices_, given in the order in which ids are first seen; ready_
    // relies on that for its order.
    const auto [place, isNew] = places_.try_emplace(item.id, static_cast<std::uint32_t>(vertices_.size()));
    if (isNew)
        vertices_.push_back({item, {}, {}});
    else
        vertices_[place->second].item.hidden &= item.hidden;
    return place->second;
}

void OrderMerge::connect(std::uint32_t from, std::uint32_t to) {
    auto& after = vertices_[from].after;
    const auto known = std::ranges::find(after, to, &Edge::other);
    // One edge for each pair, however many lists have it, so that the size of `before` is the
    // number of vertices to wait for.
    if (known == after.end()) {
        after.push_back({to, lists_});
        vertices_[to].before.push_back({from, lists_});
        return;
    }
    known->list = lists_;
    std::ranges::find(vertices_[to].before, from, &Edge::other)->list = lists_;
}

void OrderMerge::add(std::span<const Item> list) {
    if (list.empty()) return;
    ++lists_;
    std::uint32_t last = vertexOf(list.front());
    // Neighbours suffice: 1, 2, 3 gives the edges 1 to 2 and 2 to 3, and 1 before 3 follows from
    // them.
    for (const Item& item : list.subspan(1)) {
        const std::uint32_t next = vertexOf(item);
        // An edge to itself would make the vertex wait for itself.
        if (next != last) connect(last, next);
        last = next;
    }
}

void OrderMerge::add(std::span<const std::uint32_t> ids) {
    std::vector<Item> items;
    items.reserve(ids.size());
    for (const std::uint32_t id : ids) items.push_back({id});
    add(items);
}

// Fewest others to wait for, then the oldest list that makes it wait, then the one seen last.
OrderMerge::Claim OrderMerge::claimOf(std::uint32_t place) {
    Vertex& vertex = vertices_[place];
    // The cursor only moves forward, as a vertex that waits for none doesn't wait again. This
    // needs `before` sorted by list, see beginClaims().
    while (vertex.oldest < vertex.before.size() && vertices_[vertex.before[vertex.oldest].other].waitsFor == 0)
        ++vertex.oldest;
    const std::uint32_t list = vertex.oldest < vertex.before.size() ? vertex.before[vertex.oldest].list : lists_ + 1;
    // The smallest claim wins, so the complement puts the place seen last first. The claim is
    // computed from the present state: to erase one, call this before that state changes.
    return {vertex.waitsFor, list, ~place};
}

void OrderMerge::beginClaims() {
    // Put off until the first contradiction, so lists that agree don't pay for keeping claims.
    claiming_ = true;
    for (Vertex& vertex : vertices_) std::ranges::sort(vertex.before, {}, &Edge::list);
    for (std::uint32_t place = 0; place < vertices_.size(); ++place)
        if (vertices_[place].waitsFor > 0) claims_.insert(claimOf(place));
}

// The vertex waits no longer, so the claims of those behind it may grow.
void OrderMerge::makeReady(std::uint32_t place) {
    std::vector<std::uint32_t> behind;
    if (claiming_) {
        // Claims that may name this vertex as the oldest hindrance must go while it still counts
        // as waiting; afterwards they would be computed differently and not be found in the set.
        claims_.erase(claimOf(place));
        for (const Edge& edge : vertices_[place].after)
            if (vertices_[edge.other].waitsFor > 0 && claims_.erase(claimOf(edge.other)) > 0)
                behind.push_back(edge.other);
    }
    vertices_[place].waitsFor = 0;
    for (const std::uint32_t other : behind) claims_.insert(claimOf(other));
}

void OrderMerge::release(std::uint32_t place) {
    for (const Edge& edge : vertices_[place].after) {
        Vertex& next = vertices_[edge.other];
        // It is ready already or was let go early by a contradiction; counting down from 0 would
        // wrap around.
        if (next.waitsFor == 0) continue;
        if (next.waitsFor == 1) {
            makeReady(edge.other);
            ready_.insert(edge.other);
            continue;
        }
        if (claiming_) claims_.erase(claimOf(edge.other));
        --next.waitsFor;
        if (claiming_) claims_.insert(claimOf(edge.other));
    }
}

OrderMerge::Order OrderMerge::take() {
    for (std::uint32_t place = 0; place < vertices_.size(); ++place) {
        vertices_[place].waitsFor = static_cast<std::uint32_t>(vertices_[place].before.size());
        if (vertices_[place].before.empty()) ready_.insert(place);
    }
    Order order;
    // Each turn takes one vertex, whether or not there was a contradiction, so the loop ends.
    for (std::size_t taken = 0; taken < vertices_.size(); ++taken) {
        if (ready_.empty()) {
            if (!claiming_) beginClaims();
            // For the lists 1, 2 and 2, 1 both ids wait for one other. Id 2 is held up by list 1
            // and id 1 by list 2, so 2 goes first and the result is 2, 1.
            const std::uint32_t first = ~std::get<2>(*claims_.begin());
            makeReady(first);
            ready_.insert(first);
            order.contradicted = true;
        }
        const std::uint32_t place = *ready_.begin();
        ready_.erase(ready_.begin());
        // A hidden item is left out but still released, so it keeps its neighbours in order.
        if (!vertices_[place].item.hidden) order.items.push_back(vertices_[place].item);
        release(place);
    }
    *this = {};
    return order;
}

namespace {

// What callers hold between the exported calls.
struct SortContext {
    OrderMerge merge;
    bool begun = false, hasValues = false;
};

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

std::uint16_t vdvm3TopologicalSortInitial(void** context) {
    *context = new (std::nothrow) SortContext;
    return static_cast<std::uint16_t>(*context ? qmds::Error::None : qmds::Error::OutOfMemory);
}

std::uint16_t vdvm3TopologicalSort(void* context, const std::uint32_t* ids, const std::uint32_t* values,
                                   std::int32_t count) {
    // An empty list comes before the check below, so it doesn't settle whether values are used.
    if (count <= 0) return 0;
    auto& sort = *static_cast<SortContext*>(context);
    if (sort.begun && sort.hasValues != (values != nullptr))
        return static_cast<std::uint16_t>(qmds::Error::InvalidArgument);
    sort.begun = true;
    sort.hasValues = values != nullptr;
    try {
        std::vector<OrderMerge::Item> items;
        for (std::int32_t i = 0; i < count; ++i) items.push_back({ids[i], false, values ? values[i] : 0});
        sort.merge.add(items);
    } catch (const std::bad_alloc&) {
        return static_cast<std::uint16_t>(qmds::Error::OutOfMemory);
    }
    return 0;
}

std::uint16_t vdvm3TopologicalSortTerminal(void* context, std::uint32_t** ids, std::uint32_t** values,
                                           std::uint32_t* count) {
    // Takes the context over, so it is freed on each way out.
    const std::unique_ptr<SortContext> sort(static_cast<SortContext*>(context));
    *ids = *values = nullptr;
    *count = 0;
    try {
        const OrderMerge::Order order = sort->merge.take();
        // Nothing to give is a success with null arrays.
        if (order.items.empty()) return 0;
        std::vector<std::uint32_t> found, theirValues;
        for (const OrderMerge::Item& item : order.items) {
            found.push_back(item.id);
            theirValues.push_back(item.value);
        }
        *ids = giveList(found);
        if (sort->hasValues) *values = giveList(theirValues);
        *count = static_cast<std::uint32_t>(found.size());
        return static_cast<std::uint16_t>(order.contradicted ? qmds::Error::Cycle : qmds::Error::None);
    } catch (const std::bad_alloc&) {
        // Reached with *ids set if the second array couldn't be allocated; the caller gets
        // neither.
        std::free(*ids);
        *ids = nullptr;
        return static_cast<std::uint16_t>(qmds::Error::OutOfMemory);
    }
}

}  // extern "C"
