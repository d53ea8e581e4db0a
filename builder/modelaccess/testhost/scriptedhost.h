// A host for tests: answers from a script, and keeps all that it was asked and told.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "builder/modelaccess/host.h"

namespace modelaccess {

class ScriptedHost : public LwHost {
  public:
    // The answers to a message, one after the other; the last one stays. Others get the engine's own.
    void answer(MessageId number, std::vector<Answer> answers) { answers_[number] = std::move(answers); }
    // What a sign-on or log-on gets; none: refused.
    std::optional<SignOn> signOn;
    std::optional<LogOn> logOn;
    // Answers every report of progress for which this is true.
    void stopWhen(std::function<bool(const Progress&)> condition, Proceed how) {
        stopWhen_ = std::move(condition), stop_ = how;
    }

    struct Shown {
        Message message;
        Answer answer;
    };
    std::vector<Shown> shown;
    std::vector<Progress> progressed;
    std::vector<Changes> changes;
    const Message* find(MessageId number) const;  // the last such message; null when there was none

    bool hasUser() const override { return true; }
    Answer show(const Message& message) override;
    bool askSignOn(SignOn& question) override;
    bool askLogOn(LogOn& question) override;
    Proceed progress(const Progress& progress) override;
    void changed(const Changes& change) override { changes.push_back(change); }

  private:
    std::map<MessageId, std::vector<Answer>> answers_;
    std::function<bool(const Progress&)> stopWhen_;
    Proceed stop_ = Proceed::GoOn;
};

}  // namespace modelaccess
