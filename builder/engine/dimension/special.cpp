/*
 * Creates, checks, changes and deletes special categories, links ordinary ones below them as
 * members, and marks them for builds. Settings travel as one value: specialSettings reads it from
 * a special, and SpecialOk hands it to SpecialVerify and only then to SpecialUpdate, which does
 * not run those checks itself. The two build passes go down the tree of specials by recursion.
 * SpecialSetCubeInclusion reads the generation state that SpecialMarkUsed leaves behind, so
 * marking has to come first. Both return -1 at once when a progress step reports an error.
 */
#include "builder/engine/dimension/special.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/progress.h"
#include "platform/result.h"

namespace engine {
namespace {

Outcome create(Ref<Category> parent, Ref<Category> position, ObjectId id, Ref<Category>& made) {
    if (!parent) return MessageId::CannotCreateObject;
    if (parent->kind != CategoryKind::Special && parent->kind != CategoryKind::Root)
        return MessageId::RegularParentOfSpecial;
    made = newCategory(CategoryKind::Special, parent->dimension, {}, {}, id);
    if (!made) return session().error;
    edit(made).flags.rollup = 1;
    inheritStatuses(made, parent);
    return ParentLinkCategory(parent, made, position);
}

// Only shares held by primary categories count. The walk over the records can't be cut short, so
// once one is found the test on the left skips the lookups for the rest.
bool isShareTarget(Ref<Category> special) {
    bool found = false;
    recordstore::forEach<Share>([&](Ref<Share> share) {
        found = found || (share->with == special->id && CategoryPrimary(as<Category>(UniqueObject(share->object))));
    });
    return found;
}

Outcome check(Ref<Category> special, const SpecialSettings& settings) {
    if (NormalizeName(settings.code).empty()) return MessageId::CategoryCodeNeeded;
    const bool hasTime = hasRelativeTime(settings.time);
    // A special that the engine makes itself may still get another label or description, but
    // neither a relative time nor a changed rollup.
    if (SpecialIsTransient(special) && (hasTime || settings.rollup != SpecialRollup(special))) {
        session().backOut = true;
        return MessageId::SpecialIsTemporary;
    }
    TRY(SpecialVerifyRollup(special, settings.rollup));
    return TimeVerify(special, settings.time);
}

}  // namespace

// ---- Life cycle

Ref<Category> SpecialCreateUnder(Ref<Category> parent, Ref<Category> position, ObjectId id) {
    return madeOrNothing<Category>([=](Ref<Category>& made) { return create(parent, position, id, made); });
}

// Refuses a calculated parent, and one with a relative time unless it is a relative group.
// SpecialCreateUnder leaves these two checks out and only asks that the parent be a special or a
// root.
Ref<Category> SpecialCreate(ObjectId id, Ref<Category> parent, Ref<Category> position) {
    if (CategoryIsCalculated(parent)) {
        fail(MessageId::CalculatedWithRegularDescendants);
        return {};
    }
    if (relativeTimeOf(parent) && !SpecialIsRelativeGroup(parent)) {
        fail(MessageId::RelativeTimeParentOfSpecial);
        return {};
    }
    return SpecialCreateUnder(parent, position, id);
}

SpecialSettings specialSettings(Ref<Category> special) {
    return {.code = CategoryGetCode(special),
            .label = CategoryGetLabel(special),
            .description = UniqueDescription(special->id),
            .share = ObjectUniqueId(CategoryShare(special)),
            .inclusion = CategoryRetention(special),
            .rollup = SpecialRollup(special),
            .reverseSign = CategorySign(special),
            .time = relativeTimeSettings(special)};
}

// Switching rollup on is always allowed. Switching it off is refused for primary categories and
// for a special whose values a primary category shows.
Outcome SpecialVerifyRollup(Ref<Category> special, bool rollup) {
    if (rollup) return MessageId::None;
    if (CategoryPrimary(special)) return fail(MessageId::OnlySpecialsWithoutRollup);
    return isShareTarget(special) ? fail(MessageId::ShareTargetNeedsRollup) : MessageId::None;
}

Outcome SpecialVerify(Ref<Category> special, const SpecialSettings& settings) {
    const Outcome error = guarded([&] { return check(special, settings); });
    // After a failed check the session holds the id of the special concerned, whatever the field
    // is called.
    if (error != MessageId::None) session().currentMeasure = ObjectUniqueId(special);
    return error;
}

Outcome SpecialUpdate(Ref<Category> special, const SpecialSettings& settings) {
    return allOrNothing([&] {
        Ref<RelativeTime> time = relativeTimeOf(special);
        if (hasRelativeTime(settings.time)) {
            if (!time) time = TimeCreate(special);
            TimeUpdate(time, settings.time);
        } else if (time) {
            TimeDelete(time);
            // Cleared so that the last step below does not ask for relative times to be set on
            // account of a deleted one.
            time = {};
        }
        if (special->flags.rollup != settings.rollup) {
            edit(special).flags.rollup = settings.rollup;
            noteChanged(special);
        }
        // Starts from the category's present settings, so that whatever SpecialSettings has no
        // field for stays as it is.
        CategorySettings common = categorySettings(special);
        common.code = settings.code;
        common.label = settings.label;
        common.share = settings.share;
        common.inclusion = settings.inclusion;
        common.reverseSign = settings.reverseSign;
        if (UniqueSetDescription(special->id, settings.description)) noteChanged(special);
        TRY(CategoryUpdate(special, common));
        return time ? setRelativeTimesLater(special->dimension) : MessageId::None;
    });
}

Outcome SpecialOk(Ref<Category> special, const SpecialSettings& settings) {
    const Outcome error = SpecialVerify(special, settings);
    return error == MessageId::None ? SpecialUpdate(special, settings) : error;
}

Outcome SpecialDelete(Ref<Category> special) {
    return allOrNothing([special] {
        const Ref<Category> parent = CategoryParent(special);
        // Its children move up to the parent and outlive it. Those of a special with a relative
        // time are not moved up.
        if (parent && !relativeTimeOf(special)) TRY(ParentMoveKids(special, parent));
        return CategoryDelete(special);
    });
}

// ---- Members

Outcome SpecialLinkSpecial(Ref<Category> child, Ref<Category> parent, Ref<Category> position) {
    if (!child || !parent) return MessageId::None;
    if (CategoryPrimary(child) || CategoryPrimary(parent)) return fail(ProgramError(302));
    // A parent that lies below the child would close a circle, and walks such as SpecialMarkUsed
    // would never end.
    if (CategoryIsDescendentOf(parent, child)) return fail(MessageId::ConnectOnlyToAncestor);
    if (relativeTimeOf(parent)) return fail(MessageId::RelativeTimeParentOfSpecial);
    // An existing link counts as success and keeps its place; position matters for a new one only.
    return findLink(parent, child) ? MessageId::None : ParentLinkCategory(parent, child, position);
}

// Does nothing, and reports no error, when the two are not a special and an ordinary category in
// this order, or when the member has no primary parent.
Outcome SpecialLinkPrimary(Ref<Category> special, Ref<Category> member, Ref<Category> position) {
    if (!special || CategoryPrimary(special) || !CategoryPrimary(member) || !CategoryPrimaryParent(member))
        return MessageId::None;
    if (!special->parents) return fail(MessageId::RegularBelowSpecialRoot);
    // The root of a sub-dimension may have specials of its own.
    if (CategoryIsDescendentOf(special, member)) return fail(MessageId::ConnectOnlyToAncestor);
    // An old link between the two goes first, so that linking again moves the member instead of
    // adding it twice.
    SpecialRemovePrimary(special, member);
    return ParentLinkCategory(special, member, position);
}

void SpecialRemovePrimary(Ref<Category> special, Ref<Category> member) {
    if (special && !CategoryPrimary(special) && CategoryPrimary(member)) CategoryUnlinkParent(member, special);
}

Outcome SpecialMovePrimary(Ref<Category> from, Ref<Category> to, Ref<Category> member, Ref<Category> position) {
    // The place has to be given by an ordinary category or left empty. A special as position makes
    // the whole move do nothing.
    if (!from || !to || !member || (position && !CategoryPrimary(position))) return MessageId::None;
    return allOrNothing([=] {
        SpecialRemovePrimary(from, member);
        return SpecialLinkPrimary(to, member, position);
    });
}

// Without a position the member goes last, so for one that is already linked this means a move to
// the end.
Outcome SpecialRelinkPrimary(Ref<Category> special, Ref<Category> member) {
    return SpecialLinkPrimary(special, member);
}

bool SpecialRollup(Ref<Category> special) {
    return special && special->flags.rollup != 0;
}

// Starts at the parent, so a special's own relative time does not count. If S has a relative time
// and T hangs below it, T is transient and S is not. Relative groups on the way up are passed
// over.
bool SpecialIsTransient(Ref<Category> category) {
    for (category = CategoryMom(category); category && category->kind != CategoryKind::Root;
         category = CategoryMom(category))
        if (relativeTimeOf(category) && !SpecialIsRelativeGroup(category)) return true;
    return false;
}

// ---- Builds

int SpecialMarkUsed(Ref<Category> special) {
    // The values kept in flags.generation. SpecialSetCubeInclusion compares with the same numbers.
    constexpr unsigned Used = 1, Made = 2, Unconfirmed = 3, Unknown = 4;
    constexpr int Stopped = -1;
    if (const Outcome error = PGrssCounterStep(); error != MessageId::None) {
        fail(error);
        return Stopped;
    }
    // A calculation needs no members.
    unsigned state = special->flags.calculated ? Used : special->flags.generation;
    for (Ref<CategoryLink> link : childrenOf.of(special->part)) {
        // An ordinary member counts as used, whatever its own state.
        const int child = CategoryPrimary(link->child) ? static_cast<int>(Used) : SpecialMarkUsed(link->child);
        if (child < 0) return Stopped;
        // Children can only raise the state towards Used. From Unknown (4), children giving 3 and
        // then 1 lead to 3 and then 1; a further 3 changes nothing.
        if (state == Unknown || (state == Unconfirmed && child == Used)) state = static_cast<unsigned>(child);
    }
    // One that is to be generated anyway must not stay Unknown, or SpecialSetCubeInclusion would
    // leave it out unless forced or told so by optimize.
    if (state == Unknown && CategoryRetention(special) == Inclusion::Generate) state = Unconfirmed;
    if (special->flags.generation != state) edit(special).flags.generation = state;
    if ((state == Used || state == Made) && special->lastUse != session().today)
        edit(special).lastUse = session().today;
    // A special in state Made keeps 2 for itself but reports 1, so its parent counts it as used.
    return static_cast<int>(state == Made ? Used : state);
}

namespace {

// How the cube in hand takes a category in.
enum CubeInclusion : std::uint32_t { In = 0, Hidden = 2, Out = 4, InByLevel = 6 };

// Suppression of the category is looked up only for a status of Shown, and not at all for view
// index 1. A suppressed special stays as Hidden, but a suppressed calculated one is left out
// entirely.
CubeInclusion inclusionIn(Ref<Category> special, unsigned viewIndex) {
    ViewStatus status = CategoryViewStatus(special, viewIndex);
    if (viewIndex != 1 && status == ViewStatus::Shown && CategorySuppressed(special)) status = ViewStatus::Suppressed;
    switch (status) {
        case ViewStatus::Shown:
        case ViewStatus::Summarized:
        case ViewStatus::Cloaked:
            return In;
        case ViewStatus::Suppressed:
            return special->flags.calculated ? Out : Hidden;
        default:
            return Out;
    }
}

}  // namespace

// Stores the inclusion of the special and of the specials reached below it, and returns how many
// categories they bring into the cube.
int SpecialSetCubeInclusion(Ref<Category> special, unsigned viewIndex, int optimize, bool force) {
    Outcome error = PGrssCounterStep();
    if (error == MessageId::None) error = PGrssGaugeStep();
    if (error != MessageId::None) {
        fail(error);
        return -1;
    }
    // Writes only when something differs, so an unchanged special is not edited.
    const auto store = [special](CubeInclusion inclusion, bool keptByUse) {
        if (special->flags.cubeInclusion == inclusion && special->flags.keptByUse == keptByUse) return;
        CategoryFlags& flags = edit(special).flags;
        flags.cubeInclusion = inclusion;
        flags.keptByUse = keptByUse;
    };
    const bool calculated = special->flags.calculated;
    const unsigned state = special->flags.generation;
    const bool used = force || state == 1 || state == 3 || optimize == 3 || optimize == 4;
    // Being used is not enough for a calculated special: it must also be possible to evaluate it
    // in its dimension.
    const CubeInclusion inclusion =
        used && (!calculated || canEvaluate(special->dimension, special)) ? inclusionIn(special, viewIndex) : Out;
    if (inclusion == Out) {
        store(Out, false);
        return 0;
    }
    // A calculated special that is shown starts at 1. With two included ordinary members the count
    // is 3, and 4 is returned, as the last line adds the special itself.
    int count = calculated && inclusion == In;
    for (Ref<CategoryLink> link : childrenOf.of(special->part)) {
        const Ref<Category> child = link->child;
        if (CategoryPrimary(child)) {
            // Reads what is already stored on the ordinary members, so their inclusion must be set
            // before that of the specials.
            count += child->flags.cubeInclusion == In || child->flags.cubeInclusion == InByLevel;
            continue;
        }
        const int below = SpecialSetCubeInclusion(child, viewIndex, optimize, force);
        if (below < 0) return below;
        count += below;
    }
    const bool keptByUse = CategoryRetention(special) == Inclusion::Suppress && !calculated;
    store(inclusion, keptByUse);
    // One kept only by use does not count itself: with two included members it returns 2, where
    // another one that is not calculated returns 3.
    return keptByUse ? count : count + 1;
}

}  // namespace engine
