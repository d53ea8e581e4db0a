/*
 * Runs a pipeline on the shared pool: lots are made into a ring of slots, and each taker takes all
 * lots in ascending order. Lot n lies in slot n % slots, which is used again once every taker is
 * through with the lot before. The threads ask next() for a step, do it without holding the lock
 * and report it with finish(). There must be at least one slot, as the slot is found by a
 * remainder.
 */
#include "platform/threads/relay.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <vector>

#include "platform/threads/workpool.h"

namespace platform {

namespace {

class Relay {
  public:
    explicit Relay(const RelaySizes& sizes) : sizes_(sizes), slots_(sizes.slots), takers_(sizes.takers) {}

    // What a thread does next. Nothing: all is done, or it was stopped.
    struct Step {
        std::size_t lot;
        std::optional<std::size_t> taker;  // none: the lot is to be made
    };
    std::optional<Step> next(std::optional<std::size_t> lastTaker) {
        std::unique_lock guard(lock_);
        for (;;) {
            if (stopped_ || takersLeft_ == 0) return std::nullopt;
            // Whoever goes on with the same taker has what that needs at hand.
            if (lastTaker && canTake(*lastTaker)) return take(*lastTaker);
            // Taking goes before making, as it is what frees slots.
            for (std::size_t taker = 0; taker < takers_.size(); ++taker)
                if (canTake(taker)) return take(taker);
            // With two slots, lot 2 has to wait until all takers are through with lot 0.
            if (nextLot_ < sizes_.lots && slots_[nextLot_ % sizes_.slots].takersLeft == 0) {
                slots_[nextLot_ % sizes_.slots] = {false, takers_.size()};
                return Step{nextLot_++, std::nullopt};
            }
            changed_.wait(guard);
        }
    }

    void finish(const Step& step) {
        const std::scoped_lock guard(lock_);
        Slot& slot = slots_[step.lot % sizes_.slots];
        if (step.taker) {
            Taker& taker = takers_[*step.taker];
            taker.isBusy = false;
            // The last step of the last taker also empties the slot of the last lot, so it reaches
            // the notification below and wakes the threads that wait for the end.
            if (++taker.next == sizes_.lots) --takersLeft_;
            // The thread itself goes on with the taker. Others wait for a lot, a slot or the end.
            if (--slot.takersLeft > 0) return;
        } else {
            slot.isReady = true;
        }
        changed_.notify_all();
    }

    void stop() {
        const std::scoped_lock guard(lock_);
        stopped_ = true;
        changed_.notify_all();
    }

  private:
    struct Slot {
        bool isReady = false;
        std::size_t takersLeft = 0;
    };
    struct Taker {
        std::size_t next = 0;  // lot
        bool isBusy = false;
    };

    bool canTake(std::size_t number) const {
        const Taker& taker = takers_[number];
        // The comparison with `nextLot_` must hold too: before lot 2 is begun, slot 0 of two may
        // still be marked ready for lot 0.
        return !taker.isBusy && taker.next < nextLot_ && slots_[taker.next % sizes_.slots].isReady;
    }
    Step take(std::size_t taker) {
        takers_[taker].isBusy = true;
        return {takers_[taker].next, taker};
    }

    const RelaySizes sizes_;
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Slot> slots_;
    std::vector<Taker> takers_;
    // Reads `sizes_`, which has to be declared before it, since members are initialized in that
    // order.
    std::size_t nextLot_ = 0, takersLeft_ = sizes_.takers;
    bool stopped_ = false;
};

}  // namespace

void runRelay(const RelaySizes& sizes, const std::function<void(std::size_t lot, std::size_t slot)>& make,
              const std::function<void(std::size_t lot, std::size_t slot, std::size_t taker)>& take) {
    if (sizes.lots == 0 || sizes.takers == 0) return;
    Relay relay(sizes);
    WorkPool& pool = WorkPool::shared();
    // Each piece is a loop that both makes and takes, so even a single one gets through all lots.
    pool.run(pool.threads(), [&](std::size_t, unsigned) {
        std::optional<std::size_t> taker;
        while (const auto step = relay.next(taker)) {
            const std::size_t slot = step->lot % sizes.slots;
            try {
                step->taker ? take(step->lot, slot, *step->taker) : make(step->lot, slot);
            } catch (...) {
                // The failed step is never finished, so without this the other threads could wait
                // for its lot or slot forever. Steps already running end normally.
                relay.stop();
                throw;
            }
            // Empty after making a lot; then next() looks through the takers from the first.
            taker = step->taker;
            relay.finish(*step);
        }
    });
}

}  // namespace platform
