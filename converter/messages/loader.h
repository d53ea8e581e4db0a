// The converter's texts, out of the library for the user's language.
#pragma once

#include <string>

namespace converter {

std::string message(int number);

}  // namespace converter
