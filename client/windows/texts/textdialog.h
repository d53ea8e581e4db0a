// The window in which a title, header or footer is written: one row of buttons, and the text as it will stand there.
//
//     EditedText edited{.title = "Title", .text = texts.text(Place::Title), .paper = {960, 480}, .report = &report};
//     if (editText(edited, window)) ... edited.text ...
#pragma once

#include <optional>
#include <string>

#include "client/page/geometry.h"
#include "client/texts/richtext.h"

class QWidget;

namespace report {
class Report;
}

namespace windows {

struct EditedText {
    std::string title;  // of the window
    texts::RichText text;
    formats::Font font = texts::usualFont();   // of what is typed first
    page::Size paper{};                        // how wide it is, and how high it may be, at 96 dots an inch
    const report::Report* report = nullptr;    // whose dimensions it can name; null for preferences
    std::optional<bool> extendsPdfTitle = {};  // asked for where there is a value
};

// False when it was cancelled; then all is as it was.
bool editText(EditedText& edited, QWidget* parent);

}  // namespace windows
