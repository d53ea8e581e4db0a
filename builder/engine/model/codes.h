// The codes of model objects and their settings, as model files keep them. They stand alone, so that programs share
// them without knowing any record.
#pragma once

#include <cstdint>

namespace engine {

// What the user chose in a message; also the default that the engine proposes.
enum class Answer : std::uint8_t { None, Ok, Cancel, Quit, Retry, Ignore, Yes, No };

// Whether new categories are ordered.
enum class OrderDefault : std::uint8_t { Undefined, Yes, No, AsPreferred };

// ---- Associations with source columns

enum class AssociationRole : std::uint8_t {
    None,
    Source,
    Label,
    Description,
    Tag,  // short name
    CategoryCode,
    OrderBy,  // its context is the drill path that it orders
    Rate,
    CountryCode,
    CurrencyDate,
    DrillThrough,
};
enum class AssociationType : std::uint8_t { None, Column, PackageItem };

// ---- Dimensions, levels and categories

enum class CategoryKind : std::uint8_t { None, Leaf, Special, Parent, Drill, Root };
enum class Inclusion : std::uint8_t { None, Default, Generate, Suppress, Retain, Filtered };
enum class LevelStatus : std::uint8_t { None, Shown, Clipped, Suppressed };
enum class SortDirection : std::uint8_t { None, Descending, Ascending };
enum class DateGeneration : std::uint8_t { Undefined, Default, All, Need, None };
enum class TimeAggregate : std::uint8_t { Undefined, None, Single, ToDate, ToDateGroup, Running, RunningGroup };
enum class AllocationType : std::uint8_t { Undefined, Default, None, Constant, Allocate };

enum class SearchField : std::uint16_t {
    None,
    LabelOrCode,
    Code,
    Id,
    SourceValue,
    OrderValue,
    Description,
    AnyButDescription,
    Any,
};

// ---- Views

enum class ViewKind : std::uint8_t { None, AllCategories, OmitDimension, Custom };
enum class ViewStatus : std::uint8_t {
    Shown,
    Apex,
    Excluded,  // because an ancestor is, or it lies outside the apex
    Summarized,
    Hidden,  // below a summarized or cloaked category
    Filtered,
    Suppressed,
    Cloaked,
};
// What a category is in a diagram, by its status in the diagram's view.
enum class NodeKind : std::uint8_t {
    None,
    Plain,
    WithLevel,
    Collapsed,
    Summarized,
    Suppressed,
    Filtered,
    Hidden,
    Cloaked,
    SuppressedCollapsed
};

// ---- Measures

enum class Rollup : std::uint8_t {
    None,
    Default,
    Sum,
    Minimum,
    Maximum,
    Average,
    Count,
    CountAll,
    Any,
    External,
    CategoryCount,
};
enum class TimeRollup : std::uint8_t { None, Default, Minimum, Maximum, First, Last, Current, Average, Summary };
enum class Timing : std::uint8_t { None, Default, BeforeRollup, AfterRollup };
enum class MeasureStorage : std::uint8_t { None, Default, Int16, Int32, Float64 };
enum class DuplicatesRollup : std::uint8_t { None, Default, Sum, Minimum, Maximum, Average, First, Last };
enum class MissingValue : std::uint8_t { None, Default, Zero, NotAvailable };
enum class MeasureInclusion : std::uint8_t { None, Yes, Indirect, No };  // Indirect: an included calculation needs it

// ---- Cubes and currencies

enum class CubeKind : std::uint8_t { None, Group, Cube };
enum class MakeCube : std::uint8_t { None, Default, On, Off };
enum class Optimize : std::uint8_t { None, Default, Categories, DataPasses, DirectCreate, AutoPartition, PriorMarking };
enum class Consolidate : std::uint8_t { None, Default, No, Yes, Presorted };
enum class CubeStatus : std::uint8_t { Undefined, New, Ok, Warnings, Invalid, Failed, Busy, Missing };
enum class CurrencyTableKind : std::uint8_t { None, Base, Euro };

}  // namespace engine
