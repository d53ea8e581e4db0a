// Why a run can't go on, as a text of the catalogue.
#pragma once

#include "installer/services/machine.h"

namespace installer {

inline auto refuse(const Machine& machine, const char* key, Values values = {}) {
    return platform::fail(platform::Failure{0, machine.texts.format(key, values)});
}

}  // namespace installer
