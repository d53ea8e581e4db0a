// Walks through the links between categories. No walk enters a category twice, so damaged links can't hold one up.
#include <algorithm>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/queryrun.h"
#include "dataserver/util/idset.h"

namespace {

using namespace qmds;
using namespace qmds::api;

// The category itself, then all above or below it over links of both kinds: the nearest first, each once.
Result<> collectRelatives(QueryRun& run, QmdsId category, Direction direction, std::vector<QmdsId>& found) {
    IdSet seen;
    seen.insert(category);
    found.assign(1, category);
    for (std::size_t i = 0; i < found.size(); ++i) {
        TRY(run.goOn());
        for (const Link link : {Link::Main, Link::Alternate}) {
            const auto relatives = TRY(run.tree.relatives(found[i], direction, link));
            std::copy_if(relatives.begin(), relatives.end(), std::back_inserter(found),
                         [&](QmdsId id) { return seen.insert(id); });
        }
    }
    return {};
}

QmdsStatus give(Connection& connection, const std::vector<QmdsId>& found, std::uint32_t capacity, QmdsId* ids,
                std::uint32_t* count) {
    if (count == nullptr) return connection.fail(Error::InvalidArgument);
    *count = static_cast<std::uint32_t>(found.size());
    if (ids == nullptr) return StatusOk;
    std::copy_n(found.begin(), std::min<std::size_t>(capacity, found.size()), ids);
    if (found.size() < capacity) ids[found.size()] = 0;
    return StatusOk;
}

QmdsStatus walk(Operation operation, Direction direction, QmdsConnection number, QmdsId category,
                std::uint32_t capacity, QmdsId* ids, std::uint32_t* count) {
    return call(
        operation, number,
        [&](Connection& connection) {
            QueryRun run(connection);
            std::vector<QmdsId> found;
            const auto read = collectRelatives(run, category, direction, found);
            if (!read) return connection.fail(read.error());
            found.erase(found.begin());
            return give(connection, found, capacity, ids, count);
        },
        category, capacity);
}

// Looks for one way up to the target, or to a root when that is 0: depth first, main links before alternate ones.
// `path` gets the categories above the start; nothing when there is no way.
Result<> findPath(QueryRun& run, QmdsId start, QmdsId target, std::optional<std::vector<QmdsId>>& path) {
    struct Step {
        QmdsId category;
        std::array<CategoryTree::Ids, 2> next;
    };
    std::vector<Step> steps;
    IdSet seen;
    const auto enter = [&](QmdsId category) -> Result<> {
        seen.insert(category);
        Step step{category, {}};
        for (const Link link : {Link::Main, Link::Alternate}) {
            step.next[static_cast<std::size_t>(link)] = TRY(run.tree.parents(category, link));
        }
        const bool isTop = step.next[0].empty() && step.next[1].empty();
        steps.push_back(step);
        if (target == 0 ? !isTop : category != target) return {};
        path.emplace();
        for (std::size_t i = 1; i < steps.size(); ++i) path->push_back(steps[i].category);
        return {};
    };
    TRY(enter(start));
    while (!path && !steps.empty()) {
        auto& next = steps.back().next;
        auto& list = next[0].empty() ? next[1] : next[0];
        if (list.empty()) {
            steps.pop_back();
            continue;
        }
        const QmdsId parent = list.front();
        list = list.subspan(1);
        if (!seen.contains(parent)) TRY(enter(parent));
    }
    return {};
}

QmdsStatus notFound(Connection& connection) {
    connection.error = Error::NotFound;
    return StatusNotFound;
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetAncestors(QmdsConnection number, QmdsId category, std::uint32_t capacity, QmdsId* ids,
                            std::uint32_t* count) {
    return walk(Operation::GetAncestors, Direction::Up, number, category, capacity, ids, count);
}

QmdsStatus qmdsGetDescendants(QmdsConnection number, QmdsId category, std::uint32_t capacity, QmdsId* ids,
                              std::uint32_t* count) {
    return walk(Operation::GetDescendants, Direction::Down, number, category, capacity, ids, count);
}

QmdsStatus qmdsGetAncestorsInPath(QmdsConnection number, QmdsId category, QmdsId target, std::uint32_t capacity,
                                  QmdsId* ids, std::uint32_t* count) {
    return call(
        Operation::GetAncestorsInPath, number,
        [&](Connection& connection) {
            QueryRun run(connection);
            std::optional<std::vector<QmdsId>> path;
            const auto searched = findPath(run, category, target, path);
            if (!searched) return connection.fail(searched.error());
            if (path) return give(connection, *path, capacity, ids, count);
            give(connection, {}, capacity, ids, count);
            return notFound(connection);
        },
        category, target, capacity);
}

QmdsStatus qmdsGetCommonAncestor(QmdsConnection number, QmdsId first, QmdsId second, QmdsId* ancestor) {
    return call(
        Operation::GetCommonAncestor, number,
        [&](Connection& connection) -> QmdsStatus {
            if (ancestor == nullptr) return connection.fail(Error::InvalidArgument);
            *ancestor = 0;
            QueryRun run(connection);
            std::vector<QmdsId> aboveFirst, aboveSecond;
            for (auto [category, above] : {std::pair(first, &aboveFirst), std::pair(second, &aboveSecond)})
                if (const auto read = collectRelatives(run, category, Direction::Up, *above); !read)
                    return connection.fail(read.error());
            IdSet known;
            for (const QmdsId id : aboveSecond) known.insert(id);
            const auto common =
                std::find_if(aboveFirst.begin(), aboveFirst.end(), [&](QmdsId each) { return known.contains(each); });
            if (common == aboveFirst.end()) return notFound(connection);
            *ancestor = *common;
            return StatusOk;
        },
        first, second);
}

}  // extern "C"
