#include "client/page/actions/subsets.h"

#include "client/grid/grid.h"
#include "client/report/report.h"

namespace actions {
namespace {

using support::TextId;

constexpr grid::UndoText Renames{TextId::UndoRenameDefinition, TextId::RedoRenameDefinition};
constexpr grid::UndoText Deletes{TextId::UndoDeleteDefinition, TextId::RedoDeleteDefinition};

void tell(const Scene& scene, SubsetHint hint, queries::Key key) {
    constexpr std::int32_t noFilter = 255;
    scene.report.grid().host().tell(static_cast<grid::Hint>(hint), {key, 0, noFilter});
}

// Where the subset stands on the report, its members are found anew there.
void find(const Scene& scene, queries::Key key) {
    if (isSubsetInUse(scene, key))
        scene.report.grid().sets().rerun(key);
    else
        scene.report.queries().run(key);
}

}  // namespace

std::optional<queries::Key> addSubset(const Scene& scene, queries::Definition definition) {
    grid::Change change(scene.report.grid(), grid::UndoText::AddSubset);
    const auto key = scene.report.queries().add(std::move(definition));
    if (!key) return key;
    change.done();
    tell(scene, SubsetHint::Added, *key);
    return key;
}

void editSubset(const Scene& scene, queries::Key key, queries::Definition definition) {
    grid::Change change(scene.report.grid(), grid::UndoText::AddSubset);
    scene.report.queries().edit(key, std::move(definition));
    find(scene, key);
    for (const queries::Key user : scene.report.queries().usersOf(key)) find(scene, user);
    change.done();
    tell(scene, SubsetHint::Edited, key);
}

void renameSubset(const Scene& scene, queries::Key key, const std::string& name) {
    const queries::SavedQuery* subset = scene.report.queries().find(key);
    if (subset == nullptr || name.empty() || subset->label() == name) return;
    grid::Change change(scene.report.grid(), Renames);
    scene.report.queries().rename(key, name);
    change.done();
    tell(scene, SubsetHint::Edited, key);
}

void runSubset(const Scene& scene, queries::Key key) {
    if (isSubsetInUse(scene, key)) {
        grid::Change change(scene.report.grid(), grid::UndoText::AddSubset);
        find(scene, key);
        change.done();
    } else {
        find(scene, key);
    }
    tell(scene, SubsetHint::Edited, key);
}

bool canRunSubset(const Scene& scene, queries::Key key) {
    return scene.report.queries().find(key) != nullptr && scene.report.queries().isComplete(key);
}

bool isSubsetInUse(const Scene& scene, queries::Key key) {
    return scene.report.grid().mode() == grid::Mode::Reporter && !scene.report.grid().sets().of(key).empty();
}

bool canRemoveSubset(const Scene& scene, queries::Key key) {
    return scene.report.queries().find(key) != nullptr && scene.report.queries().usersOf(key).empty();
}

void removeSubset(const Scene& scene, queries::Key key, Members members) {
    if (!canRemoveSubset(scene, key)) return;
    grid::Change change(scene.report.grid(), Deletes);
    if (isSubsetInUse(scene, key)) {
        grid::CategorySets& sets = scene.report.grid().sets();
        const grid::Outcome outcome = members == Members::Keep ? sets.breakUp(key) : sets.remove(key);
        if (outcome != grid::Outcome::Done) return;
    }
    scene.report.queries().remove(key);
    change.done();
    tell(scene, SubsetHint::Removed, key);
}

}  // namespace actions
