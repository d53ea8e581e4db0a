// Steps back, and notices of several operations in one.
#pragma once

#include <functional>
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
    // Undo leads back to here from now on. Without keep() it leads where it led before.
    void beginStep();
    // Whether nothing is different since it was opened.
    bool isEmpty() const;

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

// One step for Undo, of which the host hears at its end. When `work` throws, nothing is left of it.
void changeInOneStep(const LwModel& model, const std::function<void()>& work);

}  // namespace modelaccess
