/*
 * Decides whether a command on the whole model can be used, from a constant table that pairs
 * command ids with conditions on the model's facts. The conditions read nothing but the facts they
 * are given, so the answer is only as fresh as those. A command without a row counts as possible,
 * so leaving a row out enables a command.
 */
#include "builder/windows/shell/rules.h"

#include <algorithm>
#include <iterator>

#include "builder/windows/shell/commands.h"

namespace windows {
namespace {

using document::Facts;

// The condition is a plain function pointer, so it can be a named function or a lambda without
// captures.
struct Rule {
    int command;
    bool (*holds)(const Facts&);
};

bool onServer(const Facts& facts) {
    return facts.server;
}
bool makesServerCubes(const Facts& facts) {
    return facts.server && facts.serverCube;
}
bool never(const Facts&) {
    return false;  // the selected object answers them, where it can
}

// The first row with a command's id decides; a second one for the same id would have no effect.
// CreateCubes, given a local source, holds without a cube or with a local one, and fails when
// facts.cube is set and facts.localCube isn't.
constexpr Rule rules[] = {
    {GenerateCategories, [](const Facts& facts) { return facts.localSource; }},
    {TestBuild, [](const Facts& facts) { return facts.localSource; }},
    {CreateCubes, [](const Facts& facts) { return facts.localSource && (!facts.cube || facts.localCube); }},
    {UpdateCubes, [](const Facts& facts) { return facts.updatableCube; }},
    {CheckLocalCubes, [](const Facts& facts) { return facts.checkableCube; }},
    {CheckColumns, [](const Facts& facts) { return facts.checkableColumns; }},
    {AutoDesign, [](const Facts& facts) { return facts.designable; }},
    {DateWizard, [](const Facts& facts) { return !facts.partitionedByTime; }},
    {RemoveCurrencyTable, [](const Facts& facts) { return facts.currencyTable; }},
    {UpdateFromDirectory, [](const Facts& facts) { return facts.directory; }},
    {UserClassBrowser, [](const Facts& facts) { return facts.classBrowser; }},
    {ShowReference, [](const Facts& facts) { return facts.source; }},
    {FindCategory, [](const Facts& facts) { return facts.category || facts.dateDimension; }},
    {ServerStatus, onServer},
    {ServerSynchronize, onServer},
    {ServerRestoreClient, onServer},
    {ServerRestoreServer, onServer},
    {ServerGenerate, [](const Facts& facts) { return facts.server && facts.serverSource; }},
    {ServerCreate, makesServerCubes},
    {ServerCheck, makesServerCubes},
    {ServerUpdate, [](const Facts& facts) { return facts.server && facts.updatableServerCube; }},
    {ServerGenerateSelected, never},
    {ServerCreateSelected, never},
    {ServerUpdateSelected, never},
};

}  // namespace

// The end of the table has to be tested first, since there is no row there whose condition could
// be called.
bool isPossible(int command, const Facts& facts) {
    const auto rule = std::ranges::find(rules, command, &Rule::command);
    return rule == std::end(rules) || rule->holds(facts);
}

}  // namespace windows
