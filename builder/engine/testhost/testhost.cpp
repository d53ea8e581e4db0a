/*
 * Puts a scripted host in place of the process's own and restores that one at the end. Messages
 * are answered and recorded, lists of changes kept, and polls for a stop counted.
 */
#include "builder/engine/testhost/testhost.h"

#include <algorithm>

#include "builder/engine/session/session.h"

namespace engine {

TestHost::TestHost() : before_(host()) {
    // Clears the callbacks that aren't set below, so none of the former host's is called.
    host() = {};
    host().putMessage = [this](const Message& message, Ref<Object> about, Answer standard) {
        Answer answer = standard;
        if (const auto script = answers_.find(message.id); script != answers_.end()) {
            answer = script->second.front();
            // With two answers, the third question gets the second again.
            if (script->second.size() > 1) script->second.erase(script->second.begin());
        }
        shown.push_back({message.id, message.text, message.level, about ? about->id : 0, answer});
        return answer;
    };
    host().objectsChanged = [this](const ObjectChanges& list) { changes.push_back(list); };
    // Polls count from 1, so an abortAt_ of 0 stops nothing.
    host().abortRequested = [this](int&, int&) { return ++polls_ == abortAt_; };
}

TestHost::~TestHost() {
    host() = before_;
}

// Needs at least one answer, since the first is taken unasked.
void TestHost::answer(MessageId id, std::vector<Answer> answers) {
    answers_[id] = std::move(answers);
}

bool TestHost::saw(MessageId id) const {
    return std::any_of(shown.begin(), shown.end(), [id](const Shown& message) { return message.id == id; });
}

std::string TestHost::textOf(MessageId id) const {
    const auto last =
        std::find_if(shown.rbegin(), shown.rend(), [id](const Shown& message) { return message.id == id; });
    return last == shown.rend() ? std::string() : last->text;
}

}  // namespace engine
