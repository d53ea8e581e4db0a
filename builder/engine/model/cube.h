// Cube definitions: what a build makes, where it puts it and how. A cube group makes one cube for each category of a
// level.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Category;
struct Dimension;
struct Level;
struct SignOn;
struct Source;
struct Subset;
struct UserReference;

enum class CubeKind : std::uint8_t { None, Group, Cube };
enum class MakeCube : std::uint8_t { None, Default, On, Off };
enum class Optimize : std::uint8_t { None, Default, Categories, DataPasses, DirectCreate, AutoPartition, PriorMarking };
enum class Consolidate : std::uint8_t { None, Default, No, Yes, Presorted };
enum class CubeStatus : std::uint8_t { Undefined, New, Ok, Warnings, Invalid, Failed, Busy, Missing };

// The files that a cube reads in place of a query's own.
struct AlternateSource {
    Ref<Source> source;
    Tag clientPath;
    Tag serverPath;
    Links<AlternateSource> links;
    ROOT_RECORD(AlternateSource, source, clientPath, serverPath, links)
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
    Tag resultFileName;     // the full name; no two cubes have the same
    Tag measureName;        // of the measure table of a cube in a database
    Tag specifiedFileName;  // as the user typed it
    Text password;          // enciphered
    Text previousPassword;  // the one in force before the first change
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
    Links<CubeDefinition> links;  // the model's list
    RECORD(CubeDefinition, Object, kind, makeCube, optimize, consolidate, incrementalUpdate, onServer, filtered,
           useAuthenticator, useAlternateFileName, compress, drillThrough, multiProcess, cacheCrosstabs, resultFileName,
           measureName, specifiedFileName, password, previousPassword, container, alternateFileName, users,
           expandedUsers, sources, scope, database, estimatedRows, desiredPartitionSize, maximumPartitionLevels,
           serverCube, links)
};
inline constexpr List alternateSourcesOf{&CubeDefinition::sources, &AlternateSource::links};
inline const Index<CubeDefinition> cubesByResultFile([](Ref<CubeDefinition> cube) {
    return Key(cube->resultFileName);
});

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
    Ref<Cube> members;
    Ref<Dimension> mainDimension;
    Ref<Level> groupLevel;
    Ref<Level> summaryLevel;
    Ref<Level> detailLevel;
    RECORD(CubeGroup, CubeDefinition, timePartitioned, members, mainDimension, groupLevel, summaryLevel, detailLevel)
};
inline constexpr List cubesOf{&CubeGroup::members, &Cube::siblings};
inline const Index<Cube> cubesByCategory([](Ref<Cube> cube) { return Key(cube->group, cube->category.number); });

}  // namespace engine
