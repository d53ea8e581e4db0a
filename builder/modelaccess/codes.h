// The codes of model objects and their settings. The kinds of objects are this layer's own, all others the engine's.
#pragma once

#include "builder/engine/expr/calc/datekinds.h"
#include "builder/engine/expr/calc/sourcekinds.h"
#include "builder/engine/model/codes.h"
#include "builder/language/outcome.h"

namespace modelaccess {

using language::MessageId;
using language::Outcome;

// What an object is now: a dimension becomes a date dimension when it gets a calendar, and its levels with it.
enum class ObjectType : std::uint8_t {
    None = 0,
    Association = 1,
    CalculationDefinition = 2,
    CategorySet = 3,
    Category = 4,
    Cube = 5,  // or a cube group
    CurrencyTable = 6,
    Currency = 7,
    CurrencyRate = 8,
    Source = 9,  // any data source, when lists are asked for; else one of an old kind
    SignOn = 10,
    Dimension = 11,
    Element = 12,
    Filter = 13,
    Level = 15,
    Measure = 16,
    UserClass = 17,
    View = 18,
    CalculatedMeasure = 19,
    CrosstabQuery = 21,
    DatabaseQuery = 22,
    FileQuery = 23,
    DefinitionQuery = 24,
    KelvaneModel = 25,
    KelvaneQuery = 26,
    PackageQuery = 27,
    Column = 28,
    CalculatedColumn = 29,
    PackageSource = 30,
    Attribute = 31,
    DrillDown = 32,
    DateLevel = 33,
    DateDimension = 34,
    RelativeTimeCategory = 35,  // a group of relative times
    SpecialCategory = 36,
    Model = 37,
    DateDrillDown = 38,
    PartitionStatus = 41,
    OrderBy = 43,
    AlternateQuery = 44,
    SuspendedModel = 45,
    Report = 46,
    ColumnReference = 47,
    CategorySearch = 49,
    Folder = 50,
};

using engine::AllocationType;
using engine::Answer;
using engine::AssociationRole;
using engine::AssociationType;
using engine::CategoryKind;
using engine::CharacterType;
using engine::ColumnOrigin;
using engine::ColumnStorage;
using engine::Consolidate;
using engine::CubeKind;
using engine::CubeStatus;
using engine::CurrencyTableKind;
using engine::DataClass;
using engine::DateDetail;
using engine::DateFunction;
using engine::DateGeneration;
using engine::DateInput;
using engine::DuplicatesRollup;
using engine::ExtraWeek;
using engine::Inclusion;
using engine::LevelStatus;
using engine::MakeCube;
using engine::MeasureInclusion;
using engine::MeasureStorage;
using engine::MissingValue;
using engine::NodeKind;
using engine::Optimize;
using engine::OrderDefault;
using engine::PartialWeek;
using engine::Rollup;
using engine::SearchField;
using engine::SortDirection;
using engine::SourceStatus;
using engine::SourceType;
using engine::TimeAggregate;
using engine::TimeArray;
using engine::TimeRollup;
using engine::Timing;
using engine::ViewKind;
using engine::ViewStatus;

}  // namespace modelaccess
