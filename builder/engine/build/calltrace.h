// The trace of a cube's writing: a line for each call of the data server, in a text file beside the cube.
//
//     INSERTLEVEL 107 103 1
//     name, number of the operation, arguments
//
// A second file holds the rows with the names of their categories. Both are off unless somebody switches them on; then
// a call costs one more test.
#pragma once

#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <type_traits>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace engine {

enum class CubeCall : std::uint8_t {
    None,
    DeleteText,
    InsertText,
    UpdateText,
    InsertLevel,
    UpdateLevel,
    InsertClass,
    GrantAccess,
    RevokeAccess,
    InsertDrill,
    DeleteDrill,
    InsertCategory,
    UpdateCategory,
    SetLeaf,
    InsertDimension,
    UpdateDimension,
    InsertMeasure,
    UpdateMeasure,
    SetMeasureCalculation,
    Create,
    Alter,
    UpdateChildList,
    UpdateDimensionList,
    Close,
    InsertData,
    DataSize,
    DeleteCategory,
    DeleteDimension,
    DeleteMeasure,
    DeleteClass,
    GetCategory,
    CategoryHasData,
    GetChildren,
    GetClass,
    GetClassList,
    GetHeader,
    GetLevel,
    GetError,
    GetInfo,
    GetMeasure,
    GetStatus,
    GetDimension,
    GetText,
    SetStatus,
    SetPassword,
    GetParents,
    InsertPartitionData,
    SetCategoryCalculation,
    InsertCurrency,
    GetCurrency,
    UpdateCurrency,
    DeleteCurrency,
    InsertExchangeRate,
    GetExchangeRate,
    DeleteExchangeRate,
    SetDefaultCurrency,
    GetDefaultCurrency,
    UpdateExchangeRate,
    InsertDrillAtPosition,
    Commit,
    Rollback,
    GetCurrencyList,
    GetExchangeList,
    GetCountryList,
    CommitStorageOnly,
    SetUserClassFilters,
    UpdateClass,
    CreateVcd,
    InsertCubeRecordToVcd,
    CloseVcd,
};

// Codes of the first: 1960 to 1964, each with its own form.
void TurnMdcDebugOn(int code);
void TurnDatDebugOn();
void turnCallTraceOff();

class CallTrace {
  public:
    // Opens the files that are switched on, beside the cube. An existing cube's are continued.
    void open(const std::string& cube, bool newCube);
    void close();

    bool shows(CubeCall call) const { return calls_ && (shown_ >> static_cast<int>(call) & 1) != 0; }
    bool showsData() const { return data_ != nullptr; }

    // Integers as they are, texts without line feeds; a double as currencies' rates have it.
    template <class... Arguments>
    void line(CubeCall call, const Arguments&... arguments) {
        begin(call);
        (add(arguments), ...);
        end();
    }
    bool hasShortPaths() const;  // in the lines of opening
    void row(CubeCall call, const QmdsId* categories, const QmdsValue* values, std::size_t measures, unsigned height,
             QmdsId head);
    // The same with names.
    void dataRow(QmdsConnection cube, const QmdsId* categories, const QmdsValue* values, std::size_t measures);

  private:
    void begin(CubeCall call);
    void end();
    template <class Integer>
    requires std::is_integral_v<Integer>
    void add(Integer number) { text_ += ' ' + std::to_string(number); }
    void add(double number);
    void add(std::string_view text);
    void add(const char* text) { add(std::string_view(text ? text : "")); }
    void add(const std::string& text) { add(std::string_view(text)); }
    void addValues(const QmdsValue* values, std::size_t count);

    std::FILE *calls_ = nullptr, *data_ = nullptr;
    unsigned __int128 shown_ = 0;  // a bit for each operation
    std::string text_;
};

}  // namespace engine
