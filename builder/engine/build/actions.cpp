/*
 * Runs builds, populations and housekeeping, either bare or wrapped in checkpoints. The wrapped
 * way leads through withCheckpoints and leavesNothing, which decide from the error and the
 * recorded changes whether the action stays a step for undo. A build checks the model, lets a
 * Build object make the cubes, saves the model, reports and then compresses what stands on the
 * build list. That list is freed with the Build object, so compression has to happen while the
 * object lives.
 */
#include "builder/engine/build/actions.h"

#include <algorithm>
#include <filesystem>

#include "builder/engine/build/build.h"
#include "builder/engine/build/buildlist.h"
#include "builder/engine/build/buildserver.h"
#include "builder/engine/build/cubewriter.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/changenotice.h"
#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/packages.h"
#include "builder/engine/sources/sourcelists.h"
#include "platform/result.h"

namespace engine {
namespace {

// Cleared only once the checks of ActBuildCubes have passed: a build that is refused before leaves
// the report of the one before it.
BuildReport last;

// Whether nothing has changed but the note that an action runs.
bool isUntouched(const Savepoint& since) {
    bool isTouched = false;
    const bool isKnown = since.changes([&isTouched](const recordstore::ChangedRecord& record) {
        // Each record overwrites the flag, so the walk has to end at the first one that isn't a
        // PendingProcess; the returned false asks for that.
        isTouched = !record.is<PendingProcess>();
        return !isTouched;
    });
    // When changes() returns false the answer is no as well, so in doubt the action stays a step.
    return isKnown && !isTouched;
}

// Leads the model and undo back to before the last checkpoint. The host may have a way of its own, which is a step.
bool backOutOf(Outcome& error) {
    if (host().backOut) return host().backOut(), false;
    if (backOutFailed() == MessageId::None) return true;
    // Replaces the action's own error: that the model couldn't be led back matters more to the
    // caller.
    error = fail(MessageId::CheckpointCorrupted);
    return false;
}

// False when the model has changed: then the action is a step for undo, whether it failed or not.
bool leavesNothing(const std::function<Outcome()>& action, Outcome& error) {
    const ChangeNotice notice;
    bool isNothing = false;
    {
        // The savepoint lives in this block only, so it is settled before any checkpoint is
        // forgotten or backed out of below.
        Savepoint before;
        error = guarded(action);
        // Needs an error: an action that succeeds is a step even if it changed nothing.
        isNothing = error != MessageId::None && isUntouched(before);
        if (!isNothing) before.keep();
    }
    // Reads the request and clears it in one go, so that it can't reach a later action. After a
    // success it is dropped without effect.
    const bool backsOut = std::exchange(session().backOut, false) && error != MessageId::None;
    // This is the checkpoint from before the action; withCheckpoints forgets the one from
    // afterwards by the returned true.
    if (isNothing) ForgetCheckpoint();
    return isNothing || (backsOut && backOutOf(error));
}

// Runs an action of a host. The model is saved before and afterwards; an action that failed after it had changed the
// model leaves it as it was, and is no step for undo.
Outcome withCheckpoints(std::string_view event, const std::function<Outcome()>& action, JobEnd end = JobEnd::Built) {
    // An event that is already pending keeps its place; this one is set only when there is none.
    if (!ActCheckPendingProcess()) ActSetCurrentEvent(event);
    if (Checkpoint() != MessageId::None) return fail(MessageId::CannotWriteTemporaryModel);
    // A request left over from earlier work must not back out this action.
    session().backOut = false;
    Outcome error;
    const bool isNoStep = leavesNothing(action, error);
    end == JobEnd::Saved ? endPendingProcess() : ActCleanPendingProcess();
    // The checkpoint is taken whether the action failed or not, but its failure is told only when
    // the action brought no error of its own.
    if (Checkpoint() != MessageId::None && error == MessageId::None) error = fail(MessageId::CannotWriteTemporaryModel);
    if (isNoStep) ForgetCheckpoint();
    return error;
}

Outcome checkModel() {
    // One count runs through both checks; when the sources fail, the structure isn't looked at.
    CheckCount count;
    TRY(CheckModelSources(CheckMode::Build, count));
    return CheckModelStructure(CheckMode::Build, count);
}

void reportOutcome(const Build& build) {
    // The usual walk over a kind of object: the null reference asks for the first one, and a null
    // result ends the loop.
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (const Outcome leftOut = LevelLeftOut(query); leftOut != MessageId::None) Message_PutMessage(leftOut);
    // Only chooses the wording. The counts are told with or without a log.
    const bool logged = GetBatchLogFilePtr() != nullptr;
    if (build.conversionErrors() != 0) {
        for (const std::string& line : build.oddValues()) AddServiceMessage(line);
        Message_PutMessage({logged ? MessageId::InputConversionErrors : MessageId::InputConversionErrorsEnableLog,
                            build.conversionErrors(), GetBatchLogFileName()});
    }
    if (build.incompleteCubes() == 0) return;
    Message_PutMessage({logged ? MessageId::CubesNotCompletedSeeLog : MessageId::CubesNotCompletedEnableLog,
                        build.incompleteCubes(), GetBatchLogFileName()});
}

Outcome compressBuilt() {
    // Every round takes the first cube off the list, also one that is skipped, or the loop
    // wouldn't end. The path is fetched before that, since it belongs to the list's entry.
    while (const Ref<CubeDefinition> cube = BuildListFirst()) {
        const std::string path = BuildListGetPath(cube);
        const bool written = isWritten(cube);
        BuildListRemove(cube);
        if (!written) continue;
        const Outcome error = ActCompressCube(cube, path);
        // With the optimizer switched on the cube just stays unpacked, and the next one has its
        // turn. Any other error ends the loop; what is still listed then goes with the Build
        // object.
        if (error != MessageId::None && error != MessageId::NoCompressionWithOptimizer) return error;
    }
    return MessageId::None;
}

// The last build of a cube that is updated with new rows: what it used must stay.
std::uint16_t lastIncrementalBuild() {
    std::uint32_t stamp = 0;
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));)
        if (CubeGetIncrUpdate(cube)) stamp = std::max(stamp, CubeCreationStamp(cube));
    if (stamp == 0) return 0;
    const std::time_t time = stamp;
    std::tm day{};
    // The day is taken in local time: one hour ahead of UTC, a stamp of 23:30 UTC counts for the
    // next day.
    localtime_r(&time, &day);
    return dayNumber(day);
}

Outcome cleanBelow(Ref<Category> parent, std::uint16_t threshold) {
    // A copy of the links, because the deletions below change the list that they come from.
    std::vector<Ref<Category>> children;
    if (parent->part)
        for (Ref<CategoryLink> link : childrenOf.of(parent->part)) children.push_back(link->child);
    for (const Ref<Category> category : children) {
        // A deletion in an earlier round may have removed this category too, so its number is
        // checked before anything is read from it.
        if (!isA<Category>(category.number)) continue;
        // Goes down first, so that a category is judged after everything below it.
        TRY(cleanBelow(category, threshold));
        // Drill and root categories stay whatever their last use; only what lies below them is
        // cleaned.
        if (category->kind == CategoryKind::Drill || category->kind == CategoryKind::Root) continue;
        // The threshold itself still counts as used: with 100, a last use of 99 goes on to the
        // deletion and 100 stays.
        if (category->lastUse >= threshold) continue;
        TRY(CategoryDelete(category));
    }
    return MessageId::None;
}

// Until one fails.
Outcome forEachCube(Outcome (*action)(Ref<Cube>)) {
    if (!session().application) return MessageId::None;
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) TRY(action(cube));
    return MessageId::None;
}

Outcome readPartitions(QmdsConnection cube, std::vector<CubePartition>& partitions) {
    QmdsCubeInfo info{};
    if (qmdsGetInfo(cube, &info) != 0) return MessageId::DataServerFailed;
    for (std::uint16_t number = 0; number < info.partitions; ++number) {
        // Added before it is filled, so a failing call leaves an unfinished entry behind.
        // cubePartitions clears the list in that case.
        CubePartition& partition = partitions.emplace_back();
        if (qmdsGetPartitionInfo(cube, number, &partition.level, &partition.head, &partition.rows) != 0)
            return MessageId::DataServerFailed;
    }
    return MessageId::None;
}

}  // namespace

Outcome ILActBuildCubes(Ref<CubeDefinition> cube, JobEnd end) {
    const auto build = [cube] {
        // Passwords are loaded inside the wrapped action: a refusal that changed nothing then
        // leaves no checkpoint behind, like any other failure.
        const Outcome refused = LoadPasswordsForCreate();
        return refused == MessageId::None ? ActBuildCubes(GetDataWorkDefaultPath(), BuildPlace::Here, cube) : refused;
    };
    return withCheckpoints("CREATEFILES", build, end);
}
Outcome ILActPopulateAll() {
    return withCheckpoints("POPULATEMODEL", [] {
        const Outcome refused = LoadQueryPasswords();
        return refused == MessageId::None ? ActPopulateAll() : refused;
    });
}
Outcome ILActPopulateFromQuery(Ref<Query> query) {
    if (!query) return MessageId::None;
    // withCheckpoints sets its event only when no process is pending, hence the cleaning before
    // it.
    ActCleanPendingProcess();
    return withCheckpoints("POPULATEFROMQUERIES", [query] {
        const Outcome refused = LoadQueryPasswords(query);
        return refused == MessageId::None ? ActPopulateFromQuery(query) : refused;
    });
}

Outcome ActBuildCubes(std::string_view workPath, BuildPlace place, Ref<CubeDefinition> cube) {
    if (place == BuildPlace::BuildServer) return noBuildServer();
    // Comes before the check, so that checkModel sees the refreshed queries.
    TRY(refreshPackageQueries());
    AnimateSetGauge(2, false);
    // Kept rather than returned at once, because the redraw has to follow a failed check as well.
    const Outcome refused = checkModel();
    AnimateRedraw();
    if (refused != MessageId::None) return refused;
    logLine(MessageId::LogCubeUpdateStart);
    const StepTimer timer;
    last = {};
    setPendingWorkPath(workPath);
    Build build;
    Outcome error = build.makeCubes(cube);
    // Saves the model with what the build changed in it before the reports and the compression,
    // which may still fail.
    if (error == MessageId::None && Checkpoint() != MessageId::None) error = fail(MessageId::CannotWriteTemporaryModel);
    if (error == MessageId::None) {
        reportOutcome(build);
        // A single incomplete cube keeps all the others from being compressed too.
        if (build.incompleteCubes() == 0) error = compressBuilt();
    }
    // Filled in after failures as well, so lastBuild tells how far a failed build came.
    last = {build.incompleteCubes(), build.conversionErrors(), timer.seconds()};
    logLine(MessageId::LogCubeUpdateEnd);
    timer.log(MessageId::TimingTotal);
    return error;
}

Outcome ActPopulateAll() {
    return Build().populate({});
}
Outcome ActPopulateFromQuery(Ref<Query> query) {
    return Build().populate(query);
}

Outcome UpdateSingleCube(Ref<CubeDefinition> cube, const MetadataParts& parts, bool onlyMetadata) {
    const Ref<Cube> member = as<Cube>(cube);
    // Refused before any checkpoint is taken, so undo isn't touched.
    if (member && member->group) return fail(MessageId::CannotUpdateChildCubeAlone);
    return withCheckpoints("UPDATECUBE", [&] {
        Build build;
        Outcome error = MessageId::None;
        // Sources are read only when the structure is to be written and the caller didn't ask for
        // metadata alone.
        if (!onlyMetadata && parts.structure) error = build.populate({});
        PGrssStepName(MessageId::UpdatingDimvaults);
        if (error == MessageId::None) error = build.update(cube, parts);
        PGrssStepName(MessageId::CompressingDimvaults);
        // Evaluated before `build` is destroyed, whose destructor frees the list that
        // compressBuilt works through.
        return error == MessageId::None ? compressBuilt() : error;
    });
}

Outcome ActHouseClean(Ref<Dimension> dimension, std::uint32_t date) {
    constexpr std::uint32_t FirstYear = 1990;
    // Takes the date apart by its digits: 20240315 gives year 2024, month 3 and day 15. The month
    // is tested before daysInMonth is asked, which so never sees a month like 13.
    const unsigned month = date / 100 % 100;
    if (date / 10000 < FirstYear || month < 1 || month > 12 || date % 100 < 1 || date % 100 > calc::daysInMonth(date))
        return fail(MessageId::DateInvalid);
    if (!dimension) return MessageId::None;
    const std::uint16_t threshold = std::max(dayNumber(date), lastIncrementalBuild());
    const CategoryDeletions together;
    TRY(cleanBelow(DimensionRoot(dimension), threshold));
    return DimensionRemoveCalcDefAll(dimension);
}

Outcome ActCompressCube(Ref<CubeDefinition> cube, std::string_view path, Compression compression) {
    const Ref<Cube> single = as<Cube>(cube);
    // Asked before the optimizer is looked at: a cube that wants no compression succeeds here,
    // whatever the preferences say.
    if (compression == Compression::AsCubeSays && !(single ? CubeCompress(single) : CubyCompress(cube)))
        return MessageId::None;
    if (GetPrefEnablePCOptimizer() != 0) return fail(MessageId::NoCompressionWithOptimizer);
    const std::string file = path.empty() ? CubeGetOutputName(cube) : std::string(path);
    return qmdsPackMDC(file.c_str()) == 0 ? MessageId::None : dataServerFailure(0, file);
}

Outcome ActMDCCheck() {
    return forEachCube(checkCubeFile);
}
Outcome ActMDCClean() {
    return forEachCube(cleanCubeFile);
}
Outcome ActMDCAdopt(Ref<CubeDefinition> cube) {
    return cube ? adoptCubeFile(cube) : MessageId::None;
}

Outcome cubePartitions(Ref<CubeDefinition> cube, std::vector<CubePartition>& partitions) {
    partitions.clear();
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    const CubeStatus status = group ? BorgVirtualCubeGetStatus(group) : CubyStatus(cube);
    // Success with an empty list: there is no file of its own to look into.
    if (status == CubeStatus::New || (group && !BorgVirtualCube(group))) return MessageId::None;
    const std::string path = CubeGetOutputName(cube);
    if (!std::filesystem::exists(path)) return fail(MessageId::NoPartitionStatus);
    // Declared before the connection and alive until the function returns, so it outlasts
    // qmdsClose.
    const UnpackedCube unpacked(path);
    // Cleared so that an error found after a failed open is known to come from it. If none was
    // set, a general data server failure is told instead.
    session().error = MessageId::None;
    const QmdsConnection open = OpenQmds(cube, path);
    if (open == 0) return session().error == MessageId::None ? dataServerFailure(0, path) : session().error;
    Outcome error = readPartitions(open, partitions);
    if (error != MessageId::None) {
        partitions.clear();
        // Needs the connection for its details, so it has to come before qmdsClose.
        error = dataServerFailure(open, path);
    }
    qmdsClose(open);
    return error;
}

Outcome ReportCubePartitionStatus(std::string_view cubeName) {
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) {
        // A cube of the right name but without a file is passed over; if no other fits, the result
        // is NoPartitionStatus.
        if (CubyGetName(cube) != cubeName || !std::filesystem::exists(CubeGetOutputName(cube))) continue;
        std::vector<CubePartition> partitions;
        TRY(cubePartitions(cube, partitions));
        std::size_t number = 0;
        for (const CubePartition& partition : partitions) {
            const Ref<Category> head = as<Category>(UniqueObject(partition.head));
            // Gives lines such as "Sales: 0, 2, Europe, 500": partition number from 0, level, head
            // category and rows.
            BatchLogFile_LogMessage(CubyGetName(cube) + ": " + std::to_string(number++) + ", " +
                                        std::to_string(partition.level) + ", " + CategoryGetLabelOrCode(head) + ", " +
                                        std::to_string(partition.rows),
                                    0, cube);
        }
        return MessageId::None;
    }
    return fail(MessageId::NoPartitionStatus);
}

const BuildReport& lastBuild() {
    return last;
}

}  // namespace engine
