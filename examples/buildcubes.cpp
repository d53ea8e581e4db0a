// Builds the cubes of a model, in any of its formats: sources lie beside the model, cubes go where FOLDER says.
//
//   buildcubes shop/shop.mdl FOLDER
#include <cstdio>
#include <filesystem>

#include "builder/engine/build/actions.h"
#include "builder/engine/session/host.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/language/preferences.h"

using namespace engine;

int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "usage: buildcubes MODEL FOLDER\n");
        return 2;
    }
    const std::filesystem::path model = std::filesystem::absolute(arguments[1]);
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    preferences.AddFromCommandLine("DataSourceDirectory", model.parent_path().string());
    preferences.AddFromCommandLine("CubeSaveDirectory", std::filesystem::absolute(arguments[2]).string());
    preferences.LoadPreferences();

    host().putMessage = [](const Message& message, Ref<Object>, Answer standard) {
        std::fprintf(stderr, "%s\n", message.text.c_str());
        return standard;
    };

    Outcome error = ModelFileOpenIL(model);
    if (error == MessageId::None) error = ILActBuildCubes();
    if (error != MessageId::None) std::fprintf(stderr, "%s\n", error.text().c_str());
    bool built = error == MessageId::None;
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) built &= CubeStatusOf(cube) != CubeStatus::Failed;
    CloseModelIL();
    return ShutDownApp() == MessageId::None && built ? 0 : 1;
}
