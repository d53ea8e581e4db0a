// What is asked when a variable goes into a text: which dimensions, or how a date or time is written.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/support/region.h"
#include "client/texts/variables.h"

class QWidget;

namespace windows {

// The names of the variables; none when he gives up.
std::vector<std::string> chooseDimensions(const report::Report* report, QWidget* parent);

// "(yyyy)", or an empty text for the usual form; nothing when he gives up. Each form shows the present moment.
std::optional<std::string> chooseFormat(texts::AskedFormat format, const support::Region& region, QWidget* parent);

}  // namespace windows
