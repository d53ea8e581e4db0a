// Whom a report asks and tells. Each function has a body that answers for a run without a user: messages are kept,
// questions get the answer that goes on, but no file is replaced that the caller didn't name.
#pragma once

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "client/cube/cubehost.h"
#include "client/support/texts/texts.h"

namespace report {

struct Question {
    explicit Question(support::TextId id, std::initializer_list<std::string_view> arguments = {})
        : id(id), text(support::text(id, arguments)) {}

    support::TextId id;
    std::string text;
    bool isYesNo = true;       // else "OK" and "Cancel"
    bool isDangerous = false;  // Enter gives the safe answer
    bool replacesFile = false;
};

class ReportUser : public cube::CubeHost {
  public:
    // Whether it goes on: "Yes" or "OK".
    virtual bool confirm(const Question& question) { return !question.replacesFile; }
    // Where a report lies that isn't where it should be. Empty: he gives up.
    virtual std::string findReport(const std::string& /*missing*/) { return {}; }
    // The name under which to save a report that has none, or whose file can't be written. Empty: he gives up.
    virtual std::string nameReport(const std::string& /*title*/) { return {}; }

    // Calls work() while he does nothing, until it says that nothing is left: false.
    virtual void whenIdle(std::function<bool()> work) {
        while (work()) {
        }
    }

    // Calls work() when he has done nothing for a few seconds. A program without a user never rests.
    virtual void whenResting(std::function<void()> /*work*/) {}

    bool tell(const std::string& message) override {
        messages_.push_back(message);
        return false;
    }
    // What nobody has read, the oldest first.
    const std::vector<std::string>& messages() const { return messages_; }

  private:
    std::vector<std::string> messages_;
};

}  // namespace report
