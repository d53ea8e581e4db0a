// The exported operations that take a part of an open cube away as a cube of its own.
#include "dataserver/local/subcube/extraction.h"

#include <cstdio>
#include <cstring>
#include <new>
#include <utility>

#include "dataserver/local/build/buildcommit.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/session/cubes.h"
#include "dataserver/local/subcube/subcubewriter.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "platform/stream/stream.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

// A message of grammar 4: descriptions, of which the last one counts.
Result<std::string> descriptionIn(const std::uint8_t* options) {
    constexpr std::uint8_t Grammar = 4;
    constexpr std::uint32_t MessageVersion = 1;
    constexpr unsigned Description = 1, End = static_cast<unsigned>(platform::StreamTag::End);
    std::string description;
    // No options at all, as qmdsmvExtractSubcube passes them, mean an empty description and no
    // error.
    if (!options) return description;
    auto message = platform::StreamReader::fromPointer(options);
    // The header is checked before any token is read, so that a foreign message and a wrong
    // version each get their own error.
    switch (message.checkHeader(Grammar, MessageVersion)) {
        case platform::StreamStatus::Ok:
            break;
        case platform::StreamStatus::WrongGrammar:
            return fail(Error::OptionGrammarWrong, Location::Subcube);
        case platform::StreamStatus::VersionTooLow:
        case platform::StreamStatus::VersionTooHigh:
            return fail(Error::OptionVersionWrong, Location::Subcube);
        default:
            return fail(Error::StreamDamaged, Location::Subcube);
    }
    // Each description overwrites the one before. An unknown token refuses the whole message
    // instead of being passed over.
    for (unsigned token = message.getToken(); token != End; token = message.getToken()) {
        if (token != Description) return fail(Error::OptionUnknown, Location::Subcube);
        if (message.getString(description) != platform::StreamStatus::Ok)
            return fail(Error::OptionTextDamaged, Location::Subcube);
    }
    return description;
}

std::uint32_t stampOf(const CubeConnection& cube) {
    QmdsCubeStatus status;
    // Copying the bytes into a local status avoids any demand on the alignment of the stored ones.
    std::memcpy(&status, cube.main.status, sizeof status);
    return status.creationStamp;
}

// By it readers see whether the source was built anew since.
void setStamp(CubeConnection& cube, std::uint32_t stamp) {
    // Starts from zeros, so all other fields of the status are overwritten with 0. This suits a
    // cube that has just been created.
    QmdsCubeStatus status{};
    status.creationStamp = stamp;
    std::memcpy(cube.main.status, &status, sizeof status);
    // Marks the status as present; extract skips this function for a stamp of 0, and the flag is
    // then not set here.
    cube.main.format |= Format::HasStatus;
}

}  // namespace

// A cube that isn't complete is no cube: its files go.
Result<> extract(CubeConnection& source, std::span<const QmdsId> categories, const Target& target) {
    // Comes before the plan, whose takesUndated reads the stored cells of the source.
    TRY(cellsOf(source).begin());
    // Up to here nothing has been created, so a failure can simply return.
    auto plan = TRY(SubcubePlan::make(source, categories, target.mayBeWhole));
    if (target.isControl) TRY(plan.keepControl(target.members));

    // A source without a file has no session to ask, and client 0 is used.
    const auto client = static_cast<QmdsClient>(source.file ? source.file.session()->client : 0);
    auto cube = createCube(source.context, {client, "Local;" + target.path, "", ""});
    if (!cube) return failed(cube);
    // Gathers every step that can fail once the cube exists. Early returns from TRY and a caught
    // bad_alloc all end in one result, so the clean-up below is needed only once.
    const auto fill = [&]() -> Result<> {
        try {
            SubcubeWriter writer(source, plan, **cube);
            TRY(writer.writeRecords(target.path, target.description));
            if (target.creationStamp != 0) setStamp(**cube, target.creationStamp);
            // A control cube gets its records and a definition naming the member files, but no
            // rows of its own.
            if (target.isControl) {
                (**cube).main.format |= qmds::CreateVirtualControl;
                TRY(VirtualCube::storeDefinition(**cube, target.memberFiles));
            } else {
                TRY(writer.writeRows());
            }
            // Must stay last, after records, stamp and rows or definition are in place.
            return commitBuild(**cube);
        } catch (const std::bad_alloc&) {
            return fail(Error::OutOfMemory, Location::Subcube);
        }
    };
    // The result of destroyCube is dropped on purpose, so that the caller learns why the filling
    // failed.
    if (auto filled = fill(); !filled) {
        (void)destroyCube(**cube);
        return filled;
    }
    // The cube is closed before the packing calls, which open it anew by its path.
    TRY(closeCube(**cube));
    // Reported only after the cube is filled and closed, so the file stays and this error must not
    // be taken for a missing cube.
    if (plan.replacedSpecial()) return fail(Error::SpecialReplaced, Location::Subcube);
    if (!plan.dropsEmpty()) return {};
    // Packing reads the whole file back: what can't be packed is no cube.
    for (const auto operation : {&qmdsmvPackMDC, &qmdsmvUnpackMDC})
        if (operation(&source.context, target.path.c_str()) != qmds::StatusOk) {
            // The packing calls return just a status; the cause lies in the context and is copied
            // before the file is removed. The cube is already closed, so its file goes by path.
            const DriverFailure failure = source.context.error;
            std::remove(target.path.c_str());
            return tl::unexpected(failure);
        }
    return {};
}

}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvExtractSubcubeEx(void* driver, QmdsConnection connection, const QmdsId* categories, const char* path,
                                  const std::uint8_t* options) {
    return failedIfNotFound(operation(driver, connection, Location::Subcube, [&](CubeConnection& cube) -> Result<> {
        // Refused before the options are read, so a missing path is the error reported even if the
        // options are damaged too.
        if (!path || *path == '\0') return fail(Error::InvalidArgument, Location::Subcube);
        auto description = TRY(descriptionIn(options));
        // mayBeWhole and isControl keep their default of false: a caller from outside gets neither
        // a control cube nor leave to take the whole.
        const Target target{.path = path, .description = std::move(description), .creationStamp = stampOf(cube)};
        const auto chosen = idList(categories);
        // A virtual cube takes its own way, with the same categories and target.
        return cube.virtualCube ? extractVirtual(cube, chosen, target) : extract(cube, chosen, target);
    }));
}

QmdsStatus qmdsmvExtractSubcube(void* driver, QmdsConnection connection, const QmdsId* categories, const char* path) {
    return qmdsmvExtractSubcubeEx(driver, connection, categories, path, nullptr);
}

}  // extern "C"
