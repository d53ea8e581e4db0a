/*
 * Finds the suite's other programs and starts them as processes of their own. findTool() walks one
 * table of candidates and gives the first file that exists; startTool() runs it or tells the user,
 * and explore() adds the arguments that open a cube. addTools() builds the menu's commands on
 * these, and all but the connection test carry a state that says whether their program was found.
 */
#include "builder/windows/dialogs/tools/tools.h"

#include <QProcess>

#include "builder/language/installation.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/text.h"
#include "platform/paths/paths.h"

namespace windows {
namespace {

// In the order in which they are looked for: the newest first.
struct Candidate {
    Tool tool;
    const char* program;
    const char* location;  // an entry of "Mirvane Locations" in the suite's settings; none: only beside this program
};
// The first entry that leads to a file wins. For the query tool the version counts more than the
// program: ravelin of 7.0 comes before ravelin-admin of 6.0.
constexpr Candidate candidates[] = {
    {Tool::QueryTool, "ravelin-admin", "Ravelin 7.0"}, {Tool::QueryTool, "ravelin", "Ravelin 7.0"},
    {Tool::QueryTool, "ravelin-admin", "Ravelin 6.0"}, {Tool::QueryTool, "ravelin", "Ravelin 6.0"},
    {Tool::QueryTool, "ravelin-admin", "Ravelin 5.0"}, {Tool::QueryTool, "ravelin", "Ravelin 5.0"},
    {Tool::QueryTool, "ravelin-admin", "Ravelin 4.0"}, {Tool::QueryTool, "ravelin", "Ravelin 4.0"},
    {Tool::Client, "quellmark", "Quellmark 7.0"},      {Tool::Client, "quellmark", "Quellmark 6.6"},
    {Tool::Client, "quellmark", "Quellmark 6.5"},      {Tool::Client, "quellmark", "Quellmark 6.0"},
    {Tool::Cronwell, "cronwell", "Cronwell"},          {Tool::DirectoryTool, "wardhold", "Wardhold"},
    {Tool::Modeller, "framewell", "Framewell"},        {Tool::ConnectionTest, "netinfo", ""},
};

void showClient(BuilderWindow& window) {
    const Document& document = window.document();
    // With no document open an empty cube stands in, which is why `cube` is tested before its file
    // is asked for.
    const LwCube cube = document.isOpen() ? document.model().cubes()[0] : LwCube();
    if (cube && language::FileExists(cube.file()))
        explore(cube.file());
    else
        startTool(Tool::Client, {"-nologo"});
}

// Whether it is there is looked up once.
ModelCommand starting(int id, Tool tool) {
    // `found` is worked out while the command is made and kept in the lambda. A program installed
    // later doesn't change the state, though startTool() searches anew at each start.
    return {.id = id,
            .run = [tool](BuilderWindow&) { startTool(tool); },
            .state = [found = !findTool(tool).empty()](Document&) { return found; },
            .withoutModel = true};
}

}  // namespace

std::string findTool(Tool tool) {
    for (const Candidate& candidate : candidates) {
        if (candidate.tool != tool) continue;
        // The place beside this program is tried first, but entry by entry: a ravelin-admin in the
        // folder of 7.0 is found before a ravelin that lies here.
        const std::string here = language::GetRenditionBinPath(true) + candidate.program;
        if (language::FileExists(here)) return here;
        const std::string folder = language::GetMirvaneIniString("Mirvane Locations", candidate.location, "");
        // Ends this candidate, not the search.
        if (folder.empty()) continue;
        const std::string there = platform::joinPath(folder, candidate.program);
        if (language::FileExists(there)) return there;
    }
    return {};
}

void startTool(Tool tool, const std::vector<std::string>& arguments) {
    QStringList passed;
    for (const std::string& argument : arguments) passed.append(desktop::qt(argument));
    const std::string program = findTool(tool);
    // A detached process lives on when the builder ends. The arguments go as a list, so a path
    // with spaces stays one argument. No program found and a failed start give the same message.
    if (program.empty() || !QProcess::startDetached(desktop::qt(program), passed))
        ask(messageOf({MessageId::CannotStartApplication}));
}

void explore(const std::string& cube) {
    startTool(Tool::Client, {"-nologo", "/E=" + cube});
}

void addTools(Registry& registry) {
    registry.add(starting(StartQueryTool, Tool::QueryTool));
    registry.add(starting(StartCronwell, Tool::Cronwell));
    registry.add(starting(StartDirectoryTool, Tool::DirectoryTool));
    // Takes the id, the state and withoutModel from starting() and replaces the function alone, so
    // showClient() has to cope with a closed document.
    ModelCommand client = starting(StartClient, Tool::Client);
    client.run = showClient;
    registry.add(client);
    // Has no state of its own, so a missing program shows first as startTool()'s message.
    registry.add({.id = TestConnection, .run = [](BuilderWindow&) { startTool(Tool::ConnectionTest); }});
}

}  // namespace windows
