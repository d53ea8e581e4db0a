#include "builder/modelaccess/savepoint.h"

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
    bool kept = false;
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

Savepoint::~Savepoint() {
    const bool kept = state_->kept || state_->backOuts != access().backOuts;
    const auto [modified, highestId] = std::pair(state_->modified, engine::ApplicationId()->highestId);
    state_.reset();
    Access& here = access();
    const engine::ObjectChanges since = std::move(here.savepoints.back());
    here.savepoints.pop_back();
    if (kept) return;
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

}  // namespace modelaccess
