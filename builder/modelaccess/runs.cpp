/*
 * Carries out the engine's long runs, such as generating categories, building and updating cubes,
 * designing a model and loading currency rates, along with checks and housekeeping. A run is first
 * allowed by mayRun() or mayChange(), then goes through perform(), which limits the rows, shows
 * the progress and tells the host. Actions that don't save the model themselves are wrapped in
 * withReturn(), which sets a checkpoint to go back to. Smaller jobs use operate() or call the
 * engine once it is free. Failures reach the caller as exceptions.
 */
#include "builder/modelaccess/runs.h"

#include <algorithm>

#include "builder/engine/build/actions.h"
#include "builder/engine/build/currencypopulation.h"
#include "builder/engine/build/metadatawriter.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/autodesign.h"
#include "builder/engine/sources/datasource.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/textsigns.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace modelaccess {
namespace {

using engine::Ref;

// A limit on rows never outlives its run: the next build would silently lack the others.
class TrialRows {
  public:
    explicit TrialRows(std::uint32_t rows) {
        // 0 means all rows, so no limit is set.
        if (rows != 0) engine::SetTestBuildRecNumber(rows);
    }
    // Done without a condition, so even a run without a limit clears one that was left over.
    ~TrialRows() { engine::UnSetTestBuildRecNumber(); }
    TrialRows(const TrialRows&) = delete;
    TrialRows& operator=(const TrialRows&) = delete;
};

// Closes the box on every way out, also when the action throws.
class ProgressBox {
  public:
    ProgressBox() { engine::ProgressBoxOpen(); }
    ~ProgressBox() { engine::ProgressBoxClose(); }
    ProgressBox(const ProgressBox&) = delete;
    ProgressBox& operator=(const ProgressBox&) = delete;
};

void mayRun(const LwModel& model) {
    Record::of(model);
    requireFree();
    // No run starts within an open savepoint. loadCurrencyRates() has a way of its own for that
    // case and calls perform() directly.
    if (!access().savepoints.empty()) raise(MessageId::OperationNotAllowed);
}
// A run from rows to cubes restarts a job that a killed program left; all others end its chance.
void mayChange(const LwModel& model) {
    mayRun(model);
    // Comes last, so the engine is asked only when a run is possible at all.
    if (!engine::CanChangeModel()) raise(MessageId::SilentCancel);
}

// Tells the host how far it is, and in the end that everything may have changed.
void perform(std::uint32_t rows, const std::function<Outcome()>& action) {
    // Declared first and so destroyed last, even when check() throws at the end.
    const ChangeGuard toldAtTheEnd;
    // Counted before and after the action: what was read while it ran then has an outdated count,
    // just like what was read before it.
    ++access().changes;
    // A stop asked for in an earlier run must not end this one.
    access().proceed = Proceed::GoOn;
    access().windowsClosed = false;
    Outcome error = MessageId::None;
    {
        // Limit and box live in this inner block, so both are gone before the host is told
        // anything.
        const TrialRows limit(rows);
        const ProgressBox box;
        error = action();
    }
    ++access().changes;
    // withReturn() has read this flag by now; it must not reach into the next run.
    engine::session().backOut = false;
    // Set after failures too, since a stopped run may have kept part of its work.
    engine::session().modified = true;
    tellEverything();
    // The exchange clears the flag, so the windows are restored once for each run that closed
    // them.
    if (std::exchange(access().windowsClosed, false)) {
        const HostCall call;
        access().host->restoreWindows();
    }
    // Throws only now, when the host already knows the new state.
    check(error);
}

// For actions that save the model before and after, and go back to what they saved.
void run(const LwModel& model, std::uint32_t rows, const std::function<Outcome()>& action) {
    mayRun(model);
    perform(rows, action);
}

// For those that don't. Whoever stops one may keep what it did so far.
Outcome withReturn(const std::function<Outcome()>& action) {
    // If the checkpoint can't be made, the action isn't started, as there would be no way back.
    TRY(engine::Checkpoint());
    const Outcome error = action();
    // Cancelling alone keeps what was done. With backOut set it is treated like any other error,
    // and the model goes back to the checkpoint.
    const bool stopped = error == MessageId::Cancelled && !engine::session().backOut;
    // When going back fails as well, that outcome replaces the first error, because the state of
    // the model matters more than why the action ended.
    if (error != MessageId::None && !stopped && engine::DoBackout() != MessageId::None)
        return MessageId::CheckpointCorrupted;
    return error;
}

Outcome updateAll(const engine::MetadataParts& parts) {
    bool areSourcesRead = false;  // by the first cube, for all of them
    // Null as the start gives the first cube, and null as the result ends the loop.
    for (Ref<engine::CubeDefinition> cube; (cube = engine::CubyNextCuby(cube));) {
        const auto group = engine::as<engine::CubeGroup>(cube);
        // A group has its status from a function of its own.
        const bool isNew = group ? engine::BorgVirtualCubeGetStatus(group) == CubeStatus::New
                                 : engine::CubyStatus(cube) == CubeStatus::New;
        // Passes over cubes that are still new, are on a server or are switched off.
        if (isNew || engine::CubyServer(cube) || engine::CubyMakeCube(cube) == MakeCube::Off) continue;
        // The exchange gives false for the first cube that is really updated and true for later
        // ones. If the first of three is skipped, the second reads the sources and the third
        // doesn't. An error ends the loop, and the remaining cubes stay as they are.
        TRY(engine::UpdateSingleCube(cube, parts, std::exchange(areSourcesRead, true)));
    }
    return MessageId::None;
}

}  // namespace

// ---- From rows to cubes

void generateCategories(const LwModel& model, const GenerateOptions& options) {
    // Looked up before the run, so a source that is gone throws before anything starts. None means
    // all sources.
    const auto source = recordOrNone<engine::Query>(options.source);
    run(model, options.rows,
        [source] { return source ? engine::ILActPopulateFromQuery(source) : engine::ILActPopulateAll(); });
}

BuildResult buildCubes(const LwModel& model, const BuildOptions& options) {
    const auto cube = recordOrNone<engine::CubeDefinition>(options.cube);
    const engine::JobEnd end = options.isSavedNext ? engine::JobEnd::Saved : engine::JobEnd::Built;
    run(model, options.rows, [cube, end] { return engine::ILActBuildCubes(cube, end); });
    // Reached only after a build without error, since run() throws otherwise.
    const engine::BuildReport& report = engine::lastBuild();
    return {report.incompleteCubes, report.conversionErrors, report.seconds};
}

void updateCubes(const LwModel& model, const UpdateOptions& options) {
    const auto cube = recordOrNone<engine::CubeDefinition>(options.cube);
    const engine::MetadataParts parts{options.texts, options.structure, options.drillThrough, options.currencies};
    // A cube named by the caller is updated without the tests of updateAll(), so also when it is
    // switched off. It gets false, as no cube before it has read the sources.
    run(model, 0, [&] { return cube ? engine::UpdateSingleCube(cube, parts, false) : updateAll(parts); });
}

std::uint32_t lastTrialRows() {
    return engine::GetTestBuildRecNumber();
}

// ---- Designing

void designModel(const LwModel& model) {
    mayChange(model);
    run(model, 0, [] { return withReturn(engine::ILAutoDesign); });
}

// Leads from a data file to a built cube: source, design, cube, build. Each step needs what the
// one before has put into the model.
LwCube demonstrate(const LwModel& model, const std::string& path, CharacterType characters) {
    // Asked before the first edit, so that a refusal leaves the model untouched.
    mayChange(model);
    const std::string name = platform::splitPath(path).name;
    Edit<LwDataSource> source = model.newSource(sourceTypeOf(path));
    source->name = model.freeSourceName(name);
    source->path = path;
    source->characterType = characters;
    if (source->type == SourceType::DelimitedWithNames) {
        // The signs that the new source came with are handed over as a starting point; at(0) needs
        // its separator not to be empty.
        const TextSigns signs =
            signsFor(path, {source->fieldSeparator.at(0), source->thousandsSeparator, source->decimalPoint});
        source->fieldSeparator.assign(1, signs.separator);
        source->thousandsSeparator = signs.thousands;
        source->decimalPoint = signs.decimal;
    }
    // The design works on the model, not on the edit, so the source has to be stored first.
    source.update();
    designModel(model);
    Edit<LwCube> edit = model.newCube();
    edit->name = name;
    const LwCube cube = edit.update();
    buildCubes(model, {.cube = cube});
    return cube;
}

// ---- Checks and housekeeping

std::vector<CheckLine> checkModel(const LwModel& model) {
    Record::of(model);
    requireFree();
    std::vector<Message> found;
    // While this points to the list, messages of the check are gathered there. The list is local,
    // so the pointer must be taken back before returning.
    access().checkLines = &found;
    const Outcome error = engine::ActCheckModel();
    access().checkLines = nullptr;
    std::vector<CheckLine> lines;
    // The second value tells errors from mere remarks.
    for (Message& message : found) lines.push_back({std::move(message.text), message.number == MessageId::ErrorPrefix});
    // With lines to show, the error is left to them and doesn't throw.
    if (lines.empty()) check(error);  // it couldn't be checked at all
    return lines;
}

void checkCubeFiles(const LwModel& model) {
    Record::of(model);
    operate(engine::ActMDCClean);
}

void cleanHouse(const LwModel& model, const CleanOptions& options) {
    // All records are found before the operation begins, so a dimension that is gone throws before
    // any has been cleaned.
    std::vector<Ref<engine::Dimension>> dimensions;
    if (options.dimension)
        dimensions.push_back(recordOf<engine::Dimension>(options.dimension));
    else
        for (const LwDimension& dimension : model.dimensions())
            dimensions.push_back(recordOf<engine::Dimension>(dimension));
    operate(
        [&]() -> Outcome {
            for (const Ref<engine::Dimension> dimension : dimensions)
                TRY(engine::ActHouseClean(dimension, options.date));
            return MessageId::None;
        },
        Touches::Categories);
}

void resetPartitions(const LwModel& model) {
    Record::of(model);
    // The comma drops the result of the call, and the operation counts as successful.
    operate([] { return engine::ApplicationResetPartitions(), MessageId::None; });
}

void loadCurrencyRates(const LwModel& model) {
    const auto load = [] { return engine::PopulateCurrency(engine::CurrencyReport::All); };
    // Outside a savepoint this is a run like the others, with a checkpoint to go back to.
    if (access().savepoints.empty()) {
        mayChange(model);
        return run(model, 0, [&] { return withReturn(load); });
    }
    // Within a savepoint, such as that of a dialog, another one leads back in place of a checkpoint.
    Savepoint whole(model);
    // Asked directly, because mayChange() would refuse while a savepoint is open, and one is open
    // here.
    if (!engine::CanChangeModel()) raise(MessageId::SilentCancel);
    perform(0, load);
    // Reached only when perform() hasn't thrown; otherwise the savepoint isn't kept and the rates
    // are taken back.
    whole.keep();
}

void logPartitions(const LwModel& model, std::string_view cube) {
    Record::of(model);
    requireFree();
    check(engine::ReportCubePartitionStatus(cube));
}

}  // namespace modelaccess
