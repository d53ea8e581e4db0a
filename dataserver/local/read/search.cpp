/*
 * Walks category trees depth first and hands out, one per call, the categories whose texts match a
 * compiled pattern. The position is a stack of steps, one for each depth, and each step holds a
 * list of siblings and how far the walk has got with the current one. next() moves that stack
 * forward until isMatch() accepts a category, while descend() pushes the visible children. The
 * stack stays with the connection between calls, so a find-first call has to set it up before
 * find-next can yield a match, and path() reads the way to the match from it.
 */
#include "dataserver/local/read/search.h"

#include <algorithm>
#include <utility>

#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/util/value.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

constexpr unsigned SearchedKinds = 8;  // texts of the first kinds can be searched

}  // namespace

Result<bool> Search::isMatch(const CategoryRecord& category) {
    const std::uint32_t classes = cube_->categoryClasses;
    // A mask of 0 sets no limit; otherwise one shared bit is enough.
    if (classes != 0 && (classBits(category) & classes) == 0) return false;
    if (!(wanted_ & (isSpecial(category) ? Special : Ordinary))) return false;
    auto visible = isShown(*cube_, category);
    if (!visible || !*visible) return visible;
    // Members of a special category are found where they hang in their dimension's tree.
    const CategoryRecord& start = path_.front().category;
    // The front step already holds its record here, even for a start category itself, because
    // next() stores the record before it asks for a match.
    if (isSpecial(start) && !isSpecial(category)) {
        auto member = TRY(cube_->links.isBelow(start.id, category.id));
        if (member) return false;
    }
    for (unsigned kind = 0; kind < SearchedKinds; ++kind) {
        // With textKinds_ 5, kinds 0 and 2 are tried, and the first text that matches settles it.
        if (!(textKinds_ & 1u << kind)) continue;
        auto text = TRY(ifPresent(cube_->texts.get(category.id, static_cast<TextKind>(kind))));
        if (text && pattern_.matches(*text)) return true;
    }
    return false;
}

Result<> Search::descend(Link link) {
    auto children = TRY(cube_->links.children(path_.back().category, link));
    TRY(keepVisible(*cube_, children));
    // Only in a damaged cube does a category lie below itself.
    std::erase_if(children, [this](std::uint32_t id) {
        // With 5 > 7 on the path, a child 5 of 7 is dropped, or the walk would go round without
        // end.
        return std::ranges::any_of(path_, [id](const Step& step) { return step.current() == id; });
    });
    // An empty list is never pushed, since current() reads siblings[place] unchecked.
    if (!children.empty()) path_.push_back({std::move(children)});
    return {};
}

Result<std::uint32_t> Search::next() {
    while (!path_.empty()) {
        Step& step = path_.back();
        switch (step.state) {
            case Step::NotVisited: {
                auto category = TRY(cube_->categories.get(step.current()));
                step.category = category;
                step.state = Step::AtMain;
                auto match = TRY(isMatch(category));
                if (match) return step.current();
                break;
            }
            case Step::AtMain:
                // The state changes before descend(), whose push_back can move the steps and leave
                // the reference dangling. A category that didn't match is still descended into.
                step.state = Step::AtAlternate;
                TRY(descend(Link::Main));
                break;
            case Step::AtAlternate:
                step.state = Step::Done;
                TRY(descend(Link::Alternate));
                break;
            case Step::Done:
                step.state = Step::NotVisited;
                // With siblings {4, 6}, place goes from 0 to 1 for 6; at 2 the step is popped and
                // the parent resumes in the state it was left in.
                if (++step.place == step.siblings.size()) path_.pop_back();
        }
    }
    return 0u;
}

std::vector<std::uint32_t> Search::path() const {
    std::vector<std::uint32_t> ids;
    for (const Step& step : path_) ids.push_back(step.current());
    std::ranges::reverse(ids);
    return ids;
}

}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvFindNext(void* driver, QmdsConnection connection, QmdsId* match) {
    return failedIfNotFound(operation(driver, connection, Location::Search, [&](CubeConnection& cube) -> Result<> {
        *match = 0;
        auto& search = cube.state<CurrentSearch>().search;
        if (!search) return {};
        auto found = TRY(search->next());
        *match = found;
        return {};
    }));
}

QmdsStatus qmdsmvFindFirst(void* driver, QmdsConnection connection, const char* pattern, std::uint32_t patternOptions,
                           std::uint16_t textKinds, const QmdsId* start, std::uint32_t searchFlags, QmdsId* match) {
    const auto begun = operation(driver, connection, Location::Search, [&](CubeConnection& cube) -> Result<> {
        auto& search = cube.state<CurrentSearch>().search;
        // The old search goes first, so a call that fails below leaves nothing for find-next to
        // continue.
        search.reset();
        *match = 0;
        auto compiled = platform::Pattern::compile(pattern ? pattern : "", patternOptions);
        if (!compiled) return fail(Error::PatternWrong, Location::Search);
        const auto ids = idList(start);
        // Masks 1 to 255 pass; 256 >> 8 is 1 and is refused. An empty start list would break the
        // rule that a step has siblings.
        if (textKinds == 0 || textKinds >> SearchedKinds != 0 || ids.empty())
            return fail(Error::InvalidArgument, Location::Search);
        // The start ids are copied because the walk goes on after this call has returned.
        search.emplace(cube, std::move(*compiled), textKinds, searchFlags,
                       std::vector<std::uint32_t>(ids.begin(), ids.end()));
        return {};
    });
    return begun == qmds::StatusOk ? qmdsmvFindNext(driver, connection, match) : begun;
}

QmdsStatus qmdsmvFindPathOfLastMatch(void* driver, QmdsConnection connection, QmdsId* path, std::uint16_t capacity,
                                     std::uint16_t* count) {
    return operation(driver, connection, Location::Search, [&](CubeConnection& cube) -> Result<> {
        const auto& search = cube.state<CurrentSearch>().search;
        answerList(search ? search->path() : std::vector<QmdsId>(), path, capacity, count);
        return {};
    });
}

}  // extern "C"
