// Keeps a model in step with its copy on a build server: the server gets the statements that make a new model, and
// later one statement for each change since it last heard of it.
#pragma once

#include "builder/engine/session/session.h"
#include "builder/engine/text/writer.h"

namespace engine {

// Where the lines go. Without a server every line is refused with message 35764.
LineSink& buildServer();
void setBuildServer(LineSink* lines);  // null: none

// Each also adds what it sends to a script in the work directory, when the preferences want that.
Outcome RemoteNewModel();
Outcome SyncUpdateList();

// The changes up to now belong together; what comes next is sent the next time.
void MdlAdvanceCycle();
// The update cycle up to which every cube has taken the model's changes.
std::uint32_t MdlLowestCubeCycle();

}  // namespace engine
