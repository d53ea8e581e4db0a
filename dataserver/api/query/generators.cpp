/*
 * Computes category sets by following links in the category tree, starting from one category, a
 * text search or the members of an existing set. make and replace take an instruction and pass the
 * work to an inner make, which offers it to the driver first. When the driver declines, or dynamic
 * categories could be met that it doesn't know, the tree is walked here along a Route. dropEmpty
 * then runs once over the finished set. Where parents are kept, they run parallel to the members,
 * and each way of filling a set has to keep both lists equally long.
 */
#include "dataserver/api/query/generators.h"

#include <algorithm>
#include <functional>

#include "dataserver/api/qmds.h"
#include "dataserver/api/query/dynamiccategories.h"
#include "dataserver/api/query/textsearch.h"
#include "dataserver/util/idset.h"

namespace qmds::api {

namespace {

// Targets that are no level.
constexpr std::uint32_t Ends = 0, EndsOverAllPaths = 0xFFFFFFFE;

bool isLeaf(const QmdsCategory& category) {
    return category.children == 0;
}
// A category that has alternate children alone is a leaf to isLeaf, but not here.
bool isLeafOverAllPaths(const QmdsCategory& category) {
    return category.children == 0 && category.alternateChildren == 0;
}

}  // namespace

// How a walk goes, depth first: which links it follows, where it ends, and whether it collects all or only the ends.
struct Generators::Route {
    Direction direction = Direction::Down;
    bool collectsAll = false;
    bool main = true, alternate = false;
    bool beginsOverAlternate = false;  // the first step; the others follow main links
    // depth counts the steps from the start, which itself has depth 0. A category for which this
    // holds is collected, and the walk doesn't go beyond it.
    std::function<bool(const QmdsCategory&, unsigned depth)> ends;
};

Generators::Route Generators::routeOf(Opcode opcode, std::span<const std::uint32_t> operands) {
    Route route;
    switch (opcode) {
        case Opcode::Descendants:
        case Opcode::AllDescendants:
        case Opcode::FullSubtree: {
            const std::uint32_t target = operands[0];
            route.collectsAll = opcode != Opcode::Descendants;
            // EndsOverAllPaths changes both the links followed and the test for the end. Following
            // alternate links while testing with isLeaf would stop at categories that still have
            // alternate children.
            route.alternate = opcode == Opcode::FullSubtree || target == EndsOverAllPaths;
            const auto isEnd = route.alternate ? isLeafOverAllPaths : isLeaf;
            // A level has to match exactly. From level 1 with target 3, level 2 is passed and
            // level 3 ends the way; a branch that runs out at level 2 adds nothing unless
            // everything on the way is collected.
            route.ends = [target, isEnd](const QmdsCategory& category, unsigned) {
                return target == Ends || target == EndsOverAllPaths ? isEnd(category) : category.level == target;
            };
            return route;
        }
        case Opcode::Ancestors:
        case Opcode::AllAncestors: {
            const std::uint32_t target = operands[0];
            route.direction = Direction::Up;
            route.collectsAll = opcode == Opcode::AllAncestors;
            route.ends = [target](const QmdsCategory& category, unsigned) {
                if (target == Ends) return category.isRoot();
                if (target == EndsOverAllPaths) return category.parents == 0 || category.alternateParents != 0;
                return category.level == target;
            };
            return route;
        }
        default: {  // progeny: the first operand chooses the links, the second is how many levels down
            const bool addsLeaves = opcode == Opcode::ProgenyPlusLeaves;
            const std::uint32_t levels = operands[1];
            route.collectsAll = opcode == Opcode::AllProgeny;
            // 0 takes alternate links for the first step, any other number main ones.
            route.beginsOverAlternate = operands[0] == 0;
            route.ends = [levels, addsLeaves, overAlternate = route.beginsOverAlternate](const QmdsCategory& category,
                                                                                         unsigned depth) {
                // With levels 2, the start and its children are passed and the grandchildren are
                // ends; AllProgeny collects all three layers. With levels 0 the start itself is
                // the end.
                if (depth == levels) return true;
                // A start that is left over alternate links may have no main children and still
                // lead on, so isLeaf alone would end the walk too early there.
                return addsLeaves && (depth == 0 && overAlternate ? isLeafOverAllPaths : isLeaf)(category);
            };
            return route;
        }
    }
}

void Generators::add(QmdsId member, QmdsId parent, CategorySet& set) const {
    set.members.push_back(member);
    if (keepsParents()) set.parents.push_back(parent);
}

// Overwrites the members, whereas walk appends to them.
Result<> Generators::relatives(QmdsId category, Direction direction, Link link, CategorySet& set) {
    const auto found = TRY(run_.tree.relatives(category, direction, link));
    set.members.assign(found.begin(), found.end());
    if (keepsParents()) set.parents.assign(found.size(), category);
    return {};
}

// Depth first with its own stack, each category before its relatives. onPath guards against loops,
// not against repeats: a category that can be reached over two paths is collected twice. Steps
// point at nodes, so the tree has to keep its nodes in place while it reads more of them.
Result<> Generators::walk(QmdsId start, const Route& route, CategorySet& set) {
    // A category on the way from the start. While it is there, the walk doesn't enter it again.
    struct Step {
        Step(CategoryTree::Node& node, QmdsId id) : node(&node), id(id) { node.onPath = true; }
        // The vector moves its steps when it grows. The emptied source must not clear the mark
        // when it is destroyed, since the category is still on the path.
        Step(Step&& other) noexcept : node(std::exchange(other.node, nullptr)), id(other.id), next(other.next) {}
        Step& operator=(Step&&) = delete;
        // Clears the mark also when an error or exception leaves the walk early. A mark left
        // behind would hide the category from later walks over the same tree.
        ~Step() {
            if (node != nullptr) node->onPath = false;
        }
        CategoryTree::Node* node;
        QmdsId id;
        std::array<CategoryTree::Ids, 2> next;  // over main links, then over alternate ones
    };
    std::vector<Step> path;
    const auto enter = [&](QmdsId id) -> Result<> {
        TRY(run_.goOn());
        const auto record = TRY(run_.tree.record(id));
        const auto depth = static_cast<unsigned>(path.size());
        const bool ends = route.ends(*record, depth);
        if (ends || route.collectsAll) add(id, path.empty() ? 0 : path.back().id, set);
        // Repeats over many paths can make the set far larger than the tree, so the limit is
        // checked during the walk and not after it.
        if (set.members.size() > MostIds) return fail(Error::OutOfMemory);
        if (ends) return {};
        Step& step = path.emplace_back(run_.tree.node(id), id);
        const bool onlyAlternate = depth == 0 && route.beginsOverAlternate;
        const bool follows[] = {route.main && !onlyAlternate, route.alternate || onlyAlternate};
        for (const Link link : {Link::Main, Link::Alternate}) {
            if (!follows[static_cast<std::size_t>(link)]) continue;
            const auto found = TRY(run_.tree.relatives(id, route.direction, link));
            step.next[static_cast<std::size_t>(link)] = found;
        }
        return {};
    };
    TRY(enter(start));
    while (!path.empty()) {
        auto& next = path.back().next;
        // Main links are used up before alternate ones.
        auto& list = next[0].empty() ? next[1] : next[0];
        if (list.empty()) {
            path.pop_back();
            continue;
        }
        // The id is taken and the list shortened before entering, because enter may grow path and
        // leave next and list dangling.
        const QmdsId id = list.front();
        list = list.subspan(1);
        if (!run_.tree.node(id).onPath) TRY(enter(id));
    }
    return {};
}

// ---- What drivers do themselves

// Nothing when the driver doesn't do it.
template <class... Parameters, class... Arguments>
std::optional<Result<>> Generators::ask(CategorySet& set,
                                        QmdsStatus (*QmdsDriverOps::*operation)(void*, QmdsConnection, Parameters...),
                                        Arguments... arguments) {
    // Driver operations take either ids, parents, capacity and count after the given arguments, or
    // the same without parents. The difference in number tells which form it is: 5 arguments
    // against 9 parameters means that parents are told.
    constexpr bool tellsParents = sizeof...(Parameters) == sizeof...(Arguments) + 4;
    QmdsId *ids = nullptr, *parents = nullptr;
    std::uint32_t capacity = 0, count = 0;
    std::optional<QmdsStatus> answer;
    if constexpr (tellsParents)
        answer = run_.connection.offer(operation, arguments..., &ids, keepsParents() ? &parents : nullptr, &capacity,
                                       &count);
    else
        answer = run_.connection.offer(operation, arguments..., &ids, &capacity, &count);
    std::optional<Result<>> result;
    // No answer leaves the result empty, which sends the caller to its own way of finding the set.
    // A failure is a result, so it is passed on and not retried by a walk.
    if (answer) result = resultOf(*answer == StatusOk ? Error::None : run_.driverFailure());
    if (result && *result) {
        set.arity = 1;
        set.members.assign(ids, ids + (ids == nullptr ? 0 : count));
        set.parents.clear();
        if (keepsParents()) {
            if (parents != nullptr) set.parents.assign(parents, parents + count);
            // Fills up with 0 when the driver told no parents, and cuts the list when it gave no
            // ids, so that both lists stay equally long.
            set.parents.resize(set.members.size());
        }
    }
    // What the driver allocated is freed here after success and failure alike, which is why
    // nothing above returns early.
    std::free(ids);
    std::free(parents);
    return result;
}

std::optional<Result<>> Generators::askDriver(Opcode opcode, QmdsId category, std::span<const std::uint32_t> operands,
                                              CategorySet& set) {
    // Dynamic categories are unknown to the driver. Walks up or over alternate links may meet one anywhere.
    const auto* dynamic = DynamicCategories::of(run_.connection);
    const bool anyDynamic = dynamic != nullptr && dynamic->changesCategories();
    // The range of ids counts only while dynamic categories exist; without them such an id goes to
    // the driver like any other.
    if (DynamicCategories::isDynamic(category) && anyDynamic) return std::nullopt;
    const auto cancel = run_.cancel;
    constexpr std::uint32_t mode = 0;
    switch (opcode) {
        case Opcode::Descendants:
        case Opcode::AllDescendants: {
            // Main links down from a driver's category don't lead to a dynamic one, which hangs by
            // an alternate link. So the driver can still answer these.
            const auto operation =
                opcode == Opcode::Descendants ? &QmdsDriverOps::CSGetDescendants : &QmdsDriverOps::CSGetAllDescendants;
            if (operands[0] == EndsOverAllPaths) return std::nullopt;
            return ask(set, operation, category, cancel, options_, operands[0], mode);
        }
        case Opcode::FullSubtree:
            if (anyDynamic) return std::nullopt;
            return ask(set, &QmdsDriverOps::CSGetSubTree, category, cancel, options_, operands[0], mode);
        case Opcode::Ancestors:
        case Opcode::AllAncestors: {
            const std::uint8_t all = opcode == Opcode::AllAncestors;
            // A dynamic category holds its members by main links and so may turn up as a parent.
            if (anyDynamic) return std::nullopt;
            return ask(set, &QmdsDriverOps::CSGetAncestors, category, cancel, options_, operands[0], all);
        }
        default: {
            const auto operation = opcode == Opcode::Progeny             ? &QmdsDriverOps::CSGetProgeny
                                   : opcode == Opcode::ProgenyPlusLeaves ? &QmdsDriverOps::CSGetProgenyPlusLeaves
                                                                         : &QmdsDriverOps::CSGetAllProgeny;
            const auto mainLinks = static_cast<std::uint8_t>(operands[0]);
            // Progeny follows alternate links in its first step at most, so dynamic categories
            // matter only when that step takes them.
            if (anyDynamic && mainLinks == 0) return std::nullopt;
            return ask(set, operation, category, cancel, options_, mainLinks, static_cast<std::uint16_t>(operands[1]));
        }
    }
}

std::optional<Result<>> Generators::askDriverOfSet(Opcode opcode, QmdsId level, CategorySet& set) {
    const auto* dynamic = DynamicCategories::of(run_.connection);
    if (dynamic != nullptr && dynamic->changesCategories()) return std::nullopt;
    const auto operation =
        opcode == Opcode::AncestorsOfSet ? &QmdsDriverOps::CSGetAncestorsOfSet : &QmdsDriverOps::CSGetDescendantsOfSet;
    // The driver reads from a copy, apart from the set that ask then overwrites.
    const std::vector<QmdsId> members = set.members;
    return ask(set, operation, members.data(), static_cast<std::uint32_t>(members.size()), run_.cancel, options_,
               level);
}

// ---- Sets out of nothing

bool Generators::makesSet(Opcode opcode) {
    // The ranges rest on the numeric order of Opcode: a value inserted within one of them counts
    // as making a set.
    return (opcode >= Opcode::Children && opcode <= Opcode::SetMember) ||
           (opcode >= Opcode::StepChildren && opcode <= Opcode::AllAncestors) || opcode == Opcode::ProgenyPlusLeaves;
}

Result<> Generators::make(const Instruction& instruction, CategorySet& set) {
    TRY(instruction.opcode == Opcode::Find
            ? find(instruction, set)
            : make(instruction.opcode, instruction.numbers[0], std::span(instruction.numbers).subspan(1), set));
    return dropEmpty(set);
}

// SetMember and walk append while the other ways overwrite, so callers pass an empty set. Nothing
// is suppressed here, as replaceEach and find also use this for their intermediate sets.
Result<> Generators::make(Opcode opcode, QmdsId category, std::span<const std::uint32_t> operands, CategorySet& set) {
    switch (opcode) {
        case Opcode::SetMember:
            add(category, 0, set);
            return {};
        case Opcode::Children:
            return relatives(category, Direction::Down, Link::Main, set);
        case Opcode::StepChildren:
            return relatives(category, Direction::Down, Link::Alternate, set);
        case Opcode::Parents:
            return relatives(category, Direction::Up, Link::Main, set);
        case Opcode::StepParents:
            return relatives(category, Direction::Up, Link::Alternate, set);
        default:
            if (const auto answer = askDriver(opcode, category, operands, set)) return *answer;
            return walk(category, routeOf(opcode, operands), set);
    }
}

// Below a category, or below all roots when none is named; each match once.
Result<> Generators::find(const Instruction& instruction, CategorySet& set) {
    const auto [category, options, kind, none] = instruction.numbers;
    const auto* dynamic = DynamicCategories::of(run_.connection);
    const std::string pattern(instruction.text);
    if (dynamic == nullptr || !dynamic->changesCategories()) {
        if (const auto answer =
                ask(set, &QmdsDriverOps::CSFind, category, run_.cancel, options_, static_cast<std::uint8_t>(options),
                    pattern.c_str(), static_cast<std::uint16_t>(kind))) {
            // A search that is too wide is recognized by the connection's error and passed on as
            // such; other failures stay as ask reported them.
            const bool tooWide =
                !*answer && qmdsGetError(run_.connection.number) == static_cast<std::uint32_t>(Error::SearchTooWide);
            return tooWide ? fail(Error::SearchTooWide) : *answer;
        }
    }
    constexpr std::uint32_t allOptions = 15;
    // Has to precede the shift below, which is undefined for a kind beyond the width of the mask.
    if (options > allOptions || kind >= TextKindCount) return fail(Error::ZeroOperand);
    const auto search = TRY(TextSearch::compile(run_.connection, pattern, options, 1u << kind));

    std::vector<QmdsId> tops{category};
    if (category == 0) TRY(readRoots(run_.connection, tops));
    CategorySet all;
    constexpr std::uint32_t target[] = {Ends};
    for (const QmdsId top : tops) {
        CategorySet below;
        TRY(make(Opcode::FullSubtree, top, target, below));
        TRY(append(all, std::move(below)));
    }
    // Alternate links can lead to a category on several paths and from several roots. Repeats go
    // before the texts are read, so each category is searched once, and the positions in matches
    // refer to the shortened list.
    removeRepeated(all);
    std::vector<std::uint32_t> matches;
    for (std::uint32_t i = 0; i < all.size(); ++i) {
        TRY(run_.goOn());
        const auto found = TRY(search.matches(all.members[i]));
        if (found) matches.push_back(i);
    }
    set = pick(all, matches);
    return {};
}

Result<> Generators::dropEmpty(CategorySet& set) const {
    // Drivers that write no cubes can't tell.
    if ((options_ & SetSuppressNulls) == 0 || !run_.connection.driver->writesCubes) return {};
    std::vector<std::uint32_t> filled;
    for (std::uint32_t i = 0; i < set.size(); ++i) {
        std::uint8_t hasData = 0;
        const QmdsId id = set.members[i];
        // The driver doesn't know these ids, so they count as filled without being asked for.
        if (DynamicCategories::isDynamic(id))
            hasData = 1;
        else if (run_.connection.ask(&QmdsDriverUpdateOps::CategoryHasData, id, &hasData) != StatusOk)
            return fail(Error::DriverFailed);
        if (hasData != 0) filled.push_back(i);
    }
    set = pick(set, filled);
    return {};
}

// ---- Sets out of sets

bool Generators::replacesSet(Opcode opcode) {
    // replace handles both forms of progeny by depth in its default branch. An opcode added here
    // needs a case of its own there, or it runs as ProgenyPlusLeaves.
    return opcode == Opcode::AncestorsOfSet || opcode == Opcode::DescendantsOfSet ||
           opcode == Opcode::ProgenyOfSetAtLevel || opcode == Opcode::ProgenyOfSetAtDepth ||
           opcode == Opcode::ProgenyOfSetPlusLeaves;
}

Result<> Generators::replace(const Instruction& instruction, CategorySet& set) {
    const std::uint32_t first = instruction.numbers[0], second = instruction.numbers[1];
    constexpr std::uint32_t overMainLinks = 1;
    std::vector<Step> steps;
    switch (instruction.opcode) {
        case Opcode::AncestorsOfSet:
            TRY(ancestorsOfSet(first, set));
            break;
        case Opcode::DescendantsOfSet:
            // 0 is no level but Ends, and would lead to the leaves instead.
            if (first == 0) return fail(Error::ZeroOperand);
            TRY(commonDescendants(first, set));
            break;
        case Opcode::ProgenyOfSetAtLevel:
            if (first == 0) return fail(Error::ZeroOperand);
            // With first 4 and second 2, each member is replaced by its descendants at level 2,
            // and those by theirs at level 4. With second 0 the way goes straight to level 4.
            if (second != 0) steps.push_back({Opcode::Descendants, {second}});
            steps.push_back({Opcode::Descendants, {first}});
            TRY(replaceEach(steps, set));
            break;
        default: {
            // Keeps first - second at 1 or more, where it could otherwise wrap around, and so
            // refuses a first of 0 too. With first 3 and second 1, the steps go down one level and
            // then two.
            if (second >= first) return fail(Error::ZeroOperand);
            const auto opcode =
                instruction.opcode == Opcode::ProgenyOfSetAtDepth ? Opcode::Progeny : Opcode::ProgenyPlusLeaves;
            // Progeny collects at the exact depth, so leaves that lie above depth second are left
            // out even when the last step adds leaves.
            if (second != 0) steps.push_back({Opcode::Progeny, {overMainLinks, second}});
            steps.push_back({opcode, {overMainLinks, first - second}});
            TRY(replaceEach(steps, set));
        }
    }
    return dropEmpty(set);
}

// Each member passes through all steps on its own, so the result is ordered by the members it came
// from. Each step starts from everything that the step before reached.
Result<> Generators::replaceEach(const std::vector<Step>& steps, CategorySet& set) {
    CategorySet result;
    for (const QmdsId member : set.members) {
        CategorySet reached;
        reached.members.push_back(member);
        for (const auto& [opcode, operands] : steps) {
            CategorySet next;
            for (const QmdsId id : reached.members) {
                CategorySet below;
                TRY(make(opcode, id, operands, below));
                TRY(append(next, std::move(below)));
            }
            reached = std::move(next);
        }
        // Replaces the direct parents that the steps recorded: if 10 leads over 11 to 12, the
        // parent given for 12 is 10.
        if (keepsParents()) reached.parents.assign(reached.size(), member);
        TRY(append(result, std::move(reached)));
    }
    set = std::move(result);
    return {};
}

// All that lie above a member at the target, each once, in the order in which they are met. What lies above a category
// that was passed before is known already.
Result<> Generators::ancestorsOfSet(QmdsId target, CategorySet& set) {
    if (const auto answer = askDriverOfSet(Opcode::AncestorsOfSet, target, set)) return *answer;
    const std::uint32_t operands[] = {target};
    const Route route = routeOf(Opcode::Ancestors, operands);
    CategorySet result;
    // Shared by all members. With 5 and 6 below 2, and 2 below root 1, member 5 climbs to 1 and
    // adds it with 2 as the category below; member 6 then stops at 2 and adds nothing.
    IdSet passed;
    std::vector<std::pair<QmdsId, QmdsId>> waiting;  // with the category below
    for (const QmdsId member : set.members) {
        waiting.assign(1, {member, 0});
        while (!waiting.empty()) {
            const auto [id, below] = waiting.back();
            waiting.pop_back();
            if (!passed.insert(id)) continue;
            TRY(run_.goOn());
            const auto record = TRY(run_.tree.record(id));
            // Routes for ancestors ignore the depth, so 0 does for every category.
            if (route.ends(*record, 0)) {
                add(id, below, result);
                continue;
            }
            const auto parents = TRY(run_.tree.parents(id));
            // The last one pushed is taken first, so pushing in reverse visits the parents in
            // their own order.
            for (auto parent = parents.rbegin(); parent != parents.rend(); ++parent) waiting.emplace_back(*parent, id);
        }
    }
    set = std::move(result);
    return {};
}

// What lies at the target below every member; members at the target themselves don't count.
Result<> Generators::commonDescendants(QmdsId target, CategorySet& set) {
    if (const auto answer = askDriverOfSet(Opcode::DescendantsOfSet, target, set)) return *answer;
    // Spares repeated members a second search for the same descendants.
    removeRepeated(set);
    const std::uint32_t operands[] = {target};
    CategorySet common;
    // An empty common can't show that no member has been handled yet, since the first one may have
    // no descendants at the target.
    bool first = true;
    for (const QmdsId member : set.members) {
        const auto record = TRY(run_.tree.record(member));
        // Such a member is passed over and doesn't narrow the result. If all members are at the
        // target, the result is empty.
        if (record->level == target) continue;
        CategorySet below;
        TRY(make(Opcode::Descendants, member, operands, below));
        common = first ? std::move(below) : intersection(common, below);
        first = false;
        // Later members can only narrow the set further, so nothing is left to find.
        if (common.empty()) break;
    }
    set = std::move(common);
    return {};
}

}  // namespace qmds::api
