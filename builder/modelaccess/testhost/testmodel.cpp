/*
 * Writes a model's text into the test's own folder, opens it through the application and gives it
 * back as text for comparison. The stock text is read from the source tree without the lines that
 * would keep it from being opened.
 */
#include "builder/modelaccess/testhost/testmodel.h"

#include <fstream>
#include <sstream>

#include "builder/engine/build/cubewriter.h"
#include "builder/engine/session/modelfiles.h"
#include "testfiles/sourcefolder.h"

namespace modelaccess {
namespace {

std::string read(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}

// No model with such a source can be opened any more.
constexpr std::string_view OldPackages = "KelvaneManager";

}  // namespace

std::string everything() {
    std::istringstream lines(read(MIRVANE_SOURCE_DIR "/builder/engine/text/tests/everything.mdl"));
    std::string text;
    for (std::string line; std::getline(lines, line);)
        if (!line.starts_with(OldPackages)) text += line + '\n';
    return text;
}

TestModel::TestModel() : TestModel(everything()) {}

TestModel::TestModel(std::string_view text, PackageService* packages) : application(host, packages) {
    if (text.empty()) {
        model = application.newModel();
    } else {
        // The stream is a temporary, closed at the end of the statement, so the whole text is in
        // the file before it is opened.
        std::ofstream(file("model.mdl"), std::ios::binary) << text;
        model = application.openModel(file("model.mdl"));
    }
    // Drops what opening reported, so a test counts just its own messages and notices.
    host.shown.clear();
    host.changes.clear();
    host.progressed.clear();
}

QmdsConnection openCube(const std::string& path) {
    return engine::OpenQmds(path, {});
}

std::string TestModel::text() const {
    // A file of its own, so model.mdl can still be opened again as it was.
    const std::string path = file("text.mdl");
    if (engine::PromptForSavedQMDIL(path) != engine::MessageId::None) return "The model can't be written.";
    return read(path);
}

}  // namespace modelaccess
