#include "dataserver/local/virtual/membercells.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/cellpass.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/rollupgroups.h"

namespace local {

// ---- What coordinates stand for

// The categories that a group or a special category of the control cube goes by, down to those that are neither, and
// what the definition file has put below them.
Result<std::vector<std::uint32_t>> MemberCells::partsOf(std::uint32_t whole) {
    std::vector<std::uint32_t> parts;
    std::unordered_set<std::uint32_t> seen;
    for (std::vector<std::uint32_t> open{whole}; !open.empty();) {
        const std::uint32_t id = open.back();
        open.pop_back();
        if (!seen.insert(id).second) continue;
        if (const RollupGroup* group = cube_.state<RollupGroups>().find(id)) {
            open.insert(open.end(), group->members.begin(), group->members.end());
            continue;
        }
        auto category = TRY(categories_.find(id));
        if (!category) return fail(Error::NotFound, Location::Category, id);
        const auto& below = category->relatives[KnownCategory::listOf(Direction::Down, Link::Main)];
        if (isSpecial(category->record) && category->isOwn) {
            open.insert(open.end(), below.begin(), below.end());
            continue;
        }
        if (id != whole) parts.push_back(id);
        TRY(categories_.findAddedBelow(id, open));
    }
    return parts;
}

Result<> MemberCells::learn(std::uint32_t id) {
    if (meanings_.contains(id)) return {};
    Meaning meaning;
    bool isOwnSpecial = false;
    if (!RollupGroups::isId(id)) {
        auto category = TRY(categories_.find(id));
        if (!category) return fail(Error::NotFound, Location::Category, id);
        const std::uint32_t its = category->record.dimension;
        const DimensionEntry* dimension = cube_.dimensions.find(its);
        meaning.id = id;
        meaning.isTime = members_.isTime(its);
        meaning.isRoot = !meaning.isTime && dimension && dimension->root == id;
        isOwnSpecial = category->isOwn && isSpecial(category->record);
        meaning.isHolder = meaning.isTime && isOwnSpecial;
        meaning.members = category->members;
        meaning.closed = categories_.closedIn(*category);
    }
    auto parts = TRY(partsOf(id));
    meaning.parts = std::move(parts);
    meaning.isAddedTo = meaning.id != 0 && !isOwnSpecial && !meaning.parts.empty();
    for (const std::uint32_t part : meaning.parts) TRY(learn(part));
    meanings_.emplace(id, std::move(meaning));
    return {};
}

namespace {

bool wantsOwnRows(const RowQuery& query, std::uint32_t category) {
    return query.ownRows || category == query.filedAt;
}

}  // namespace

// False: the member doesn't know the category itself, or not all of it.
bool MemberCells::findItself(const Meaning& meaning, std::size_t number, bool ownRows, Place& found) const {
    const Member& member = members_[number];
    if (meaning.isTime && member.isWithin(meaning.id)) {
        const bool isHead = meaning.id == member.head;
        if (!ownRows && (member.isWhole || meaning.id == members_.topOfTime()))
            found.everywhere = true;
        else if (!ownRows && !isHead)
            found.periods.push_back(meaning.id);
        else if (isHead || !member.isWhole)
            found.ids.push_back(isHead ? member.anchor : meaning.id);
        return true;
    }
    if (meaning.isRoot && !ownRows) {
        found.everywhere = true;
        return true;
    }
    if (meaning.isHolder && !ownRows) return false;
    if (meaning.id == 0 || !std::ranges::binary_search(meaning.members, number)) return false;
    found.ids.push_back(meaning.id);
    return true;
}

MemberCells::Place MemberCells::placeOf(std::uint32_t id, std::size_t member, bool ownRows) const {
    Place found;
    const Meaning& meaning = meanings_.at(id);
    const bool isThere = findItself(meaning, member, ownRows, found);
    const bool isWhole = isThere && (found.everywhere || !found.periods.empty() || !meaning.isAddedTo);
    if (isWhole || (ownRows && meaning.id != 0)) return found;
    for (const std::uint32_t part : meaning.parts) findItself(meanings_.at(part), member, ownRows, found);
    return found;
}

bool MemberCells::isClosed(std::uint32_t id, std::size_t member) const {
    const Meaning& meaning = meanings_.at(id);
    return std::ranges::binary_search(meaning.closed, member) ||
           (meaning.id == 0 &&
            std::ranges::any_of(meaning.parts, [&](std::uint32_t part) { return isClosed(part, member); }));
}

Result<> MemberCells::learnAll(std::span<const RowQuery> queries) {
    for (const RowQuery& query : queries)
        for (const std::uint32_t id : query.categories) TRY(learn(id));
    return {};
}

// Where rows count that a member files above its part of the time dimension; what lies beside it counts at the top.
std::uint32_t MemberCells::filedAbove(const Member& member, std::uint32_t category) const {
    return member.isWithin(category) ? category : members_.topOfTime();
}

// Those categories of a member that have rows and don't lie in its part of the time dimension.
Result<const std::vector<std::uint32_t>*> MemberCells::allFiledAbove(std::size_t number, CubeConnection& cube) {
    if (const auto known = filedAbove_.find(number); known != filedAbove_.end()) return &known->second;
    const Member& member = members_[number];
    std::vector<std::uint32_t> above;
    auto anchor = TRY(cube.categories.get(member.anchor));
    auto filed = TRY(cellsOf(cube).stored().categoriesWithRows(anchor.dimension));
    for (const std::uint32_t id : filed) {
        auto below = TRY(cube.links.isBelow(member.anchor, id));
        if (!below) above.push_back(id);
    }
    return &filedAbove_.insert_or_assign(number, std::move(above)).first->second;
}

// All of the member counts in its periods, but for what it files above or beside them.
Result<> MemberCells::findPeriods(std::size_t number, CubeConnection& cube, Place& place) {
    if (place.everywhere || place.periods.empty()) return {};
    const Member& member = members_[number];
    auto filed = TRY(allFiledAbove(number, cube));
    std::vector<std::uint32_t> within = {member.anchor};
    for (const std::uint32_t id : *filed)
        for (const std::uint32_t period : place.periods) {
            auto below = TRY(cube_.links.isBelow(period, filedAbove(member, id)));
            if (!below) continue;
            within.push_back(id);
            break;
        }
    place.everywhere = within.size() == filed->size() + 1;
    // Each row once: what lies below another of them comes with it.
    for (const std::uint32_t id : within) {
        bool isCovered = std::ranges::find(place.ids, id) != place.ids.end();
        for (const std::uint32_t other : within) {
            auto below = TRY(cube.links.isBelow(other, id));
            isCovered |= below && other != id;
        }
        if (!isCovered) place.ids.push_back(id);
    }
    return {};
}

// Puts those categories of the member that have such rows in the place of what the virtual cube has above its head.
Result<> MemberCells::findFiledAbove(std::size_t number, CubeConnection& cube, std::vector<std::uint32_t>& places) {
    const Member& member = members_[number];
    const auto isAbove = [&member](std::uint32_t id) { return id != member.anchor && member.isWithin(id); };
    if (std::ranges::none_of(places, isAbove)) return {};
    const std::vector<std::uint32_t> wanted = places;
    std::erase_if(places, isAbove);
    auto filed = TRY(allFiledAbove(number, cube));
    std::ranges::copy_if(*filed, std::back_inserter(places),
                         [&](std::uint32_t id) { return std::ranges::count(wanted, filedAbove(member, id)) != 0; });
    return {};
}

std::optional<MemberCells::ColumnPlace> MemberCells::columnOf(std::uint32_t owner) {
    if (columns_.empty())
        for (std::size_t measure = 0; measure < cube_.measures.size(); ++measure) {
            const auto& columns = cellsOf(cube_).measures().columnsOf(measure);
            for (std::size_t i = 0; i < columns.size(); ++i)
                columns_.emplace(columns[i].owner, ColumnPlace{measure, i});
        }
    const auto found = columns_.find(owner);
    return found == columns_.end() ? std::nullopt : std::optional(found->second);
}

// ---- One member

namespace {

// Several categories make a group.
Result<Coordinate> coordinateAt(CubeConnection& cube, const std::vector<std::uint32_t>& categories) {
    if (categories.size() == 1) return coordinateOf(cube, categories.front());
    auto first = TRY(cube.categories.get(categories.front()));
    return coordinateOf(cube, cube.state<RollupGroups>().idOf({first.dimension, categories}));
}

}  // namespace

MemberCells::Located MemberCells::locate(std::size_t member, std::span<const RowQuery> queries) const {
    Located found;
    for (std::size_t i = 0; i < queries.size(); ++i) {
        bool anywhere = true;
        for (const std::uint32_t id : queries[i].categories) {
            const bool own = wantsOwnRows(queries[i], id);
            const auto [place, isNew] = found.places[own].try_emplace(id);
            if (isNew) place->second = placeOf(id, member, own);
            anywhere = anywhere && !place->second.isNowhere();
        }
        if (!anywhere) continue;
        const bool closed =
            std::ranges::any_of(queries[i].categories, [&](std::uint32_t id) { return isClosed(id, member); });
        (closed ? found.denied : found.asked).push_back(i);
    }
    return found;
}

// What a query asks for, in the member's terms; nothing when the member has no rows for it.
Result<std::optional<std::vector<Coordinate>>> MemberCells::coordinatesIn(std::size_t number, CubeConnection& cube,
                                                                          const RowQuery& query, Located& located) {
    std::vector<Coordinate> coordinates;
    for (const std::uint32_t id : query.categories) {
        const bool own = wantsOwnRows(query, id);
        Place& place = located.places[own].at(id);
        if (!place.coordinate) TRY(findPeriods(number, cube, place));
        if (place.everywhere) continue;
        if (!place.coordinate) {
            if (own) TRY(findFiledAbove(number, cube, place.ids));
            if (place.ids.empty()) return std::nullopt;
            place.coordinate = TRY(coordinateAt(cube, place.ids));
            place.coordinate->ownRows = own;
        }
        coordinates.push_back(*place.coordinate);
    }
    return coordinates;
}

template <class Use, class Deny>
Result<> MemberCells::inMember(std::size_t number, std::span<const RowQuery> queries, Use use, Deny deny) {
    // First without the member: many queries leave it out.
    Located located = locate(number, queries);
    for (const std::size_t i : located.denied) deny(i);
    if (located.asked.empty()) return {};
    auto opened = TRY(members_.open(number));
    CubeConnection& cube = *opened;
    MeasureRows& measures = cellsOf(cube).measures();

    for (const std::size_t i : located.asked) {
        const RowQuery& query = queries[i];
        const auto column = columnOf(query.column);
        if (!column) return fail(Error::NotFound, Location::Measure, query.column);
        CellRequest request;
        request.measure = cube.measures.indexOf(cube_.measures[column->measure].id);
        if (request.measure == cube.measures.size()) continue;
        auto coordinates = TRY(coordinatesIn(number, cube, query, located));
        if (!coordinates) continue;
        request.coordinates = std::move(*coordinates);
        auto mine = measures.rowsOf(request);
        if (!mine) continue;
        const auto& columns = measures.columnsOf(request.measure);
        const auto& expected = cellsOf(cube_).measures().columnsOf(column->measure);
        if (columns.empty()) continue;
        const std::size_t place = std::min(column->column, columns.size() - 1);
        mine->column = columns[place].owner;
        mine->fold = query.fold;
        const bool agrees = columns.size() == expected.size() && columns[place].stored == expected[place].stored &&
                            columns[place].rollup == expected[place].rollup &&
                            columns[place].decimals == expected[place].decimals;
        TRY(use(cube, std::move(*mine), i, agrees));
    }
    return {};
}

namespace {

void markFailed(Total& total, qmds::State state) {
    total.failed = std::max(total.failed, static_cast<std::uint8_t>(state));
}

}  // namespace

Result<std::vector<Total>> MemberCells::totals(std::span<const RowQuery> queries, const std::function<bool()>& goesOn) {
    TRY(learnAll(queries));
    std::vector<Total> totals(queries.size());
    for (const std::size_t number : members_.inOrderOfUse()) {
        if (!goesOn()) return fail(Error::Interrupted, Location::Query);
        CubeConnection* member = nullptr;
        std::vector<RowQuery> wanted;
        struct Asked {
            std::size_t query;
            bool agrees;
        };
        std::vector<Asked> asked;
        TRY(inMember(
            number, queries,
            [&](CubeConnection& cube, RowQuery&& mine, std::size_t query, bool agrees) -> Result<> {
                member = &cube;
                wanted.push_back(std::move(mine));
                asked.push_back({query, agrees});
                return {};
            },
            [&](std::size_t query) { markFailed(totals[query], qmds::State::Denied); }));
        if (!member) continue;
        StoredCells& stored = cellsOf(*member).stored();
        stored.trim();
        TRY(prefetch(*member, stored, wanted, goesOn));
        for (std::size_t i = 0; i < wanted.size(); ++i) {
            auto total = TRY(stored.total(wanted[i]));
            const bool hasRows = total.rows != 0 || total.failed != 0;
            if (!asked[i].agrees && hasRows) markFailed(total, qmds::State::CannotCombine);
            totals[asked[i].query].merge(total);
        }
        members_.keepWithinCache();
    }
    return totals;
}

Result<> MemberCells::forEachMember(std::span<const RowQuery> queries, const UseMember& use) {
    TRY(learnAll(queries));
    for (std::size_t number = 0; number < members_.size(); ++number) {
        CubeConnection* member = nullptr;
        std::vector<Asked> asked;
        TRY(inMember(
            number, queries,
            [&](CubeConnection& cube, RowQuery&& mine, std::size_t query, bool agrees) -> Result<> {
                member = &cube;
                mine.partition = RowQuery::AllDetails;
                asked.push_back({query, std::move(mine), agrees});
                return {};
            },
            [](std::size_t) {}));
        if (!member) continue;
        TRY(use(number, *member, asked));
        members_.keepWithinCache();
    }
    return {};
}

Result<StoredCells::Counted> MemberCells::countedCategories(const RowQuery& query) {
    TRY(learnAll({&query, 1}));
    StoredCells::Counted all;
    for (const std::size_t number : members_.inOrderOfUse()) {
        TRY(inMember(
            number, {&query, 1},
            [&](CubeConnection& cube, RowQuery&& mine, std::size_t, bool) -> Result<> {
                auto counted = TRY(cellsOf(cube).stored().countedCategories(mine));
                all.categories.merge(counted.categories);
                all.denied |= counted.denied;
                return {};
            },
            [&](std::size_t) { all.denied = true; }));
        members_.keepWithinCache();
    }
    return all;
}

Result<std::vector<std::uint32_t>> MemberCells::categoriesWithRows(std::uint32_t dimension) {
    std::vector<std::uint32_t> all;
    for (const std::size_t number : members_.inOrderOfUse()) {
        auto cube = TRY(members_.open(number));
        auto filed = TRY(cellsOf(*cube).stored().categoriesWithRows(dimension));
        const Member& member = members_[number];
        for (const std::uint32_t id : filed) {
            auto below = TRY(members_.isTime(dimension) ? (*cube).links.isBelow(member.anchor, id) : true);
            all.push_back(!below ? filedAbove(member, id) : id == member.anchor ? member.head : id);
        }
    }
    std::ranges::sort(all);
    all.erase(std::ranges::unique(all).begin(), all.end());
    return all;
}

}  // namespace local
