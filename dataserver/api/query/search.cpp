// The search for categories whose texts match a pattern, match by match. The side that gave the first match, driver or
// API, also gives the others.
#include <algorithm>
#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/queryrun.h"
#include "dataserver/api/query/textsearch.h"

namespace qmds::api {

namespace {

// Walks down from the start categories over main links, each category before its children. A category is met once for
// each way that leads to it.
class CategorySearch {
  public:
    // The starts form the uppermost level of the path, as if they were children of one parent.
    // begin() sees to it that there is at least one.
    CategorySearch(TextSearch search, std::vector<QmdsId> starts, std::uint32_t classes)
        : search_(std::move(search)), classes_(classes), path_{{std::move(starts), 0}} {}

    // The next match; 0 when there is none.
    Result<QmdsId> next(QueryRun& run) {
        // The path stays at a match, so that the next call goes on from there, first of all to its
        // children.
        while (!path_.empty()) {
            TRY(run.goOn());
            TRY(advance(run));
            if (path_.empty()) break;
            const auto matches = TRY(test(run, current(path_.back())));
            if (matches) return current(path_.back());
        }
        return QmdsId{0};
    }

    // From the last match up to its start.
    std::vector<QmdsId> path() const {
        // Empty before the first step and after the last, when the path has run out.
        std::vector<QmdsId> ids;
        for (auto step = path_.rbegin(); step != path_.rend() && begun_; ++step) ids.push_back(current(*step));
        return ids;
    }

  private:
    // One level of the way down: the categories to visit there and the one the walk has reached.
    // Between steps the place is below the number of siblings, since advance() removes a level
    // that is used up.
    struct Step {
        std::vector<QmdsId> siblings;
        std::size_t place;
    };
    static QmdsId current(const Step& step) { return step.siblings[step.place]; }

    // To the next category: down, else aside, else up and aside.
    Result<> advance(QueryRun& run) {
        // The first step moves nowhere, so that the first start is tested itself.
        if (!begun_) {
            begun_ = true;
            return {};
        }
        // With start 1, its children 2 and 3, and 4 below 2, the order is 1, 2, 4, 3. After 4 its
        // level is used up and removed, and the walk moves aside from 2 to 3.
        const auto children = TRY(run.tree.children(current(path_.back())));
        // Children that are already on the path are left out; links that form a circle would
        // otherwise lead down without end.
        std::vector<QmdsId> below;
        for (const QmdsId id : children)
            if (std::none_of(path_.begin(), path_.end(), [&](const Step& step) { return current(step) == id; }))
                below.push_back(id);
        if (!below.empty()) {
            path_.push_back({std::move(below), 0});
            return {};
        }
        while (!path_.empty() && ++path_.back().place == path_.back().siblings.size()) path_.pop_back();
        return {};
    }

    Result<bool> test(QueryRun& run, QmdsId id) const {
        std::uint32_t classes = 0;
        if (qmdsGetCategoryClass(run.connection.number, id, 0, &classes) != StatusOk) return fail(run.connection.error);
        // Classes come first, so that no texts are compared for categories the caller doesn't
        // want.
        return (classes & classes_) != 0 ? search_.matches(id) : false;
    }

    TextSearch search_;
    std::uint32_t classes_;
    bool begun_ = false;
    std::vector<Step> path_;
};

// What the three operations share between calls. FindFirst decides who searches; before it neither
// side does, and FindNext gives 0.
struct SearchState : ConnectionState {
    static constexpr Feature feature = Feature::Search;
    bool byDriver = false;
    std::unique_ptr<CategorySearch> search;
};

QmdsStatus findNext(Connection& connection, SearchState& state, QmdsId& match) {
    match = 0;
    if (!state.search) return StatusOk;
    QueryRun run(connection);
    const auto found = state.search->next(run);
    if (!found) return connection.fail(found.error());
    match = *found;
    return StatusOk;
}

Result<> begin(Connection& connection, const char* pattern, std::uint32_t options, std::uint16_t textKinds,
               const QmdsId* start, std::uint32_t classes, SearchState& state) {
    constexpr std::uint32_t allOptions = 15, allKinds = 0xFF;
    if (pattern == nullptr || options > allOptions || textKinds == 0 || textKinds > allKinds || start == nullptr ||
        *start == 0)
        return fail(Error::InvalidArgument);
    auto search = TRY(TextSearch::compile(connection, pattern, options, textKinds));
    std::vector<QmdsId> starts;
    // All starts are looked up now, so that an unknown id fails the first call and not a later one
    // in the middle of the walk.
    for (; *start != 0; ++start) {
        QmdsCategory record;
        if (qmdsGetCategory(connection.number, *start, &record) != StatusOk) return fail(connection.error);
        starts.push_back(*start);
    }
    state.search = std::make_unique<CategorySearch>(std::move(search), std::move(starts), classes);
    return {};
}

}  // namespace

}  // namespace qmds::api

using namespace qmds;
using namespace qmds::api;

extern "C" {

QmdsStatus qmdsFindFirst(QmdsConnection number, const char* pattern, std::uint32_t patternOptions,
                         std::uint16_t textKinds, const QmdsId* start, std::uint32_t classes, QmdsId* match) {
    return call(
        Operation::FindFirst, number,
        [&](Connection& connection) -> QmdsStatus {
            if (match == nullptr) return connection.fail(Error::InvalidArgument);
            auto& state = connection.state<SearchState>();
            // The old search of this side goes even if the new one can't begin.
            state.search.reset();
            const auto offered =
                connection.offer(&QmdsDriverOps::FindFirst, pattern, patternOptions, textKinds, start, classes, match);
            // A driver that takes the call keeps the search even when it answers with an error;
            // the walk isn't tried then.
            state.byDriver = offered.has_value();
            if (offered) return *offered;
            const auto begun = begin(connection, pattern, patternOptions, textKinds, start, classes, state);
            return begun ? findNext(connection, state, *match) : connection.fail(begun.error());
        },
        pattern, patternOptions, textKinds);
}

QmdsStatus qmdsFindNext(QmdsConnection number, QmdsId* match) {
    return call(Operation::FindNext, number, [&](Connection& connection) -> QmdsStatus {
        if (match == nullptr) return connection.fail(Error::InvalidArgument);
        auto& state = connection.state<SearchState>();
        if (state.byDriver) return connection.forward(&QmdsDriverOps::FindNext, match);
        return findNext(connection, state, *match);
    });
}

QmdsStatus qmdsFindPathOfLastMatch(QmdsConnection number, QmdsId* path, std::uint16_t capacity, std::uint16_t* count) {
    return call(
        Operation::FindPathOfLastMatch, number,
        [&](Connection& connection) -> QmdsStatus {
            if (count == nullptr) return connection.fail(Error::InvalidArgument);
            auto& state = connection.state<SearchState>();
            if (state.byDriver) return connection.forward(&QmdsDriverOps::FindPathOfLastMatch, path, capacity, count);
            const auto ids = state.search ? state.search->path() : std::vector<QmdsId>();
            *count = static_cast<std::uint16_t>(ids.size());
            // The count is the full length whatever the capacity, so a caller can ask with a null
            // path first and then bring enough room.
            if (path == nullptr) return StatusOk;
            std::copy_n(ids.begin(), std::min<std::size_t>(capacity, ids.size()), path);
            // With 3 ids, a capacity of 4 gets a closing 0, while 2 or 3 get none.
            if (ids.size() < capacity) path[ids.size()] = 0;
            return StatusOk;
        },
        capacity);
}

}  // extern "C"
