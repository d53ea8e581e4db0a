// A host that answers as it was told to and keeps what it was asked, one line for each: "ask ...", "tell ...",
// "choose ...", "busy ...", "lost ...". Only the first line of a text is kept.
#pragma once

#include <map>
#include <string>
#include <utility>
#include <vector>

#include "client/cube/cubehost.h"

namespace cube {

class ScriptedHost : public CubeHost {
  public:
    bool isThere = true;          // else nobody can be asked
    Answer answer = Answer::Yes;  // to all questions
    std::string choice;           // in place of a cube that isn't there
    int escapeAfter = -1;         // so many questions; -1: never
    std::map<std::string, SignOn> signOns;
    std::vector<std::string> answers;  // to questions for a sign-on: "user/password"; without one the user gives up

    std::vector<std::string> said;

    Answer ask(const std::string& question) override {
        note("ask " + question);
        return isThere ? answer : Answer::Nobody;
    }
    bool tell(const std::string& message) override {
        note("tell " + message);
        return isThere;
    }
    std::optional<std::string> chooseCube(const CubeChoice& choice_) override {
        note("choose " + choice_.missing);
        return isThere ? std::optional(std::exchange(choice, "")) : std::nullopt;
    }
    SignOn signOn(const std::string& key) override { return signOns[key]; }
    void busy(const std::string& text) override { note("busy " + text); }
    Answer askSignOn(const SignOnQuestion& question, SignOn& signOn) override {
        if (answers.empty()) return isThere ? Answer::No : Answer::Nobody;
        const bool isOfDirectory = question.wanted == SignOnQuestion::Wanted::DirectoryUser;
        note((question.wasRefused ? "sign on again " : "sign on ") + question.key);
        const std::string answer = answers.front();
        answers.erase(answers.begin());
        const std::size_t middle = answer.find('/');
        (isOfDirectory ? signOn.directoryUser : signOn.user) = answer.substr(0, middle);
        (isOfDirectory ? signOn.directoryPassword : signOn.password) = answer.substr(middle + 1);
        return Answer::Yes;
    }
    bool cancelled() override { return escapeAfter >= 0 && escapeAfter-- == 0; }
    void connectionLost(const std::string& message) override { note("lost " + message); }

  private:
    void note(const std::string& text) { said.push_back(text.substr(0, text.find('\n'))); }
};

}  // namespace cube
