// The codes of sources and their columns. They stand alone, so that what reads sources without a model shares them.
#pragma once

#include <cstdint>

namespace engine {

enum class SourceKind : std::uint8_t { None, Package, Query };
enum class SourceType : std::uint8_t {
    None,
    DelimitedWithNames,
    Delimited,
    Package,
    DataSource,  // a query-definition file or a database
    Access,
    AccessQuery,
    DBase,
    Paradox,
    LotusCrosstab,
    ExcelCrosstab,
    LotusDatabase,
    ExcelDatabase,
    PortableFile,
    FoxPro,
    Clipper,
    FixedText,
    FixedTextWithoutLineEnds,
    Dictionary,
    ManualSql,
    PackageRecord,
    KelvaneQuery,
};
// Whether the source makes categories (Populate) and gives data to cubes (Create; Default: when it has a measure).
enum class SourceStatus : std::uint8_t {
    None,
    Neither,
    PopulateOnly,
    CreateDefault,
    PopulateCreateDefault,
    CreateWhenPopulating,
    PopulateCreateWhenPopulating,
    CreateOnly,
    PopulateCreate,
};
enum class CharacterType : std::uint8_t { None, Default, Oem, Ansi, Multibyte };
enum class TimeArray : std::uint8_t { None, Off, Quarter, Month, Month13, Quarter6, Month18, Quarter8, Month24 };

enum class ColumnStorage : std::uint8_t { None, Default, Int16, Int32, Float64, Text };
enum class DataClass : std::uint8_t { None, Default, Description, Date, Quantity, Ignore, Member };
enum class ColumnOrigin : std::uint8_t { None, Source, Generated, Calculated, Manual };
// Quarter to Day stand in old models only: no date can be read by them.
enum class DateInput : std::uint8_t { None, Predefined, Ymd, Dmy, Mdy, Ym, My, Y, Quarter, Month, Week, Day };
enum class DateDetail : std::uint8_t { None, Unspecified, Year, Quarter, Month, Week, Day };

}  // namespace engine
