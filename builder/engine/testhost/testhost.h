// A host for tests: answers questions from a script and keeps what the engine says.
#pragma once

#include <map>
#include <string>
#include <vector>

#include "builder/engine/session/host.h"
#include "builder/engine/session/objectchanges.h"

namespace engine {

class TestHost {
  public:
    struct Shown {
        MessageId id;
        std::string text;  // with its parameters
        int level;
        ObjectId about;
        Answer answer;
    };

    // Takes the place of the process's host while it lives.
    TestHost();
    ~TestHost();
    TestHost(const TestHost&) = delete;
    TestHost& operator=(const TestHost&) = delete;

    // The answers to a message, one after the other; the last one stays. Others get the engine's own default.
    void answer(MessageId id, std::vector<Answer> answers);
    // Asks the engine to stop at this poll, counted from 1.
    void abortAt(int poll) { abortAt_ = poll; }

    std::vector<Shown> shown;
    std::vector<ObjectChanges> changes;  // each list that the engine gave
    bool saw(MessageId id) const;
    std::string textOf(MessageId id) const;  // of the last such message; "" when there was none

  private:
    Host before_;
    std::map<MessageId, std::vector<Answer>> answers_;
    int polls_ = 0, abortAt_ = 0;
};

}  // namespace engine

namespace language {

// How GoogleTest shows an outcome that isn't the expected one.
inline void PrintTo(const Outcome& outcome, std::ostream* out) {
    *out << static_cast<unsigned>(outcome.id()) << " " << outcome.text();
}

}  // namespace language
