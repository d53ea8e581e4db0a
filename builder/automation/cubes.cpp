// Cubes, groups of cubes and their members, and the files that are built of them.
#include "builder/automation/cubes.h"

#include <algorithm>

#include "builder/automation/items.h"
#include "builder/automation/lists.h"
#include "builder/modelaccess/plannedfile.h"
#include "builder/modelaccess/runs.h"

namespace loomauto {
namespace {

// Wraps the write of each row with a check that runs first, so a negative number never reaches the
// original write. The old write is copied into the new function before it is replaced; reaching it
// through the row instead would make the function call itself.
Members notNegative(std::initializer_list<const char*> names) {
    Members rows = fields<LwCube>(names);
    for (Member& row : rows)
        row.write = [write = row.write](const Object& self, const Values& values) {
            // A value in which integerIn finds no integer counts as 0 here and goes on to the
            // original write, which deals with it. So -1 is refused, while 0 passes.
            if (automation::integerIn(values.front()).value_or(0) < 0) throw Trouble(Problem::Negative);
            return write(self, values);
        };
    return rows;
}

// ---- What all cubes have

std::string file(const Object& self) {
    // What scripts read is the answer of plannedFile for the current settings, not the bare field
    // that setFile writes.
    return plannedFile(sessionOf(self).settings<LwCube>(self));
}
void setFile(const Object& self, const std::string& file) {
    sessionOf(self).edit<LwCube>(self)->file = file;
}

// The common base of lwCube, lwCubeGroup and lwChildCube. They differ in the name passed to
// updates: "Verify-Update" for a cube, "Update" for the other two.
Members cubeRows(const char* failureOfUpdate) {
    Members rows = item();
    for (const Members& more : {
             updates(failureOfUpdate),
             fields<LwCube>({"Name", "Description", "MeasureName", "Password", "Container", "CubeCreation", "Optimize",
                             "AllowDrillThrough", "Consolidate", "MDCFile", "AltMDCFile", "UseAltMDCFile"}),
             property("ResultFileName", file, setFile),
             reads("Status", &LwCube::status),
             reads("IsMDCInUse", &LwCube::isInUse, {.failure = "TestMDCInUse"}),
             list("CubeUsers", classes::cubeUsers),
             list("Reports", classes::reports),
         })
        join(rows, more);
    return rows;
}

// ---- Cubes and groups

std::string queryPath(const Object& self, const LwDataSource& source) {
    const Edit<LwCube> cube = sessionOf(self).settings<LwCube>(self);
    const auto path = std::ranges::find(cube->alternatePaths, source, &AlternatePath::source);
    // A source without an entry reads as an empty path, just like one whose stored path is empty.
    return path == cube->alternatePaths.end() ? std::string() : path->path;
}
void setQueryPath(const Object& self, const LwDataSource& source, const std::string& path) {
    std::vector<AlternatePath>& paths = sessionOf(self).edit<LwCube>(self)->alternatePaths;
    // Replaces the path of a known source and appends only for a new one, so this setter leaves no
    // source with two entries. An empty path is stored as well; it does not remove the entry.
    const auto known = std::ranges::find(paths, source, &AlternatePath::source);
    if (known != paths.end())
        known->path = path;
    else
        paths.push_back({.source = source, .path = path});
}

void compress(const LwCube& cube) {
    try {
        cube.compress();
    } catch (const LwError& error) {
        // A cancelled run ends like a normal call; every other LwError goes on to the caller.
        if (!error.isCancelled()) throw;
    }
}

// Cubes and groups both build through here. The options name just the one cube, and the session is
// handed the run as a function.
void build(const Object& self, const LwCube& cube) {
    Session& session = sessionOf(self);
    session.build([&] { return buildCubes(session.model(), {.cube = cube}); });
}

// False: it has no file of its own yet, or only as part of its group.
bool buildCube(const Object& self) {
    const LwCube cube(sessionOf(self).handle(self));
    // The handle is tested first, because an empty one has no group to ask for. Both cases answer
    // false rather than throw; true means that the build returned without an exception.
    if (!cube || cube.group()) return false;
    build(self, cube);
    return true;
}
void buildGroup(const Object& self) {
    build(self, handleOf<LwCube>(self));
}

// Shared by lwCube and lwCubeGroup. lwChildCube does without these rows, so a member of a group
// offers no partition sizes, alternate query paths or CompressMDCFile of its own.
Members wholeRows() {
    Members rows = cubeContent();
    for (const Members& more : {
             deletes(),
             fields<LwCube>({"Server", "CompressMDC", "IncrementalUpdate", "CacheCrossTabs", "UseAutoAccess"}),
             field<LwCube>("Signon"),
             notNegative({"DesiredPartitionSize", "EstimatedRows", "MaxNumPartLevels"}),
             reads("CubeStamp", &LwCube::creationStamp),
             indexed("AlternateQueryPath", queryPath, setQueryPath, {.arguments = {"AlternateQueryPath::DataSource"}}),
             calls("CompressMDCFile", compress, {.failure = "Compress"}),
         })
        join(rows, more);
    return rows;
}

// ---- Groups

// Other objects change nothing.
Members ofGroup(std::initializer_list<const char*> names) {
    // Wraps the writes as notNegative does, but here the original write runs first and its failure
    // is looked at afterwards.
    Members rows = fields<LwCube>(names);
    for (Member& row : rows)
        row.write = [write = row.write](const Object& self, const Values& values) -> AutomationValue {
            try {
                return write(self, values);
            } catch (const automation::WrongObject&) {
                // Only WrongObject is swallowed, and the script gets an empty value; other
                // failures pass through. The lambda spells out its return type because none can be
                // deduced from empty braces.
                return {};
            }
        };
    return rows;
}

bool isDividedByTime(const Object& self) {
    return sessionOf(self).settings<LwCube>(self)->group.timePartitioned;
}
void divideByTime(const Object& self, bool divided) {
    Session& session = sessionOf(self);
    // Once a group is no longer new its division is settled. Writing the value it already has
    // still passes, so false over false is accepted and true over false throws.
    if (!session.isNew(self) && divided != isDividedByTime(self))
        throw LwError(messageOf(MessageId::OperationNotAllowed));
    session.edit<LwCube>(self)->group.timePartitioned = divided;
}

Object add(const Object& owner, std::optional<int> type) {
    // Without a type the choice is a plain cube. 18 gives a group and 17 a cube; 19 also falls to
    // the cube here, but then differs from its number and is refused as WrongValue.
    const Class& wanted = type == classes::cubeGroup().number() ? classes::cubeGroup() : classes::cube();
    if (type && *type != wanted.number()) throw Trouble(Problem::WrongValue, "Type");
    // Cubes and groups both start from newCube; what sets them apart here is the class passed to
    // the session.
    return sessionOf(owner).add(wanted, sessionOf(owner).model().newCube(), owner);
}

}  // namespace

const Class& classes::cubes() {
    static const Class made{"lwCubes",
                            42,
                            {
                                collectionByType(membersOf<ObjectType::Cube>),
                                removes(membersOf<ObjectType::Cube>),
                                addsByType(add),
                            }};
    return made;
}

const Class& classes::cube() {
    static const Class made{"lwCube",
                            17,
                            {cubeRows("Verify-Update"), wholeRows(), removesUser()},
                            {
                                fields<LwCube>({"BlockParentTotals"}),
                                calls("CreateMDCFile", buildCube, {.failure = "CreateFile"}),
                            }};
    return made;
}

const Class& classes::cubeGroup() {
    static const Class made{
        "lwCubeGroup",
        18,
        {cubeRows("Update"), wholeRows()},
        {
            ofGroup({"GroupDimension", "GroupLevel", "SummaryLevel", "DetailLevel"}),
            property("IsTimeBasedPartitionedCube", isDividedByTime, divideByTime, {.failure = "SetIsVirtualCube"}),
            list("ChildCubes", childCubes),
            calls("CreateMDCFile", buildGroup, {.failure = "CreateFile"}),
        }};
    return made;
}

// A list to read only: it has neither the add nor the remove rows that lwCubes has.
const Class& classes::childCubes() {
    static const Class made{"lwChildCubes", 40, {collection(membersOf<ObjectType::Cube>)}};
    return made;
}

// Has the common rows and RemoveUser, but neither CreateMDCFile nor the rows that choose dimension
// views and measures.
const Class& classes::childCube() {
    static const Class made{"lwChildCube", 19, {cubeRows("Update"), removesUser()}};
    return made;
}

}  // namespace loomauto
