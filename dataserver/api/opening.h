// How a data-source string becomes a connection. The string is the path of a cube file, whose header tells the data
// source, or names its type itself: "Local;/cubes/sales.mdc".
#pragma once

#include <cstdint>
#include <string>

#include "dataserver/api/process.h"
#include "platform/result.h"

namespace qmds::api {

// Buffers that drivers write into.
inline constexpr std::size_t SourceSize = 4097;
inline constexpr std::size_t CubeNameSize = 129;

// What a cube file says of itself. For a cube that lies in the file the source is "Local;" and the path.
struct Header {
    std::string source;
    std::string cubeName;
};
platform::Result<Header, CallFailure> readHeader(Process& process, std::string_view file);
// The path in "Local;/cubes/sales.mdc"; a plain path as it is; nothing for other types of data source.
std::string pathIn(std::string_view source);

struct OpenRequest {
    QmdsClient client = 0;
    std::string source;
    void* argument = nullptr;
    const char* user = nullptr;
    const char* password = nullptr;
    const std::uint8_t* parameters = nullptr;  // a message of grammar 24
    bool wantsOpenInformation = false;
};
struct OpenAnswer {
    Connection* connection = nullptr;
    Header header;
    std::uint8_t* openInformation = nullptr;  // the caller frees it
};
platform::Result<OpenAnswer, CallFailure> openBasic(Process& process, const OpenRequest& request);

Connection* openDynamicCube(Process& process, QmdsClient client, const char* path, std::uint16_t mode,
                            std::uint16_t flags);

}  // namespace qmds::api
