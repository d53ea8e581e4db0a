#include "builder/modelaccess/savepoint.h"

#include <cstring>

#include "builder/engine/session/modelfiles.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

struct Savepoint::State {
    State()
        : modified(engine::session().modified),
          highestId(engine::ApplicationId()->highestId),
          backOuts(access().backOuts) {
        access().savepoints.emplace_back();
    }
    engine::Savepoint savepoint;
    bool modified;
    engine::ObjectId highestId;
    std::uint64_t backOuts;
    bool kept = false, begun = false;
};

Savepoint::Savepoint(const LwModel& model) {
    Record::of(model);
    requireFree();
    state_ = std::make_unique<State>();
}

void Savepoint::keep() {
    state_->savepoint.keep();
    state_->kept = true;
}

void Savepoint::beginStep() {
    requireFree();
    check(engine::Checkpoint());
    state_->begun = true;
}

// Ids that were given and taken back aren't a difference.
bool Savepoint::isEmpty() const {
    bool same = true;
    state_->savepoint.changes([&same](const recordstore::ChangedRecord& changed) {
        same = false;
        if (!changed.is<engine::Application>() || !changed.before || !changed.now) return false;
        alignas(engine::Application) std::byte before[sizeof(engine::Application)];
        std::memcpy(before, changed.before, sizeof before);
        reinterpret_cast<engine::Application*>(before)->highestId =
            reinterpret_cast<const engine::Application*>(changed.now)->highestId;
        return same = std::memcmp(before, changed.now, sizeof before) == 0;
    });
    return same;
}

Savepoint::~Savepoint() {
    const bool kept = state_->kept || state_->backOuts != access().backOuts, begun = state_->begun;
    const auto [modified, highestId] = std::pair(state_->modified, engine::ApplicationId()->highestId);
    state_.reset();
    Access& here = access();
    const engine::ObjectChanges since = std::move(here.savepoints.back());
    here.savepoints.pop_back();
    if (kept) return;
    if (begun) engine::ForgetCheckpoint();
    ++here.changes;
    engine::session().modified = modified;
    // Ids that the host has seen are never given again.
    if (engine::ApplicationId()->highestId < highestId) edit(engine::ApplicationId()).highestId = highestId;
    tell(since.undone());
}

ChangeGuard::ChangeGuard() {
    ++access().guards;
}
ChangeGuard::~ChangeGuard() {
    if (--access().guards == 0) tell({});
}

void changeInOneStep(const LwModel& model, const std::function<void()>& work) {
    const ChangeGuard toldOnce;
    Savepoint step(model);
    step.beginStep();
    work();
    step.keep();
}

}  // namespace modelaccess
