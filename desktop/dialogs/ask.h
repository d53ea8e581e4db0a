// Questions and messages.
//
//     const int answer = ask({.text = "Do you want to save the changes to “Sales”?",
//                             .buttons = {"&Save", "&Discard", "Cancel"}});
//     if (answer == 2) return;
//
// The first sentence stands out, or the first line; it says what happened and names the field or object. Can be called
// from any thread and waits for the answer.
#pragma once

#include <string>
#include <vector>

class QWidget;

namespace desktop {

enum class Mark { Information, Question, Warning, Failure };

struct Question {
    std::string text;                       // one sentence: what is asked or happened
    std::string help = {};                  // what to do, or what will follow
    std::string details = {};               // folded in, as text that can be copied
    std::vector<std::string> buttons = {};  // none: "OK"
    int standard = 0;                       // the button that Enter presses
    int escape = -1;                        // the one that Escape and closing the window mean; -1: the last
    Mark mark = Mark::Warning;
    std::string title = {};            // none: the program's name
    const QWidget* besides = nullptr;  // what it is about, and must not cover
};

// The window that a dialog belongs to when nobody names one. Just after another dialog none may be active yet.
QWidget* frontWindow();

// The index of the pressed button.
int ask(const Question& question, QWidget* parent = nullptr);

// Says why a value can't be taken: the field is marked until the user types, and gets the focus.
void refuseValue(QWidget& field, const std::string& text, const std::string& help = {});

}  // namespace desktop
