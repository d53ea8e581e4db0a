/*
 * Leads a build from the plan to the finished cubes, and a population from the sources to the
 * categories. makeCubes plans, reads the sources in two phases, marks the used categories,
 * populates currencies and makes the cubes; the first error ends the chain. populate goes the same
 * way without planning or making cubes. The steps hand their results on in state_, which holds the
 * category numbers of the dimensions and, for each planned cube, its plan and records.
 */
#include "builder/engine/build/build.h"

#include <algorithm>

#include "builder/engine/build/buildlist.h"
#include "builder/engine/build/buildserver.h"
#include "builder/engine/build/categorymarking.h"
#include "builder/engine/build/currencypopulation.h"
#include "builder/engine/build/modelcheck.h"
#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "platform/result.h"

namespace engine {
namespace {

bool isBuilt(Ref<CubeDefinition> cube) {
    return !CubyServer(cube) && CubyMakeCube(cube) != MakeCube::Off;
}

// Warns of members whose category only collects what has no parent yet.
void reportOrphanageCubes() {
    for (Ref<CubeGroup> group; (group = BorgNextBorg(group));)
        for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));) {
            if (!CategoryIsKeyOrphanage(CubeCategory(cube))) continue;
            // One warning for the whole model: the return leaves both loops, so further groups
            // aren't named.
            Message_PutMessage({MessageId::GroupUsesKeyOrphanages, CubyGetName(group)}, group);
            return;
        }
}

// The files that a cube reads in place of a query's own.
std::string alternatePath(Ref<CubeDefinition> cube, Ref<Query> query) {
    return CubyGetClientSourcePath(cube, query);
}

}  // namespace

Build::~Build() {
    // The build list isn't a member but reached through free functions, so whoever wants to read
    // it must do so before this object goes.
    BuildListFree();
}

Outcome Build::makeCubes(Ref<CubeDefinition> only) {
    directories_.clean();
    Outcome error = planCubes(only);
    // Sources that only give categories come first, so that their categories exist when the rows
    // for cubes are read.
    if (error == MessageId::None) error = readSources(Phase::Categories);
    if (error == MessageId::None) error = readSources(Phase::Cubes);
    if (error == MessageId::None) error = markCategories();
    if (error == MessageId::None) error = PopulateCurrency(CurrencyReport::Quiet);
    if (error == MessageId::None) error = makeAll();
    return error;
}

Outcome Build::populate(Ref<Query> only) {
    GetCurrentDate();
    // Asking for a dimension enters it, so that later loops over all() also reach dimensions that
    // no source feeds.
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) state_.categories.of(dimension);
    // A single source says nothing about what the others use.
    if (!only)
        for (CategoryNumbers& categories : state_.categories.all()) forgetUse(categories.dimension());
    // A query that was asked for is read even if isPopulated would leave it out.
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (only ? query == only : isPopulated(query)) TRY(readSource(query));
    const Outcome error = markCategories();
    return error == MessageId::None ? PopulateCurrency(CurrencyReport::Overwrites) : error;
}

// ---- What is built

Outcome Build::planCubes(Ref<CubeDefinition> only) {
    const Ref<Cube> member = as<Cube>(only);
    if (member && member->group) return fail(MessageId::CannotUpdateChildCubeAlone);
    GetCurrentDate();
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        state_.categories.of(dimension);
        forgetUse(dimension);
    }
    for (Ref<CubeDefinition> cube; (cube = CubyNextCuby(cube));) {
        if (only && cube != only) continue;
        // Only a cube that was asked for by itself fails here. In a build of all cubes, isBuilt
        // passes over those with a server.
        if (only && CubyServer(cube)) return noBuildServer();
        if (!isBuilt(cube)) continue;
        if (as<CubeGroup>(cube) && CubyOptimize(cube) == Optimize::DirectCreate)
            return fail(MessageId::NoDirectCreateForGroups);
        if (const Ref<Subset> scope = CubyScope(cube)) SubsetSetReferencedMeasures(scope);
        TRY(CubyCheckCountMeasureDimension(cube, false));
        // The work is entered before its plan is made, so a cube that turns out to have no
        // dimensions must be taken out again. It counts as incomplete, and the other cubes go on.
        CubeWork& work = state_.cubes.emplace_back();
        const Outcome error = work.plan.make(cube, state_.categories);
        if (error == MessageId::CubeWithoutDimensions) {
            Message_PutMessage(error, cube);
            state_.cubes.pop_back();
            ++incomplete_;
            continue;
        }
        if (error != MessageId::None) return fail(error);
        // Can't be set up earlier: the layout is known only once the plan is made.
        work.records.emplace(work.plan.layout(), roomFor("D"));
        BuildListAdd(cube);
    }
    return MessageId::None;
}

// A place for a set of records: "0D", "1P" ...
WorkRoom Build::roomFor(const char* letter) {
    // With three cubes entered a set gets a third of the memory, capped by the limit for work
    // files. The 1 avoids a division by zero while there are none.
    const std::size_t share = recordMemory() / std::max<std::size_t>(1, state_.cubes.size());
    return {&directories_, std::to_string(sets_++) + letter, std::min<std::size_t>(share, workFileMemoryLimit())};
}

// ---- From sources to categories and records

Outcome Build::readSources(Phase phase) {
    const auto isRead = [phase](Ref<Query> query) {
        // A query whose use is neither of the two is read in no phase.
        return useInBuild(query) == (phase == Phase::Cubes ? SourceUse::Cubes : SourceUse::Categories);
    };
    // Counted beforehand, because the progress display wants the number of steps at its start.
    std::uint32_t queries = 0;
    for (Ref<Query> query; (query = QueryNextQuery(query));) queries += isRead(query);
    TRY(PGrssQueryStart(queries));
    for (Ref<Query> query; (query = QueryNextQuery(query));) {
        if (!isRead(query)) continue;
        TRY(PGrssQueryStep());
        TRY(readSource(query));
    }
    return MessageId::None;
}

// A source is read once for all cubes, and once more for each other file that some of them read in its place.
Outcome Build::readSource(Ref<Query> query) {
    const Switched<bool> still(session().datesFollow, false);
    std::vector<std::string> paths = {""};
    const bool feeds = useInBuild(query) == SourceUse::Cubes;
    if (feeds)
        for (const CubeWork& work : state_.cubes)
            if (const std::string path = alternatePath(work.plan.cube(), query);
                std::ranges::find(paths, path) == paths.end())
                paths.push_back(path);
    // If cubes A and B name one file and C another, A and B share a pass and C gets its own. The
    // first entry has its pass even when no cube reads it, since categories come from it too.
    for (const std::string& path : paths) {
        std::vector<CubeWork*> cubes;
        if (feeds)
            for (CubeWork& work : state_.cubes)
                if (alternatePath(work.plan.cube(), query) == path) cubes.push_back(&work);
        ChangeScope scope;
        const Outcome error = SourcePass(state_, query, path, std::move(cubes)).run();
        // When the model is to be backed out, the scope is left without finish().
        if (error != MessageId::None && session().backOut) return error;
        // Who stops may keep the categories that were made so far.
        const Outcome finished = scope.finish();
        // The error of the pass goes before one from finishing, though finish() has run by then.
        if (error != MessageId::None) return error;
        if (finished != MessageId::None) return finished;
    }
    return MessageId::None;
}

Outcome Build::markCategories() {
    PGrssStepName(MessageId::MarkingCategories);
    const StepTimer timer;
    return allOrNothing([&] {
        // All dimensions are marked before the first orphanage is removed. Groups are updated
        // after that, so they see the categories that remain, and the warning about orphanages
        // looks at the updated groups.
        for (CategoryNumbers& categories : state_.categories.all()) TRY(markUse(categories));
        timer.log(MessageId::TimingCategoriesUsed);
        PGrssStepName(MessageId::CleaningUp);
        for (CategoryNumbers& categories : state_.categories.all()) TRY(removeEmptyOrphanages(categories.dimension()));
        reportManyChildren();
        const Outcome error = ApplicationUpdateBorgs();
        if (error == MessageId::None) reportOrphanageCubes();
        return error;
    });
}

}  // namespace engine
