// The texts that the command line can ask for.
#pragma once

#include <optional>

#include "installer/run/options.h"
#include "installer/services/machine.h"

namespace installer {

// The exit code, when one is asked for, or the command line makes no sense.
std::optional<int> showTexts(Machine& machine, const Options& options);

}  // namespace installer
