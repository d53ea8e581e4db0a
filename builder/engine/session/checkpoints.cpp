// States of the open model that a back-out or a resume returns to.
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/changenotice.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/workcopies.h"
#include "platform/recordstore/lastcommit.h"

namespace engine {

Outcome Checkpoint() {
    if (session().checkpointsOff || !openFiles().store) return MessageId::None;
    const Hourglass hourglass;
    return guarded([]() -> Outcome {
        if (const auto done = openFiles().store->commit(); !done) return storeFailure(done.error());
        // Bit 0 belongs to the time since the last commit and older ones move up: 0b1 becomes
        // 0b10.
        openFiles().undoesSaved <<= 1;
        session().backOutVisuals = false;
        return MessageId::None;
    });
}

void ForgetCheckpoint() {
    // Reverses the shift of Checkpoint(), but only when the store did forget a commit; otherwise
    // bits and commits would no longer match.
    if (!session().checkpointsOff && openFiles().store && recordstore::forgetLastCommit())
        openFiles().undoesSaved >>= 1;
}

namespace {

Outcome backOutTo(bool forgetsCheckpoint) {
    if (!openFiles().store || !session().application) return MessageId::None;
    // Read before the back-out, which can bring back a lower number: with 120 before and 100
    // after, 120 is set again.
    const ObjectId highest = session().application->highestId;
    const Switched visuals(session().backOutVisuals, true);
    const ChangeNotice notice;
    return guarded([&] {
        tellHost(host().closeDialogs);
        openFiles().store->backOut();
        if (openFiles().undoesSaved & 1) session().modified = true;
        // Cleared before ForgetCheckpoint() shifts, or the bit of the earlier checkpoint would be
        // lost: 0b11 becomes 0b10, then 0b01.
        openFiles().undoesSaved &= ~std::uint64_t{1};
        if (forgetsCheckpoint) ForgetCheckpoint();
        showPath(session().modelFile);
        // An id is never drawn twice, whatever became of its object.
        if (session().application->highestId < highest) edit(session().application).highestId = highest;
        // The steps from here on come after the store has gone back, so that they meet the earlier
        // records.
        deleteDiagrams();
        if (cubeServices().forgetPending) cubeServices().forgetPending();
        for (const Family& family : families())
            if (family.afterBackOut) family.afterBackOut();
        ApplicationCleanRunTimeTables();
        return MessageId::None;
    });
}

}  // namespace

Outcome DoBackout() {
    return backOutTo(false);
}
// For a failed operation: its checkpoint goes too, so that the next back-out reaches the one
// before.
Outcome backOutFailed() {
    return backOutTo(true);
}

void AppDoModelBackout() {
    // A host with a back-out of its own replaces ours; session().backOut is then not reset here.
    if (host().backOut) return host().backOut();
    DoBackout();
    session().backOut = false;
}

}  // namespace engine
