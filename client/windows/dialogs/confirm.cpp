/*
 * Puts a yes-or-no question to the user and reports the answer as a bool.
 */
#include "client/windows/dialogs/confirm.h"

#include "desktop/dialogs/ask.h"

namespace windows {

bool confirm(const std::string& text, const std::string& help, QWidget* parent) {
    // In the order of the buttons, since ask() answers with an index.
    enum { Yes, No };
    return desktop::ask({.text = text,
                         .help = help,
                         .buttons = {"&Yes", "&No"},
                         .standard = No,
                         .mark = desktop::Mark::Question},
                        parent) == Yes;
}

}  // namespace windows
