// Numbers that users type into fields of dialogs.
#pragma once

#include <optional>
#include <string>

class QWidget;

namespace windows {

// In the way of the user's region. Nothing when he has to look again, and knows why: for what is no number, which
// `refusal` says, and for "1,5" where a comma parts thousands. Then the text becomes the "15" that it means there.
std::optional<double> typedNumber(QWidget& field, std::string& text, const std::string& refusal);

}  // namespace windows
