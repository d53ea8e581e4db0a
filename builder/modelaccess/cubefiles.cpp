// What cubes are, and their built files.
#include "builder/engine/build/actions.h"
#include "builder/engine/build/buildlist.h"
#include "builder/engine/build/cubewriter.h"
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/paths.h"
#include "builder/modelaccess/cube.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/plannedfile.h"

namespace modelaccess {
namespace {

using engine::Cube;
using engine::CubeDefinition;
using engine::CubeGroup;
using engine::Ref;

// All cubes that have a file of their own: the cube itself, or what a group consists of.
std::vector<Ref<CubeDefinition>> withFiles(Ref<CubeDefinition> cube) {
    // A single cube fails the cast and comes back alone. A group for which BorgVirtualCube() holds
    // has a file of its own, which stands before those of its members; other groups give only
    // their members. With members A and B that is {group, A, B} or {A, B}, and a group of the
    // second sort without members gives an empty list.
    const Ref<CubeGroup> group = engine::as<CubeGroup>(cube);
    if (!group) return {cube};
    std::vector<Ref<CubeDefinition>> cubes;
    if (engine::BorgVirtualCube(group)) cubes.push_back(group);
    for (Ref<Cube> member : engine::cubesOf.of(group)) cubes.push_back(member);
    return cubes;
}

// Both status() and canCompress() ask here, so that they judge a cube alike. Groups for which
// BorgVirtualCube() doesn't hold take the same way as single cubes.
CubeStatus statusOf(Ref<CubeDefinition> cube) {
    const Ref<CubeGroup> group = engine::as<CubeGroup>(cube);
    return group && engine::BorgVirtualCube(group) ? engine::BorgVirtualCubeGetStatus(group) : engine::CubyStatus(cube);
}

}  // namespace

bool LwCube::isGroup() const {
    return bool(engine::as<CubeGroup>(Record::of(*this)));
}
LwCube LwCube::group() const {
    // A group isn't a Cube, so the cast comes back empty and with it the handle; category() works
    // the same way.
    const Ref<Cube> cube = engine::as<Cube>(Record::of(*this));
    return cube ? handleOf<LwCube>(cube->group) : LwCube();
}
LwCategory LwCube::category() const {
    const Ref<Cube> cube = engine::as<Cube>(Record::of(*this));
    return cube ? handleOf<LwCategory>(cube->category) : LwCategory();
}
bool LwCube::isPartitionedByTime() const {
    return engine::CubyPartOfVC(recordOf<CubeDefinition>(*this));
}

bool LwCube::isFor(const LwUserClass& user) const {
    const Ref<CubeDefinition> cube = recordOf<CubeDefinition>(*this);
    // The walk begins with an empty reference, hands each one back to get the next, and ends when
    // an empty one comes. A cube without users is therefore for nobody.
    for (Ref<engine::UserReference> each; (each = engine::CubyNextUserRef(cube, each));)
        if (engine::userIsBelow(recordOf<engine::UserClass>(user), each->user)) return true;
    return false;
}

// ---- Files

CubeStatus LwCube::status() const {
    return statusOf(recordOf<CubeDefinition>(*this));
}
std::string LwCube::file() const {
    return engine::CubeGetOutputName(recordOf<CubeDefinition>(*this));
}
std::string plannedFile(const Edit<LwCube>& cube) {
    // The name comes from the settings as they stand in the edit, not from the stored cube, so it
    // follows changes that aren't stored yet. A cube that has no record yet is allowed, and a
    // dimension in the group settings is what makes it count as a group.
    return engine::plannedOutputName(recordOrNone<CubeDefinition>(cube.object()),
                                     {.name = cube->name,
                                      .file = cube->file,
                                      .group = bool(cube->group.dimension),
                                      .timePartitioned = cube->group.timePartitioned});
}
std::uint32_t LwCube::creationStamp() const {
    return engine::CubeCreationStamp(engine::as<Cube>(Record::of(*this)));
}
bool LwCube::isInUse() const {
    return engine::TestMDCInUse(recordOf<CubeDefinition>(*this));
}

std::vector<Partition> LwCube::partitions() const {
    const Ref<CubeDefinition> cube = recordOf<CubeDefinition>(*this);
    requireFree();
    std::vector<engine::CubePartition> found;
    check(engine::cubePartitions(cube, found));
    std::vector<Partition> partitions;
    for (const engine::CubePartition& from : found) {
        // The engine gives the head category as a number. When that leads to no category, `head`
        // is empty and must not be followed to its dimension, so both handles stay empty, as
        // Partition promises.
        const Ref<engine::Category> head = engine::as<engine::Category>(engine::UniqueObject(from.head));
        partitions.push_back({.level = from.level,
                              .dimension = head ? handleOf<LwDimension>(head->dimension) : LwDimension(),
                              .category = handleOf<LwCategory>(head),
                              .rows = from.rows});
    }
    return partitions;
}

bool LwCube::canCompress() const {
    const Ref<CubeDefinition> cube = recordOf<CubeDefinition>(*this);
    const CubeStatus status = statusOf(cube);
    if (engine::GetPrefEnablePCOptimizer() != 0 || engine::CubyServer(cube) || status == CubeStatus::New ||
        status == CubeStatus::Invalid)
        return false;
    // One file that isn't packed is enough: with two packed members and one unpacked the answer is
    // yes. Without any files it is no.
    for (const Ref<CubeDefinition> each : withFiles(cube))
        if (!engine::isPackedCube(engine::CubeGetOutputName(each))) return true;
    return false;
}

void LwCube::compress() const {
    const Ref<CubeDefinition> cube = recordOf<CubeDefinition>(*this);
    requireFree();
    // The files are packed one after another. The first failure throws, which leaves the later
    // files as they were, while nothing here takes back the earlier ones. The status and the
    // preference that canCompress() looks at aren't tested again.
    for (const Ref<CubeDefinition> each : withFiles(cube))
        check(engine::ActCompressCube(each, {}, engine::Compression::Always));
}

void LwCube::adopt() const {
    const Ref<CubeDefinition> cube = recordOf<CubeDefinition>(*this);
    operate([&] { return engine::ActMDCAdopt(cube); });
}

}  // namespace modelaccess
