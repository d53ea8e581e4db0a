// Cube groups: one cube for each category of a level.
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/services.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"

namespace engine {
namespace {

// The view comes from the scope of the group, so two groups can judge the same category
// differently. update gives a group its scope when it has none.
Ref<View> viewOf(Ref<CubeGroup> group, Ref<Dimension> dimension) {
    return SubsetView(group->scope, dimension);
}

// A category that may not be hidden from the view of the group: a file for its period can exist.
bool mustBeSeen(Ref<CubeGroup> group, Ref<Category> category) {
    const ViewStatus status = ViewCategoryStatus(viewOf(group, category->dimension), category);
    const auto inclusion = effectiveInclusion(category);
    // Comes before the tests of the view: a filtered category may be left out whatever its view
    // status is.
    if (inclusion == Inclusion::Filtered) return false;
    if (inclusion == Inclusion::Suppress && status == ViewStatus::Shown) return true;
    return status == ViewStatus::Hidden || status == ViewStatus::Suppressed || status == ViewStatus::Cloaked;
}

// The yes is kept in the group, so that verifying new settings and removing the members afterwards
// ask only once. A no is not kept, and the next attempt asks again.
Outcome agreeToDeletion(Ref<CubeGroup> group) {
    if (group->deletionAgreed) return MessageId::None;
    if (!userAgrees({MessageId::DeleteCubesOfGroup, group->name.view()}, group)) return MessageId::Cancelled;
    edit(group).deletionAgreed = true;
    return MessageId::None;
}

// Makes the member for one category, with the settings that members share with their group copied
// from it. The caller must have seen that cubesByCategory holds no cube for this category yet.
Outcome addMember(Ref<CubeGroup> group, Ref<Category> category) {
    const Ref<Cube> cube = CubeCreate(0, group);
    if (!cube) return session().error;
    CubeSettings settings;
    settings.name = cleanName(CategoryGetLabelOrCode(category));
    // The lookup is by group and name together. A second category labelled East in this group gets
    // a name made unique, while an East in another group does not count.
    if (cubesByName.find({group.number, findTag(settings.name).number}))
        settings.name = TagMakeUniqueName(settings.name);
    settings.measureName = CubyGetMeasureName(group);
    settings.alternateFileName = CubyGetAltFileName(group);
    settings.category = category;
    settings.compress = CubyCompress(group);
    settings.onServer = CubyServer(group);
    settings.useAlternateFileName = CubyUseAltFileName(group);
    settings.filtered = CubyFilteredNA(group);
    settings.cacheCrosstabs = CubyCacheCrossTabs(group);
    TRY(CubeOk(cube, settings));
    set(cube, DrillThrough, CubyDrillThrough(group));
    // The cube joins the indexes only now because they take their keys from the cube itself: its
    // category and name are stored by CubeOk.
    cubesOf.addLast(group, cube);
    cubesByCategory.add(cube);
    cubesByName.add(cube);
    return cubeServices().memberMade ? cubeServices().memberMade(cube) : MessageId::None;
}

// Erases the members whose category is gone or no longer qualifies for the level. Consent is
// sought at the first such member, so a group that loses nothing asks nothing, and a refusal comes
// before any cube is erased.
Outcome removeLostMembers(Ref<CubeGroup> group, Ref<Level> level) {
    for (Ref<Cube> cube : cubesOf.of(group)) {
        if (cube->category && qualifiesForCube(group, cube->category, level)) continue;
        TRY(agreeToDeletion(group));
        // Told before the erasing, while the cube can still be read.
        if (cubeServices().memberGone) cubeServices().memberGone(cube);
        eraseCube(cube);
    }
    // The consent holds for one pass. Left standing, it would let a later change delete members
    // without a question.
    if (group->deletionAgreed) edit(group).deletionAgreed = false;
    return MessageId::None;
}

// Existing members are left as they are; only categories without a cube are looked at. In a
// time-partitioned group, one that does not qualify but must be seen ends the pass with an error,
// where other groups just go without that member.
Outcome addMissingMembers(Ref<CubeGroup> group, Ref<Level> level) {
    for (Ref<Category> category : categoriesOf.of(level)) {
        if (cubesByCategory.find({group, category.number})) continue;
        if (qualifiesForCube(group, category, level)) {
            TRY(addMember(group, category));
        } else if (group->timePartitioned && mustBeSeen(group, category)) {
            session().incrementalWarning = IncrementalWarning::None;
            return Outcome(MessageId::CategoryDefinesChildCube, CategoryGetLabelOrCode(category), group->name.str(),
                           ViewGetName(viewOf(group, category->dimension)));
        }
    }
    return MessageId::None;
}

// ---- Rules

Outcome checkSubdimensions(const CubeGroupSettings& settings) {
    const Ref<Dimension> dimension = settings.mainDimension;
    // Any root besides the main one counts as a subdimension. Without a dimension the loop does
    // not run and the settings pass.
    bool hasOthers = false;
    for (Ref<Category> other; dimension && (other = DimensionNextRoot(dimension, other));)
        hasOthers = hasOthers || other != dimension->root;
    if (!hasOthers) return MessageId::None;
    if (settings.timePartitioned && LevelBelowSubDim(settings.groupLevel))
        return Outcome(MessageId::PartitionedBelowSubdimension, settings.name);
    // Summary and detail levels are tested here only for groups that are not time-partitioned,
    // since checkTime refuses them for the others.
    const bool limited = !settings.timePartitioned && (settings.summaryLevel || settings.detailLevel);
    return limited ? MessageId::NoDetailLevelWithSubdimensions : MessageId::None;
}

// Which path is the primary one is only touched for a new level: it can have been changed since.
bool needsPrimaryPath(Ref<CubeGroup> group, Ref<Level> level) {
    return level != group->groupLevel && !LevelInPrimaryDrill(level);
}

// Only asks; the path is switched in update, once the settings are stored. The group level must
// not be null here, which verify makes sure of first.
Outcome checkPath(Ref<CubeGroup> group, const CubeGroupSettings& settings) {
    if (!needsPrimaryPath(group, settings.groupLevel)) return MessageId::None;
    const Message question(MessageId::MakeAlternatePathPrimary, LevelGetName(settings.groupLevel), settings.name,
                           DimensionGetName(settings.groupLevel->dimension));
    if (userAgrees(question, group)) return MessageId::None;
    session().backOut = true;
    return MessageId::Cancelled;
}

// The level must lie in a time dimension and neither a summary nor a detail level may be set. A
// month level with a detail level therefore fails with the same message as a level of a product
// dimension.
Outcome checkTime(const CubeGroupSettings& settings) {
    if (!settings.timePartitioned) return MessageId::None;
    TRY(ApplicationCanHaveVirtualCube());
    const bool whole = settings.groupLevel->dimension->time && !settings.summaryLevel && !settings.detailLevel;
    return whole ? MessageId::None : MessageId::PartitionedNeedsTimeDimension;
}

// Checks the settings and also completes them: the consent to a platform change, the main
// dimension and the result file name are written back for update to use.
Outcome verify(Ref<CubeGroup> group, CubeGroupSettings& settings) {
    // A group that had no level yet skips this. Otherwise consent to losing the members is sought
    // now, while the group still has its old level; the members themselves stay until
    // BorgUpdateCubes.
    if (group->groupLevel && settings.groupLevel != group->groupLevel)
        TRY(RemoveBorgCubesOrNot(group, settings.groupLevel));
    // Cleared first so that a yes from an earlier run does not count for this one.
    settings.serverChangeAgreed = false;
    if (settings.onServer != group->onServer) {
        if (!userAgrees({MessageId::GroupPlatformChanged, group->name.str()}, group)) return MessageId::Cancelled;
        settings.serverChangeAgreed = true;
    }
    // Only a notice: the choice of automatic partitioning stands and verifying goes on.
    if (settings.optimize == Optimize::AutoPartition && !modelPartitions.empty(root()))
        Message_PutMessage(MessageId::ManualPartitioningKept, group);
    TRY(CubyVerify(group, settings));
    if (!settings.groupLevel) return MessageId::GroupLevelNeeded;
    // Must come before checkSubdimensions, which lets settings without a main dimension pass.
    if (!settings.mainDimension) settings.mainDimension = settings.groupLevel->dimension;
    TRY(checkSubdimensions(settings));
    TRY(checkPath(group, settings));
    TRY(checkTime(settings));
    // Only a time-partitioned group gets a result file of its own. The name of any other group
    // leads to a directory for its members.
    settings.resultFileName.clear();
    if (!settings.timePartitioned) return MessageId::None;
    return ConstructResultFileName(settings.resultFileName, group,
                                   {.specifiedName = settings.specifiedFileName,
                                    .cubeName = cleanName(settings.name),
                                    .group = {},
                                    .groupFileName = {},
                                    .onServer = settings.onServer});
}

// The files of the members lie below that of their group.
Outcome renameMemberFiles(Ref<CubeGroup> group) {
    // Stops at the first name that is refused; the members before it have their new names by then.
    for (Ref<Cube> member : cubesOf.of(group)) {
        std::string name;
        const ResultFileName parts{.specifiedName = CubyGetSpecifiedFileName(member),
                                   .cubeName = CubyGetName(member),
                                   .group = group,
                                   .groupFileName = {},
                                   .onServer = group->onServer};
        // The name that a member already holds does not count as taken by another. A member stored
        // as East1 thus stays East1 while some other cube holds East, instead of moving on to
        // East2.
        TRY(ConstructResultFileName(name, member, parts));
        TRY(setResultFile(member, name));
    }
    return MessageId::None;
}

// Stores the settings. It does not call verify, so the group level and its dimension are tested
// here again before anything is written.
Outcome update(Ref<CubeGroup> group, const CubeGroupSettings& given) {
    CubeGroupSettings settings = given;
    // Without consent the platform stays: a group on the client given onServer = true, but no
    // serverChangeAgreed, is stored as on the client.
    if (!settings.serverChangeAgreed) settings.onServer = group->onServer;
    if (settings.timePartitioned) settings.incrementalUpdate = false;
    const Ref<Level> level = settings.groupLevel;
    if (!level) return MessageId::GroupLevelNeeded;
    const Ref<Dimension> dimension = settings.mainDimension ? settings.mainDimension : level->dimension;
    // The main dimension that the group had before is accepted even when the new level lies
    // elsewhere, because the dimension of the level is what gets stored below.
    if (dimension != group->mainDimension && dimension != level->dimension)
        return Outcome(MessageId::LevelNotInDimension, DimensionGetName(dimension), LevelGetName(level));
    if (!settings.timePartitioned) settings.resultFileName.clear();
    TRY(CubyUpdate(group, settings));
    // Has to run before groupLevel is changed below: needsPrimaryPath compares the two levels, and
    // once they are equal the path would not be switched.
    if (needsPrimaryPath(group, level)) {
        const Outcome error = DrillSetPrimary(LevelDrill(level));
        // A cancelled switch of the path does not stop the update; the new level is stored all the
        // same.
        if (error != MessageId::None && error != MessageId::Cancelled) return error;
    }
    if (settings.timePartitioned) session().incrementalWarning = IncrementalWarning::None;
    change(group, &CubeGroup::timePartitioned, settings.timePartitioned);
    change(group, &CubeGroup::groupLevel, level);
    change(group, &CubeGroup::mainDimension, level->dimension);
    change(group, &CubeGroup::summaryLevel, settings.summaryLevel);
    change(group, &CubeGroup::detailLevel, settings.detailLevel);
    // Made once; later updates keep the same scope.
    if (!group->scope) {
        const Ref<Subset> scope = makeSubset(group);
        edit(group).scope = scope;
    }
    ApplicationUpdateIncrementalState();
    // Comes last because the names of the members are built from the name, file name and platform
    // of the group, which must be stored by now.
    return renameMemberFiles(group);
}

}  // namespace

// ---- Lists

Ref<CubeGroup> BorgCreate(ObjectId id) {
    const Ref<CubeGroup> group = createObject<CubeGroup>(ObjectType::CubeDefinition, id);
    // backOut is set as well, since a null result alone carries no error to the caller.
    if (!group) {
        session().backOut = true;
        return {};
    }
    CubeGroup& fields = edit(group);
    fields.kind = CubeKind::Group;
    fields.makeCube = MakeCube::On;
    fields.optimize = Optimize::Categories;
    TagUpdate(fields.container, language::LoadStringT(MessageId::DefaultContainer));
    // The count includes groups. It rises here, although the group enters the list of the model
    // only through BorgListLink.
    ++edit(root()).cubeCount;
    noteChanged(group);
    return group;
}
// The second half of making a group: until this is called it is neither in modelCubes nor found by
// name.
void BorgListLink(Ref<CubeGroup> group, unsigned position) {
    addAt(modelCubes, root(), group, position);
    cubesByName.add(group);
    repaint({VisualKind::CubeList});
}
// Single cubes and groups share one list, and the single ones are passed over. With Sales, the
// group Regions, Costs and the group Months in it, null gives Regions, Regions gives Months and
// Months gives null.
Ref<CubeGroup> BorgNextBorg(Ref<CubeGroup> previous) {
    for (Ref<CubeDefinition> cube = previous; (cube = CubyNextCuby(cube));)
        if (const Ref<CubeGroup> group = as<CubeGroup>(cube)) return group;
    return {};
}

Outcome BorgDelete(Ref<CubeGroup> group) {
    return allOrNothing([=] {
        // Asked before the first member goes, so a refusal leaves the group whole. A group without
        // a name or without members is deleted without a question.
        if (group->name && !cubesOf.empty(group)) {
            if (!userAgrees({MessageId::DeleteCubesWithin, group->name.str()}, group)) return MessageId::Cancelled;
        }
        while (const Ref<Cube> member = cubesOf.first(group)) eraseCube(member);
        // The members must be gone first, as they refer to the group.
        releaseCube(group);
        return MessageId::None;
    });
}

// ---- Settings

CubeGroupSettings cubeGroupSettings(Ref<CubeGroup> group) {
    CubeGroupSettings settings;
    fillCubySettings(settings, group);
    settings.timePartitioned = BorgVirtualCube(group);
    settings.mainDimension = BorgMainDim(group);
    settings.groupLevel = BorgGroupLevel(group);
    settings.summaryLevel = BorgSummaryLevel(group);
    settings.detailLevel = BorgDetailLevel(group);
    return settings;
}
// The settings come back changed and must be passed on to BorgUpdate in that state. With a fresh
// copy the agreed change of platform would be dropped.
Outcome BorgVerify(Ref<CubeGroup> group, CubeGroupSettings& settings) {
    return guarded([&] { return verify(group, settings); });
}
Outcome BorgUpdate(Ref<CubeGroup> group, const CubeGroupSettings& settings) {
    return storeSettings([&] { return update(group, settings); });
}
// Takes a copy, so what verifying fills in stays out of the settings of the caller.
Outcome BorgOk(Ref<CubeGroup> group, CubeGroupSettings settings) {
    const Outcome error = BorgVerify(group, settings);
    return error == MessageId::None ? BorgUpdate(group, settings) : error;
}

bool BorgVirtualCube(Ref<CubeGroup> group) {
    return fieldOf(group, &CubeGroup::timePartitioned);
}
// Serves groups and single cubes alike; each kind keeps the dimension in a field of its own.
Ref<Dimension> BorgMainDim(Ref<CubeDefinition> cube) {
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    return group ? group->mainDimension : fieldOf(as<Cube>(cube), &Cube::mainDimension);
}
Ref<Level> BorgGroupLevel(Ref<CubeGroup> group) {
    return fieldOf(group, &CubeGroup::groupLevel);
}
Ref<Level> BorgSummaryLevel(Ref<CubeGroup> group) {
    return fieldOf(group, &CubeGroup::summaryLevel);
}
Ref<Level> BorgDetailLevel(Ref<CubeGroup> group) {
    return fieldOf(group, &CubeGroup::detailLevel);
}
// This setting, the estimated rows, the partition levels and multi-processing are marked Asked:
// inForce reads them from the group for its members. A change to the group therefore needs no
// writing into the members.
std::uint32_t BorgDesiredPartitionSize(Ref<CubeGroup> group) {
    return own(group, PartitionSize);
}
std::uint32_t BorgEstimatedRows(Ref<CubeGroup> group) {
    return own(group, EstimatedRows);
}
std::uint32_t BorgMaxNumPartLevels(Ref<CubeGroup> group) {
    return own(group, PartitionLevels);
}
bool BorgMultiProcess(Ref<CubeGroup> group) {
    return own(group, MultiProcess);
}
bool BorgCanAutoPartition(Ref<CubeGroup>) {
    return true;
}
bool BorgDrillThrough(Ref<CubeGroup> group) {
    return own(group, DrillThrough);
}
// The setting is marked Pushed, so set also writes it into every present member, over any value of
// its own. Members made later copy it in addMember.
void BorgSetDrillThrough(Ref<CubeGroup> group, bool on) {
    set(group, DrillThrough, on);
}

// ---- Members

Ref<Cube> BorgNextCube(Ref<CubeGroup> group, Ref<Cube> previous) {
    return nextIn(cubesOf, group, previous);
}
// Counts from zero. A cube that is not in the group gives the number of members: with three
// members the last gives 2 and a stranger gives 3.
std::size_t BorgCubeIndex(Ref<CubeGroup> group, Ref<Cube> cube) {
    std::size_t index = 0;
    for (Ref<Cube> member : cubesOf.of(group)) {
        if (member == cube) break;
        ++index;
    }
    return index;
}
Outcome BorgMoveCube(Ref<CubeGroup> group, Ref<Cube> cube, unsigned position) {
    moveTo(cubesOf, group, cube, position);
    repaint({VisualKind::CubeList});
    ObjectNoteUpdate(cube, UpdateAction::CubeGroupCubeList);
    return MessageId::None;
}

// Decides which categories get a member. The level can be given because verify asks about a new
// one before it is stored in the group; null means the stored one.
bool qualifiesForCube(Ref<CubeGroup> group, Ref<Category> category, Ref<Level> level) {
    if (category->level != (level ? level : group->groupLevel)) return false;
    const ViewStatus status = ViewCategoryStatus(viewOf(group, category->dimension), category);
    const bool seen = status == ViewStatus::Shown || status == ViewStatus::Apex || status == ViewStatus::Summarized;
    // Being seen is not enough: clipped and calculated categories fail, and a suppressed one
    // passes only as a key orphanage.
    return seen && !CategoryClipped(category) && (!CategorySuppressed(category) || CategoryIsKeyOrphanage(category)) &&
           !CategoryIsCalculated(category);
}

// Removes nothing; it only obtains the consent that removeLostMembers needs later. The first
// member stands for all, since the members come from one level. Without a new level, any member
// leads to the question.
Outcome RemoveBorgCubesOrNot(Ref<CubeGroup> group, Ref<Level> level) {
    const Ref<Cube> first = cubesOf.first(group);
    const bool stay = !first || (level && first->category && qualifiesForCube(group, first->category, level));
    return stay ? MessageId::None : agreeToDeletion(group);
}

// Brings the members in line with the categories of the level, removing and adding inside one
// allOrNothing. Without a level nothing is touched.
Outcome BorgUpdateCubes(Ref<CubeGroup> group, Ref<Level> level) {
    if (!level) return MessageId::None;
    const Outcome error = allOrNothing([=] {
        const Outcome error = removeLostMembers(group, level);
        return error == MessageId::None ? addMissingMembers(group, level) : error;
    });
    // A refusal by the user is no failure here, so it does not set backOut. ApplicationUpdateBorgs
    // is stricter and sets it for a refusal too.
    if (error != MessageId::None && error != MessageId::Cancelled) session().backOut = true;
    return error;
}
// The first group that fails ends the run, and the groups after it are not updated.
Outcome ApplicationUpdateBorgs() {
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
        if (const Outcome error = BorgUpdateCubes(group, group->groupLevel); error != MessageId::None) {
            session().backOut = true;
            return error;
        }
    return MessageId::None;
}

// Each member sets the bit of its status, and the worst of the four statuses listed below wins:
// Ok, Warnings and Ok give Warnings. Without any of the four the status of the last member is
// returned, and New when there are no members.
CubeStatus BorgVirtualCubeGetStatus(Ref<CubeGroup> group) {
    CubeStatus status = CubeStatus::New;
    std::uint32_t seen = 0;
    for (Ref<Cube> member; (member = BorgNextCube(group, member));) {
        status = member->status;
        seen |= 1u << static_cast<unsigned>(status);
    }
    // The order is the ranking. Statuses outside this list do not outweigh it, so one Missing
    // member beside an Ok one still gives Ok.
    for (const CubeStatus worse : {CubeStatus::Failed, CubeStatus::Invalid, CubeStatus::Warnings, CubeStatus::Ok})
        if (seen >> static_cast<unsigned>(worse) & 1) return worse;
    return status;
}

// Only raises the lock: a member at 0 or 1 goes to 2, and a higher value stays. Groups that are
// not time-partitioned are left alone.
void markOutOfStep(Ref<CubeGroup> group) {
    constexpr std::uint8_t Locked = 2;
    if (!BorgVirtualCube(group)) return;
    for (Ref<Cube> member : cubesOf.of(group))
        if (member->updateLock < Locked) change(member, &Cube::updateLock, Locked);
}

// ---- The main dimension

Outcome BorgCheckView(Ref<CubeGroup> group) {
    // Looks at the view of the group itself; BorgCheckUserView does the same for the views of its
    // user classes.
    if (ViewType(viewOf(group, group->mainDimension)) != ViewKind::OmitDimension) return MessageId::None;
    session().backOut = true;
    return fail(MessageId::MainDimensionNeeded);
}

// With null every group is checked, otherwise just the given one. Only time-partitioned groups
// count.
Outcome BorgCheckUserView(Ref<CubeGroup> group) {
    for (Ref<CubeGroup> each; (each = BorgNextBorg(each));) {
        if ((group && each != group) || !each->timePartitioned) continue;
        for (Ref<UserReference> reference; (reference = CubyNextUserRef(each, reference));) {
            const Ref<UserClass> user = reference->user;
            if (ViewType(SubsetView(user->scope, each->mainDimension)) != ViewKind::OmitDimension) continue;
            session().backOut = true;
            return fail(MessageId::MainDimensionOmittedByUser, each->name.str(), user->name.str());
        }
    }
    return MessageId::None;
}

// Asked for a single user class and dimension, where BorgCheckUserView goes through the references
// that exist. It reports the error without setting backOut.
Outcome BorgCheckUserViewOmit(Ref<Dimension> dimension, Ref<UserClass> user) {
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));) {
        if (!group->timePartitioned || group->mainDimension != dimension) continue;
        // A reference to a class further up blocks the omission as well, so the whole chain of
        // parents is searched.
        for (Ref<UserClass> above = user; above; above = above->parent)
            if (CubyFindUserRefByUser(group, above)) return fail(MessageId::CannotOmitMainDimension, group->name.str());
    }
    return MessageId::None;
}

// A level counts as used whether it is the group level, the summary level or the detail level. The
// message names the first group found.
Outcome checkLevelOfGroups(Ref<Level> level) {
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
        if (group->groupLevel == level || group->summaryLevel == level || group->detailLevel == level)
            return fail(MessageId::LevelUsedByCube, LevelGetName(level), group->name.str());
    return MessageId::None;
}

// ---- Reports

Ref<Report> BorgAddReport(Ref<CubeGroup> group, std::string_view name, std::string_view description) {
    return ObjectAddReport(group, name, description);
}
void BorgRemoveReport(Ref<CubeGroup>, Ref<Report> report) {
    ObjectRemoveReport(report);
}
Ref<Report> BorgNextReport(Ref<CubeGroup> group, Ref<Report> previous) {
    return ObjectNextReport(group, previous);
}
Ref<Report> BorgFindReportByName(Ref<CubeGroup> group, std::string_view name) {
    return ObjectFindReportByName(group, name);
}
std::string BorgReportGetReportName(Ref<Report> report) {
    return ObjectReportGetReportName(report);
}
std::string BorgReportGetDescription(Ref<Report> report) {
    return ObjectReportGetDescription(report);
}

}  // namespace engine
