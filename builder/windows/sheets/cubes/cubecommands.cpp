// What can be done with the selected Dimvault.
#include "builder/windows/dialogs/checks/checks.h"
#include "builder/windows/dialogs/cubestatus/cubestatus.h"
#include "builder/windows/dialogs/tools/tools.h"
#include "builder/windows/sheets/cubes/cubesheet.h"
#include "builder/windows/shell/builderwindow.h"

namespace windows {
namespace {

// Whether it can be made or updated by itself here: members come with their group.
bool isMadeHere(const LwCube& cube) {
    // Opens the settings for reading; the same wrapper serves for editing elsewhere.
    const Edit<LwCube> settings(cube);
    // MakeCube::Default passes too, as only Off rules a Dimvault out.
    return !cube.group() && !settings->onServer && settings->makeCube != MakeCube::Off;
}
// Whether it has a file of its own here.
bool hasFile(const LwCube& cube) {
    // A group gets past the first test only if it is partitioned by time. The settings are opened
    // only when the first two tests hold.
    return (!cube.isGroup() || cube.isPartitionedByTime()) && cube.status() != CubeStatus::New &&
           !Edit<LwCube>(cube)->onServer;
}

// Each entry pairs a command with its action and with a function that gives its state. Both
// receive a plain LwObject and turn it into an LwCube themselves.
const ObjectHandler handlers[] = {
    {CreateSelectedCube,
     [](const LwObject& cube, BuilderWindow& window) { createCubes(window, {.cube = LwCube(cube)}); },
     [](const LwObject& cube, BuilderWindow& window) {
         // Making it needs a local source in the document. Updating, below, asks instead for a
         // status other than New.
         return desktop::CommandState(isMadeHere(LwCube(cube)) && window.document().facts().localSource);
     }},
    {UpdateSelectedCube, [](const LwObject& cube, BuilderWindow& window) { askUpdate(window, LwCube(cube)); },
     [](const LwObject& cube, BuilderWindow&) {
         return desktop::CommandState(isMadeHere(LwCube(cube)) && LwCube(cube).status() != CubeStatus::New);
     }},
    {desktop::Separator},
    {ViewCube, [](const LwObject& cube, BuilderWindow&) { explore(LwCube(cube).file()); },
     [](const LwObject& cube, BuilderWindow&) {
         // Looked up once, when the state is first asked for, so a client installed later is
         // noticed after a restart.
         static const bool isInstalled = !findTool(Tool::Client).empty();
         return desktop::CommandState(isInstalled && hasFile(LwCube(cube)));
     }},
    {PartitionStatus, [](const LwObject& cube, BuilderWindow& window) { showPartitions(window, LwCube(cube)); },
     [](const LwObject& cube, BuilderWindow&) {
         // Stricter than hasFile(), which lets groups partitioned by time through.
         return desktop::CommandState(!LwCube(cube).isGroup() && hasFile(LwCube(cube)) &&
                                      LwCube(cube).status() != CubeStatus::Invalid);
     }},
    {CompressCube, [](const LwObject& cube, BuilderWindow&) { LwCube(cube).compress(); },
     [](const LwObject& cube, BuilderWindow&) { return desktop::CommandState(LwCube(cube).canCompress()); }},
};

}  // namespace

std::span<const ObjectHandler> cubeCommands() {
    return handlers;
}

}  // namespace windows
