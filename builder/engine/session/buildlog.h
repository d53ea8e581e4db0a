// The lines of a build in the batch log.
#pragma once

#include <chrono>

#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/engine.h"

namespace engine {

template <class... Parameters>
void logLine(MessageId line, const Parameters&... parameters) {
    constexpr int DetailLevel = 4;
    BatchLogFile_LogMessage(Message(line, parameters...).text, DetailLevel);
}

// Logs how long a step took.
class StepTimer {
  public:
    void log(MessageId step) const { logLine(MessageId::LogTiming, step, timeDif(seconds())); }
    long seconds() const { return std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - start_).count(); }

  private:
    using Clock = std::chrono::steady_clock;
    Clock::time_point start_ = Clock::now();
};

}  // namespace engine
