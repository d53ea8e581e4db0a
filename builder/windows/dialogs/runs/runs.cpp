// The commands of the menus Run and Tools that need no dialog: they work on the whole model at once.
#include "builder/modelaccess/buildserver.h"
#include "builder/modelaccess/directoryclasses.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"

namespace windows {
namespace {

// The diagram would show a model that the server is changing.
bool closeDiagram(BuilderWindow& window) {
    // No categories view open means nothing to ask, and the command goes on at once.
    if (!window.area().find(CategoriesView)) return true;
    if (ask(messageOf({MessageId::CloseDiagram}, Answer::Cancel)) != Answer::Ok) return false;
    window.closeViews(CategoriesView);
    return true;
}

// Makes one menu entry for one server command. The lambda keeps its own copy of `command`, so the
// entries can outlive the call that made them. A refused question ends the run before the settings
// are read or the server is started.
ModelCommand onServer(int id, ServerCommand command) {
    return {.id = id, .run = [command](BuilderWindow& window) {
                if (!closeDiagram(window)) return;
                // The path and the connection are read at each run and not when the menu is built,
                // so a change to them counts from the next run.
                const Edit<LwModel> settings(window.document().model());
                BuildServer{.server = settings->serverPath, .connection = settings->serverConnection}.run(command);
            }};
}

}  // namespace

void addRuns(Registry& registry) {
    // A plain pair of id and function fills the first two members of ModelCommand; the others keep
    // their defaults, as they do in what onServer() returns. The order of those two members
    // matters to the rows without designators.
    const ModelCommand commands[] = {
        {GenerateCategories, [](BuilderWindow& window) { window.document().generateCategories(); }},
        {CheckLocalCubes, [](BuilderWindow& window) { checkCubeFiles(window.document().model()); }},
        {AutoDesign, [](BuilderWindow& window) { designModel(window.document().model()); }},
        {ResetPartitions, [](BuilderWindow& window) { window.document().resetPartitions(); }},
        {UpdateFromDirectory, [](BuilderWindow& window) { updateFromDirectory(window.document().model()); }},
        onServer(ServerSetup, ServerCommand::Setup),
        onServer(ServerStatus, ServerCommand::Status),
        onServer(ServerSynchronize, ServerCommand::Synchronize),
        onServer(ServerGenerate, ServerCommand::GenerateCategories),
        onServer(ServerCreate, ServerCommand::CreateCubes),
        onServer(ServerCheck, ServerCommand::CheckCubes),
        onServer(ServerUpdate, ServerCommand::UpdateCubes),
        onServer(ServerRestoreClient, ServerCommand::RestoreClientModel),
        onServer(ServerRestoreServer, ServerCommand::RestoreServerModel),
    };
    for (const ModelCommand& command : commands) registry.add(command);
}

}  // namespace windows
