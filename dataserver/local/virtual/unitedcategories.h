// The categories of a virtual cube. Those of the time and measure dimensions are the control cube's own, continued by
// the members below their heads; all others are those that the members have together, below the control cube's root.
//
// A category is read from the control cube and all members the first time it is asked for, with all that is known of
// it. Its children come along in one go, so that a walk down a tree opens each member once for each parent and not for
// each category.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "dataserver/local/read/tree.h"
#include "dataserver/local/records/links.h"
#include "dataserver/local/records/rights.h"
#include "dataserver/local/records/storedrecords.h"
#include "dataserver/local/virtual/members.h"

namespace local {

// What one cube, or all together, have to say of a category.
struct KnownCategory {
    CategoryRecord record;
    std::array<std::vector<std::uint32_t>, 4> relatives;       // by listOf()
    std::string texts;                                         // as they are stored
    ClassSet denied, filtered;                                 // by the class numbers of the control cube
    bool isOwn = false;                                        // the control cube has it, too
    std::vector<std::uint16_t> members;                        // that have it, ascending
    std::vector<std::pair<std::uint16_t, ClassSet>> deniedIn;  // those that hide it from some classes

    static constexpr std::size_t listOf(Direction direction, Link link) {
        return (direction == Direction::Up ? 2 : 0) + (link == Link::Alternate ? 1 : 0);
    }
};

class UnitedCategories {
  public:
    UnitedCategories(CubeConnection& cube, Members& members);

    // Null when there is no such category. Good until the next one is asked for.
    Result<const KnownCategory*> find(std::uint32_t id);
    Result<std::vector<std::uint32_t>> relatives(std::uint32_t id, Direction direction, Link link);
    // By its exact code; NotFound.
    Result<std::uint32_t> find(std::uint32_t dimension, std::string_view code);

    // The members that hide a category from the classes in force, though these see it in others.
    std::vector<std::uint16_t> closedIn(const KnownCategory& category) const;

    // A link that no cube has.
    void link(std::uint32_t parent, std::uint32_t child, Link link);
    // Appends the categories that such links put below one, so that they count into it.
    Result<> findAddedBelow(std::uint32_t category, std::vector<std::uint32_t>& found) const;
    // The first, last and current one of the periods below a category of the time dimension.
    Result<> findPeriods(CategoryRecord& record);
    Result<> setCurrentPeriod(std::uint32_t period);
    // False as soon as a category was met that hangs elsewhere in one member than in another: lists show it in both
    // places, but its rows count in each member's own. So it may have more than what is above it.
    bool membersAgree() const { return membersAgree_; }
    void forget() { known_.clear(); }

  private:
    using Found = std::optional<KnownCategory>;
    struct Gathered;
    struct Added {
        std::uint32_t parent, child;
        Link link;
    };

    Result<> load(std::span<const std::uint32_t> ids);
    Result<Found> read(CubeConnection& cube, std::uint32_t id) const;
    Result<bool> mayHold(const Gathered& one, const Member& member) const;
    Result<> gather(Gathered& one, std::uint16_t number, CubeConnection& cube) const;
    bool fitShared(const Gathered& one, const Member& member, std::uint32_t dimension, Found& found) const;
    Result<bool> fitPeriod(const Gathered& one, const Member& member, CubeConnection& cube, KnownCategory& found) const;
    KnownCategory unite(Gathered&& all);
    void uniteRelatives(const Gathered& all, KnownCategory& united);
    void uniteRights(const Gathered& all, KnownCategory& united) const;
    Result<std::uint32_t> findEnd(std::uint32_t period, bool last);
    std::vector<std::uint32_t> uniteLists(const std::vector<const std::vector<std::uint32_t>*>& lists) const;

    CubeConnection& cube_;
    Members& members_;
    bool inOrder_;  // lists are merged so that each member's order stays
    std::vector<Added> added_;
    std::uint32_t currentPeriod_ = 0;
    bool membersAgree_ = true;
    std::unordered_set<std::uint32_t> withCurrentPeriod_;  // it and all above it
    std::unordered_map<std::uint32_t, Found> known_;
};

}  // namespace local
