/*
 * Changes the saved subsets of a report and carries them between reports as XML text. Adding,
 * editing, renaming and removing open a grid::Change, do the work, call done and only then send a
 * hint with the key, so a return or an exception on the way leaves the step incomplete and the
 * views untold. Running goes through find, which either renews the members on the grid or only the
 * result of the query. Both readers of packed text share parsePacked, which turns away text of
 * another cube.
 */
#include "client/page/actions/subsets.h"

#include <sstream>

#include "client/formats/calculations/calculator.h"
#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/grid/namepool.h"
#include "client/report/report.h"

namespace actions {
namespace {

using support::TextId;

constexpr grid::UndoText Renames{TextId::UndoRenameDefinition, TextId::RedoRenameDefinition};
constexpr grid::UndoText Deletes{TextId::UndoDeleteDefinition, TextId::RedoDeleteDefinition};

// The number of the hint is cast as it stands to grid::Hint, so the values of SubsetHint can't be
// changed here alone.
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
    // No key means no room: the change ends without done and no hint goes out.
    if (!key) return key;
    change.done();
    tell(scene, SubsetHint::Added, *key);
    return key;
}

void editSubset(const Scene& scene, queries::Key key, queries::Definition definition) {
    grid::Change change(scene.report.grid(), grid::UndoText::AddSubset);
    // The new definition has to be in place before the first run, and the subset has to run before
    // its users, since they build on what it finds. If 5 uses 3, an edit of 3 runs 3 and then 5.
    // All of it is one undo step.
    scene.report.queries().edit(key, std::move(definition));
    find(scene, key);
    for (const queries::Key user : scene.report.queries().usersOf(key)) find(scene, user);
    change.done();
    tell(scene, SubsetHint::Edited, key);
}

void renameSubset(const Scene& scene, queries::Key key, const std::string& name) {
    const queries::SavedQuery* subset = scene.report.queries().find(key);
    // Tested before the change is opened, so a missing subset, an empty name or the name it
    // already has makes no undo step.
    if (subset == nullptr || name.empty() || subset->label() == name) return;
    grid::Change change(scene.report.grid(), Renames);
    scene.report.queries().rename(key, name);
    change.done();
    tell(scene, SubsetHint::Edited, key);
}

namespace {

// <Subset Cube="..." Report="7" Key="3"> <QueryList/> <DataPool/> </Subset>
constexpr char PackedName[] = "Subset";

// The caller owns the document because the node is only a handle into it and is of no use once the
// document is gone. An empty node stands for a text that doesn't fit, and callers test for it with
// !packed.
pugi::xml_node parsePacked(pugi::xml_document& document, const report::Report& report, const std::string& text) {
    document.load_string(text.c_str());
    const pugi::xml_node packed = document.child(PackedName);
    return packed.attribute("Cube").value() == report.cube().fingerprint() ? packed : pugi::xml_node();
}

}  // namespace

std::string packSubset(const report::Report& report, queries::Key key) {
    pugi::xml_document document;
    pugi::xml_node packed = document.append_child(PackedName);
    packed.append_attribute("Cube") = report.cube().fingerprint().c_str();
    // The stamp of the report lets lookAtSubset tell later whether the key still means something
    // here.
    packed.append_attribute("Report") = static_cast<unsigned long long>(report.grid().state().stamp);
    packed.append_attribute("Key") = key;
    grid::NamePool names(report.cube());
    // The pool is handed to the copy first and written after it; unpackSubset goes the other way
    // and reads the pool before it pastes.
    report.queries().copy(key, packed, names);
    names.write(packed, report.calculations(), false);
    std::ostringstream text;
    document.print(text, "", pugi::format_raw);
    return text.str();
}

std::optional<queries::Key> unpackSubset(const Scene& scene, const std::string& text) {
    pugi::xml_document document;
    const pugi::xml_node packed = parsePacked(document, scene.report, text);
    if (!packed) return std::nullopt;
    grid::NamePool names(scene.report.cube());
    names.read(packed, scene.report.calculations());
    const auto key = scene.report.queries().paste(packed, names);
    if (key) tell(scene, SubsetHint::Added, *key);
    return key;
}

// There are three answers. Report="7" Key="3" gives {true, 3} on the report with stamp 7 and
// {false, 0} on another report of the same cube; text of another cube gives nothing.
std::optional<PackedSubset> lookAtSubset(const report::Report& report, const std::string& text) {
    pugi::xml_document document;
    const pugi::xml_node packed = parsePacked(document, report, text);
    if (!packed) return std::nullopt;
    if (packed.attribute("Report").as_ullong() != report.grid().state().stamp) return PackedSubset();
    return PackedSubset{true, static_cast<queries::Key>(packed.attribute("Key").as_uint())};
}

void runSubset(const Scene& scene, queries::Key key) {
    // Only a subset that stands on the report changes the grid and so needs an undo step. If the
    // run throws, neither done nor the hint is reached.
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
    // In Explorer mode the answer is no without a look at the sets.
    return scene.report.grid().mode() == grid::Mode::Reporter && !scene.report.grid().sets().of(key).empty();
}

bool canRemoveSubset(const Scene& scene, queries::Key key) {
    return scene.report.queries().find(key) != nullptr && scene.report.queries().usersOf(key).empty();
}

void removeSubset(const Scene& scene, queries::Key key, Members members) {
    if (!canRemoveSubset(scene, key)) return;
    grid::Change change(scene.report.grid(), Deletes);
    // The members are dealt with before the definition goes, as the sets are looked up by its key.
    // Keep breaks the set up and leaves its members on the report; Remove takes them off. If the
    // grid doesn't agree, the definition stays too.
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
