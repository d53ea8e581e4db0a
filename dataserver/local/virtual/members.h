// The cubes behind a virtual cube: its control cube, opened a second time as the plain cube that it is, and its
// members.
//
// The control cube has the time dimension and the measures. Each member stands for one category of that time dimension,
// its head, and goes on below it. Every member is looked at when the virtual cube opens, so that one which is missing
// or doesn't fit shows at once; from then on members are opened when they are needed.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/rights.h"
#include "dataserver/local/session/storage.h"
#include "dataserver/local/virtual/memberpool.h"

namespace local {

class CubeConnection;
struct VcdFile;

struct Member {
    std::string source;
    std::uint32_t head = 0;
    std::uint32_t anchor = 0;          // the head in the member: the same category, or the root of its time dimension
    bool isWhole = false;              // the anchor is that root, so nothing is filed above it
    std::vector<std::uint32_t> above;  // the head and all that it counts into, ascending
    std::vector<std::uint32_t> roots;  // for each dimension of the control cube
    std::uint32_t currentPeriod = 0;   // 0: not in this member
    bool hasAllocations = false, hasExchangeRates = false;
    std::vector<ClassRecord> classes;   // user classes; none: all is open
    std::string stamp;                  // changes with every build
    std::vector<std::uint32_t> seenBy;  // the classes in force whose filters leave the head open
    bool isShutOut = false;             // there are classes in force, but none of these

    // Whether the whole member counts into a category of the control cube's time dimension.
    bool isWithin(std::uint32_t period) const;
};

class Members {
  public:
    // `cube`: the virtual cube as its users see it.
    Members(CubeConnection& cube, Login login);

    Result<> openControl();
    // Looks at all members of a list once.
    Result<> inspect(std::vector<Member> members);
    // To be called when the links above the heads are known.
    Result<> findAbove();
    Result<> close();

    std::size_t size() const { return members_.size(); }
    std::uint32_t topOfTime() const;
    const Member& operator[](std::size_t member) const { return members_[member]; }
    CubeConnection& control() const { return *control_; }
    // Good until another member is opened.
    Result<CubeConnection*> open(std::size_t member);
    // All members, those that are open first: whoever asks them all should go this way.
    std::vector<std::size_t> inOrderOfUse() const { return pool_.inOrderOfUse(members_.size()); }

    bool isTime(std::uint32_t dimension) const { return dimension == time_; }
    // Dimensions whose categories are those of all members together.
    bool isShared(std::uint32_t dimension) const;

    // Whether user classes may open every member.
    Result<> checkClasses(std::span<const std::uint32_t> classes) const;
    // The classes, by the control cube's numbers, that may not see a dimension, level or measure in one of the cubes.
    Result<ClassSet> denied(std::uint32_t object);
    void followClasses();
    // Closes what members keep in memory of their rows, as far as all together exceed the cache's size.
    void keepWithinCache();

  private:
    Result<CubeConnection*> connect(std::size_t member);
    Result<> look(Member& member, CubeConnection& cube, std::vector<bool>& measuresSeen);
    Result<> checkDimensions(const Member& member, const CubeConnection& cube) const;
    Result<> noteDenied(CubeConnection& cube);
    Result<> maskMember(std::size_t member, CubeConnection& cube) const;

    CubeConnection& cube_;
    Login login_;
    CubeConnection* control_ = nullptr;
    std::uint32_t time_ = 0;
    std::vector<Member> members_;
    std::map<std::uint32_t, ClassSet> denied_;  // by members, beside what the control cube says
    MemberPool pool_;
};

}  // namespace local
