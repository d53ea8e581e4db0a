// Tells the host what became of the model's objects: one list at the end of a change, each object once.
//
// Every operation holds a ChangeNotice, and an import or a build holds one around all that it does. What was taken back
// before the outermost one ends has not happened. The changes are read off the store's own log, so that nobody has to
// report them, and a program without a host pays nothing. Used by the engine's thread.
#pragma once

#include <optional>

#include "builder/engine/session/host.h"
#include "builder/engine/session/objectchanges.h"

namespace engine {

class ChangeNotice {
  public:
    ChangeNotice();
    ~ChangeNotice();
    ChangeNotice(const ChangeNotice&) = delete;
    ChangeNotice& operator=(const ChangeNotice&) = delete;

    // What the log can't tell: an object has another place among its own kind, not only new neighbours, or it shows
    // what is stored elsewhere. Told at once when no notice lives.
    static void note(Ref<Object> object, ObjectFate fate);
    // Forgets what was noted since this notice began: it is taken back.
    void forget();

  private:
    std::size_t notesBefore_;
    std::optional<Savepoint> begin_;
};

}  // namespace engine
