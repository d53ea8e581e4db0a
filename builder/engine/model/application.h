// The model's root: the one record that holds the lists of all other objects, the model-wide settings and the counts.
#pragma once

#include "builder/engine/dimension/dimension.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/signon.h"
#include "builder/engine/model/source.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/model/visual.h"

namespace engine {

// Whether new categories are ordered.
enum class OrderDefault : std::uint8_t { Undefined, Yes, No, AsPreferred };

enum class UpdateAction : std::uint8_t {
    None,
    Cycle = 1,
    Delete = 2,
    Make = 3,  // or change
    UserClassList = 4,
    CubeList = 5,
    SourceList = 6,
    MeasureList = 7,
    DimensionList = 8,
    CategoryKind = 9,
    CategoryJoin = 10,
    CategoryMoveVertical = 11,
    CategoryMoveLevel = 12,
    LevelMoveBefore = 13,
    LevelMoveAfter = 14,
    LevelNewDrill = 15,
    ViewList = 16,
    ColumnList = 17,
    CubeGroupCubeList = 19,
    CubeUserList = 20,
    SignOnList = 21,
    WholeModel = 22,
    ChildrenSorted = 23,
};
// A change that the build server and incremental cubes have yet to take over.
struct Update {
    std::uint32_t cycle = 0;
    ObjectId object = 0;
    std::uint8_t kind = 0;  // of the object, for the order in which updates are written
    UpdateAction action = UpdateAction::None;
    Links<Update> links;
    ROOT_RECORD(Update, cycle, object, kind, action, links)
};

struct DimensionReference {
    Ref<Dimension> dimension;
    Links<DimensionReference> links;
    ROOT_RECORD(DimensionReference, dimension, links)
};

// A share that a definition file names before its target is there.
struct PendingShare {
    Ref<Object> sharer;
    Tag code;
    Ref<Object> target;
    Links<PendingShare> links;
    ROOT_RECORD(PendingShare, sharer, code, target, links)
};

// What the user's action still has to do to an object when it ends.
struct PendingAction {
    ObjectId object = 0;
    Links<PendingAction> links;
    ROOT_RECORD(PendingAction, object, links)
};
inline const Index<PendingAction> pendingActions([](Ref<PendingAction> action) { return Key(0, action->object); });

// States that make changes of the model ask first.
inline constexpr std::uint32_t IncrementalCubes = 1;  // a cube is marked for incremental update
inline constexpr std::uint32_t TimePartitionedGroups = 2;

struct Application : Object {
    bool defaultOrdered = false;
    OrderDefault orderDefault = OrderDefault::AsPreferred;
    bool useUserClassBuilder = false;
    bool synchronizeOnConnect = false;
    bool serverLinked = false;
    bool autoUpdate = false;
    bool includeUsers = false;
    bool useAuthenticator = false;
    bool buildCubesByQuery = false;
    Tag rootName;  // "MainApp"
    Tag readerText;
    Tag serverPath;
    Tag clientPath;
    Tag serverConnection;
    Tag serverLink;
    Tag dataWorkPath;
    Tag registerName;
    std::uint32_t highestId = 101;
    std::uint32_t secondId = 102;
    std::int32_t nameCounter = -1;
    std::uint32_t updateCycle = 1;
    std::uint32_t synchronizedCycle = 0;
    std::uint32_t synchroStamp = 0;
    std::uint32_t modelStamp = 0;
    std::uint32_t clientStamp = 0;
    std::uint32_t serverStamp = 0;
    std::uint32_t incrementalState = 0;
    std::uint32_t languageId = 0;
    std::uint32_t securityGeneration = 0;
    std::uint32_t securityKeyGeneration = 0;
    Ref<UserClass> securityRoot;
    Ref<Cube> lastCube;

    std::uint32_t categoryCount = 0;
    std::uint32_t cubeCount = 0;
    std::uint32_t dimensionCount = 0;
    std::uint32_t measureCount = 0;
    std::uint32_t queryCount = 0;
    std::uint32_t userClassCount = 0;

    Ref<Dimension> dimensions;
    Ref<DimensionReference> partitionDimensions;
    Ref<Level> levels;
    Ref<Measure> measures;
    Ref<UserClass> userClasses;
    Ref<CubeDefinition> cubes;
    Ref<Source> sources;
    Ref<Folder> rootFolders;
    Ref<SignOn> signOns;
    Ref<Subset> subsets;
    Ref<CurrencyTable> currencyTables;
    Ref<Currency> currencies;
    Ref<Report> reports;
    Ref<DrillThroughLimit> drillThroughLimits;
    Ref<Partition> partitions;
    Ref<Update> updates;
    Ref<Visual> visuals;
    Ref<PendingShare> pendingShares;
    Ref<PendingAction> pendingUserActions;
    RECORD(Application, Object, defaultOrdered, orderDefault, useUserClassBuilder, synchronizeOnConnect, serverLinked,
           autoUpdate, includeUsers, useAuthenticator, buildCubesByQuery, rootName, readerText, serverPath, clientPath,
           serverConnection, serverLink, dataWorkPath, registerName, highestId, secondId, nameCounter, updateCycle,
           synchronizedCycle, synchroStamp, modelStamp, clientStamp, serverStamp, incrementalState, languageId,
           securityGeneration, securityKeyGeneration, securityRoot, lastCube, categoryCount, cubeCount, dimensionCount,
           measureCount, queryCount, userClassCount, dimensions, partitionDimensions, levels, measures, userClasses,
           cubes, sources, rootFolders, signOns, subsets, currencyTables, currencies, reports, drillThroughLimits,
           partitions, updates, visuals, pendingShares, pendingUserActions)
};

// The model's own lists.
inline constexpr List modelDimensions{&Application::dimensions, &Dimension::links};
inline constexpr List modelPartitionDimensions{&Application::partitionDimensions, &DimensionReference::links};
inline constexpr List modelLevels{&Application::levels, &Level::links};
inline constexpr List modelMeasures{&Application::measures, &Measure::links};
inline constexpr List modelUserClasses{&Application::userClasses, &UserClass::links};
inline constexpr List modelCubes{&Application::cubes, &CubeDefinition::links};
inline constexpr List modelSources{&Application::sources, &Source::links};
inline constexpr List modelFolders{&Application::rootFolders, &Folder::links};
inline constexpr List modelSignOns{&Application::signOns, &SignOn::links};
inline constexpr List modelSubsets{&Application::subsets, &Subset::links};
inline constexpr List modelCurrencyTables{&Application::currencyTables, &CurrencyTable::links};
inline constexpr List modelCurrencies{&Application::currencies, &Currency::links};
inline constexpr List modelReports{&Application::reports, &Report::links};
inline constexpr List modelDrillThroughLimits{&Application::drillThroughLimits, &DrillThroughLimit::links};
inline constexpr List modelPartitions{&Application::partitions, &Partition::links};
inline constexpr List modelUpdates{&Application::updates, &Update::links};
inline constexpr List modelVisuals{&Application::visuals, &Visual::links};
inline constexpr List modelPendingShares{&Application::pendingShares, &PendingShare::links};
inline constexpr List modelPendingActions{&Application::pendingUserActions, &PendingAction::links};

}  // namespace engine
