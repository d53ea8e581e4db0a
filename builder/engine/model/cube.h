// Cube definitions: what a build makes, where it puts it and how. A cube group makes one cube for each category of a
// level.
#pragma once

#include "builder/engine/model/secret.h"
#include "builder/engine/model/userclass.h"

namespace engine {

struct Category;
struct DatabaseDefinition;
struct Dimension;
struct Level;
struct SignOn;
struct Source;
struct Subset;
struct UserClass;
struct UserReference;
struct Visual;

// The files that a cube reads in place of a query's own.
struct AlternateSource {
    Ref<Source> source;
    Ref<DatabaseDefinition> database;  // read from the cube's own definition file
    Tag clientPath;
    Tag serverPath;
    Links<AlternateSource> links;
    ROOT_RECORD(AlternateSource, source, database, clientPath, serverPath, links)
};

struct CubeDefinition : Object {
    CubeKind kind = CubeKind::None;
    MakeCube makeCube = MakeCube::Default;
    Optimize optimize = Optimize::Default;
    Consolidate consolidate = Consolidate::Default;
    bool incrementalUpdate = false;
    bool onServer = false;
    bool filtered = false;
    bool useAuthenticator = false;
    bool useAlternateFileName = false;
    bool compress = false;
    bool drillThrough = false;
    bool multiProcess = false;
    bool cacheCrosstabs = false;
    Tag resultFileName;     // see ConstructResultFileName
    Tag file;               // the same without its extension: no two cubes write one file
    Tag measureName;        // of the measure table of a cube in a database
    Tag specifiedFileName;  // as the user typed it
    Text password;          // enciphered
    bool passwordChanged = false;
    Text previousPassword;  // the one that the built file still has
    Tag container;          // where the cube goes: up to four fields, separated by ";"
    Tag alternateFileName;
    Ref<UserReference> users;
    Ref<UserReference> expandedUsers;
    Ref<AlternateSource> sources;
    Ref<Subset> scope;
    Ref<SignOn> database;
    std::uint32_t estimatedRows = 10'000'000;
    std::uint32_t desiredPartitionSize = 500'000;
    std::uint32_t maximumPartitionLevels = 5;
    std::uint32_t serverCube = 0;
    std::uint32_t directoryCube = 0;  // the directory entry that this cube stands for
    Links<CubeDefinition> links;      // the model's list
    RECORD(CubeDefinition, Object, kind, makeCube, optimize, consolidate, incrementalUpdate, onServer, filtered,
           useAuthenticator, useAlternateFileName, compress, drillThrough, multiProcess, cacheCrosstabs, resultFileName,
           file, measureName, specifiedFileName, password, passwordChanged, previousPassword, container,
           alternateFileName, users, expandedUsers, sources, scope, database, estimatedRows, desiredPartitionSize,
           maximumPartitionLevels, serverCube, directoryCube, links)
};
inline constexpr List usersOf{&CubeDefinition::users, &UserReference::links};
inline constexpr List alternateSourcesOf{&CubeDefinition::sources, &AlternateSource::links};
inline const Index<CubeDefinition> cubesByFile([](Ref<CubeDefinition> cube) { return Key(cube->file); });

struct CubeGroup;
struct Cube : CubeDefinition {
    CubeStatus status = CubeStatus::New;
    std::uint8_t updateLock = 1;  // 2: the file stays as it is, the model has moved on
    std::uint32_t creationStamp = 0;
    std::uint32_t takenCycle = 0;  // the update cycle up to which the cube has taken the model's changes
    Ref<Dimension> mainDimension;
    Ref<Category> category;  // that defines this member of a group
    Ref<CubeGroup> group;    // null for a cube on its own
    Links<Cube> siblings;
    RECORD(Cube, CubeDefinition, status, updateLock, creationStamp, takenCycle, mainDimension, category, group,
           siblings)
};

struct CubeGroup : CubeDefinition {
    bool timePartitioned = false;  // one file for each period, shown as one cube
    bool deletionAgreed = false;   // the user lets members go, until they are brought in line
    Ref<Cube> members;
    Ref<Dimension> mainDimension;
    Ref<Level> groupLevel;
    Ref<Level> summaryLevel;
    Ref<Level> detailLevel;
    RECORD(CubeGroup, CubeDefinition, timePartitioned, deletionAgreed, members, mainDimension, groupLevel, summaryLevel,
           detailLevel)
};
inline constexpr List cubesOf{&CubeGroup::members, &Cube::siblings};
// Those in a list: of the model, or of their group.
inline const Index<CubeDefinition> cubesByName([](Ref<CubeDefinition> cube) {
    const Ref<Cube> member = as<Cube>(cube);
    const bool listed = cube->links.next || (member && member->siblings.next);
    return listed ? Key(member ? member->group.number : 0, cube->name.number) : Key();
});
inline const Index<Cube> cubesByCategory([](Ref<Cube> cube) { return Key(cube->group, cube->category.number); });

// ---- Cube definitions: `Cuby...` reads what a cube or group has itself. A null one has the defaults.

// Groups and cubes on their own; null gives the first, the last gives null.
Ref<CubeDefinition> CubyNextCuby(Ref<CubeDefinition> previous);
void CubyListMove(Ref<CubeDefinition> cube, unsigned position);
Outcome CubyDelete(Ref<CubeDefinition> cube);
CubeKind CubyType(Ref<CubeDefinition> cube);
CubeStatus CubyStatus(Ref<CubeDefinition> cube);
bool CubyPartOfVC(Ref<CubeDefinition> cube);  // a time-based partitioned group, or a cube of one

std::string CubyGetName(Ref<CubeDefinition> cube);
void CubySetName(Ref<CubeDefinition> cube, std::string_view name);
std::string CubyGetMeasureName(Ref<CubeDefinition> cube);
void CubySetMeasureName(Ref<CubeDefinition> cube, std::string_view name);
std::string CubyGetSpecifiedFileName(Ref<CubeDefinition> cube);
std::string CubyGetResultFileName(Ref<CubeDefinition> cube);
std::string CubyAltFileName(Ref<CubeDefinition> cube);
std::string CubyGetAltFileName(Ref<CubeDefinition> cube);
std::string CubyGetContainer(Ref<CubeDefinition> cube);
void CubySetContainer(Ref<CubeDefinition> cube, std::string_view container);
ClearText CubyGetPassword(Ref<CubeDefinition> cube);
void CubySetPassword(Ref<CubeDefinition> cube, const ClearText& password);
// The password that opens the built file: of the cube as it was last written. False when it is the current one.
bool previousPassword(Ref<CubeDefinition> cube, ClearText& password);
void forgetPreviousPassword(Ref<CubeDefinition> cube);  // the new one is in the file

std::uint32_t CubyEstimatedRows(Ref<CubeDefinition> cube);
std::uint32_t CubyDesiredPartitionSize(Ref<CubeDefinition> cube);
std::uint32_t CubyMaxNumPartLevels(Ref<CubeDefinition> cube);
MakeCube CubyMakeCube(Ref<CubeDefinition> cube);
void CubySetMakeCube(Ref<CubeDefinition> cube, MakeCube make);
Optimize CubyOptimize(Ref<CubeDefinition> cube);
Consolidate CubyConsolidate(Ref<CubeDefinition> cube);
bool CubyIncrUpdate(Ref<CubeDefinition> cube);
bool CubyServer(Ref<CubeDefinition> cube);
bool CubyFilteredNA(Ref<CubeDefinition> cube);
bool CubyCompress(Ref<CubeDefinition> cube);
bool CubyMultiProcess(Ref<CubeDefinition> cube);
bool CubyCacheCrossTabs(Ref<CubeDefinition> cube);
bool CubyDrillThrough(Ref<CubeDefinition> cube);
void CubySetDrillThrough(Ref<CubeDefinition> cube, bool on);
bool CubyUseAltFileName(Ref<CubeDefinition> cube);  // of a member: its group's
void CubySetUseAltFileName(Ref<CubeDefinition> cube, bool on);
bool CubyUseAuthenticator(Ref<CubeDefinition> cube);
void CubySetUseAuthenticator(Ref<CubeDefinition> cube, bool on);
Ref<SignOn> CubyDbId(Ref<CubeDefinition> cube);
void CubySetDbId(Ref<CubeDefinition> cube, Ref<SignOn> database);
std::uint32_t CubyAsCubeId(Ref<CubeDefinition> cube);
void CubySetAsCubeId(Ref<CubeDefinition> cube, std::uint32_t id);
void CubySetWdCubeId(Ref<CubeDefinition> cube, std::uint32_t id);  // of the security directory

// What the cube holds of the model, see subset.h.
Ref<Subset> CubyScope(Ref<CubeDefinition> cube);
// Whether its dimensions and measures may change; asks the user where that makes built cubes invalid.
Outcome CubyCanModifySubset(Ref<CubeDefinition> cube);
// A category count measure needs its dimension. `verifyOnly` refuses; else such measures are excluded, with a message.
Outcome CubyCheckCountMeasureDimension(Ref<CubeDefinition> cube, bool verifyOnly);

// User classes that may open the cube. A class stands for all below it.
Ref<UserReference> CubyNextUserRef(Ref<CubeDefinition> cube, Ref<UserReference> previous);
Ref<UserReference> CubyFindUserRefByUser(Ref<CubeDefinition> cube, Ref<UserClass> user);
Ref<UserClass> CubyGetUserByIndex(Ref<CubeDefinition> cube, int index);
void CubyAddUser(Ref<CubeDefinition> cube, Ref<UserClass> user);
Outcome CubyRemoveUser(Ref<CubeDefinition> cube, Ref<UserClass> user);
// After a class went: a cube that names none is open to everybody, so it is not made any more.
void CubyKeepClosed(Ref<CubeDefinition> cube, Ref<UserClass> lost);
// Shown with its subclasses in the tree of user classes.
void CubyExpandUser(Ref<CubeDefinition> cube, Ref<UserClass> user);
void CubyCollapseUser(Ref<CubeDefinition> cube, Ref<UserClass> user);
bool CubyIsUserExpanded(Ref<CubeDefinition> cube, Ref<UserClass> user);

// Files that the cube reads in place of a query's own. Two empty paths remove them. Null with the session's error;
// `quiet`: missing files are accepted.
Ref<AlternateSource> CubySetSource(Ref<CubeDefinition> cube, Ref<Source> query, std::string_view clientPath,
                                   std::string_view serverPath, bool quiet = false);
Ref<AlternateSource> CubyNextSource(Ref<CubeDefinition> cube, Ref<AlternateSource> previous);
Ref<Source> CubySourceQuery(Ref<AlternateSource> source);
std::string CubyGetClientSourcePath(Ref<CubeDefinition> cube, Ref<Source> query);
std::string CubyGetServerSourcePath(Ref<CubeDefinition> cube, Ref<Source> query);

// Reports for drill-through.
Ref<Report> CubyAddReport(Ref<CubeDefinition> cube, std::string_view name, std::string_view description);
void CubyRemoveReport(Ref<CubeDefinition> cube, Ref<Report> report);
Ref<Report> CubyNextReport(Ref<CubeDefinition> cube, Ref<Report> previous);
std::string CubyReportGetReportName(Ref<Report> report);
std::string CubyReportGetDescription(Ref<Report> report);

Ref<Visual> CubePSCreate();
Ref<Visual> CubyLWCreate();
void CubyLWDelete(Ref<Visual> list);

// ---- Settings. What both kinds have; a member of a group can leave them to the group.

struct CubySettings {
    std::string name, measureName, specifiedFileName, alternateFileName;
    ClearText password;
    Consolidate consolidate = Consolidate::Default;
    MakeCube makeCube = MakeCube::Default;
    Optimize optimize = Optimize::Default;
    std::string container;
    bool incrementalUpdate = false;
    bool compress = false;
    bool onServer = false;
    std::uint32_t desiredPartitionSize = 500'000;
    std::uint32_t estimatedRows = 10'000'000;
    std::uint32_t maximumPartitionLevels = 5;
    bool multiProcess = false;
    bool cacheCrosstabs = false;
    bool filtered = false;
    bool useAlternateFileName = false;
    std::string resultFileName;  // made by Verify
};
struct CubeSettings : CubySettings {
    Ref<Category> category;  // of a member
    CubeStatus status = CubeStatus::New;
    std::uint8_t updateLock = 1;
};
struct CubeGroupSettings : CubySettings {
    bool timePartitioned = false;
    Ref<Dimension> mainDimension;
    Ref<Level> groupLevel, summaryLevel, detailLevel;
    bool serverChangeAgreed = false;  // set by Verify: the members follow to the other platform
};

// The common part of both; kind tells which rules hold.
Outcome CubyVerify(Ref<CubeDefinition> cube, CubySettings& settings);
Outcome CubyUpdate(Ref<CubeDefinition> cube, const CubySettings& settings);

// ---- Cubes: `Cube...` goes to the group for what a member leaves to it

// The new cube is in no list yet, a member of `group` if there is one. `id` is the one to give, 0 draws one. Null with
// the session's error.
Ref<Cube> CubeCreate(ObjectId id = 0, Ref<CubeGroup> group = {});
void CubeListLink(Ref<Cube> cube, unsigned position = LastPosition);
void CubeListMove(Ref<Cube> cube, unsigned position);
// All cubes of the model, with the members at their group's place.
Ref<Cube> CubeNextCube(Ref<Cube> previous);
Outcome CubeDelete(Ref<Cube> cube);
// The same without questions, noted.
void eraseCube(Ref<Cube> cube);

CubeSettings cubeSettings(Ref<Cube> cube);
Outcome CubeVerify(Ref<Cube> cube, CubeSettings& settings);
Outcome CubeUpdate(Ref<Cube> cube, const CubeSettings& settings);
Outcome CubeOk(Ref<Cube> cube, CubeSettings settings);  // verifies, then updates

CubeStatus CubeStatusOf(Ref<Cube> cube);
void CubeSetStatus(Ref<Cube> cube, CubeStatus status);
bool CubeGetIncrUpdate(Ref<Cube> cube);
Ref<Subset> CubeScope(Ref<Cube> cube);
std::uint32_t CubeDesiredPartitionSize(Ref<Cube> cube);
std::uint32_t CubeEstimatedRows(Ref<Cube> cube);
std::uint32_t CubeMaxNumPartLevels(Ref<Cube> cube);
bool CubeMultiProcess(Ref<Cube> cube);
bool CubeCanAutoPartition(Ref<Cube> cube);
bool CubeCompress(Ref<Cube> cube);
std::string CubeGetContainer(Ref<Cube> cube);
bool IsCubeLocal(Ref<Cube> cube);  // written as a file, not into a database
std::uint8_t CubeUpdateLock(Ref<Cube> cube);
Ref<Category> CubeCategory(Ref<Cube> cube);
Ref<CubeGroup> CubeMom(Ref<Cube> cube);
std::uint32_t CubeCreationStamp(Ref<Cube> cube);
bool CubeDrillThrough(Ref<Cube> cube);
void CubeSetDrillThrough(Ref<Cube> cube, bool on);
std::string cubeEffectiveName(Ref<Cube> cube);
std::string cubeEffectiveMeasureName(Ref<Cube> cube);
ClearText cubeEffectivePassword(Ref<Cube> cube);
Ref<SignOn> cubeEffectiveDatabase(Ref<Cube> cube);
Consolidate cubeEffectiveConsolidate(Ref<Cube> cube);

// The group's reports, then its own.
Ref<Report> CubeNextEffectiveReport(Ref<Cube> cube, Ref<Report> previous);
Ref<Report> CubeAddReport(Ref<Cube> cube, std::string_view name, std::string_view description);
Outcome CubeRemoveReport(Ref<Cube> cube, Ref<Report> report);  // its own only
Ref<Report> CubeNextReport(Ref<Cube> cube, Ref<Report> previous);
Ref<Report> CubeFindReportByName(Ref<Cube> cube, std::string_view name);
std::string CubeReportGetReportName(Ref<Report> report);
std::string CubeReportGetDescription(Ref<Report> report);

// ---- Where a cube is written

// The result file name: a placeholder for the save path, the group's part if it has one, and the cube's, each behind
// "::". No two cubes have the same.
struct ResultFileName {
    std::string specifiedName;  // as the user typed it; none: made from the cube's name
    std::string cubeName;
    Ref<CubeGroup> group;
    std::string groupFileName;  // none: the group's own
    bool onServer = false;
};
Outcome ConstructResultFileName(std::string& result, Ref<CubeDefinition> cube, const ResultFileName& parts);
// The file itself; for a group that isn't partitioned by time its directory.
std::string CubeGetOutputName(Ref<CubeDefinition> cube);
std::string CubyConstructOutputName(Ref<CubeDefinition> cube, std::string_view groupPart, std::string_view cubePart);
// Where it goes when the first file is in use.
std::string cubeAlternateOutputName(Ref<CubeDefinition> cube);

// ---- Built files. Cubes of the build server are left alone.

Outcome checkCubeFile(Ref<Cube> cube);            // sets the status by what the file says
Outcome cleanCubeFile(Ref<Cube> cube);            // forgets a file that is no longer the cube's
Outcome adoptCubeFile(Ref<CubeDefinition> cube);  // takes the file that is there for the cube's

// ---- Cube groups

Ref<CubeGroup> BorgCreate(ObjectId id = 0);
void BorgListLink(Ref<CubeGroup> group, unsigned position = LastPosition);
Ref<CubeGroup> BorgNextBorg(Ref<CubeGroup> previous);
Outcome BorgDelete(Ref<CubeGroup> group);  // with its members

CubeGroupSettings cubeGroupSettings(Ref<CubeGroup> group);
Outcome BorgVerify(Ref<CubeGroup> group, CubeGroupSettings& settings);
Outcome BorgUpdate(Ref<CubeGroup> group, const CubeGroupSettings& settings);
Outcome BorgOk(Ref<CubeGroup> group, CubeGroupSettings settings);

bool BorgVirtualCube(Ref<CubeGroup> group);  // partitioned by time
Ref<Dimension> BorgMainDim(Ref<CubeDefinition> group);
Ref<Level> BorgGroupLevel(Ref<CubeGroup> group);
Ref<Level> BorgSummaryLevel(Ref<CubeGroup> group);
Ref<Level> BorgDetailLevel(Ref<CubeGroup> group);
std::uint32_t BorgDesiredPartitionSize(Ref<CubeGroup> group);
std::uint32_t BorgEstimatedRows(Ref<CubeGroup> group);
std::uint32_t BorgMaxNumPartLevels(Ref<CubeGroup> group);
bool BorgMultiProcess(Ref<CubeGroup> group);
bool BorgCanAutoPartition(Ref<CubeGroup> group);
bool BorgDrillThrough(Ref<CubeGroup> group);
void BorgSetDrillThrough(Ref<CubeGroup> group, bool on);  // with its members

// Members, one for each category of the group level that qualifies.
Ref<Cube> BorgNextCube(Ref<CubeGroup> group, Ref<Cube> previous);
std::size_t BorgCubeIndex(Ref<CubeGroup> group, Ref<Cube> cube);
Outcome BorgMoveCube(Ref<CubeGroup> group, Ref<Cube> cube, unsigned position);
// Makes and deletes members until they fit the categories of `level`.
Outcome BorgUpdateCubes(Ref<CubeGroup> group, Ref<Level> level);
Outcome ApplicationUpdateBorgs();                                      // the same for all groups
Outcome RemoveBorgCubesOrNot(Ref<CubeGroup> group, Ref<Level> level);  // asks before members go
bool qualifiesForCube(Ref<CubeGroup> group, Ref<Category> category, Ref<Level> level = {});
CubeStatus BorgVirtualCubeGetStatus(Ref<CubeGroup> group);  // of all members together
// The model has moved on; built members of a group that is partitioned by time stay as they are.
void markOutOfStep(Ref<CubeGroup> group);

// The main dimension can't be missing: in the group, and for the user classes that see it.
Outcome BorgCheckView(Ref<CubeGroup> group);
Outcome BorgCheckUserView(Ref<CubeGroup> group);  // null: of all groups
Outcome BorgCheckUserViewOmit(Ref<Dimension> dimension, Ref<UserClass> user);
// Before a level goes: whether a group is made by it.
Outcome checkLevelOfGroups(Ref<Level> level);

Ref<Report> BorgAddReport(Ref<CubeGroup> group, std::string_view name, std::string_view description);
void BorgRemoveReport(Ref<CubeGroup> group, Ref<Report> report);
Ref<Report> BorgNextReport(Ref<CubeGroup> group, Ref<Report> previous);
Ref<Report> BorgFindReportByName(Ref<CubeGroup> group, std::string_view name);
std::string BorgReportGetReportName(Ref<Report> report);
std::string BorgReportGetDescription(Ref<Report> report);

Ref<Visual> BorgPSCreate();

}  // namespace engine
