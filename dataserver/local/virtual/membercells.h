// The rows of a virtual cube: each query goes to the members that may have rows for it, in their own terms, and what
// they find is added up. Nothing above stored rows knows of members.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <unordered_map>
#include <utility>
#include <vector>

#include "dataserver/local/engine/cellrequest.h"
#include "dataserver/local/engine/storedcells.h"
#include "dataserver/local/virtual/unitedcategories.h"

namespace local {

class MemberCells {
  public:
    MemberCells(CubeConnection& cube, Members& members, UnitedCategories& categories)
        : cube_(cube), members_(members), categories_(categories) {}

    // One total for each query. `goesOn` is asked between members and may stop the work: Interrupted.
    Result<std::vector<Total>> totals(std::span<const RowQuery> queries, const std::function<bool()>& goesOn);
    Result<StoredCells::Counted> countedCategories(const RowQuery& query);
    Result<std::vector<std::uint32_t>> categoriesWithRows(std::uint32_t dimension);

    // Calls use() for each member that may have rows for some of the queries, with these in its own terms, for the rows
    // as they came.
    struct Asked {
        std::size_t query;
        RowQuery rows;
        bool agrees;  // the member's column is like the virtual cube's
    };
    using UseMember = std::function<Result<>(std::size_t member, CubeConnection& cube, std::span<const Asked> asked)>;
    Result<> forEachMember(std::span<const RowQuery> queries, const UseMember& use);

    void forget() {
        meanings_.clear();
        columns_.clear();
        filedAbove_.clear();
    }

  private:
    // What a coordinate stands for.
    struct Meaning {
        std::uint32_t id = 0;  // 0: a group, which is nothing but its parts
        bool isTime = false;
        bool isRoot = false;                 // of a dimension that all members share
        bool isHolder = false;               // of periods: members may have a part of it only
        bool isAddedTo = false;              // by the definition file: then `parts` count beside the category itself
        std::vector<std::uint16_t> members;  // that have the category
        std::vector<std::uint16_t> closed;   // those that hide it from the classes in force
        std::vector<std::uint32_t> parts;    // of a group or special category: what it goes by where it is unknown
    };
    // Where that is in one member.
    struct Place {
        bool everywhere = false;
        std::vector<std::uint32_t> ids;
        std::vector<std::uint32_t> periods;    // above the member's head; rows filed further up don't count there
        std::optional<Coordinate> coordinate;  // made when a query first needs it

        bool isNowhere() const { return !everywhere && ids.empty() && periods.empty(); }
    };
    // Where many queries have rows in one member.
    struct Located {
        std::unordered_map<std::uint32_t, Place> places[2];  // by category; [1]: of rows filed at itself
        std::vector<std::size_t> asked, denied;              // queries that may have rows, and those it may not answer
    };
    // Which column of a measure holds the values.
    struct ColumnPlace {
        std::size_t measure, column;
    };

    Result<> learn(std::uint32_t id);
    Result<std::vector<std::uint32_t>> partsOf(std::uint32_t whole);
    bool findItself(const Meaning& meaning, std::size_t member, bool ownRows, Place& found) const;
    Place placeOf(std::uint32_t id, std::size_t member, bool ownRows) const;
    bool isClosed(std::uint32_t id, std::size_t member) const;
    Located locate(std::size_t member, std::span<const RowQuery> queries) const;
    std::uint32_t filedAbove(const Member& member, std::uint32_t category) const;
    Result<const std::vector<std::uint32_t>*> allFiledAbove(std::size_t member, CubeConnection& cube);
    Result<> findPeriods(std::size_t member, CubeConnection& cube, Place& place);
    Result<> findFiledAbove(std::size_t member, CubeConnection& cube, std::vector<std::uint32_t>& places);
    Result<std::optional<std::vector<Coordinate>>> coordinatesIn(std::size_t member, CubeConnection& cube,
                                                                 const RowQuery& query, Located& located);
    std::optional<ColumnPlace> columnOf(std::uint32_t owner);

    // Calls use(connection, query in the member's terms, number of the query, whether the columns agree), and
    // deny(number) for a query that the member may not answer.
    template <class Use, class Deny>
    Result<> inMember(std::size_t member, std::span<const RowQuery> queries, Use use, Deny deny);
    Result<> learnAll(std::span<const RowQuery> queries);

    CubeConnection& cube_;
    Members& members_;
    UnitedCategories& categories_;
    std::unordered_map<std::uint32_t, Meaning> meanings_;
    std::unordered_map<std::uint32_t, ColumnPlace> columns_;
    std::unordered_map<std::size_t, std::vector<std::uint32_t>> filedAbove_;  // by member
};

}  // namespace local
