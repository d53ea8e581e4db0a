// Making, checking, changing and deleting cubes, with what groups have in common with them.
#include <algorithm>
#include <fstream>

#include "builder/engine/dimension/view.h"
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/services.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "platform/result.h"

namespace engine {
namespace {

// The cast to unsigned char matters: where char is signed, bytes above 127 are negative and would
// count as control characters, so accented names would be refused.
bool isLegalFileName(std::string_view name) {
    constexpr std::string_view Forbidden = "!:?\"<";
    return std::ranges::none_of(name, [Forbidden](char c) {
        return static_cast<unsigned char>(c) < ' ' || Forbidden.find(c) != std::string_view::npos;
    });
}

// A typed file name with a forbidden character is refused. Without a typed name the file is named
// after the cube, and a bad cube name only puts a message: the check still passes.
Outcome checkFileName(Ref<CubeDefinition> cube, const CubySettings& settings) {
    // Only the last part of the path is tested, since a drive such as "C:" would fail on its
    // colon.
    if (!settings.specifiedFileName.empty())
        return isLegalFileName(fileNameOf(settings.specifiedFileName)) ? MessageId::None
                                                                       : MessageId::CubePathHasIllegalCharacters;
    if (!isLegalFileName(settings.name)) Message_PutMessage(MessageId::CubeNameNotAFileName, cube);
    return MessageId::None;
}

// Names are unique within one group, or among groups and cubes on their own, which share the
// number 0. A cube "Sales" in group 7 is looked up as (7, tag) and one on its own as (0, tag), so
// the two don't clash. Finding the cube itself is no clash, so saving under an unchanged name
// passes.
Outcome checkName(Ref<CubeDefinition> cube, std::string_view text) {
    const std::string name = cleanName(text);
    if (name.empty()) return MessageId::CubeNameNeeded;
    const Ref<Cube> member = as<Cube>(cube);
    const Ref<CubeDefinition> other = cubesByName.find({member ? member->group.number : 0, findTag(name).number});
    return other && other != cube ? MessageId::CubeNameTaken : MessageId::None;
}

// A member that has what its group has leaves it to the group.
void leaveToGroup(Ref<CubeGroup> group, CubeSettings& settings) {
    // The name can't be cleared like the password below, because checkName refuses an empty one. A
    // member named like its group gets a unique name instead.
    if (cleanName(settings.name) == group->name.view()) settings.name = TagMakeUniqueName(cleanName(settings.name));
    // An empty password and a default consolidation mean that the group's hold. A later change in
    // the group then reaches the member, which a stored copy would prevent.
    if (settings.password == CubyGetPassword(group)) settings.password.clear();
    if (settings.consolidate == CubyConsolidate(group)) settings.consolidate = Consolidate::Default;
}

// Only one cube of the model can be created directly. False when another one stays it.
bool takeDirectCreate(Ref<CubeDefinition> cube) {
    bool mine = true;
    for (Ref<CubeDefinition> other : modelCubes.of(root())) {
        if (other == cube || other->optimize != Optimize::DirectCreate) continue;
        if (userAgrees(MessageId::ChangeDirectCreateCube, other))
            set(other, Optimization, Optimize::Default);
        else
            mine = false;
    }
    return mine;
}

// The definition goes first, while the record still refers to it; the record leaves the cube's
// list before it is dropped.
void drop(Ref<CubeDefinition> cube, Ref<AlternateSource> source) {
    if (source->database) deleteDatabaseDefinition(source->database);
    alternateSourcesOf.remove(cube, source);
    recordstore::drop(source);
}

// Sources of these three types have no file that could be looked for, so CubySetSource skips the
// file check for them.
bool namesFile(SourceType type) {
    return type != SourceType::Package && type != SourceType::PackageRecord && type != SourceType::ManualSql;
}

Outcome checkAlternateFile(Ref<Query> query, std::string_view path, bool quiet) {
    // A model that is being read keeps its file names, whatever became of the files.
    if (quiet) return MessageId::None;
    const std::string full = SetFullSourcePathName(path);
    // The file is opened for reading, so one that exists but can't be read also counts as not
    // found. The message shows the path as given, not the full one.
    if (!std::ifstream(full)) return Outcome(MessageId::AlternateFileNotFound, std::string(path), query->name.str());
    // The further check is optional: where no such service is set, a file that opens is enough.
    return sourceServices().checkAlternateFile ? sourceServices().checkAlternateFile(query, full) : MessageId::None;
}

}  // namespace

// ---- What both kinds have in common

Outcome CubyVerify(Ref<CubeDefinition> cube, CubySettings& settings) {
    TRY(checkFileName(cube, settings));
    return checkName(cube, settings.name);
}

// Stores the settings field by field and undoes nothing itself when a later step fails. CubeUpdate
// therefore calls it inside storeSettings.
Outcome CubyUpdate(Ref<CubeDefinition> cube, const CubySettings& settings) {
    const Ref<Cube> single = as<Cube>(cube);
    Optimize optimize = settings.optimize;
    // The rules for direct creation apply only when the cube is switched to it. Groups and members
    // are refused. If another cube keeps direct creation, this one keeps its old optimization and
    // the rest of the update goes on.
    if (optimize == Optimize::DirectCreate && cube->optimize != optimize) {
        if (!single || single->group) return MessageId::OptimizationInvalid;
        if (!takeDirectCreate(cube)) optimize = cube->optimize;
    }
    // Checked again because an update can be called without a verify before it.
    TRY(checkName(cube, settings.name));
    CubySetName(cube, settings.name);
    changeName(cube, &CubeDefinition::specifiedFileName, settings.specifiedFileName, {VisualKind::CubeSheet});
    changeName(cube, &CubeDefinition::alternateFileName, settings.alternateFileName, {VisualKind::CubeSheet});
    // The name is taken as it stands in the settings; CubeVerify makes it. After a rename without
    // CubeVerify, the settings would still carry the old result file.
    TRY(setResultFile(cube, settings.resultFileName));
    CubySetPassword(cube, settings.password);
    CubySetMeasureName(cube, settings.measureName);
    CubySetContainer(cube, settings.container);
    set(cube, Optimization, optimize);
    set(cube, Consolidation, settings.consolidate);
    set(cube, Make, settings.makeCube);
    set(cube, Server, settings.onServer);
    set(cube, PartitionSize, settings.desiredPartitionSize);
    set(cube, EstimatedRows, settings.estimatedRows);
    set(cube, PartitionLevels, settings.maximumPartitionLevels);
    set(cube, MultiProcess, settings.multiProcess);
    set(cube, AlternateFile, settings.useAlternateFileName);
    set(cube, Compress, settings.compress);
    set(cube, Filtered, settings.filtered);
    set(cube, CacheCrosstabs, settings.cacheCrosstabs);
    // Only a real change gets here, so saving the same settings again neither resets the warning
    // nor updates the incremental state.
    if (cube->incrementalUpdate != settings.incrementalUpdate) {
        set(cube, Incremental, settings.incrementalUpdate);
        if (settings.incrementalUpdate) session().incrementalWarning = IncrementalWarning::None;
        ApplicationUpdateIncrementalState();
    }
    return MessageId::None;
}

// Reads through the `Cuby...` getters, so what a member leaves to its group stays at its default
// here. Storing the settings again then doesn't turn the group's values into the member's own.
void fillCubySettings(CubySettings& settings, Ref<CubeDefinition> cube) {
    settings.name = CubyGetName(cube);
    settings.measureName = CubyGetMeasureName(cube);
    settings.specifiedFileName = CubyGetSpecifiedFileName(cube);
    settings.alternateFileName = CubyGetAltFileName(cube);
    settings.password = CubyGetPassword(cube);
    settings.consolidate = CubyConsolidate(cube);
    settings.makeCube = CubyMakeCube(cube);
    settings.optimize = CubyOptimize(cube);
    settings.container = CubyGetContainer(cube);
    settings.incrementalUpdate = CubyIncrUpdate(cube);
    settings.compress = CubyCompress(cube);
    settings.onServer = CubyServer(cube);
    settings.desiredPartitionSize = CubyDesiredPartitionSize(cube);
    settings.estimatedRows = CubyEstimatedRows(cube);
    settings.maximumPartitionLevels = CubyMaxNumPartLevels(cube);
    settings.multiProcess = CubyMultiProcess(cube);
    settings.cacheCrosstabs = CubyCacheCrossTabs(cube);
    settings.filtered = CubyFilteredNA(cube);
    // For a member this is its group's flag, not its own.
    settings.useAlternateFileName = CubyUseAltFileName(cube);
    settings.resultFileName = CubyGetResultFileName(cube);
}

// Takes a cube apart from the outside in: indexes, list, what it owns, then the record. It asks
// nothing and serves cubes, members and groups; the members of a group are not touched here.
void releaseCube(Ref<CubeDefinition> cube) {
    const Ref<Cube> member = as<Cube>(cube);
    // The indexes come before the lists. The key in cubesByName is made from the cube's list
    // links, so once the cube is out of its list the key would be empty and the entry could not be
    // found.
    cubesByName.remove(cube);
    cubesByFile.remove(cube);
    if (member && member->group) {
        cubesByCategory.remove(member);
        cubesOf.remove(member->group, member);
    } else {
        modelCubes.remove(root(), cube);
    }
    deleteSubset(cube->scope);
    // Both lists hold records of the same type through the same links, so one loop empties them.
    // It takes the first entry anew each time, since removing one changes the list.
    for (const auto list : {&CubeDefinition::users, &CubeDefinition::expandedUsers}) {
        const List references{list, &UserReference::links};
        while (const Ref<UserReference> reference = references.first(cube)) {
            references.remove(cube, reference);
            recordstore::drop(reference);
        }
    }
    while (const Ref<AlternateSource> source = alternateSourcesOf.first(cube)) drop(cube, source);
    // Otherwise the root would go on referring to a deleted cube.
    if (root()->lastCube.number == cube.number) edit(root()).lastCube = nullptr;
    --edit(root()).cubeCount;
    repaint({VisualKind::CubeSheet, VisualKind::CubeList});
    // Noted while the object still exists; deleteObject has to come after it.
    ObjectNoteUpdate(cube, UpdateAction::Delete);
    deleteObject(cube);
    // Comes last, when the deleted cube is out of the model's lists.
    ApplicationUpdateIncrementalState();
}

Outcome CubyDelete(Ref<CubeDefinition> cube) {
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    return group ? BorgDelete(group) : CubeDelete(as<Cube>(cube));
}

// ---- Cubes

Ref<Cube> CubeCreate(ObjectId id, Ref<CubeGroup> group) {
    const Ref<Cube> cube = createObject<Cube>(ObjectType::CubeDefinition, id);
    if (!cube) {
        // The null result alone doesn't undo anything; this flag tells the session to back out.
        session().backOut = true;
        return {};
    }
    Cube& fields = edit(cube);
    fields.kind = CubeKind::Cube;
    fields.group = group;
    // A cube on its own has no group to ask, so it gets definite values. A member keeps `Default`
    // for both.
    if (!group) {
        fields.makeCube = MakeCube::On;
        fields.optimize = Optimize::Categories;
    }
    TagUpdate(fields.container, language::LoadStringT(MessageId::DefaultContainer));
    ++edit(root()).cubeCount;
    noteChanged(cube);
    return cube;
}

void eraseCube(Ref<Cube> cube) {
    releaseCube(cube);
}
// Wraps eraseCube so that a failure half way leaves the cube whole.
Outcome CubeDelete(Ref<Cube> cube) {
    return allOrNothing([=] {
        eraseCube(cube);
        return MessageId::None;
    });
}

// CubeUpdate writes all fields, so a caller should start from these settings and change some. In a
// fresh CubeSettings the estimated rows, for instance, would fall back to 10,000,000.
CubeSettings cubeSettings(Ref<Cube> cube) {
    CubeSettings settings;
    fillCubySettings(settings, cube);
    settings.category = CubeCategory(cube);
    settings.status = CubeStatusOf(cube);
    settings.updateLock = CubeUpdateLock(cube);
    return settings;
}

// Changes the settings as well as checking them: leaveToGroup may clear or rename, and the result
// file name is filled in. CubeUpdate must get these same settings.
Outcome CubeVerify(Ref<Cube> cube, CubeSettings& settings) {
    return guarded([&]() -> Outcome {
        const Ref<CubeGroup> group = cube->group;
        // Has to come first, because the name it may replace is checked next and goes into the
        // result file name.
        if (group) leaveToGroup(group, settings);
        TRY(CubyVerify(cube, settings));
        const ResultFileName parts{.specifiedName = settings.specifiedFileName,
                                   .cubeName = cleanName(settings.name),
                                   .group = group,
                                   .groupFileName = {},
                                   .onServer = settings.onServer || (group && group->onServer)};
        TRY(ConstructResultFileName(settings.resultFileName, cube, parts));
        const bool local = isLocalContainer(settings.container);
        // Only switching compression on is refused. A cube that is already compressed passes, even
        // with a container that isn't local.
        if (settings.compress && !cube->compress && !local) return MessageId::OnlyLocalCubesCompress;
        // Only a cube on its own that moves to a different container, one that isn't local, gets
        // past this line. In a batch session that is just a message and the move goes through;
        // otherwise it is refused.
        if (group || local || settings.container == cube->container.view()) return MessageId::None;
        const Outcome refused(MessageId::CubeIsInDatabase, settings.name);
        if (!session().batchSpecifications) return refused;
        Message_PutMessage(refused, cube);
        return MessageId::None;
    });
}

Outcome CubeUpdate(Ref<Cube> cube, const CubeSettings& settings) {
    return storeSettings([&]() -> Outcome {
        TRY(CubyUpdate(cube, settings));
        if (cube->category != settings.category) {
            // The index key contains the category, so the entry must go while the old category is
            // still in the record. It comes back only if the cube is in its group's list; a new
            // member is not there yet.
            cubesByCategory.remove(cube);
            change(cube, &Cube::category, settings.category);
            if (cubesOf.contains(cube)) cubesByCategory.add(cube);
        }
        CubeSetStatus(cube, settings.status);
        // The lock has a meaning only in a group partitioned by time; elsewhere it is put back to
        // 1, whatever the settings say.
        change(cube, &Cube::updateLock, BorgVirtualCube(cube->group) ? settings.updateLock : std::uint8_t{1});
        // A cube on its own gets its subset at its first update. A member gets none here.
        if (!cube->group && !cube->scope) {
            const Ref<Subset> scope = makeSubset(cube);
            edit(cube).scope = scope;
        }
        return MessageId::None;
    });
}

// The settings are a copy because CubeVerify changes them: the update needs those changes, the
// caller's own settings stay as they were.
Outcome CubeOk(Ref<Cube> cube, CubeSettings settings) {
    const Outcome error = CubeVerify(cube, settings);
    return error == MessageId::None ? CubeUpdate(cube, settings) : error;
}

// ---- What a cube holds

Outcome CubyCanModifySubset(Ref<CubeDefinition> cube) {
    // Refused without a question, before anything about groups is looked at.
    if (CubyIncrUpdate(cube)) return fail(MessageId::IncrementalCubeScopeFixed);
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    if (!BorgVirtualCube(group)) return MessageId::None;
    // Both questions need a yes, and a no to the first skips the second. The members are marked
    // only after both, so cancelling changes nothing.
    if (!userAgrees(MessageId::InclusionInvalidatesPartitioned, group) ||
        !userAgrees(MessageId::PartitionedCubesOutOfStep, group))
        return fail(MessageId::Cancelled);
    markOutOfStep(group);
    return MessageId::None;
}

Outcome CubyCheckCountMeasureDimension(Ref<CubeDefinition> cube, bool verifyOnly) {
    const Ref<Cube> single = as<Cube>(cube);
    // A cube may leave its subset to its group, so CubeScope is asked for it; a group has only its
    // own.
    const Ref<Subset> scope = single ? CubeScope(single) : CubyScope(cube);
    for (Ref<Measure> measure : modelMeasures.of(root())) {
        const Ref<Level> level = measure->countedLevel;
        // Measures that count no level, or are already excluded, can't conflict.
        if (!level || SubsetMeasureInclude(scope, measure) == MeasureInclusion::No) continue;
        const Ref<Dimension> dimension = level->dimension;
        // Only a dimension omitted as a whole matters. If a measure counts the level City and its
        // dimension is omitted from the cube, verifying stops with an error at that measure;
        // otherwise it is excluded and the loop goes on, so the result is then always None.
        if (ViewType(SubsetView(scope, dimension)) != ViewKind::OmitDimension) continue;
        if (verifyOnly)
            return fail(MessageId::CountLevelOmittedFromCube, cube->name.str(), dimension->name.str(),
                        measure->name.str());
        SubsetSetMeasureInclude(scope, measure, MeasureInclusion::No);
        Message_PutMessage({MessageId::CountMeasureExcludedFromCube, dimension->name.str(), measure->name.str()}, cube);
    }
    return MessageId::None;
}

// ---- Files of its own for a query

Ref<AlternateSource> CubySetSource(Ref<CubeDefinition> cube, Ref<Source> source, std::string_view clientPath,
                                   std::string_view serverPath, bool quiet) {
    // An existing record for the query is reused, so setting a path twice doesn't add a second
    // one.
    Ref<AlternateSource> alternate;
    for (Ref<AlternateSource> known : alternateSourcesOf.of(cube))
        if (known->source == source) alternate = known;
    // Null is the normal result here, not a failure, so a caller that clears the paths must not
    // take it for an error.
    if (clientPath.empty() && serverPath.empty()) {
        if (alternate) drop(cube, alternate);
        return {};
    }
    return madeOrNothing<AlternateSource>([&](Ref<AlternateSource>& made) -> Outcome {
        const Ref<Query> query = as<Query>(source);
        // Only the path that will be read is checked: the server's for a source on the server,
        // else the client's. The other is stored unchecked. The check comes before any change, so
        // a missing file leaves the existing paths alone.
        const std::string_view read = SourceServer(source) ? serverPath : clientPath;
        if (query && namesFile(query->sourceType) && !read.empty()) TRY(checkAlternateFile(query, read, quiet));
        made = alternate;
        if (!made) {
            made = make<AlternateSource>();
            edit(made).source = source;
            alternateSourcesOf.addLast(cube, made);
        }
        setTag(edit(made).clientPath, clientPath);
        setTag(edit(made).serverPath, serverPath);
        noteChanged(cube);
        return MessageId::None;
    });
}
Ref<AlternateSource> CubyNextSource(Ref<CubeDefinition> cube, Ref<AlternateSource> previous) {
    return nextIn(alternateSourcesOf, cube, previous);
}
Ref<Source> CubySourceQuery(Ref<AlternateSource> source) {
    return fieldOf(source, &AlternateSource::source);
}

namespace {

// Empty when the query has no alternate file in this cube, but also when only the other path is
// set: with just a client path, asking for the server path gives an empty string.
std::string alternatePath(Ref<CubeDefinition> cube, Ref<Source> query, Tag AlternateSource::*path) {
    for (Ref<AlternateSource> source : alternateSourcesOf.of(cube))
        if (source->source == query) return textOf(source, path);
    return {};
}

}  // namespace

std::string CubyGetClientSourcePath(Ref<CubeDefinition> cube, Ref<Source> query) {
    return alternatePath(cube, query, &AlternateSource::clientPath);
}
std::string CubyGetServerSourcePath(Ref<CubeDefinition> cube, Ref<Source> query) {
    return alternatePath(cube, query, &AlternateSource::serverPath);
}

}  // namespace engine
