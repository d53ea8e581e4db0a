// The texts of the builder, by id, and messages with their parameters.
//
// A message text begins with up to five digits that say how it is shown: detail level, icon, buttons, default button,
// help. In the text, "^0" to "^4" stand for parameters, "^F" and "^P" for the names of the client and the builder; a
// "^" after a "\" stands for itself.
#pragma once

#include <concepts>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "builder/language/messageid.h"

namespace language {

// The bits of a message's style; a style is the sum of one of each group.
enum MessageStyle : std::uint32_t {
    ButtonsOk = 0,
    ButtonsOkCancel = 1,
    ButtonsAbortRetryIgnore = 2,
    ButtonsYesNoCancel = 3,
    ButtonsYesNo = 4,
    ButtonsRetryCancel = 5,
    IconStop = 0x10,
    IconQuestion = 0x20,
    IconExclamation = 0x30,
    IconInformation = 0x40,
    DefaultSecondButton = 0x100,
    DefaultThirdButton = 0x200,
    ButtonHelp = 0x4000,
};

class Outcome;

// What goes into a message text: a text, a whole number, or another message without its digits.
class MessageParameter {
  public:
    MessageParameter(std::string_view text) : text_(text) {}
    MessageParameter(const std::string& text) : text_(text) {}
    MessageParameter(const char* text) : text_(text) {}
    MessageParameter(std::integral auto number) : text_(std::to_string(number)) {}
    MessageParameter(MessageId message);
    MessageParameter(const Outcome& outcome);

    const std::string& text() const { return text_; }

  private:
    std::string text_;
};

// A message as it is shown. An id without a text gives an empty one; the text of its first marker without a parameter
// and all after it stay as they are.
struct Message {
    Message() = default;
    Message(MessageId id) : Message(id, std::span<const MessageParameter>()) {}
    template <class... Parameters>
    requires(sizeof...(Parameters) > 0) Message(MessageId id, const Parameters&... parameters)
        : Message(id, std::span<const MessageParameter>(std::initializer_list<MessageParameter>{parameters...})) {}
    Message(MessageId id, std::span<const MessageParameter> parameters);

    MessageId id = MessageId::None;
    std::string text{};
    int level = 2;
    std::uint32_t style = IconStop;
};

// The text as it stands in the table; empty when the id has none.
std::string LoadStringT(MessageId id);
// The same, or a text that names the missing id.
std::string LoadResourceString(MessageId id);
// Entry `index`, counted from 0, of a text that is a list with tabs between its entries.
std::string listEntry(MessageId list, std::size_t index);

// Puts the parameters into a text that isn't in the table.
std::string withParameters(std::string text, std::span<const MessageParameter> parameters);
// Puts a text in place of one marker: of `letter`, or without one of the lowest digit, else a bare "^", else at the
// end.
std::string Message_InsertTextParm(std::string text, std::string_view insert, char letter = 0);

}  // namespace language
