// The settings of every kind of object: plain structs, which Edit copies hold (edit.h).
//
// Each field stands for one setting of the engine. Words that are also in use for it stand beside it. Dates are numbers
// of the form YYYYMMDD.
#pragma once

#include "builder/modelaccess/category.h"
#include "builder/modelaccess/cube.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/measure.h"
#include "builder/modelaccess/source.h"
#include "platform/cipher/cleartext.h"

namespace modelaccess {

using platform::ClearText;

// ---- What several kinds have in a list

// Binds its owner to a column of a source, by the column's name.
struct Association {
    LwAssociation object{};  // the one in the model; none for a new one
    AssociationRole role = AssociationRole::Source;
    AssociationType type = AssociationType::Column;
    std::string label{};      // as users see it
    std::string reference{};  // the column's name, or what the package calls its item; none: the label
    LwDrillDown context{};    // the drill path that an order-by column orders
    std::string description{};
    friend bool operator==(const Association&, const Association&) = default;
};

// A report that values can be followed to (drill-through).
struct Report {
    std::uint32_t stored = 0;  // which one of the model it is; 0 for a new one
    std::string name{}, description{};
    std::vector<LwObject> excluded{};  // dimensions and levels that don't go along
    friend bool operator==(const Report&, const Report&) = default;
};

// ---- Dimensions

// What only a time dimension has.
struct DimensionCalendar {
    std::uint32_t earliestDate = 19010101, latestDate = 21001231;
    std::uint32_t workDays = 0x7F;  // bit d: weekday d, 0 is Sunday
    bool manualPeriod = false;      // the current period is set by hand
};

struct DimensionSettings {
    std::string name{}, description{};
    bool newCategoriesLocked = false;  // data makes no new categories
    bool excludeAutoPartition = false;
    std::string defaultCategory{};  // its code
    bool time = false;              // a time (date) dimension
    DimensionCalendar calendar{};
    std::vector<Association> associations{};
};

// How a drill path of a time dimension cuts time.
struct DrillCalendar {
    std::uint32_t yearStart = 0;                   // the first day of some year
    std::uint8_t weekStart = 0;                    // 0 is Sunday
    PartialWeek partialWeek = PartialWeek::Split;  // week span: where a week goes that lies in two periods
    ExtraWeek extraWeek = ExtraWeek::None;         // week add: when a lunar year gets a 53rd week
    bool lunar = false;
};

struct DrillDownSettings {
    std::string name{}, description{};
    std::string code{}, shortName{};           // tag
    Inclusion inclusion = Inclusion::Default;  // retention
    bool hideValue = false;
    bool primary = false;
    LwLevel joinLevel{};  // convergence level: where it meets the other paths
    DrillCalendar calendar{};
};

// What only a level of a time dimension has.
struct LevelPeriod {
    DateFunction function = DateFunction::None;
    DateGeneration generation = DateGeneration::Need;
    std::string labelFormat{};   // of its categories' labels, with the letters of the user's language
    std::uint16_t timeRank = 0;  // 0: the one that fits its function
};

// How a level's categories are ordered on one drill path.
struct LevelOrder {
    LwDrillDown drillDown{};
    ColumnStorage storage = ColumnStorage::Text;  // store type: how the values compare
    bool descending = false;
    friend bool operator==(const LevelOrder&, const LevelOrder&) = default;
};

struct LevelSettings {
    std::string name{}, description{};
    Inclusion inclusion = Inclusion::Default;  // retention: of categories that are no longer in the data
    std::string blankSubstitute{};             // label of categories without a source value
    std::string format{};
    std::uint16_t partition = 0;
    bool unique = false;      // its source values are unique across the level
    bool uniqueMove = false;  // a category whose value shows up below another parent moves there
    bool newCategoriesLocked = false;
    bool refreshLabels = false, refreshShortNames = false, refreshDescriptions = false;  // from the data, at each build
    LwObject shares{};  // the category or level above whose values it shows
    LevelPeriod period{};
    std::vector<LevelOrder> orders{};  // one for each drill path that it lies on
    std::vector<Association> associations{};
};

struct ViewSettings {
    std::string name{}, description{};
    ViewKind kind = ViewKind::Custom;
    LwCategory apex{};  // the view begins there; none: at the root
    LwUserClass userClass{};
};

// ---- Categories

struct CategoryStatus {
    LwView view{};
    ViewStatus status = ViewStatus::Shown;
    friend bool operator==(const CategoryStatus&, const CategoryStatus&) = default;
};

// What period a special category of a time dimension stands for.
struct RelativeTime {
    TimeAggregate aggregate = TimeAggregate::None;
    int targetOffset = 0, contextOffset = 0;  // in periods from the current one, which is 0
    unsigned runningPeriods = 0;
    LwLevel targetLevel{};  // none: the current one
    LwLevel toDateLevel{};  // none: all of time
    LwLevel contextLevel{};
    LwDrillDown drillDown{};  // none: the primary one
};

// The value that sorts a category among its siblings on one drill path.
struct CategoryOrder {
    LwDrillDown drillDown{};
    std::string value{};
    friend bool operator==(const CategoryOrder&, const CategoryOrder&) = default;
};

struct CategorySettings {
    std::string label{}, description{};
    std::string code{};                        // unique in the dimension
    std::string sourceValue{};                 // key name: the value in the data that makes the category
    std::string shortName{};                   // tag
    Inclusion inclusion = Inclusion::Default;  // retention
    std::uint16_t partition = 0;
    bool orphanage = false;    // collects the children whose parents are missing
    bool reverseSign = false;  // sign
    bool hideValue = false;
    LwCategory shares{};       // whose values it shows
    std::string expression{};  // of a calculated category
    std::string format{};      // of its values
    unsigned formatDecimals = 0;
    std::vector<CategoryOrder> orders{};     // one for each drill path that it lies on
    std::vector<CategoryStatus> statuses{};  // of a new category in the dimension's views

    // Special categories only.
    bool rollup = true;  // its members add up
    RelativeTime relativeTime{};
};

struct CalculationSettings {
    std::string name{}, description{};
    std::string expression{};
    bool group = true;  // the categories that it makes lie in one of their own
};

struct CategorySetSettings {
    std::string label{}, description{};
    std::vector<LwCategory> categories{};
};

// ---- Measures

struct MeasureSettings {
    std::string name{}, description{};
    std::string label{}, shortName{};  // tag; none of either: the name
    std::string format{};              // none: made from the decimals
    unsigned formatDecimals = 0;
    Rollup rollup = Rollup::Default;              // regular rollup
    TimeRollup timeRollup = TimeRollup::Default;  // time state rollup
    DuplicatesRollup duplicatesRollup = DuplicatesRollup::Default;
    std::string weight{}, timeWeight{}, duplicatesWeight{};  // names of measures; no weight: all measures
    Timing timing = Timing::AfterRollup;
    MeasureStorage storage = MeasureStorage::Default;
    unsigned decimals = 0;  // precision
    unsigned scale = 0;     // output scale
    MissingValue missingValue = MissingValue::Default;
    bool ignoreMissing = false;
    bool reverseSign = false;  // sign
    bool currency = false;     // can be converted
    bool drillThrough = false;
    bool folder = false;  // only groups other measures
    LwMeasure parent{};   // the folder that it lies in
    // At most one of these: it is then a calculated measure, or counts the categories of a level.
    std::string expression{};
    LwLevel countedLevel{};
    std::vector<Association> associations{};
    std::vector<Report> reports{};

    // Makes it count a level's categories, with the rollup that belongs to that; without a level no longer.
    void setCountedLevel(const LwLevel& level);
};

// ---- Data sources

struct Filter {
    LwFilter object{};  // the one in the model; none for a new one
    std::string name{}, originalName{};
    std::string condition{};  // expression
    bool combineWithAnd = true;
    friend bool operator==(const Filter&, const Filter&) = default;
};

// Which fields count depends on the type: sourceKinds() tells.
struct SourceSettings {
    std::string name{}, description{};
    SourceType type = SourceType::DataSource;
    std::string path{}, serverPath{};  // local path, and the one on the build server
    std::string dataRange{};           // the table, query or named range in the file (range name)
    std::string columnsRange{};
    CharacterType characterType = CharacterType::Ansi;
    std::string fieldSeparator{","};
    char decimalPoint = '.', thousandsSeparator = ',';
    SourceStatus status = SourceStatus::PopulateCreateDefault;  // timing: what it makes, and when
    bool setsCurrentPeriod = true;
    bool maximizeSpeed = false;  // deep drill-down
    bool preSummarized = false;  // external: its values are rolled up already
    bool multiProcess = false;   // a process of its own reads it
    bool onServer = false;
    std::string sql{};
    unsigned isolationLevel = 0;
    bool sqlEditable = false;
    bool preAggregate = false;   // the database adds up
    bool columnsLoaded = false;  // else the next update reads which columns there are
    std::vector<LwSignOn> signOns{};
    std::vector<Filter> filters{};  // of a package query
    std::string packageModel{}, package{};
    bool remotePackage = false;  // its queries are never made anew by themselves
};

struct ColumnSettings {
    std::string name{}, description{};
    std::string originalName{};   // in the source
    std::string referenceName{};  // of a package item
    DataClass dataClass = DataClass::Default;
    ColumnStorage storage = ColumnStorage::Default;
    ColumnOrigin origin = ColumnOrigin::Source;
    std::uint32_t offset = 0, width = 0;  // its place, counted from 0, and size; 0 keeps the one it has
    int inputScale = 0;
    unsigned scale = 0, decimals = 0;
    DateInput dateInput = DateInput::Predefined;
    DateDetail dateDetail = DateDetail::Unspecified;  // degree of detail
    std::string detailLevel{};
    TimeArray timeArray = TimeArray::Off;
    std::string timeColumn{};
    unsigned timeArrayStartMonth = 1;
    std::string expression{};  // of a calculated column
};

struct SignOnSettings {
    std::string name{}, description{};
    std::string userId{};
    ClearText password{}, connection{};  // connection: the qualified database name
    bool promptForPassword = true;       // an empty password is allowed
    std::uint8_t databaseType = 255;
    std::string databaseTypeName{};
    bool useDirectory = false;  // the security directory gives user and password
    bool manual = true;         // entered by hand
    LwSignOn alias{};           // whose values it takes
};

// ---- Cubes and who sees them

// What a cube or a user class shows: all but what is named here.
struct Subset {
    struct Part {
        LwDimension dimension{};
        ViewKind kind = ViewKind::AllCategories;
        LwView view{};  // of a custom view
        friend bool operator==(const Part&, const Part&) = default;
    };
    std::vector<Part> dimensions{};
    std::vector<LwMeasure> excludedMeasures{};
    friend bool operator==(const Subset&, const Subset&) = default;
};

// A file that a cube reads in place of a source's own (alternate query path).
struct AlternatePath {
    LwDataSource source{};
    std::string path{}, serverPath{};
    friend bool operator==(const AlternatePath&, const AlternatePath&) = default;
};

// What makes a cube a group: one cube for each category of a level.
struct CubeGrouping {
    LwDimension dimension{};  // main dimension; none: a single cube
    LwLevel level{}, summaryLevel{}, detailLevel{};
    bool timePartitioned = false;  // virtual cube: one file for each period, shown as one cube
};

struct CubeSettings {
    std::string name{}, description{};
    std::string measureName{};
    std::string file{};  // specified file name; none: made from the name
    std::string alternateFile{};
    bool useAlternateFile = false;
    ClearText password{};
    MakeCube makeCube = MakeCube::Default;  // cube creation
    Optimize optimize = Optimize::Default;
    Consolidate consolidate = Consolidate::Default;
    bool incrementalUpdate = false;
    bool compress = false;
    bool drillThrough = false;
    bool cacheCrosstabs = false;
    bool multiProcess = false;
    bool blockParentTotals = false;  // filtered NA
    bool onServer = false;
    bool useDirectory = false;  // its rights come from the security directory (auto access)
    std::string container{};
    LwSignOn signOn{};  // of the database that a container names
    std::uint32_t estimatedRows = 10'000'000, desiredPartitionSize = 500'000, maximumPartitionLevels = 5;
    CubeGrouping group{};
    Subset subset{};
    std::vector<LwUserClass> users{};  // none: everybody
    std::vector<Report> reports{};
    std::vector<AlternatePath> alternatePaths{};
};

struct UserClassSettings {
    std::string name{}, description{};
    Subset subset{};
};

// ---- Currencies

struct CurrencyTableSettings {
    std::string name{}, description{};
    CurrencyTableKind kind = CurrencyTableKind::Base;
    std::vector<Association> associations{};
};

struct CurrencySettings {
    std::string label{}, countryCode{}, countryLabel{}, symbol{};
    unsigned decimals = 2;
    bool formatOverride = false;
    bool inMonetaryUnion = false;
    std::string unionEntryDate{};  // YYYYMMDD
    LwLevel dateLevel{};
};

struct CurrencyRateSettings {
    double rate = 0;
    bool bySource = false;  // read from a source, not typed in
    LwCategory date{};      // none: the default rate
    LwCurrencyRecord currency{};
    LwCurrencyTable table{};
};

// ---- The model

struct ModelSettings {
    std::string name{}, description{};
    OrderDefault orderDefault = OrderDefault::AsPreferred;  // of new categories
    bool useDirectory = false;                              // auto access
    bool includeUserClasses = false;
    bool useUserClassBrowser = false;
    std::string directoryNamespace{};  // register name
    std::string serverPath{}, serverConnection{};
    bool synchronizeOnConnect = false, autoUpdate = false;
};

}  // namespace modelaccess
