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

// What happened to an object.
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
    Tag dataWorkPath;  // directories, separated by ";"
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
    RECORD(Application, Object, defaultOrdered, orderDefault, useUserClassBuilder, synchronizeOnConnect, serverLinked,
           autoUpdate, includeUsers, useAuthenticator, buildCubesByQuery, rootName, readerText, serverPath, clientPath,
           serverConnection, serverLink, dataWorkPath, registerName, highestId, secondId, nameCounter, updateCycle,
           synchronizedCycle, synchroStamp, modelStamp, clientStamp, serverStamp, incrementalState, languageId,
           securityGeneration, securityKeyGeneration, securityRoot, lastCube, categoryCount, cubeCount, dimensionCount,
           measureCount, queryCount, userClassCount, dimensions, partitionDimensions, levels, measures, userClasses,
           cubes, sources, rootFolders, signOns, subsets, currencyTables, currencies, reports, drillThroughLimits,
           partitions, updates, visuals)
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

// ---- The current model. Without one, getters give nothing and setters do nothing.

// A fresh root in the current store. It is the model's when ApplicationSetApp took it.
Ref<Application> ApplicationCreate();
Ref<Application> ApplicationFind();  // the root of the current store; null when it has none
void ApplicationSetApp(Ref<Application> root);
Ref<Application> ApplicationId();
void ApplicationLink(Ref<Application> root);  // makes it the one that ApplicationFind finds
void ApplicationDelete(Ref<Application> root);
Ref<Visual> ApplicationPSCreate();
// Refuses a model of a newer version; puts old settings right.
Outcome ApplicationUpgradeVersion();
void ApplicationCleanRunTimeTables();

std::uint32_t ApplicationCycle();
void ApplicationSetCycle(std::uint32_t cycle);
void ApplicationSetSynchroStamp(std::uint32_t stamp);
std::uint32_t ApplicationClientStamp();
void ApplicationSetClientStamp(std::uint32_t stamp);
std::uint32_t ApplicationServerStamp();
void ApplicationSetServerStamp(std::uint32_t stamp);
OrderDefault ApplicationOrderDefault();
void ApplicationSetOrderDefault(OrderDefault order);
bool ApplicationDefaultOrdered();
void ApplicationSetDefaultOrdered(bool ordered);
bool ApplicationGetOrderByDefault();  // with the user's preference
bool ApplicationUseUCB();
void ApplicationSetUCB(bool use);
std::string ApplicationGetName();
std::string ApplicationGetServerConnect();
void ApplicationSetServerConnect(std::string_view connection);
std::string ApplicationGetRegisterName();
void ApplicationSetRegisterName(std::string_view name);
std::string ApplicationGetClientPath(Ref<Application> root = {});
void ApplicationSetClientPath(std::string_view path);
std::string ApplicationGetServerPath(Ref<Application> root = {});
void ApplicationSetServerPath(std::string_view path);
std::string ApplicationGetRegisterPath();  // the work directories, separated by ";"
void ApplicationSetRegisterPath(std::string_view paths);
Ref<UserClass> ApplicationWDRootUser();
void ApplicationSetWDRootUser(Ref<UserClass> user);
std::uint32_t ApplicationWdGeneration();
void ApplicationSetWdGeneration(std::uint32_t generation);
std::uint32_t ApplicationWDKeyGen();
void ApplicationSetWDKeyGen(std::uint32_t generation);
bool ApplicationAutoUpdate();
bool ApplicationSynchOnConnect();
bool ApplicationGetIncludeUsers();
void ApplicationSetIncludeUsers(bool include);
bool ApplicationUseAuthenticator();
void ApplicationSetUseAuthenticator(bool use);
Ref<Cube> ApplicationGetLastCube();
bool ApplicationBuildCubesByQuery();
bool ApplicationModified();
void ApplicationSetModified(bool modified);

// How the user signed on to the directory, and to its other interface. Kept in memory only.
struct AuthenticatorValues {
    std::string login, password, userClass;
};
AuthenticatorValues& authenticator();
AuthenticatorValues& oleAuthenticator();

std::uint32_t ApplicationCategoryCount();
std::uint32_t ApplicationCubyCount();
std::uint32_t ApplicationDimensionCount();
std::uint32_t ApplicationMeasureCount();
std::uint32_t ApplicationQueryCount();
// What creating and deleting families call. Asks once when the model outgrows what is supported.
Outcome ApplicationAddCategories(std::int32_t count);

// ---- Finding. By name: the whole text. By index: one past the end gives the last.

Ref<Dimension> ApplicationFindDimensionByName(std::string_view name);  // of several the last
Ref<SignOn> ApplicationFindDatabaseByName(std::string_view name);      // likewise
Ref<Measure> ApplicationFindMeasureByName(std::string_view name);
Ref<Source> ApplicationFindQueryByName(std::string_view name);
Ref<CurrencyTable> ApplicationFindCurrencyTableByName(std::string_view name);
Ref<CurrencyTable> ApplicationFindCurrencyTableByType(CurrencyTableKind kind);
CurrencyTableKind ApplicationGetCurrencyTableType(Ref<CurrencyTable> table);
Ref<Dimension> ApplicationFindDimensionByIndex(std::size_t index);
Ref<SignOn> ApplicationFindDatabaseByIndex(std::size_t index);
Ref<Measure> ApplicationFindMeasureByIndex(std::size_t index);
Ref<Source> ApplicationFindQueryByIndex(std::size_t index);

// Null gives the first, the last gives null.
Ref<Level> ApplicationNextLevel(Ref<Level> previous);
Ref<Source> ApplicationNextSource(Ref<Source> previous);
Ref<Folder> ApplicationNextRootFolder(Ref<Folder> previous);
Ref<CurrencyTable> ApplicationNextCurrencyTable(Ref<CurrencyTable> previous);
Ref<Currency> ApplicationNextCurrency(Ref<Currency> previous);
Ref<Source> ApplicationNextFlarelSource(Ref<Source> previous);

Ref<Dimension> ApplicationNextPartitionDimension(Ref<Dimension> previous);
void ApplicationAddPartitionDimension(Ref<Dimension> dimension);
void ApplicationRemovePartitionDimension(Ref<Dimension> dimension);
void ApplicationResetPartitions();

Ref<Folder> ApplicationAddRootFolder(ObjectId id, std::string_view name);
void ApplicationRemoveRootFolder(Ref<Folder> folder);
Ref<Folder> ApplicationGetDataSourcesFolder();

bool ApplicationHasVirtualCube();
bool ApplicationHasPreSummarizedQuery();
bool ApplicationSourceNamed();
bool ApplicationUsesFlarel();
// Whether the model allows time-based partitioned cubes; else why not.
Outcome ApplicationCanHaveVirtualCube();

// ---- Settings of the model's property sheet

struct ApplicationSettings {
    std::string name, serverPath, serverConnection;
    bool autoUpdate = false, synchronizeOnConnect = false;
};
ApplicationSettings applicationSettings();
Outcome ApplicationVerify(const ApplicationSettings& settings);
void ApplicationUpdate(const ApplicationSettings& settings);
Outcome ApplicationOk(const ApplicationSettings& settings);  // verifies, then updates
void ApplicationDivorceServer();
// At the end of a user's action: what families have still to do, then all windows of categories.
Outcome ApplicationFinishUserAct();

// ---- Changes that others wait for

void ApplicationCreateUpdate(ObjectId object, std::uint32_t cycle, std::uint8_t kind, UpdateAction action);
// Before the list is written: by kind, action, distance from the root and object.
void ApplicationSortUpdates();
// Recomputes whether cubes are incremental or partitioned by time.
void ApplicationUpdateIncrementalState();
// Asks before a change that would put incremental or partitioned cubes out of step. `message` names the change.
// Cancelled when the user refuses.
Outcome ApplicationCheckIncrementalEx(MessageId message, bool incremental, bool partitioned);
Outcome ApplicationCheckIncremental(MessageId message);

}  // namespace engine
