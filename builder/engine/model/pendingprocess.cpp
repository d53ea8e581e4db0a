/*
 * Notes in a single record of the model which action runs, so that the note lasts as long as the
 * model's data. Readers use the record if there is one, while writers go through change(), which
 * makes it on first use. Starting or ending an event also wipes the notes of an earlier action.
 * The cube name is kept outside the record, in plain memory.
 */
#include "builder/engine/model/pendingprocess.h"

#include <vector>

#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/session/session.h"

namespace engine {
namespace {

std::string cubeName;

Ref<PendingProcess> pending() {
    return session().application ? recordstore::nextRecord<PendingProcess>({}) : Ref<PendingProcess>();
}
PendingProcess& change() {
    const Ref<PendingProcess> known = pending();
    return edit(known ? known : make<PendingProcess>());
}
Tag PendingProcess::*eventAt(EventPlace place) {
    return place == EventPlace::Client ? &PendingProcess::clientEvent : &PendingProcess::serverEvent;
}
void logEvent(MessageId line, std::string_view name = {}) {
    BatchLogFile_LogMessage(Message(line, name).text, 0);
}

}  // namespace

// The client and server event names are not looked at, so a marker set by ActStartEvent alone does
// not count as pending.
bool ActCheckPendingProcess(Ref<Application>) {
    const Ref<PendingProcess> process = pending();
    return process && (process->event || process->workPath || process->step != 0);
}

void endPendingProcess() {
    session().restart = false;
}

void ActCleanPendingProcess() {
    endPendingProcess();
    // The ids are gathered first because dropSideRecord drops the very records that forEach walks.
    std::vector<ObjectId> cubes;
    recordstore::forEach<PendingCube>([&cubes](Ref<PendingCube> cube) { cubes.push_back(cube->object); });
    for (const ObjectId cube : cubes) dropSideRecord<PendingCube>(cube);
    // With nothing pending it stops here, since change() would make a record just to empty it.
    if (!ActCheckPendingProcess()) return;
    PendingProcess& process = change();
    setTag(process.event, Tag());
    setTag(process.workPath, Tag());
    process.step = 0;
}

void ActSetCurrentEvent(std::string_view name) {
    // Cleaning empties the work path too, so setPendingWorkPath has to come after this call.
    ActCleanPendingProcess();
    if (session().application && !name.empty()) setTag(change().event, name);
}

void setPendingWorkPath(std::string_view path) {
    setTag(change().workPath, path);
}

bool ActStartEvent(std::string_view name, EventPlace place) {
    logEvent(MessageId::EventStart, name);
    if (session().application) {
        ActCleanPendingProcess();
        setTag(change().*eventAt(place), name);
    }
    return CheckAbortRequest();
}

bool ActEndEvent(EventPlace place) {
    logEvent(MessageId::EventEnd);
    if (session().application) {
        setTag(change().*eventAt(place), Tag());
        ActCleanPendingProcess();
    }
    return CheckAbortRequest();
}

const std::string& ActGetCubeName() {
    return cubeName;
}
void ActSetCubeName(std::string name) {
    cubeName = std::move(name);
}

}  // namespace engine
