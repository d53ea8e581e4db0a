/*
 * Opens, checks and masks the cubes that a virtual cube draws on, and folds what they declare into
 * the virtual cube's own tables. openControl() comes first because inspect() and denied() read the
 * control cube; findAbove() must have run before followClasses() can judge filters. After that
 * open() takes connections from the pool, which calls connect() for a member that is closed. Since
 * the pool may close a member at the next open, what is needed of it later is kept in members_ and
 * denied_.
 */
#include "dataserver/local/virtual/members.h"

#include <algorithm>

#include "dataserver/local/context.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"
#include "dataserver/local/session/cubes.h"
#include "dataserver/util/configuration.h"

namespace local {
namespace {

std::size_t mostOpenMembers() {
    // A negative setting becomes 0, which the pool takes as no limit.
    return static_cast<std::size_t>(
        std::max<std::int64_t>(qmds::iniFile().number(qmds::DataServerSection, "MaxOpenVCmembers", 0), 0));
}

tl::unexpected<DriverFailure> differs(const Member& member, const char* how = "") {
    return fail(Error::MemberDiffers, Location::OpenCube, 0, member.source + how);
}

constexpr const char* WasBuiltAnew = " was built anew. Open the virtual cube again.";

constexpr std::uint32_t KindOfDimension = qmds::FlagMeasure | qmds::FlagTimeDimension;

bool hasPassword(CubeConnection& cube) {
    const auto password = cube.texts.get(CubeObject, TextKind::Password);
    return password && !password->empty();
}

// Differs after every build that changes rows or objects.
std::string stampOf(const CubeConnection& cube) {
    // Compared for equality and not parsed. The blank after each count keeps rows of 1 and 23
    // apart from 12 and 3.
    std::string stamp(reinterpret_cast<const char*>(&cube.main), sizeof cube.main);
    for (const PartitionEntry& partition : cube.partitions) stamp += std::to_string(partition.rows) + ' ';
    return stamp;
}

}  // namespace

bool Member::isWithin(std::uint32_t period) const {
    // Relies on `above` being sorted, which findAbove() does; before that it is empty and the
    // answer is false.
    return std::ranges::binary_search(above, period);
}

// The pool's callback holds `this`, so the object must stay where it was constructed. It isn't
// called in here, so members_ may still be empty.
Members::Members(CubeConnection& cube, Login login)
    : cube_(cube),
      login_(std::move(login)),
      pool_(mostOpenMembers(), [this](std::size_t member) { return connect(member); }) {
    // Takes the first dimension that is flagged as time and not as measure; 0 means that none was
    // found yet.
    for (const DimensionEntry& dimension : cube.dimensions)
        if ((dimension.flags & KindOfDimension) == qmds::FlagTimeDimension && time_ == 0) time_ = dimension.id;
}

Result<> Members::openControl() {
    control_ = TRY(openCube(cube_.context, login_, {.asMember = true}));
    // The cube was opened twice, and a build may have come between the two. control_ is already
    // set on failure, so close() still closes it.
    if (stampOf(*control_) == stampOf(cube_)) return {};
    return fail(Error::MemberDiffers, Location::OpenCube, 0, login_.source + WasBuiltAnew);
}

Result<> Members::close() {
    TRY(pool_.closeAll());
    // The pointer is cleared before the close, so that a second call doesn't close the same
    // connection again.
    if (control_) TRY(closeCube(*std::exchange(control_, nullptr)));
    return {};
}

bool Members::isShared(std::uint32_t dimension) const {
    return dimension != time_ && dimension != cube_.main.measureDimension;
}

Result<CubeConnection*> Members::connect(std::size_t number) {
    const Member& member = members_[number];
    Login login = login_;
    login.source = member.source;
    auto cube = openCube(cube_.context, login, {.asMember = true});
    if (!cube) {
        // Names the member unless the message does so already: an empty text becomes "b.mdc",
        // "failed" becomes "failed: b.mdc".
        if (cube.error().text.find(member.source) == std::string::npos)
            cube.error().text += (cube.error().text.empty() ? "" : ": ") + member.source;
        return cube;
    }
    // Whoever opens the virtual cube has been asked for its password and classes only.
    const auto refuse = [&](auto&& failure) -> Result<CubeConnection*> {
        (void)closeCube(**cube);
        // The result of closing is dropped, so that the caller learns why the member was refused.
        return std::forward<decltype(failure)>(failure);
    };
    // The stamp is empty until look() has recorded it. From then on a member that is opened again
    // must be the one that was inspected, as its roots and anchor were taken from that build.
    if (!member.stamp.empty() && member.stamp != stampOf(**cube)) return refuse(differs(member, WasBuiltAnew));
    // A mask belongs to the connection, so one that is opened again needs it anew before anybody
    // reads from it.
    if (auto masked = maskMember(number, **cube); !masked) return refuse(failed(masked));
    return cube;
}

Result<> Members::maskMember(std::size_t member, CubeConnection& cube) const {
    return maskRows(cube, members_[member].seenBy, members_[member].isShutOut);
}

Result<CubeConnection*> Members::open(std::size_t member) {
    return pool_.get(member);
}

Result<> Members::checkDimensions(const Member& member, const CubeConnection& cube) const {
    // Equal counts, together with finding each id below, mean that neither cube has a dimension
    // the other lacks.
    if (cube.dimensions.size() != cube_.dimensions.size()) return differs(member);
    for (const DimensionEntry& dimension : cube_.dimensions) {
        const DimensionEntry* same = cube.dimensions.find(dimension.id);
        // The exclusive or leaves the flags that differ, and the mask drops those that don't
        // concern measures or time.
        if (!same || ((same->flags ^ dimension.flags) & KindOfDimension) != 0) return differs(member);
    }
    return {};
}

// Notes what is asked of the member when it isn't open, and takes over what the control cube may lack.
Result<> Members::look(Member& member, CubeConnection& cube, std::vector<bool>& measuresSeen) {
    if ((cube.main.format & Format::Control) == qmds::CreateVirtualControl) return differs(member);
    if (cube.files.files > 1) return fail(Error::MemberHasPartitions, Location::OpenCube, 0, member.source);
    TRY(checkDimensions(member, cube));
    for (const ClassEntry& one : cube.classes) member.classes.push_back(one);
    // A member may be less protected than the virtual cube but not more, since its own password
    // and classes wouldn't be asked for.
    if ((!cube.classes.empty() && cube_.classes.empty()) || (hasPassword(cube) && !hasPassword(*control_)))
        return differs(member, " is protected, the virtual cube is not.");

    // Kept in the order of the virtual cube's dimensions, so both lists share an index. The find
    // can't fail after checkDimensions().
    for (const DimensionEntry& dimension : cube_.dimensions)
        member.roots.push_back(cube.dimensions.find(dimension.id)->root);
    member.anchor = member.head;
    auto anchor = cube.categories.get(member.head);
    // Only a head that isn't found falls back to the root of time; other errors are passed on. A
    // member without category 320 but with root 300 gets anchor 300 and counts as whole.
    if (!anchor && anchor.error().notFound()) {
        member.anchor = cube.dimensions.find(time_)->root;
        anchor = existing(cube.categories.get(member.anchor));
    }
    if (!anchor) return failed(anchor);
    // The head's id may exist in the member but belong to another dimension.
    if (!isTime(anchor->dimension)) return differs(member);
    member.isWhole = member.anchor == cube.dimensions.find(time_)->root;
    if (anchor->children != 0) member.currentPeriod = anchor->currentPeriod;
    member.hasAllocations = cube.main.storedAllocations != 0;
    member.hasExchangeRates = cube.main.storedExchangeRates != 0;
    // From here on connect() compares against this stamp.
    member.stamp = stampOf(cube);

    // A class that filters rows of one member filters those of the whole.
    for (ClassEntry& one : cube_.classes)
        if (const ClassEntry* same = cube.classes.find(one.id)) one.rights |= same->rights & qmds::RightFilter;
    cube_.main.content |= cube.main.content & (Content::CalculatedCategories | Content::RowHolders);
    cube_.main.storedAllocations += cube.main.storedAllocations;
    cube_.main.storedExchangeRates += cube.main.storedExchangeRates;
    // The lookup keeps a level that several members have from being added twice.
    for (const LevelEntry& level : cube.levels)
        if (isShared(level.dimension) && !cube_.levels.find(level.id)) cube_.levels.append(level);
    for (std::size_t i = 0; i < cube_.measures.size(); ++i) {
        const MeasureEntry* same = cube.measures.find(cube_.measures[i].id);
        // The first member that has the measure decides; later ones don't replace its decimals.
        if (!same || measuresSeen[i]) continue;
        measuresSeen[i] = true;
        cube_.measures[i].decimals = same->decimals;  // that of the rows
    }
    return noteDenied(cube);
}

// What a member hides from a class, the virtual cube may not show it.
Result<> Members::noteDenied(CubeConnection& cube) {
    if (cube.classes.empty()) return {};
    const auto note = [&](std::uint32_t object) -> Result<> {
        auto denied = TRY(cube.rights.denied(object));
        // Class numbers may differ from cube to cube, so classes are matched by id and noted under
        // the virtual cube's number. Bits are only ever set here, so one member's denial isn't
        // undone by the next.
        for (const ClassEntry& one : cube_.classes)
            if (const ClassEntry* same = cube.classes.find(one.id); same && denied.contains(same->number))
                denied_[object].set(one.number, true);
        return {};
    };
    for (const DimensionEntry& one : cube.dimensions) TRY(note(one.id));
    for (const LevelEntry& one : cube.levels) TRY(note(one.id));
    for (const MeasureEntry& one : cube.measures) TRY(note(one.id));
    return {};
}

Result<ClassSet> Members::denied(std::uint32_t object) {
    auto classes = control_->rights.denied(object);
    // A failure to read the control cube's rights is returned as it is, without the members' part.
    if (const auto more = denied_.find(object); classes && more != denied_.end())
        for (const ClassEntry& one : cube_.classes)
            if (more->second.contains(one.number)) classes->set(one.number, true);
    return classes;
}

Result<> Members::inspect(std::vector<Member> members) {
    // Must be filled before the first open(), because connect() reads the source from members_.
    members_ = std::move(members);
    std::vector<bool> measuresSeen(cube_.measures.size());
    for (std::size_t number = 0; number < members_.size(); ++number) {
        // With a limit of 1 this closes the previous member, so look() has to be done with a
        // connection before the next turn.
        auto cube = TRY(open(number));
        TRY(look(members_[number], *cube, measuresSeen));
    }
    return {};
}

std::uint32_t Members::topOfTime() const {
    return cube_.dimensions.find(time_)->root;
}

Result<> Members::findAbove() {
    for (Member& member : members_) {
        // Collected apart, so that a walk that fails leaves the member's former list in place.
        std::vector<std::uint32_t> above;
        TRY(walkTree(cube_, member.head, Direction::Up, {Link::Main}, [&](const CategoryRecord& one, unsigned) {
            above.push_back(one.id);
            return Result<Next>(Next::Further);
        }));
        std::ranges::sort(above);
        member.above = std::move(above);
    }
    return {};
}

Result<> Members::checkClasses(std::span<const std::uint32_t> classes) const {
    for (const Member& member : members_) {
        // Nothing to check if the member has no classes or the user names none.
        if (member.classes.empty() || classes.empty()) continue;
        bool mayOpen = false;
        for (const std::uint32_t id : classes) {
            const auto its = std::ranges::find(member.classes, id, &ClassRecord::id);
            if (its == member.classes.end())
                return fail(Error::UserClassMissing, Location::UserClass, id, member.source);
            // One class with the right to open is enough, but each must be known to the member: an
            // unknown one fails even after another has granted the right.
            mayOpen |= (its->rights & qmds::RightOpen) != 0;
        }
        if (!mayOpen) return fail(Error::UseRefused, Location::UserClass, 0, member.source);
    }
    return {};
}

// The control cube may leave out a period that members know nothing of.
void Members::followClasses() {
    const auto classes = classesInForce(cube_);
    for (Member& member : members_) {
        member.seenBy.clear();
        for (const ClassRecord& one : classes)
            if (std::ranges::none_of(member.above, [&](std::uint32_t period) {
                    // A class sees the member if no period from the head upwards is filtered for
                    // it. A filter that can't be read counts as one that hides. If class 1 is
                    // barred from year 320 and class 2 isn't, the member under 320 gets class 2
                    // alone; with class 1 alone in force it is shut out.
                    const auto filtered = cube_.rights.filtered(period);
                    return !filtered || filtered->contains(one.number);
                }))
                member.seenBy.push_back(one.id);
        member.isShutOut = !classes.empty() && member.seenBy.empty();
    }
    // Members that are closed now get their mask from connect().
    pool_.forEachOpen([&](std::size_t member, CubeConnection& cube) { (void)maskMember(member, cube); });  // checked
}

void Members::keepWithinCache() {
    std::size_t bytes = 0;
    pool_.forEachOpen([&](std::size_t, CubeConnection& cube) {
        StoredCells& stored = cellsOf(cube).stored();
        bytes += stored.columns().bytes();
        // The walk begins with the member used last, so that one keeps its columns if they fit.
        // With a limit of 100 and members of 60, 50 and 30 bytes the second brings the sum to 110
        // and gives up its columns; the third then fits with 90.
        if (bytes > cube_.context.cache.limit()) bytes -= stored.releaseColumns();
    });
}

}  // namespace local
