// From records to cube files.
#include <algorithm>
#include <chrono>
#include <filesystem>

#include "builder/engine/build/build.h"
#include "builder/engine/build/buildlist.h"
#include "builder/engine/build/cellblocks.h"
#include "builder/engine/build/cubewriter.h"
#include "builder/engine/build/loaderfiles.h"
#include "builder/engine/build/modelcheck.h"
#include "builder/engine/build/partitionplan.h"
#include "builder/engine/build/recordtrace.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/pendingprocess.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/datasource.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

// Makes a row of one partition one of the next: its head stands for its category.
void summarize(const RecordView& record, std::size_t dimension, CategoryNumber head, const CubePlan& plan) {
    record.word(dimension) = head;
    // Rows of one cell needn't be kept apart any more.
    for (std::size_t word = plan.layout().cell; word < plan.layout().words(); ++word) record.word(word) = 0;
    for (const CubePlan::MeasurePlan& measure : plan.measures())
        if (measure.slot >= 0 && MeasureRollup(measure.measure) == Rollup::External)
            record.value(static_cast<std::size_t>(measure.slot)) = NoValue;
}

// Which specials a cube has, by its views.
Outcome includeSpecials(CubePlan& plan) {
    const int optimize = static_cast<int>(CubyOptimize(plan.cube()));
    for (const CubePlan::DimensionPlan& dimension : plan.dimensions()) {
        const Ref<Category> root = DimensionRoot(dimension.categories->dimension());
        for (Ref<CategoryLink> link : childrenOf.of(root->part))
            if (link->child->kind == CategoryKind::Special &&
                SpecialSetCubeInclusion(link->child, dimension.viewIndex, optimize, false) < 0)
                return session().error;
    }
    return MessageId::None;
}

bool partitionsItself(Ref<CubeDefinition> cube) {
    const Optimize optimize = CubyOptimize(cube);
    return language::GetPrefStructPtr()->autoPartitionOff != 1 &&
           (optimize <= Optimize::Default || optimize == Optimize::AutoPartition) &&
           AutoPartitionBlocker() == MessageId::None;
}

constexpr const char* SourceLabel = "D1";  // in lines of the log: what all sources gave

// A measure that should have come from a source, while none is read for cubes: none has a column for a measure.
Ref<Measure> measureWithoutColumn(const CubePlan& plan) {
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (useInBuild(query) == SourceUse::Cubes) return {};
    for (const CubePlan::MeasurePlan& measure : plan.measures())
        if (!measure.hidden && !MeasureIsCalculated(measure.measure)) return measure.measure;
    return {};
}

// Whether a measure stays empty, as no source has a column for it.
bool isNeverFilled(Ref<Measure> measure) {
    const Rollup rollup = MeasureRollup(measure);
    const bool countsRows = rollup == Rollup::CategoryCount || rollup == Rollup::CountAll;
    if (MeasureIsCalculated(measure) || (countsRows && !MeasureIsRegular(measure))) return false;
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (columnOf(measure, query)) return false;
    return true;
}

// When no source gave a row, a cube that is there stays as it is. Where rows came and it shows none of them, only one
// that keeps its rows is still right. Of a group not every category has rows.
Outcome leaveWithoutRows(const CubeWork& work) {
    const CubePlan& plan = work.plan;
    const Ref<CubeDefinition> cube = plan.cube();
    const Ref<Cube> member = as<Cube>(cube);
    logLine(MessageId::LogCubeDataEnd, CubeGetOutputName(cube), SourceLabel, std::int64_t{0});
    if (const Ref<Measure> measure = measureWithoutColumn(plan))
        return fail(MessageId::MeasureWithoutColumn, MeasureGetName(measure), CubyGetName(cube));
    if ((member && member->group) || isUpdatedInPlace(cube)) return MessageId::None;
    if (work.rows != 0) return fail(MessageId::RowsOutsideCube, CubyGetName(cube), work.rows);
    if (std::filesystem::exists(CubeGetOutputName(cube))) return MessageId::None;
    return fail(MessageId::CubeWithoutCategories, CubyGetName(cube));
}

// A build that was killed had added the rows, and this one goes on with its model.
bool keepsRowsOfKilledBuild(Ref<Cube> cube) {
    const Ref<PendingCube> pending = cube ? sideRecordOf<PendingCube>(cube->id) : Ref<PendingCube>();
    CubeFileHeader header;
    if (!pending || cubeServices().readHeader(cube, CubeGetOutputName(cube), header) != MessageId::None ||
        header.creationStamp != pending->stamp || !userAgrees({MessageId::CubeHasNewRows, CubyGetName(cube)}, cube))
        return false;
    CubeWriter::noteWritten(cube, header.creationStamp);
    CubeSetStatus(cube, CubeStatus::Ok);
    return true;
}

void sortRecords(WorkSet& records, const LeadingKey& leading) {
    const StepTimer timer;
    logLine(MessageId::LogSortStart, SourceLabel, records.room().name);
    records.sort(leading);
    logLine(MessageId::LogSortEnd, SourceLabel, records.room().name);
    logLine(MessageId::LogTiming, "SORTING", timeDif(timer.seconds()));
    logLine(MessageId::LogRecordsSorted, static_cast<std::int64_t>(records.size()));
}

}  // namespace

Outcome Build::makeAll() {
    for (CubeWork& work : state_.cubes) work.isWritten = keepsRowsOfKilledBuild(as<Cube>(work.plan.cube()));
    TRY(BuildListReserveAll(false));
    TRY(noteStamps());
    for (CubeWork& work : state_.cubes) {
        if (work.isWritten) continue;
        if (isStopped()) return fail(MessageId::Cancelled);
        const Ref<Cube> cube = as<Cube>(work.plan.cube());
        TRY(cube ? tryToMake(work, cube) : makeGroup(work));
        work.records->clear();
    }
    return fetchMetadata();
}

// Whoever goes on after a kill must find in the model which cubes have their new rows already, and the categories under
// which these lie.
Outcome Build::noteStamps() {
    bool isNoted = false;
    for (const CubeWork& work : state_.cubes) {
        const Ref<Cube> cube = as<Cube>(work.plan.cube());
        if (!cube || work.isWritten || !CubeGetIncrUpdate(cube)) continue;
        edit(makeSideRecord<PendingCube>(cube->id)).stamp = CubeWriter::stampAfter(CubeCreationStamp(cube));
        isNoted = true;
    }
    if (!isNoted) return MessageId::None;
    TRY(Checkpoint());
    ForgetCheckpoint();  // a step back leads to before the build
    return MessageId::None;
}

// With the preference, the data server prepares what clients ask when they open a cube.
Outcome Build::fetchMetadata() const {
    if (GetPrefEnablePCOptimizer() == 0) return MessageId::None;
    for (const CubeWork& work : state_.cubes) {
        if (!isWritten(work.plan.cube())) continue;
        const std::string path = BuildListGetPath(work.plan.cube());
        const QmdsStatus status = qmdsFetchCubeMetaData(("local;" + path).c_str(), nullptr);
        if (status != qmds::StatusOk && status != qmds::StatusNotSupported) return dataServerFailure(0, path);
    }
    return MessageId::None;
}

// Whether the user wants no more. Once a cube has its new rows the others must get them, too: the next build would give
// them to that one again.
bool Build::isStopped() const {
    return !hasUpdated_ && CheckAbortRequest();
}

Outcome Build::tryToMake(CubeWork& work, Ref<Cube> cube) {
    const CubeStatus before = cube->status;
    ActSetCubeName(CubyGetName(cube));
    ProgressBoxSetCubeName(CubyGetName(cube));
    const StepTimer timer;
    logLine(MessageId::LogCubeStart, CubeGetOutputName(cube));
    const Outcome error = make(work);
    timer.log(MessageId::TimingCubeUpdate);
    if (error == MessageId::None) return error;
    if (error == MessageId::Cancelled) {
        CubeSetStatus(cube, before);  // the file is as it was
        return error;
    }
    ++incomplete_;
    CubeSetStatus(cube, CubeStatus::Failed);
    Message_PutMessage(error, cube);
    return MessageId::None;
}

// Once for each measure, whatever the number of cubes that have it.
void Build::tellOfEmptyMeasures(const CubePlan& plan) {
    for (const CubePlan::MeasurePlan& each : plan.measures()) {
        if (each.hidden || std::ranges::find(emptyMeasures_, each.measure) != emptyMeasures_.end()) continue;
        if (!isNeverFilled(each.measure)) continue;
        emptyMeasures_.push_back(each.measure);
        Message_PutMessage({MessageId::MeasureNeverFilled, MeasureGetName(each.measure)}, each.measure);
    }
}

Outcome Build::make(CubeWork& work) {
    if (work.records->size() == 0) return leaveWithoutRows(work);
    tellOfEmptyMeasures(work.plan);
    TRY(includeSpecials(work.plan));
    if (CubyMultiProcess(work.plan.cube())) return load(work);
    PGrssStepName(MessageId::UpdatingMetadata);
    CubeWriter writer(work.plan);
    Outcome error = writer.open(isUpdatedInPlace(work.plan.cube()) ? CubeWriter::Way::Update : CubeWriter::Way::New);
    if (error == MessageId::None) error = writer.writeMetadata();
    PGrssStepName(MessageId::UpdatingData);
    if (error == MessageId::None) writer.traceSize(work.records->size());
    if (error == MessageId::None) error = writeCells(work, writer);
    // Rows that were only tried would count twice in a cube that keeps them.
    if (error == MessageId::None && !writer.isNew() && testBuildRows() != 0) return error;
    if (error == MessageId::None && isStopped()) error = fail(MessageId::Cancelled);
    PGrssStepName(MessageId::CommittingDimvaults);
    const StepTimer timer;
    const Ref<Cube> cube = as<Cube>(work.plan.cube());
    if (error == MessageId::None && cube) CubeSetStatus(cube, CubeStatus::Ok);
    if (error == MessageId::None) error = writer.finish(CubeStatus::Ok);
    if (error == MessageId::None && !writer.isNew()) hasUpdated_ = true;
    timer.log(MessageId::TimingCubeCommit);
    return error;
}

// Leaves the cube to the bulk loader.
Outcome Build::load(CubeWork& work) {
    LoaderFiles files(work.plan, directories_);
    Outcome error = files.open();
    if (error == MessageId::None) error = writeCells(work, files);
    if (error == MessageId::None) error = files.finish();
    if (const Ref<Cube> cube = as<Cube>(work.plan.cube()); cube && error == MessageId::None)
        CubeSetStatus(cube, CubeStatus::Ok);
    return error;
}

// How the cube is divided: not at all when it is small, or when its cells find their partitions themselves.
std::vector<PartitionPass> Build::passesFor(CubeWork& work, const CellSink& sink) {
    if (!sink.takesPartitions()) return {};
    PGrssStepName(MessageId::CountingCategoryHits);
    const auto log = [&work](MessageId line) {
        std::int64_t categories = 0;
        for (const auto& dimension : work.plan.dimensions()) categories += dimension.categories->size();
        logLine(line, static_cast<std::int64_t>(work.records->size()), categories);
    };
    log(MessageId::LogCountStart);
    std::vector<PartitionPass> passes = planPartitions(work.plan, *work.records, partitionsItself(work.plan.cube()));
    log(MessageId::LogCountEnd);
    if (isWorkFileDebugOn()) traceCategories(work.plan);
    PGrssStepName(MessageId::UpdatingData);
    return passes;
}

Outcome Build::writeCells(CubeWork& work, CellSink& sink) {
    const CubePlan& plan = work.plan;
    plan.orderPeriods(*work.records);
    const std::vector<PartitionPass> passes = passesFor(work, sink);
    MergeRules rules = plan.rules();
    std::int64_t rowsOfCube = 0;
    for (std::size_t pass = 0; pass <= passes.size(); ++pass) {
        std::int64_t written = 0;
        const PartitionPass* const division = pass < passes.size() ? &passes[pass] : nullptr;
        TRY(writePass(work, sink, {pass, division, rules}, written));
        if (pass > 0) continue;
        rules = plan.rulesOfSums();
        rowsOfCube = written;
    }
    logLine(MessageId::LogCubeDataEnd, CubeGetOutputName(plan.cube()), SourceLabel, rowsOfCube);
    return MessageId::None;
}

// Writes the cells under their heads, and leaves copies with the heads in their places for the next pass.
Outcome Build::writePass(CubeWork& work, CellSink& sink, const WritePass& pass, std::int64_t& written) {
    const CubePlan& plan = work.plan;
    const LeadingKey order = pass.division ? LeadingKey{pass.division->dimension, pass.division->heads} : LeadingKey{};
    const auto remaining = static_cast<std::int64_t>(order.table.size());
    logLine(MessageId::LogPass, static_cast<std::int64_t>(pass.number), static_cast<std::int64_t>(work.records->size()),
            remaining);
    sortRecords(*work.records, order);
    if (isWorkFileDebugOn()) {
        traceRecords(plan, *work.records, pass.number, pass.division);
        work.records->seek();
    }
    logLine(MessageId::LogWriteStart, remaining);
    WorkSet next(plan.layout(), roomFor("P"));
    Outcome error = MessageId::None;
    QmdsId headId = 0;
    const CubePlan::Row write = [&](std::byte* row) {
        return sink.write(row, static_cast<std::uint16_t>(pass.number), headId);
    };
    const auto writeCell = [&](std::byte* cell) {
        const RecordView record(cell, plan.layout());
        const CategoryNumber head = pass.division ? order.table[record.word(order.word)] : NoCategory;
        if (pass.division) headId = (*work.plan.dimensions()[order.word].categories)[head]->id;
        if (pass.number == 0) plan.weighCell(record);
        TRY(plan.eachRow(cell, write));
        if (!pass.division) return Outcome(MessageId::None);
        std::byte* const copy = next.add(1);
        std::memcpy(copy, cell, plan.layout().size());
        summarize(RecordView(copy, plan.layout()), order.word, head, plan);
        return Outcome(MessageId::None);
    };
    const std::size_t size = plan.layout().size();
    const bool areRows = !pass.division && !plan.weighsCells();
    CellBlocks blocks(*work.records, pass.rules);
    using Clock = std::chrono::steady_clock;
    Clock::time_point lastPoll = Clock::now();
    for (std::span<Records> cells; error == MessageId::None && !(cells = blocks.next()).empty();) {
        if (areRows) error = sink.write(cells, size, static_cast<std::uint16_t>(pass.number));
        for (Records& piece : cells) {
            written += static_cast<std::int64_t>(piece.size() / size);
            for (std::size_t at = 0; !areRows && error == MessageId::None && at < piece.size(); at += size)
                error = writeCell(&piece[at]);
        }
        constexpr std::chrono::milliseconds BetweenPolls(100);
        if (error != MessageId::None || Clock::now() - lastPoll < BetweenPolls) continue;
        lastPoll = Clock::now();
        error = sink.settle();
        if (error == MessageId::None && isStopped()) error = fail(MessageId::Cancelled);
    }
    if (error == MessageId::None) error = sink.settle();
    if (error == MessageId::None) error = work.records->error();
    if (error == MessageId::None) error = next.error();
    if (error == MessageId::None) error = reportOverflows(plan, blocks.overflows());
    if (error != MessageId::None) return error;
    logLine(MessageId::LogWriteEnd, remaining);
    work.records->swap(next);
    return error;
}

// A wrong total must not come into a cube.
Outcome Build::reportOverflows(const CubePlan& plan, const std::vector<std::uint32_t>& overflows) {
    for (const CubePlan::MeasurePlan& measure : plan.measures()) {
        if (measure.slot < 0 || overflows[static_cast<std::size_t>(measure.slot)] == 0) continue;
        return fail(plan.overflowed(measure.measure, overflows[static_cast<std::size_t>(measure.slot)]));
    }
    return MessageId::None;
}

// ---- Changes of the model alone

Outcome Build::update(Ref<CubeDefinition> definition, const MetadataParts& parts) {
    BuildListAdd(definition);
    const Ref<CubeGroup> group = as<CubeGroup>(definition);
    if (!group) return updateFile(as<Cube>(definition), parts);
    constexpr std::uint8_t KeepsFile = 2;
    for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));)
        if (cube->updateLock != KeepsFile) TRY(updateFile(cube, parts));
    return MessageId::None;
}

Outcome Build::updateFile(Ref<Cube> cube, const MetadataParts& parts) {
    if (CubyMakeCube(cube) == MakeCube::Off) return MessageId::None;
    if (!std::filesystem::exists(CubeGetOutputName(cube))) {
        return fail(MessageId::CubeNotThere, CubyGetName(cube));
    }
    CubePlan plan;
    Outcome error = ReserveCubeOutputFile(cube, true);
    if (error == MessageId::None) error = plan.make(cube, state_.categories);
    if (error == MessageId::None) error = includeSpecials(plan);
    CubeWriter writer(plan);
    if (error == MessageId::None) error = writer.open(CubeWriter::Way::Update);
    if (error == MessageId::None) error = writer.writeMetadata(parts);
    return error == MessageId::None ? writer.finish(cube->status) : error;
}

}  // namespace engine
