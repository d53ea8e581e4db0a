// Starting another program and waiting for it. No shell is involved.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include <sys/types.h>

#include "platform/result.h"

namespace installer {

using platform::Result;

// Words between blanks; double quotes keep blanks in a word and go. When the first word is no program, the ones behind
// it join it until it is one, as paths with blanks may stand without quotes.
std::vector<std::string> splitCommand(std::string_view command);

struct ProcessStart {
    std::string folder{};     // where it runs; "": where this process does
    bool hasTimeOut = false;  // it can be ended with all that it has started
    bool isWaitedFor = true;  // else it gets a session of its own, and nothing of this one's input and output
    int output = -1;          // what it writes to instead of this process's output; its messages are lost then
};

class Process {
  public:
    static Result<Process> start(const std::vector<std::string>& arguments, const ProcessStart& how = {});

    // Its exit code; `idle` is called every 100 ms. Nothing: it can't be told. After the time-out, which 0 means to be
    // none, it's ended with all that it has started.
    std::optional<int> wait(const std::function<void()>& idle, std::chrono::seconds timeOut = {});
    bool wasEnded() const { return wasEnded_; }
    void leaveAlone();  // it's reaped when it ends

  private:
    explicit Process(pid_t id) : id_(id) {}
    pid_t id_;
    bool wasEnded_ = false;
};

// What a program writes; nothing when it can't be started or fails.
std::optional<std::string> outputOf(const std::vector<std::string>& arguments);

}  // namespace installer
