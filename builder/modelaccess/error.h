// Messages of the engine as finished texts, and the one exception of this library.
#pragma once

#include <exception>
#include <string>
#include <vector>

#include "builder/language/messages.h"
#include "builder/modelaccess/codes.h"

namespace modelaccess {

enum class Icon : std::uint8_t { None, Question, Stop, Exclamation, Information };
enum class Buttons : std::uint8_t { None, Ok, OkCancel, QuitRetryIgnore, YesNoCancel, YesNo, RetryCancel };

struct Message {
    MessageId number = MessageId::None;
    std::string text{};                  // with all parameters in place
    std::vector<std::string> details{};  // what services below the engine had to say
    int severity = 2;                    // 0 always matters; else the higher, the less it does
    Icon icon = Icon::Stop;
    Buttons buttons = Buttons::Ok;
    Answer standard = Answer::Ok;  // the engine's own answer, when nobody gives one
};

// A message of the builder as it is shown, for programs that tell or ask something themselves:
//
//     host.show(messageOf({MessageId::ChangeInvalidatesPartitionedCubes}));
Message messageOf(const language::Message& found, Answer standard = Answer::Ok);

// Thrown when something didn't happen. The model is then as it was before the call.
class LwError : public std::exception, public Message {
  public:
    explicit LwError(Message message) : Message(std::move(message)) {}
    const char* what() const noexcept override { return text.c_str(); }

    // The user himself stopped what he had begun: there is nothing to be shown.
    bool isCancelled() const {
        return number == MessageId::SilentCancel || number == MessageId::Cancelled ||
               number == MessageId::LoginCancelled;
    }
};

}  // namespace modelaccess
