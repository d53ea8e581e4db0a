// How an operation ended: well, or with a message that says what went wrong. The message's parameters are put in at
// once, so whoever shows it gets the finished text, whatever failed since.
//
//     if (taken) return {MessageId::ColumnNameTaken, name};
//     return MessageId::None;  // it went well
#pragma once

#include <memory>
#include <utility>

#include "builder/language/messages.h"

namespace language {

class Outcome {
  public:
    Outcome() = default;
    Outcome(MessageId id) : id_(id) {}
    template <class First, class... Rest>
    Outcome(MessageId id, const First& first, const Rest&... rest)
        : id_(id), text_(std::make_shared<const std::string>(std::move(Message(id, first, rest...).text))) {}

    MessageId id() const { return id_; }
    bool failed() const { return id_ != MessageId::None; }
    Message message() const;
    std::string text() const { return message().text; }
    operator Message() const { return message(); }

    // Outcomes are the same when their messages are, whatever they speak of.
    friend bool operator==(const Outcome& a, const Outcome& b) { return a.id_ == b.id_; }
    friend bool operator==(const Outcome& outcome, MessageId id) { return outcome.id_ == id; }

  private:
    MessageId id_ = MessageId::None;
    std::shared_ptr<const std::string> text_;  // only where there are parameters
};

}  // namespace language
