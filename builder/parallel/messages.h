// The process's log, and the texts of its failures, which go to the engine with the next reply.
#pragma once

#include <cstdio>
#include <string>
#include <utility>
#include <vector>

#include "builder/language/outcome.h"

namespace parallel {

using language::MessageId;
using language::Outcome;

class Messages {
  public:
    ~Messages() { closeLog(); }

    // Writes below what is there already. An empty name: no log.
    void openLog(const std::string& path, int detailLevel);
    void closeLog();

    // The message with its parameters: into the log as far as its level allows, and for the engine.
    void report(const language::Message& message);
    void add(std::string text) { texts_.push_back(std::move(text)); }
    // All texts since the last call.
    std::vector<std::string> take() { return std::exchange(texts_, {}); }

  private:
    std::FILE* log_ = nullptr;
    int detailLevel_ = 0;
    std::vector<std::string> texts_;
};

std::string programTitle();

}  // namespace parallel
