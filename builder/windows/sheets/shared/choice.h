// What can be chosen in a control now. Rules work it out without a widget; pages have their controls follow it.
//
//     bind(list, edit->rollup).usable([this] { return can_.rollup.enabled; });
//     bind.onShow([=, this] { offer(*list, options(MessageId::ListRollup), can_.rollup); });
#pragma once

#include <vector>

#include "desktop/sheets/form.h"

class QComboBox;
class QWidget;

namespace windows {

struct Choice {
    bool shown = true, enabled = true;
    std::vector<std::int64_t> values{};  // of a list: those that fit
};

// Shows a control of a form, with its label, or hides both.
void setShown(QWidget& control, bool shown);
void setLabel(QWidget& control, const std::string& text);
// Fills a list with the entries that fit.
void offer(QComboBox& list, const std::vector<desktop::Option>& entries, const Choice& choice);

}  // namespace windows
