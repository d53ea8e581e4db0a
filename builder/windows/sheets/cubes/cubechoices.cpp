/*
 * Decides what can be chosen for a cube and brings its settings into agreement with that.
 * factsOf() gathers what depends on the model and the cube and not on the settings. From these
 * facts and the present settings choicesFor() works out what is enabled, without changing
 * anything. settle() does change the settings, and uses choicesFor() to find an optimization that
 * no longer fits.
 */
#include "builder/windows/sheets/cubes/cubechoices.h"

#include <algorithm>

#include "builder/modelaccess/sourcekinds.h"

namespace windows {
namespace {

std::vector<std::int64_t> codes(std::initializer_list<Optimize> list) {
    std::vector<std::int64_t> found;
    for (const Optimize code : list) found.push_back(static_cast<std::int64_t>(code));
    return found;
}

// A single cube has the full list. A group lacks DirectCreate, and a member of a group lacks
// AutoPartition as well.
std::vector<std::int64_t> optimizations(CubeForm form) {
    using enum Optimize;
    if (form == CubeForm::Member) return codes({Default, Categories, DataPasses});
    if (form == CubeForm::Group) return codes({Default, Categories, DataPasses, AutoPartition});
    return codes({Default, Categories, DataPasses, DirectCreate, AutoPartition});
}

bool dividesItself(Optimize optimize) {
    // Default counts too, so the partition and process choices stay open until another
    // optimization is picked.
    return optimize == Optimize::AutoPartition || optimize == Optimize::Default;
}

bool isReadableOnServer(const LwDataSource& source) {
    const SourceKind* kind = sourceKind(Edit<LwDataSource>(source)->type);
    // A source type without a known kind counts as not readable.
    return kind && kind->onServer;
}

void settleGroup(CubeGrouping& group, const CubeFacts& facts) {
    // Partitioning by time overrides the dimension that was chosen. If there is then still no
    // dimension, the whole grouping is reset, timePartitioned included.
    if (group.timePartitioned) group.dimension = facts.time;
    if (!group.dimension) {
        group = {};
        return;
    }
    const std::vector<LwLevel> levels = groupLevels(group.dimension, group.timePartitioned);
    // A level that doesn't belong to the dimension, say after another one was picked, gives way to
    // the first that does.
    if (std::ranges::find(levels, group.level) == levels.end()) group.level = levels.empty() ? LwLevel() : levels[0];
    // Where limits don't apply, the list below stays empty, which clears both. Otherwise a limit
    // must lie at or below the group's level: grouped by Month in Year, Month, Day, a summary
    // level of Year is cleared and a detail level of Day stays.
    const bool limited = !group.timePartitioned && !group.dimension.hasSubdimension();
    const std::vector<LwLevel> below = limited ? levelsFrom(group.level) : std::vector<LwLevel>();
    for (LwLevel* limit : {&group.summaryLevel, &group.detailLevel})
        if (std::ranges::find(below, *limit) == below.end()) *limit = {};
}

}  // namespace

CubeFacts factsOf(const LwModel& model, const LwCube& cube) {
    CubeFacts facts{.isNew = !cube, .isMember = cube && cube.group()};
    facts.canPartitionByTime = model.canHavePartitionedCube() == MessageId::None;
    // The first date dimension is taken; later ones are passed over.
    for (const LwDimension& dimension : model.dimensions())
        if (!facts.time && dimension.kind() == ObjectType::DateDimension) facts.time = dimension;
    const std::vector<LwDataSource> sources = model.sources().all();
    // all_of is true for an empty list, so a model without sources has to be ruled out first.
    facts.serverSources = !sources.empty() && std::ranges::all_of(sources, isReadableOnServer);
    return facts;
}

CubeForm formOf(const CubeSettings& settings, const CubeFacts& facts) {
    // Membership is asked first, so a member stays one whatever its own grouping says.
    return facts.isMember ? CubeForm::Member : settings.group.dimension ? CubeForm::Group : CubeForm::Single;
}

// A level that lies on several drill paths is listed once, at its first place. Partitioning by
// time leaves out levels below a subdimension.
std::vector<LwLevel> groupLevels(const LwDimension& dimension, bool timePartitioned) {
    std::vector<LwLevel> levels;
    for (const LwDrillDown& path : dimension.drillDowns())
        for (const LwLevel& level : path.levels())
            if (std::ranges::find(levels, level) == levels.end() && !(timePartitioned && level.isBelowSubdimension()))
                levels.push_back(level);
    return levels;
}

std::vector<LwLevel> levelsFrom(const LwLevel& level) {
    if (!level) return {};
    // Follows the first drill path of the level, which must lie on at least one. The level itself
    // is kept: from Month in Year, Month, Day come Month and Day.
    std::vector<LwLevel> levels = level.drillDowns()[0].levels().all();
    levels.erase(levels.begin(), std::ranges::find(levels, level));
    return levels;
}

CubeChoices choicesFor(const CubeSettings& now, const CubeFacts& facts) {
    const CubeForm form = formOf(now, facts);
    const bool isOwn = form != CubeForm::Member, partitioned = now.group.timePartitioned;
    const bool divides = dividesItself(now.optimize);
    CubeChoices can;
    can.writesFolder = form == CubeForm::Group && !partitioned;
    can.own.enabled = isOwn;
    can.optimize.values = optimizations(form);
    // For a member, Default takes the place of On.
    can.makeCube.values = {static_cast<std::int64_t>(isOwn ? MakeCube::On : MakeCube::Default),
                           static_cast<std::int64_t>(MakeCube::Off)};
    // A cube already on the server keeps the choice even if its sources no longer allow it, so
    // that it can be switched off.
    can.server.enabled = isOwn && (facts.serverSources || now.onServer);
    can.multiProcess = {.shown = divides, .enabled = isOwn};
    can.incremental.enabled = isOwn && !partitioned;
    // Incremental update and an alternate file exclude each other, and the file's name in turn
    // needs the alternate file to be switched on.
    can.alternate.enabled = isOwn && !partitioned && !now.incrementalUpdate;
    can.alternateFile.enabled = can.alternate.enabled && now.useAlternateFile;
    can.partitions.enabled = divides && isOwn;
    // An existing single cube can't be turned into a group; a new cube can, and an existing group
    // can still be changed.
    can.group.enabled = isOwn && (facts.isNew || form == CubeForm::Group);
    can.timePartitioned.enabled = facts.isNew && facts.canPartitionByTime && facts.time;
    can.dimension.enabled = !partitioned;
    can.limits.enabled = now.group.dimension && !partitioned && !now.group.dimension.hasSubdimension();
    return can;
}

void settle(CubeSettings& settings, const CubeFacts& facts) {
    // Comes first because the form depends on the grouping. A group that loses its dimension here
    // becomes a single cube and gets that form's optimizations.
    if (!facts.isMember) settleGroup(settings.group, facts);
    const CubeChoices can = choicesFor(settings, facts);
    if (!std::ranges::count(can.optimize.values, static_cast<std::int64_t>(settings.optimize)))
        settings.optimize = Optimize::Default;
    // Tested after the optimization is settled: a group with DirectCreate has just gone back to
    // Default, which divides itself, so multiProcess is kept.
    if (!dividesItself(settings.optimize)) settings.multiProcess = false;
    if (settings.group.timePartitioned) settings.incrementalUpdate = false;
    // A member keeps its alternate file as it is; it can't be edited there either.
    if (!facts.isMember && (settings.group.timePartitioned || settings.incrementalUpdate)) {
        settings.useAlternateFile = false;
        settings.alternateFile.clear();
    }
}

}  // namespace windows
