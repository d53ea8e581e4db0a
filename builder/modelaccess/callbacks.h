// Passes what the engine asks and tells on to the program's LwHost. Only this library includes it.
#pragma once

#include <chrono>

#include "builder/engine/session/host.h"
#include "builder/engine/session/progress.h"
#include "builder/modelaccess/host.h"

namespace modelaccess {

// Takes the place of the engine's host while it lives.
class Callbacks {
  public:
    Callbacks();
    ~Callbacks();
    Callbacks(const Callbacks&) = delete;
    Callbacks& operator=(const Callbacks&) = delete;

  private:
    void hearQuestions();
    void hearProgress();
    void hearCounters();
    void tell(Progress::Stage stage);
    void tellSoon() {
        if (Clock::now() - told_ >= Interval) tell(Progress::Stage::Goes);
    }
    bool stopped();

    using Clock = std::chrono::steady_clock;
    static constexpr std::chrono::milliseconds Interval{50};

    engine::Host before_;
    Progress progress_;
    Clock::time_point told_{};
};

}  // namespace modelaccess
