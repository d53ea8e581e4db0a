// What the model knows of an action that runs. It is saved with the model's checkpoints, so a model that comes back
// after a crash tells that something was interrupted.
#pragma once

#include <string>
#include <string_view>

#include "builder/engine/model/object.h"

namespace engine {

struct Application;

struct PendingProcess {
    Tag event;           // the name of the action
    Tag workPath;        // that it was given
    std::uint32_t step;  // of its cube data
    Tag clientEvent, serverEvent;
    ROOT_RECORD(PendingProcess, event, workPath, step, clientEvent, serverEvent)
};

// Of a cube that keeps its rows from build to build: the stamp that its file has once this build has added the new
// ones. Whoever resumes the model after a crash sees by it that the cube needs them no more.
struct PendingCube : SideRecord {
    std::uint32_t stamp = 0;
    RECORD(PendingCube, SideRecord, stamp)
};

// Null: the open model.
bool ActCheckPendingProcess(Ref<Application> model = {});
void ActCleanPendingProcess();
// The job is done, but its notes stay until the model is saved.
void endPendingProcess();
void ActSetCurrentEvent(std::string_view name);
void setPendingWorkPath(std::string_view path);

// Markers of a text model. Both tell whether the user asked to stop.
enum class EventPlace : std::uint8_t { Client, Server };
bool ActStartEvent(std::string_view name, EventPlace place = EventPlace::Client);
bool ActEndEvent(EventPlace place = EventPlace::Client);

// The cube that is worked on, for progress and messages.
const std::string& ActGetCubeName();
void ActSetCubeName(std::string name);

}  // namespace engine
