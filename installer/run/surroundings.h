// What a run needs around it, whatever it does: its texts, a folder of its own, logs, and that no second run comes in
// between. The temporary folder is everybody's, so only files of this user are believed there.
//
//     Surroundings surroundings(machine);
//     TRY(surroundings.prepare());
//     ...
//     surroundings.tidyUp(exitCode);
#pragma once

#include <optional>
#include <string>

#include "installer/services/machine.h"

namespace installer {

class Surroundings {
  public:
    explicit Surroundings(Machine& machine) : machine_(machine) {}
    Surroundings(const Surroundings&) = delete;
    ~Surroundings();

    Result<void> prepare();
    // Behind a failure the logs stay.
    void tidyUp(int exitCode);

    // Until the run ends. False: another one has the machine.
    bool lock();

    // Runs that left something to a restart of the machine which hasn't come yet.
    bool waitsForRestart(bool ofRemoval) const;
    void noteRestart(bool ofRemoval) const;

  private:
    void loadTexts();
    Result<void> prepareTemporaryFolder();
    std::string restartNote(bool ofRemoval) const;

    Machine& machine_;
    bool madeTemporaryFolder_ = false;
    std::string lockFile_, madeSettingsFolder_;
    int lock_ = -1;
};

// Nothing when the file is a link, or belongs to somebody else.
std::optional<std::string> readOwnFile(const std::string& path);

void restartMachine(Machine& machine);

}  // namespace installer
