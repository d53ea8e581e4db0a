// Walks through the links between categories, over the reads that callers have, too. No walk enters a category twice,
// so damaged links can't hold one up.
#include <unordered_set>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/relatives.h"

namespace qmds::api {

QmdsStatus readRelatives(RelativesFunction read, QmdsConnection connection, QmdsId category, bool mainLinks,
                         std::vector<QmdsId>& relatives) {
    std::uint16_t count = 0;
    if (const auto status = read(connection, category, nullptr, 0, mainLinks, &count)) return status;
    const auto before = relatives.size();
    relatives.resize(before + count);
    const std::uint16_t capacity = count;
    if (count > 0)
        if (const auto status = read(connection, category, relatives.data() + before, capacity, mainLinks, &count))
            return status;
    relatives.resize(before + std::min(capacity, count));
    return StatusOk;
}

// Breadth first: the nearest come first.
QmdsStatus collectRelatives(RelativesFunction read, QmdsConnection connection, QmdsId category,
                            std::vector<QmdsId>& found) {
    std::unordered_set<QmdsId> seen{category};
    found.assign(1, category);
    std::vector<QmdsId> next;
    for (std::size_t i = 0; i < found.size(); ++i) {
        next.clear();
        for (const bool mainLinks : {true, false})
            if (const auto status = readRelatives(read, connection, found[i], mainLinks, next)) return status;
        for (const auto id : next)
            if (seen.insert(id).second) found.push_back(id);
    }
    return StatusOk;
}

}  // namespace qmds::api

namespace {

using namespace qmds;
using namespace qmds::api;

QmdsStatus give(Connection& connection, const std::vector<QmdsId>& found, std::uint32_t capacity, QmdsId* ids,
                std::uint32_t* count) {
    if (count == nullptr) return connection.fail(Error::InvalidArgument);
    *count = static_cast<std::uint32_t>(found.size());
    if (ids == nullptr) return StatusOk;
    std::copy_n(found.begin(), std::min<std::size_t>(capacity, found.size()), ids);
    if (found.size() < capacity) ids[found.size()] = 0;
    return StatusOk;
}

QmdsStatus walk(Operation operation, RelativesFunction read, QmdsConnection number, QmdsId category,
                std::uint32_t capacity, QmdsId* ids, std::uint32_t* count) {
    return call(
        operation, number,
        [&](Connection& connection) {
            std::vector<QmdsId> found;
            if (const auto status = collectRelatives(read, number, category, found)) return status;
            found.erase(found.begin());
            return give(connection, found, capacity, ids, count);
        },
        category, capacity);
}

// Looks for one way up, depth first, main links before alternate ones. `path` gets the categories above the start; it
// is empty when there is no way.
class PathFinder {
  public:
    PathFinder(QmdsConnection connection, QmdsId target) : connection_(connection), target_(target) {}

    QmdsStatus find(QmdsId start, std::vector<QmdsId>& path) {
        struct Step {
            QmdsId category;
            std::vector<QmdsId> parents;
            std::size_t next = 0;
        };
        std::vector<Step> steps;
        std::unordered_set<QmdsId> seen;
        const auto enter = [&](QmdsId category) -> QmdsStatus {
            seen.insert(category);
            steps.push_back({category, {}});
            for (const bool mainLinks : {true, false})
                if (const auto status =
                        readRelatives(qmdsGetParents, connection_, category, mainLinks, steps.back().parents))
                    return status;
            return StatusOk;
        };
        if (const auto status = enter(start)) return status;
        while (!steps.empty()) {
            auto& step = steps.back();
            const bool arrived = target_ == 0 ? step.parents.empty() : step.category == target_;
            if (arrived) {
                for (std::size_t i = 1; i < steps.size(); ++i) path.push_back(steps[i].category);
                return StatusOk;
            }
            if (step.next == step.parents.size()) {
                steps.pop_back();
                continue;
            }
            const QmdsId parent = step.parents[step.next++];
            if (seen.contains(parent)) continue;
            if (const auto status = enter(parent)) return status;
        }
        return StatusNotFound;
    }

  private:
    QmdsConnection connection_;
    QmdsId target_;
};

QmdsStatus notFound(Connection& connection) {
    connection.error = Error::NotFound;
    return StatusNotFound;
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetAncestors(QmdsConnection number, QmdsId category, std::uint32_t capacity, QmdsId* ids,
                            std::uint32_t* count) {
    return walk(Operation::GetAncestors, qmdsGetParents, number, category, capacity, ids, count);
}

QmdsStatus qmdsGetDescendants(QmdsConnection number, QmdsId category, std::uint32_t capacity, QmdsId* ids,
                              std::uint32_t* count) {
    return walk(Operation::GetDescendants, qmdsGetChildren, number, category, capacity, ids, count);
}

QmdsStatus qmdsGetAncestorsInPath(QmdsConnection number, QmdsId category, QmdsId target, std::uint32_t capacity,
                                  QmdsId* ids, std::uint32_t* count) {
    return call(
        Operation::GetAncestorsInPath, number,
        [&](Connection& connection) {
            std::vector<QmdsId> path;
            const auto status = PathFinder(number, target).find(category, path);
            if (status == StatusNotFound) {
                give(connection, {}, capacity, ids, count);
                return notFound(connection);
            }
            return status == StatusOk ? give(connection, path, capacity, ids, count) : status;
        },
        category, target, capacity);
}

QmdsStatus qmdsGetCommonAncestor(QmdsConnection number, QmdsId first, QmdsId second, QmdsId* ancestor) {
    return call(
        Operation::GetCommonAncestor, number,
        [&](Connection& connection) -> QmdsStatus {
            if (ancestor == nullptr) return connection.fail(Error::InvalidArgument);
            *ancestor = 0;
            std::vector<QmdsId> aboveFirst, aboveSecond;
            if (const auto status = collectRelatives(qmdsGetParents, number, first, aboveFirst)) return status;
            if (const auto status = collectRelatives(qmdsGetParents, number, second, aboveSecond)) return status;
            const std::unordered_set<QmdsId> known(aboveSecond.begin(), aboveSecond.end());
            const auto common =
                std::find_if(aboveFirst.begin(), aboveFirst.end(), [&](QmdsId each) { return known.contains(each); });
            if (common == aboveFirst.end()) return notFound(connection);
            *ancestor = *common;
            return StatusOk;
        },
        first, second);
}

}  // extern "C"
