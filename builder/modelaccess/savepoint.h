// Steps back, and notices of several operations in one.
#pragma once

#include <memory>

#include "builder/modelaccess/model.h"

namespace modelaccess {

// What a sheet or dialog opens before it changes the model. Unless it is kept, its end takes back all that was changed
// since, tells the host so, and gives back the model's "changed" mark. Savepoints nest and end in the reverse order.
// Going back to a checkpoint ends them all.
class Savepoint {
  public:
    explicit Savepoint(const LwModel& model);
    ~Savepoint();
    Savepoint(const Savepoint&) = delete;
    Savepoint& operator=(const Savepoint&) = delete;

    void keep();

  private:
    struct State;
    std::unique_ptr<State> state_;
};

// While one lives, the host isn't told of changes; at the end of the outermost one it hears all of them at once.
class ChangeGuard {
  public:
    ChangeGuard();
    ~ChangeGuard();
    ChangeGuard(const ChangeGuard&) = delete;
    ChangeGuard& operator=(const ChangeGuard&) = delete;
};

}  // namespace modelaccess
