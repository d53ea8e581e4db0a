// Exported functions that do nothing but pass the caller's arguments on to the driver's operation: a table with one
// line for each. The operation's own types are the arguments' types, so a line can't disagree with the driver's table.
#include <tuple>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"

namespace {

using namespace qmds::api;

template <class Operation>
struct Passed;
template <class Table, class... Parameters>
struct Passed<QmdsStatus (*Table::*)(void*, QmdsConnection, Parameters...)> {
    template <std::size_t n>
    using Type = std::tuple_element_t<n, std::tuple<Parameters...>>;
};

template <class DriverOperation, class... Arguments>
QmdsStatus forward(Operation operation, DriverOperation driverOperation, QmdsConnection number,
                   Arguments... arguments) {
    return call(
        operation, number, [&](Connection& connection) { return connection.forward(driverOperation, arguments...); },
        arguments...);
}

}  // namespace

#define TYPE(name, n) name##Arguments::Type<n>
#define PARAMETERS_0(name)
#define PARAMETERS_1(name) , TYPE(name, 0) a
#define PARAMETERS_2(name) PARAMETERS_1(name), TYPE(name, 1) b
#define PARAMETERS_3(name) PARAMETERS_2(name), TYPE(name, 2) c
#define PARAMETERS_4(name) PARAMETERS_3(name), TYPE(name, 3) d
#define PARAMETERS_5(name) PARAMETERS_4(name), TYPE(name, 4) e
#define PARAMETERS_9(name) PARAMETERS_5(name), TYPE(name, 5) f, TYPE(name, 6) g, TYPE(name, 7) h, TYPE(name, 8) i
#define ARGUMENTS_0
#define ARGUMENTS_1 , a
#define ARGUMENTS_2 , a, b
#define ARGUMENTS_3 , a, b, c
#define ARGUMENTS_4 , a, b, c, d
#define ARGUMENTS_5 , a, b, c, d, e
#define ARGUMENTS_9 , a, b, c, d, e, f, g, h, i

#define FORWARD(name, table, driverOperation, count)                                            \
    using name##Arguments = Passed<decltype(&table::driverOperation)>;                          \
    QmdsStatus qmds##name(QmdsConnection connection PARAMETERS_##count(name)) {                 \
        return forward(Operation::name, &table::driverOperation, connection ARGUMENTS_##count); \
    }
// The name of the function and of the driver's operation, and how many arguments follow the connection.
#define QUERY(name, count) FORWARD(name, QmdsDriverOps, name, count)
#define UPDATE(name, count) FORWARD(name, QmdsDriverUpdateOps, name, count)

extern "C" {

QUERY(GetLevelList, 3)
QUERY(GetDefaultCategory, 2)
QUERY(GetChildLevels, 5)
QUERY(GetParentLevels, 5)
QUERY(FlushQueries, 0)
QUERY(GetChildrenData, 9)
QUERY(UsePrecedenceOverrideList, 1)
QUERY(IsCustomSubsetSupported, 1)
QUERY(EncodeContext, 4)
QUERY(DecodeContext, 4)
QUERY(GetCurrencyList, 3)
QUERY(GetCountryList, 4)
QUERY(GetExchangeRate, 3)
QUERY(GetExchangeRateList, 4)
QUERY(GetDefaultCurrency, 1)
QUERY(SetDefaultCurrency, 1)
QUERY(GetDisplayCurrency, 2)
QUERY(GetDisplayCurrency2, 3)
QUERY(SetDisplayCurrency, 2)
QUERY(SetDisplayCurrencyEx, 2)

UPDATE(Commit, 0)
UPDATE(Rollback, 0)
UPDATE(SetStatus, 1)
UPDATE(GetPassword, 1)
UPDATE(DeleteText, 3)
UPDATE(InsertDimension, 1)
UPDATE(UpdateDimension, 1)
UPDATE(DeleteDimension, 1)
UPDATE(UpdateDimensionList, 2)
UPDATE(InsertLevel, 1)
UPDATE(UpdateLevel, 1)
UPDATE(DeleteLevel, 1)
UPDATE(InsertCategory, 1)
UPDATE(UpdateCategory, 1)
UPDATE(DeleteCategory, 1)
UPDATE(CategoryHasData, 2)
UPDATE(InsertMeasure, 1)
UPDATE(UpdateMeasure, 1)
UPDATE(DeleteMeasure, 1)
UPDATE(SetMeasureCalculation, 2)
UPDATE(SetCategoryCalculation, 2)
UPDATE(InsertDrill, 3)
UPDATE(InsertDrillAtPosition, 4)
UPDATE(DeleteDrill, 3)
UPDATE(UpdateParentList, 4)
UPDATE(UpdateChildList, 4)
UPDATE(GetClass, 2)
UPDATE(InsertClass, 2)
UPDATE(UpdateClass, 2)
UPDATE(DeleteClass, 1)
UPDATE(GrantAccess, 3)
UPDATE(RevokeAccess, 3)
UPDATE(SetUserClassFilters, 2)
UPDATE(SetLeaf, 4)
UPDATE(InsertData, 2)
UPDATE(InsertPartitionData, 4)
UPDATE(InsertCurrency, 1)
UPDATE(UpdateCurrency, 1)
UPDATE(InsertExchangeRate, 1)
UPDATE(UpdateExchangeRate, 1)
UPDATE(DeleteExchangeRate, 2)
FORWARD(CommitRDBMSonly, QmdsDriverUpdateOps, CommitRDBMSOnly, 0)
FORWARD(InsertProperty, QmdsDriverUpdateOps, InsertA3, 1)
FORWARD(UpdateProperty, QmdsDriverUpdateOps, UpdateCategory, 1)
FORWARD(DeleteProperty, QmdsDriverUpdateOps, DeleteCategory, 1)

}  // extern "C"
