// Whether the built file of a cube is still the one that the model knows.
#include <algorithm>

#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/services.h"

namespace engine {
namespace {

// Without a readHeader service the answer is DataServerNotStarted, which callers keep apart from
// errors that come from the file.
Outcome readHeader(Ref<CubeDefinition> cube, CubeFileHeader& header) {
    const auto& read = cubeServices().readHeader;
    return read ? read(cube, CubeGetOutputName(cube), header) : MessageId::DataServerNotStarted;
}
bool isOneOf(CubeStatus status, std::initializer_list<CubeStatus> list) {
    return std::ranges::find(list, status) != list.end();
}
void takeOver(Ref<Cube> cube, const CubeFileHeader& header) {
    change(cube, &Cube::creationStamp, header.creationStamp);
    change(cube, &Cube::mainDimension, as<Dimension>(UniqueObject(header.mainDimension)));
}

}  // namespace

// None does not mean that the file is good: a header that cannot be read or does not match only
// shows in the status, Missing or Invalid.
Outcome checkCubeFile(Ref<Cube> cube) {
    const bool known =
        isOneOf(cube->status, {CubeStatus::New, CubeStatus::Invalid, CubeStatus::Failed, CubeStatus::Missing});
    if (cube->onServer || known) return MessageId::None;
    CubeFileHeader header;
    const Outcome error = readHeader(cube, header);
    if (error == MessageId::DataServerNotStarted) return fail(error);
    // A cancelled read says nothing about the file, so the status stays as it was.
    if (error == MessageId::Cancelled) return MessageId::None;
    const bool same =
        header.creationStamp == cube->creationStamp && header.mainDimension == ObjectUniqueId(cube->mainDimension);
    if (error != MessageId::None)
        CubeSetStatus(cube, CubeStatus::Missing);
    else if (!same)
        CubeSetStatus(cube, CubeStatus::Invalid);
    return MessageId::None;
}

// Puts the cube back to New unless its file proves good.
Outcome cleanCubeFile(Ref<Cube> cube) {
    if (cube->onServer) return MessageId::None;
    const auto good = [cube] { return isOneOf(cube->status, {CubeStatus::Ok, CubeStatus::Warnings}); };
    // good() is asked again because the check can change the status: an Ok cube whose file cannot
    // be read becomes Missing and goes on to the reset. An error such as a data server not started
    // returns with nothing reset.
    if (good())
        if (const Outcome error = checkCubeFile(cube); error != MessageId::None || good()) return error;
    takeOver(cube, {});
    CubeSetStatus(cube, CubeStatus::New);
    return MessageId::None;
}

// Works the other way round from checkCubeFile: stamp and main dimension of the file replace those
// of the model. A group has no header to adopt and is refused.
Outcome adoptCubeFile(Ref<CubeDefinition> definition) {
    const Ref<Cube> cube = as<Cube>(definition);
    if (!cube) return fail(MessageId::Cancelled);
    CubeFileHeader header;
    const Outcome error = readHeader(cube, header);
    if (error == MessageId::DataServerNotStarted) return fail(error);
    if (error != MessageId::None) {
        return fail(MessageId::CannotOpenCubeFile, CubeGetOutputName(cube));
    }
    takeOver(cube, header);
    CubeSetStatus(cube, CubeStatus::Ok);
    // The status service is optional, unlike the reading one: without it the adoption still
    // succeeds.
    const auto& write = cubeServices().writeStatus;
    return write ? write(cube, CubeGetOutputName(cube), CubeStatus::Ok) : MessageId::None;
}

}  // namespace engine
