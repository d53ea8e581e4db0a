// Holds what follows from changes until the whole operation is done.
//
// Each exported operation holds a ChangeScope, and an import or a build holds one for its whole run. Work that families
// hand over (levels to sort, names to rebuild, windows to repaint) is done once, when the outermost scope finishes:
//
//     Savepoint savepoint;
//     ChangeScope scope;
//     ... change objects, scope.later(...), scope.repaint(...)
//     if (Outcome error = scope.finish(); error != MessageId::None) return error;
//     savepoint.keep();
#pragma once

#include <functional>
#include <string_view>

#include "builder/engine/model/changenotice.h"
#include "builder/engine/model/visual.h"
#include "builder/engine/session/session.h"

namespace engine {

class ChangeScope {
  public:
    ChangeScope();
    // Without finish() the operation failed: work handed over since the scope began is forgotten.
    ~ChangeScope();
    ChangeScope(const ChangeScope&) = delete;
    ChangeScope& operator=(const ChangeScope&) = delete;

    // In an inner scope nothing happens yet. The first error ends the work and is returned.
    Outcome finish();

    // Hands over derived work for one object (0: for the model). The same work for the same object is done once, lower
    // ranks first. Work may hand over more work. Without a scope it is done at once.
    static Outcome later(int rank, std::string_view work, ObjectId object, std::function<Outcome()> run);
    static void repaint(VisualKind kind, Paint paint);

    // Whether the question was asked in the outermost scope already; remembers that it was. Always false without one.
    static bool asked(MessageId question);

  private:
    ChangeNotice notice_;
    std::size_t begin_;
    bool finished_ = false;
};

// One operation on the model, which is done whole or not at all: a failure leaves the model as it was.
Outcome allOrNothing(const std::function<Outcome()>& operation);
// The same for an operation that makes a record; null when it failed, with the session's error.
template <class T>
Ref<T> madeOrNothing(const std::function<Outcome(Ref<T>& made)>& operation) {
    Ref<T> made;
    return allOrNothing([&] { return operation(made); }) == MessageId::None ? made : Ref<T>();
}

// No update notes are written while it lives.
class SuppressUpdates : Switched<bool> {
  public:
    SuppressUpdates() : Switched(session().suppressUpdates, true) {}
};

}  // namespace engine
