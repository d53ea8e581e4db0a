// The columns of an open cube that were needed lately, within the cube's cache size. Pieces are handed out as shared
// pointers: what is in use stays whole, whatever leaves the cache meanwhile. Only the calling thread asks it.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <unordered_map>
#include <vector>

#include "dataserver/local/engine/columnreader.h"
#include "dataserver/local/engine/rowowners.h"

namespace local {

class ColumnCache {
  public:
    explicit ColumnCache(CubeConnection& cube) : cube_(cube) {}
    ColumnCache(const ColumnCache&) = delete;
    ColumnCache& operator=(const ColumnCache&) = delete;

    using Rows = std::shared_ptr<const Column>;
    // The rows of a category or rollup group; `own`: only those filed at it, not those below.
    Result<Rows> rows(std::uint32_t category, bool own, const Piece& piece);
    // Values of these blocks at least; of others nothing may be asked.
    Result<std::shared_ptr<const MeasureColumns>> values(std::uint32_t owner, const Piece& piece,
                                                         std::span<const std::uint16_t> blocks);
    Result<std::shared_ptr<const MeasureColumns>> values(std::uint32_t owner, const Piece& piece);
    Result<std::shared_ptr<const RowOwners>> owners(std::uint32_t dimension, const Piece& piece);
    // Those of some blocks only, which aren't kept; all, when they are at hand.
    Result<std::shared_ptr<const RowOwners>> owners(std::uint32_t dimension, const Piece& piece,
                                                    RowOwners::Blocks blocks);

    // For a question about some categories of the dimension. Where these are few, and share no rows, only they are
    // owners: until that has cost as much as to learn about all.
    Result<std::shared_ptr<const RowOwners>> owners(std::uint32_t dimension, const Piece& piece,
                                                    std::span<const std::uint32_t> asked);

    // About how many categories must be read before owners() can answer; 0: it can at once.
    Result<std::uint64_t> ownersToRead(std::uint32_t dimension, const Piece& piece);
    // For a question about some categories: all, too, where one lies above another, as the total of a report's page.
    Result<std::uint64_t> ownersToRead(std::uint32_t dimension, const Piece& piece,
                                       std::span<const std::uint32_t> asked);

    void clear();
    std::size_t bytes() const { return bytes_; }

  private:
    enum class Kind : std::uint8_t { Rows, OwnRows, Values, Owners, SomeOwners };
    struct Key {
        Kind kind;
        std::uint32_t id;
        std::uint16_t partition, piece;
        bool operator==(const Key&) const = default;
    };
    struct Hash {
        std::size_t operator()(const Key& key) const;
    };
    struct Entry {
        Key key;
        std::shared_ptr<const void> column;
        std::size_t bytes;
    };

    // Gives what is there, or what make() makes.
    template <class T, class Make>
    Result<std::shared_ptr<const T>> get(Kind kind, std::uint32_t id, const Piece& piece, Make make);
    void add(const Key& key, std::shared_ptr<const void> column, std::size_t bytes);
    void remove(std::list<Entry>::iterator entry);
    Result<Column> ownRows(std::uint32_t category, const Piece& piece);
    Result<Column> groupRows(std::uint32_t group, bool own, const Piece& piece);
    Result<Column> combine(const Piece& piece, const Rows& begin, const std::vector<std::uint32_t>& categories,
                           bool own, void (Column::*apply)(unsigned block, RowSet& rows) const);

    CubeConnection& cube_;
    std::unordered_map<Key, std::uint64_t, Hash> spentOnOwners_;  // of some categories, in rows
    std::list<Entry> entries_;                                    // the one used last comes first
    std::unordered_map<Key, std::list<Entry>::iterator, Hash> places_;
    std::size_t bytes_ = 0;
};

}  // namespace local
