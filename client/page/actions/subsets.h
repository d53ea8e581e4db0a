// All that is done to a report's saved subsets. Each call is one step for undo, and the views hear of it by a hint with
// the subset's key.
#pragma once

#include <optional>
#include <string>

#include "client/page/actions/action.h"
#include "client/queries/queries.h"

namespace actions {

// Their numbers are those by which all views know them.
enum class SubsetHint : std::int32_t { Added = 255, Removed = 258, Edited = 260 };

// Nothing when the report has no room for another one.
std::optional<queries::Key> addSubset(const Scene& scene, queries::Definition definition);
// It runs again, also where it stands on the report, and so do the subsets that are made of it.
void editSubset(const Scene& scene, queries::Key key, queries::Definition definition);
void renameSubset(const Scene& scene, queries::Key key, const std::string& name);
// With all that it needs, as a text for other reports on the same cube. There it gets a key of its own; nothing when
// the text is of another cube, or there is no room.
std::string packSubset(const report::Report& report, queries::Key key);
std::optional<queries::Key> unpackSubset(const Scene& scene, const std::string& text);
// Whether a text holds one for this report, and the key when it is from here; else 0 stands for it.
struct PackedSubset {
    bool isFromHere = false;
    queries::Key key = 0;
};
std::optional<PackedSubset> lookAtSubset(const report::Report& report, const std::string& text);
// When the cube refuses or the user ends the run, this throws, and what was found before stays.
void runSubset(const Scene& scene, queries::Key key);

// Whether it is there and complete.
bool canRunSubset(const Scene& scene, queries::Key key);
// Whether members of the report come from it.
bool isSubsetInUse(const Scene& scene, queries::Key key);
// A search that an advanced subset uses can't go.
bool canRemoveSubset(const Scene& scene, queries::Key key);
enum class Members { Keep, Remove };
void removeSubset(const Scene& scene, queries::Key key, Members members);

}  // namespace actions
