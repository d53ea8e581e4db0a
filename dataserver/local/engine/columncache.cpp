/*
 * Keeps columns of rows, measure values and row owners for pieces of partitions, within a limit in
 * bytes. A hit moves to the front of entries_; a miss is read, or combined from other columns that
 * go through the same cache, and add() drops entries from the back to make room. Results are
 * shared pointers, so a column that was dropped lives on with whoever still uses it. For row
 * owners, estimated costs decide between numbering a whole dimension and just the categories asked
 * for.
 */
#include "dataserver/local/engine/columncache.h"

#include <bit>
#include <unordered_set>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/blockruns.h"
#include "dataserver/local/engine/rollupgroups.h"

namespace local {

// Partition 2, piece 3 and kind 1 are packed into 0x2000301 before the id is mixed in. Multiplying
// carries differences upwards, so the low bits are dropped at the end. Keys that collide cost
// time, not correctness.
std::size_t ColumnCache::Hash::operator()(const Key& key) const {
    constexpr std::uint64_t Mix = 0x9e3779b97f4a7c15;
    const std::uint64_t place = static_cast<std::uint64_t>(key.partition) << 16 | key.piece;
    return ((place << 8 | static_cast<std::uint64_t>(key.kind)) * Mix ^ key.id) * Mix >> 20;
}

template <class T, class Make>
Result<std::shared_ptr<const T>> ColumnCache::get(Kind kind, std::uint32_t id, const Piece& piece, Make make) {
    // The cast below trusts the key: a kind must stand for one type T. `found` isn't used after
    // make(), which may come back here for other columns and drop entries meanwhile. If make()
    // fails, nothing is added.
    const Key key{kind, id, piece.partition, piece.number};
    if (const auto found = places_.find(key); found != places_.end()) {
        entries_.splice(entries_.begin(), entries_, found->second);
        return std::static_pointer_cast<const T>(found->second->column);
    }
    auto made = TRY(make());
    auto column = std::make_shared<const T>(std::move(made));
    add(key, column, column->bytes());
    return column;
}

void ColumnCache::add(const Key& key, std::shared_ptr<const void> column, std::size_t bytes) {
    const std::size_t limit = cube_.context.cache.limit();
    // What exceeds the limit by itself is not kept, though the caller still gets it. This also
    // ends the loop below in time: once the list is empty, bytes_ is 0 and the new column fits.
    if (bytes > limit) return;
    while (bytes_ + bytes > limit) remove(std::prev(entries_.end()));
    entries_.push_front({key, std::move(column), bytes});
    places_[key] = entries_.begin();
    bytes_ += bytes;
}

void ColumnCache::remove(std::list<Entry>::iterator entry) {
    bytes_ -= entry->bytes;
    // The key lives in the entry, so the entry goes last.
    places_.erase(entry->key);
    entries_.erase(entry);
}

Result<ColumnCache::Rows> ColumnCache::rows(std::uint32_t category, bool own, const Piece& piece) {
    return get<Column>(own ? Kind::OwnRows : Kind::Rows, category, piece, [&] {
        if (RollupGroups::isId(category)) return groupRows(category, own, piece);
        return own ? ownRows(category, piece) : readRows(cube_, category, Plane::Rows, piece);
    });
}

// A parent's rows are those of its children and its own.
Result<Column> ColumnCache::ownRows(std::uint32_t category, const Piece& piece) {
    auto record = TRY(cube_.categories.get(category));
    auto children = TRY(cube_.links.children(record, Link::Main));
    // Holding the pointer keeps these rows alive even if fetching the children pushes them out of
    // the cache.
    auto all = TRY(rows(category, false, piece));
    if (children.empty()) return *all;
    return combine(piece, all, children, false, &Column::subtract);
}

Result<Column> ColumnCache::groupRows(std::uint32_t id, bool own, const Piece& piece) {
    const RollupGroup* group = cube_.state<RollupGroups>().find(id);
    if (!group) return fail(Error::NotFound, Location::Category, id);
    // `own` is passed on: the own rows of a group are the own rows of its members.
    return combine(piece, nullptr, group->members, own, &Column::unite);
}

// Starts from `begin` and applies the rows of one category after the other.
Result<Column> ColumnCache::combine(const Piece& piece, const Rows& begin, const std::vector<std::uint32_t>& categories,
                                    bool own, void (Column::*apply)(unsigned, RowSet&) const) {
    // One set for each block stays open, so each category's column is fetched once and applied to
    // the whole piece. Without `begin`, the sets start empty.
    std::vector<RowSet> blocks(piece.blocks());
    if (begin)
        for (unsigned block = 0; block < blocks.size(); ++block) begin->load(block, blocks[block]);
    for (const std::uint32_t category : categories) {
        auto column = TRY(rows(category, own, piece));
        for (unsigned block = 0; block < blocks.size(); ++block) ((*column).*apply)(block, blocks[block]);
    }
    Column combined(piece.rows);
    for (unsigned block = 0; block < blocks.size(); ++block) combined.append(block, blocks[block]);
    return combined;
}

Result<std::shared_ptr<const MeasureColumns>> ColumnCache::values(std::uint32_t owner, const Piece& piece,
                                                                  std::span<const std::uint16_t> blocks) {
    const Key key{Kind::Values, owner, piece.partition, piece.number};
    const auto found = places_.find(key);
    std::shared_ptr<MeasureColumns> columns;
    if (found == places_.end()) {
        columns = std::make_shared<MeasureColumns>(piece.blocks());
    } else {
        entries_.splice(entries_.begin(), entries_, found->second);
        // Further blocks are added to the very object in the cache, so earlier holders of the
        // pointer see it grow.
        columns = std::static_pointer_cast<MeasureColumns>(std::const_pointer_cast<void>(found->second->column));
    }
    const std::size_t before = columns->bytes();
    TRY(readMeasure(cube_, owner, piece, blocks, *columns));
    if (found != places_.end() && columns->bytes() == before) return columns;
    // The entry is booked with its old size. Growing from 40 to 70 bytes, it has to give back 40
    // before add() makes room for 70 and files the key anew.
    if (found != places_.end()) remove(found->second);
    add(key, columns, columns->bytes());
    return columns;
}

Result<std::shared_ptr<const MeasureColumns>> ColumnCache::values(std::uint32_t owner, const Piece& piece) {
    return values(owner, piece, firstBlocks(piece.blocks()));
}

Result<std::shared_ptr<const RowOwners>> ColumnCache::owners(std::uint32_t dimension, const Piece& piece) {
    return get<RowOwners>(Kind::Owners, dimension, piece, [&] {
        return RowOwners::make(cube_, dimension, piece, {0, piece.blocks()});
    });
}

Result<std::shared_ptr<const RowOwners>> ColumnCache::owners(std::uint32_t dimension, const Piece& piece,
                                                             RowOwners::Blocks blocks) {
    const bool areAll = blocks.first == 0 && blocks.last == piece.blocks();
    // The key doesn't say which blocks are covered, so a part is never cached; if the whole is
    // there already, it serves for the part, too.
    if (areAll || places_.contains({Kind::Owners, dimension, piece.partition, piece.number}))
        return owners(dimension, piece);
    auto some = TRY(RowOwners::make(cube_, dimension, piece, blocks));
    return std::make_shared<const RowOwners>(std::move(some));
}

namespace {

// Whether one of the categories, which are sorted, lies above another one.
Result<bool> anyAboveAnother(CubeConnection& cube, std::span<const std::uint32_t> categories) {
    // Climbs from the categories towards the roots, visiting each parent once. For {5, 9}, where 9
    // lies below 7 and 7 below 5, it finds 5 on the second step. The binary search is why they
    // must be sorted.
    std::unordered_set<std::uint32_t> seen;
    std::vector<std::uint32_t> open(categories.begin(), categories.end());
    std::erase(open, 0u);
    while (!open.empty()) {
        const auto category = TRY(cube.categories.get(open.back()));
        open.pop_back();
        for (const std::uint32_t parent : TRY(cube.links.parents(category, Link::Main))) {
            if (std::ranges::binary_search(categories, parent)) return true;
            if (seen.insert(parent).second) open.push_back(parent);
        }
    }
    return false;
}

std::uint32_t hashOf(std::span<const std::uint32_t> ids) {
    std::uint32_t hash = 0;
    for (const std::uint32_t id : ids) hash = (std::rotl(hash, 5) ^ id) * 0x9e3779b9;
    return hash;
}

}  // namespace

Result<std::shared_ptr<const RowOwners>> ColumnCache::owners(std::uint32_t dimension, const Piece& piece,
                                                             std::span<const std::uint32_t> asked) {
    constexpr std::uint64_t CategoryRows = 256;  // as many are numbered in the time that it takes to find a category's
    std::vector<std::uint32_t> categories(asked.begin(), asked.end());
    std::erase(categories, 0u);
    const Key whole{Kind::Owners, dimension, piece.partition, piece.number};
    // The estimate is 0 when the whole is cached, which leads straight to it. Otherwise the whole
    // is also taken when more than half as many categories are asked for: 3,000 of 5,000, for
    // example.
    const std::uint64_t all = TRY(ownersToRead(dimension, piece));
    if (all < 2 * categories.size() || std::ranges::any_of(categories, RollupGroups::isId))
        return owners(dimension, piece);
    const Key some{Kind::SomeOwners, hashOf(categories), piece.partition, piece.number};
    if (const auto found = places_.find(some); found != places_.end()) {
        entries_.splice(entries_.begin(), entries_, found->second);
        auto owners = std::static_pointer_cast<const RowOwners>(found->second->column);
        // The key holds a mere hash of the categories, so a hit may belong to others; then it is
        // replaced.
        if (owners->are(categories)) return owners;
        remove(found->second);
    }
    std::uint64_t& spent = spentOnOwners_[whole];
    // Partial numberings may cost about as much as the whole before it is made instead. For
    // 500,000 rows and 5,000 categories that is 1,780,000; a part with 100 categories costs
    // 525,600, so four different ones are made and the fifth request gets the whole.
    const std::uint64_t mostSpent = piece.rows + all * CategoryRows;
    // If one category lay above another, rows of the lower one would belong to both.
    if (spent < mostSpent && !TRY(anyAboveAnother(cube_, categories))) {
        auto made = TRY(RowOwners::of(cube_, piece, categories));
        spent += piece.rows + categories.size() * CategoryRows;
        if (made) {
            auto owners = std::make_shared<const RowOwners>(std::move(*made));
            add(some, owners, owners->bytes());
            return owners;
        }
    }
    // Keeps later requests from trying parts again, even if the whole is dropped from the cache
    // meanwhile.
    spent = mostSpent;
    return owners(dimension, piece);
}

namespace {

// The size of a tree, from a few branches of it.
Result<double> roughSize(CubeConnection& cube, std::uint32_t top, unsigned depth = 0) {
    // Follows three children on each of the first four levels and one below, so about 1,100
    // categories are read at most. The average size of the branches seen stands for the rest: 40
    // children, with sizes 5, 10 and 15 seen, give 1 + 10 * 40 = 401.
    constexpr unsigned Deepest = 16, Forks = 4, Branches = 3;
    const auto category = TRY(cube.categories.get(top));
    double size = 0;
    unsigned seen = 0;
    for (std::uint32_t id = category.firstChild; id != 0 && seen < (depth < Forks ? Branches : 1); ++seen) {
        const auto link = TRY(cube.links.get(id));
        size += depth < Deepest ? TRY(roughSize(cube, link.child, depth + 1)) : 0;
        id = link.nextChild;
    }
    return seen == 0 ? 1 : 1 + size / seen * category.children;
}

}  // namespace

Result<std::uint64_t> ColumnCache::ownersToRead(std::uint32_t dimension, const Piece& piece) {
    if (places_.contains({Kind::Owners, dimension, piece.partition, piece.number})) return 0;
    const DimensionEntry* entry = cube_.dimensions.find(dimension);
    if (!entry || entry->root == 0) return 0;
    const double size = TRY(roughSize(cube_, entry->root));
    // The estimate can run far too high in uneven trees; it is capped while still a double, so the
    // conversion can't overflow.
    return static_cast<std::uint64_t>(std::min<double>(size, cube_.main.categories));
}

Result<std::uint64_t> ColumnCache::ownersToRead(std::uint32_t dimension, const Piece& piece,
                                                std::span<const std::uint32_t> asked) {
    const std::uint64_t all = TRY(ownersToRead(dimension, piece));
    const std::uint64_t some = asked.size() + piece.blocks();  // all rows are numbered for them, too
    // The cheap checks come first, as the one below reads categories. With 5,000 in the dimension,
    // 100 asked for and 512 blocks, the answer is 612, unless one category lies above another.
    if (all <= some || std::ranges::any_of(asked, RollupGroups::isId)) return all;
    return TRY(anyAboveAnother(cube_, asked)) ? all : some;
}

void ColumnCache::clear() {
    places_.clear();
    entries_.clear();
    // What was spent counts for the old data; afterwards, parts are tried anew.
    spentOnOwners_.clear();
    bytes_ = 0;
}

}  // namespace local
