// The examiner's exported operations, for diagnostic tools. They examine the cube that was opened last.
#include <cstdio>

#include "dataserver/local/check/examiner.h"
#include "dataserver/local/operation.h"

using namespace local;

namespace {

constexpr const char* HowToLog = "specify the path in qmeLogFile in [Quellmark DataServer] in .ini\n";

template <class Body>
QmdsStatus onLastCube(void* driver, Body&& body) {
    return driverOperation(driver, Location::General, [&](DriverContext& context) -> Result<> {
        if (context.cubes.empty()) return fail(Error::NoSuchConnection, Location::General);
        return body(*context.cubes.back());
    });
}

Result<> examineCube(CubeConnection& cube, const char* title) {
    DiagnosticLog log;
    if (log.isOpen()) log.write(title, DiagnosticLog::Line::Heading);
    if (!log.isOpen()) {
        std::fputs(HowToLog, stdout);
        return fail(Error::FileFailed, Location::General);
    }
    log.write("\n", DiagnosticLog::Line::Detail);
    std::printf("%s\n%zu dimensions, %zu measures\n", title, cube.dimensions.size(), cube.measures.size());
    Examiner examiner(cube, log);
    for (std::size_t i = 0; i < cube.dimensions.size(); ++i) {
        std::printf("dimension %zu\n", i);
        if (const auto root = cube.dimensions[i].root; root != 0)
            TRY(examiner.examine(root, Examination::CategoriesAndBitmaps));
    }
    for (std::size_t i = 0; i < cube.measures.size(); ++i) {
        std::printf("measure %zu\n", i);
        TRY(examiner.examine(cube.measures[i].id, Examination::MeasureBitmaps));
    }
    return {};
}

}  // namespace

extern "C" {

// 0 when all was examined, whatever was found.
QmdsStatus qmdsmvExamineDimvault(void* driver, const char* title) {
    const QmdsStatus status =
        onLastCube(driver, [&](CubeConnection& cube) { return examineCube(cube, title ? title : ""); });
    return status == qmds::StatusOk ? status : QmdsStatus{qmds::StatusFailed};
}

// 1 done, 2 no such object, 0 failed.
int qmeExamine(void* driver, QmdsId id, std::uint16_t what, std::uint8_t throughAlternateLink) {
    const QmdsStatus status = onLastCube(driver, [&](CubeConnection& cube) {
        DiagnosticLog log;
        return Examiner(cube, log).examine(id, static_cast<Examination>(what), throughAlternateLink != 0);
    });
    return status == qmds::StatusOk ? 1 : status == qmds::StatusNotFound ? 2 : 0;
}

}  // extern "C"
