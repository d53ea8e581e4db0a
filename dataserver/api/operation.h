// The exported operations as the call trace and its settings know them.
#pragma once

#include <cstdint>
#include <string>

namespace qmds::api {

enum class Operation : std::uint16_t {
#define OPERATION(name, number) name = number,
#include "dataserver/api/operations.def"
#undef OPERATION
};

// "GetCategory": "Get_Category". InsertData and InsertPartitionData, of which there are millions, are ID and IPD.
std::string operationName(Operation operation);

}  // namespace qmds::api
