#include "builder/windows/shell/messages.h"

#include <algorithm>
#include <iterator>

#include "builder/windows/dialogs/help/help.h"
#include "desktop/dialogs/ask.h"
#include "platform/text/text.h"

namespace windows {
namespace {

using modelaccess::Buttons;
using modelaccess::Icon;

struct Button {
    Answer answer;
    const char* caption;
};
// By modelaccess::Buttons. The last one is also what Escape means, where it isn't named otherwise.
const std::vector<Button> buttonSets[] = {
    {{Answer::Ok, "OK"}},
    {{Answer::Ok, "OK"}},
    {{Answer::Ok, "OK"}, {Answer::Cancel, "Cancel"}},
    {{Answer::Quit, "&Abort"}, {Answer::Retry, "&Retry"}, {Answer::Ignore, "&Ignore"}},
    {{Answer::Yes, "&Yes"}, {Answer::No, "&No"}, {Answer::Cancel, "Cancel"}},
    {{Answer::Yes, "&Yes"}, {Answer::No, "&No"}},
    {{Answer::Retry, "&Retry"}, {Answer::Cancel, "Cancel"}},
};

constexpr const char* Severities[] = {"Question", "Fatal Error", "Error", "Warning", "Message"};

desktop::Mark markOf(const Message& message) {
    switch (message.icon) {
        case Icon::Question:
            return desktop::Mark::Question;
        case Icon::Stop:
            return desktop::Mark::Failure;
        case Icon::Exclamation:
            return desktop::Mark::Warning;
        default:
            return desktop::Mark::Information;
    }
}

std::string trimmed(std::string_view text) {
    constexpr std::string_view Blank = " \t\r\n";
    const auto first = text.find_first_not_of(Blank);
    return first == text.npos ? std::string()
                              : std::string(text.substr(first, text.find_last_not_of(Blank) + 1 - first));
}

// "(LW0102) The process was stopped. Try again." gives a title with the code, the first sentence, and the rest.
desktop::Question questionOf(const Message& message) {
    desktop::Question question;
    std::string text = trimmed(message.text);
    question.title =
        "Loomwright " + std::string(Severities[std::clamp<int>(message.severity, 0, std::size(Severities) - 1)]);
    if (text.starts_with('('))
        if (const auto end = text.find(')'); text.find("LW") < end && end != text.npos) {
            question.title += " " + trimmed(text.substr(1, end - 1));
            text = trimmed(text.substr(end + 1));
        }
    std::size_t end = text.find('\n');
    for (const char* mark : {". ", "? "})
        if (const auto at = text.find(mark); at < end) end = at + 1;
    question.text = trimmed(text.substr(0, end));
    if (end < text.size()) question.help = trimmed(text.substr(end));
    // The builder's own sentences are for everybody; what services below it said is folded in.
    constexpr int MostShown = 5;
    std::string own;
    int shown = 0;
    for (const std::string& line : message.details)
        if (line.starts_with("(LW") && ++shown <= MostShown)
            own += trimmed(line.substr(line.find(')') + 1)) + "\n";
        else
            question.details += line + "\n";
    question.help = trimmed(own + question.help);
    question.mark = markOf(message);
    return question;
}

}  // namespace

Answer ask(const Message& message) {
    if (message.number == modelaccess::MessageId::SilentCancel) return message.standard;
    desktop::Question question = questionOf(message);
    const std::vector<Button>& buttons = buttonSets[static_cast<std::size_t>(message.buttons)];
    for (int i = 0; i < static_cast<int>(buttons.size()); ++i) {
        question.buttons.push_back(buttons[i].caption);
        if (buttons[i].answer == message.standard) question.standard = i;
    }
    // The last button, where there is one, opens the message's help page and asks again.
    const std::size_t help = buttons.size();
    if (language::Message(message.number).style & language::ButtonHelp) {
        question.escape = static_cast<int>(help) - 1;
        question.buttons.push_back("&Help");
    }
    for (;;) {
        const auto pressed = static_cast<std::size_t>(desktop::ask(question));
        if (pressed != help) return buttons[pressed].answer;
        showHelp(static_cast<int>(message.number));
    }
}

std::string textOf(const Message& message) {
    const desktop::Question question = questionOf(message);
    return question.help.empty() ? question.text : question.text + "\n" + question.help;
}

void showFailure(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const modelaccess::LwError& error) {
        // Where the reading of rows ended is no news to the user who has stopped it.
        if (!error.isCancelled() && error.number != modelaccess::MessageId::CategoryGenerationQuit) ask(error);
    }
}

}  // namespace windows
