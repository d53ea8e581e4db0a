// Lists of what hangs below a category, for category sets. They have no limit of length, a callback can stop them, and
// a category that is reached over two main parents comes twice, as in the API's own walk.
#include <algorithm>
#include <utility>

#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// In descendants() the two lists run side by side: parents[i] is the category over which ids[i]
// was reached, and 0 for the start. A plain list of children leaves `parents` empty.
struct Found {
    std::vector<std::uint32_t> ids, parents;
};

Result<> askToGoOn(QmdsCancelCallback cancel) {
    if (cancel && cancel() != 0) return fail(Error::Interrupted, Location::General);
    return {};
}

// For a walk from a year down to the level of months, Targets gives the months alone; All also
// gives the year and the quarters passed on the way.
enum class Collect : std::uint8_t { Targets, All };

// Down main links to the categories of a level, or to the leaves when `level` is 0. What is below a target stays out.
Result<Found> descendants(CubeConnection& cube, std::uint32_t start, std::uint32_t level, Collect collect,
                          QmdsCancelCallback cancel) {
    // A category whose children are being walked, with the index of the next one. The steps in
    // `path` lead from the start to the current place, so depth costs no recursion.
    struct Step {
        std::uint32_t id;
        std::vector<std::uint32_t> children;
        std::size_t next = 0;
    };
    Found found;
    std::vector<Step> path;
    const auto enter = [&](std::uint32_t id) -> Result<> {
        TRY(askToGoOn(cancel));
        // Only the start needs the check for visibility, since the children come from
        // shownRelatives(), which has already left out the hidden ones.
        auto category = TRY(path.empty() ? visibleCategory(cube, id) : existing(cube.categories.get(id)));
        auto shown = TRY(asShown(cube, category));
        // A leaf is judged by the shown record, so a category whose children only hold rows counts
        // as one.
        const bool isTarget = level == 0 ? shown.children == 0 : category.level == level;
        // Added before its children, so a parent comes ahead of what is below it.
        if (isTarget || collect == Collect::All) {
            found.ids.push_back(id);
            found.parents.push_back(path.empty() ? 0 : path.back().id);
        }
        if (isTarget) return {};
        auto children = TRY(shownRelatives(cube, category, Direction::Down, Link::Main));
        path.push_back({id, std::move(children)});
        return {};
    };
    TRY(enter(start));
    while (!path.empty()) {
        Step& step = path.back();
        if (step.next == step.children.size()) {
            path.pop_back();
            continue;
        }
        // The child is copied and the index moved on before enter(), which may grow `path` and
        // leave `step` dangling.
        const std::uint32_t child = step.children[step.next++];
        // A child already on the path is skipped, or a loop in the links would never end. Only the
        // current path is searched: with D below both B and C, the walk from A gives A, B, D, C,
        // D.
        if (std::ranges::find(path, child, &Step::id) == path.end()) TRY(enter(child));
    }
    return found;
}

// An unknown category has an empty list, and so has one that the user may not see. `parents` may be null.
Result<> give(Result<Found>&& found, QmdsId** ids, QmdsId** parents, std::uint32_t* capacity, std::uint32_t* count) {
    // This holds for a category missing anywhere in the walk, and what was collected until then is
    // dropped. An interruption stays a failure.
    if (!found && (found.error().notFound() || found.error().number == Error::NotVisible)) found = Found{};
    if (!found) return failed(found);
    if (!ids || !count) return fail(Error::InvalidArgument, Location::General);
    *ids = giveList(found->ids);
    if (parents) *parents = giveList(found->parents);
    *count = static_cast<std::uint32_t>(found->ids.size());
    // The capacity told is just the number of entries.
    if (capacity) *capacity = *count;
    return {};
}

QmdsStatus answerDescendants(void* driver, QmdsConnection connection, QmdsId category, QmdsCancelCallback cancel,
                             QmdsId level, Collect collect, QmdsId** ids, QmdsId** parents, std::uint32_t* capacity,
                             std::uint32_t* count) {
    return operation(driver, connection, Location::General, [&](CubeConnection& cube) {
        return give(descendants(cube, category, level, collect, cancel), ids, parents, capacity, count);
    });
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

// Gives one step down only, over main links or, when `mainLinks` is 0, over alternate ones. The
// callback is asked once, before the read.
QmdsStatus qmdsmvCSGetChildren(void* driver, QmdsConnection connection, QmdsId category, QmdsCancelCallback cancel,
                               std::uint32_t /*options*/, std::uint32_t /*members*/, std::uint8_t mainLinks,
                               QmdsId** ids, std::uint32_t* capacity, std::uint32_t* count) {
    return operation(driver, connection, Location::General, [&](CubeConnection& cube) {
        const auto children = [&]() -> Result<Found> {
            TRY(askToGoOn(cancel));
            auto record = TRY(visibleCategory(cube, category));
            auto shown = TRY(shownRelatives(cube, record, Direction::Down, mainLinks ? Link::Main : Link::Alternate));
            return Found{std::move(shown), {}};
        };
        return give(children(), ids, nullptr, capacity, count);
    });
}

// Level 0 asks for the leaves. A start that is itself a target is the whole answer, with parent 0.
QmdsStatus qmdsmvCSGetDescendants(void* driver, QmdsConnection connection, QmdsId category, QmdsCancelCallback cancel,
                                  std::uint32_t /*options*/, QmdsId level, std::uint32_t /*mode*/, QmdsId** ids,
                                  QmdsId** parents, std::uint32_t* capacity, std::uint32_t* count) {
    return answerDescendants(driver, connection, category, cancel, level, Collect::Targets, ids, parents, capacity,
                             count);
}

// The same walk as above, but categories between the start and the targets are listed too, even on
// branches that never reach the level.
QmdsStatus qmdsmvCSGetAllDescendants(void* driver, QmdsConnection connection, QmdsId category,
                                     QmdsCancelCallback cancel, std::uint32_t /*options*/, QmdsId level,
                                     std::uint32_t /*mode*/, QmdsId** ids, QmdsId** parents, std::uint32_t* capacity,
                                     std::uint32_t* count) {
    return answerDescendants(driver, connection, category, cancel, level, Collect::All, ids, parents, capacity, count);
}
}
