// The texts of the builder, by id, and the parameters that go into them.
//
// A message text begins with up to five digits that say how it is shown: detail level, icon, buttons, default button,
// help. In the text, "^0" to "^4" stand for parameters, "^F" and "^P" for the names of the client and the builder; a
// "^" after a "\" stands for itself.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <variant>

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

struct Message {
    std::string text;
    int level = 2;
    std::uint32_t style = IconStop;
};

// A parameter: another message (its text without the digits), a text, a number; or none.
using MessageParameter = std::variant<std::monostate, MessageId, std::string, std::int64_t>;
using MessageParameterSet = std::array<std::string, 5>;

// The text as it stands in the table; empty when the id has none.
std::string LoadStringT(MessageId id);
// The same, or a text that names the missing id.
std::string LoadResourceString(MessageId id);
// Entry `index`, counted from 0, of a text that is a list with tabs between its entries.
std::string listEntry(MessageId list, std::size_t index);

// The message with the products' names in place and its digits read. An id without a text gives an empty one.
Message Message_GetMessage(MessageId id);

// The current parameters. They go into the next substitution, which empties them.
void Message_SetSubstitutionParameters(MessageParameter p0 = {}, MessageParameter p1 = {}, MessageParameter p2 = {},
                                       MessageParameter p3 = {});
void Message_SetSubParms(MessageParameterSet& set, const std::array<MessageParameter, 5>& parameters);
void Message_ClearSubParms();
// Set the current parameters aside for a message in between, and take them back.
void Message_PushSubstitutionParameters();
void Message_PopSubstitutionParameters();

Message Message_SubstituteParameters(MessageId id);
Message Message_DoSubParms(MessageId id, MessageParameterSet& set);
std::string MessageText_SubstituteParameters(std::string text);
// Puts a text in place of one marker: of `letter`, or without one of the lowest digit, else a bare "^", else at the
// end.
std::string Message_InsertTextParm(std::string text, std::string_view insert, char letter = 0);

// Throws the failure that stands for "no memory". Does not return.
[[noreturn]] void raiseLibSysAllocError();

// A message with its own parameters.
class LwMessage {
  public:
    explicit LwMessage(MessageId id = MessageId::None) : id_(id) {}
    virtual ~LwMessage() = default;

    MessageId getMessageId() const { return id_; }
    void setParm(std::size_t index, MessageParameter parameter);
    Message getMessage();
    // A text that follows the message.
    void Append(std::string_view text) { appended_ = text; }

  private:
    MessageId id_;
    std::array<MessageParameter, 5> parameters_;
    std::string appended_;
};

}  // namespace language
