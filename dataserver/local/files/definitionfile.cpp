// Writes the definition file of a virtual cube, a line for each member cube. The driver has one such file open at most.
#include <string_view>

#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

tl::unexpected<DriverFailure> fileFailure() {
    return fail(Error::FileNotOpen, Location::OpenCube);
}

// The reader takes the path up to the next quote, and the rest up to the line's end.
bool canBeRead(std::string_view cube, std::string_view options) {
    constexpr std::string_view lineEnds = "\r\n";
    return cube.find_first_of("\"\r\n") == cube.npos && options.find_first_of(lineEnds) == options.npos;
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvCreateVCD(void* driver, const char* path) {
    return driverOperation(driver, Location::OpenCube, [path](DriverContext& context) -> Result<> {
        context.definition = std::ofstream(path ? path : "", std::ios::trunc);
        if (!context.definition.is_open()) return fileFailure();
        return {};
    });
}

QmdsStatus qmdsmvInsertCubeRecordToVCD(void* driver, const char* cube, const char* options) {
    return driverOperation(driver, Location::OpenCube, [=](DriverContext& context) -> Result<> {
        const std::string_view cubeText = cube ? cube : "", optionText = options ? options : "";
        if (!context.definition.is_open() || !canBeRead(cubeText, optionText)) return fileFailure();
        context.definition << "cube \"" << cubeText << "\" " << optionText << '\n' << std::flush;
        if (!context.definition) return fileFailure();
        return {};
    });
}

QmdsStatus qmdsmvCloseVCD(void* driver) {
    if (driver) static_cast<DriverContext*>(driver)->definition.close();
    return qmds::StatusOk;
}
}
