/*
 * Messages get the scripted answer or else their standard one, and are recorded with it; sign-on,
 * log-on and progress are answered from what the test has set.
 */
#include "builder/modelaccess/testhost/scriptedhost.h"

#include <algorithm>

namespace modelaccess {

const Message* ScriptedHost::find(MessageId number) const {
    // Searches from the end. The pointer is good until shown changes.
    const auto last =
        std::find_if(shown.rbegin(), shown.rend(), [number](const Shown& one) { return one.message.number == number; });
    return last == shown.rend() ? nullptr : &last->message;
}

Answer ScriptedHost::show(const Message& message) {
    Answer answer = message.standard;
    if (const auto script = answers_.find(message.number); script != answers_.end()) {
        // A script needs at least one answer. Given Yes and No, the first message gets Yes and the
        // later ones No.
        answer = script->second.front();
        if (script->second.size() > 1) script->second.erase(script->second.begin());
    }
    shown.push_back({message, answer});
    return answer;
}

bool ScriptedHost::askSignOn(SignOn& question) {
    if (signOn) question.user = signOn->user, question.password = signOn->password;
    return signOn.has_value();
}
bool ScriptedHost::askLogOn(LogOn& question) {
    if (logOn) question = *logOn;
    return logOn.has_value();
}

Proceed ScriptedHost::progress(const Progress& progress) {
    progressed.push_back(progress);
    return stopWhen_ && stopWhen_(progress) ? stop_ : Proceed::GoOn;
}

}  // namespace modelaccess
