// Compares all that the engine keeps about the dimensions of a model with what follows from the tree itself.
#pragma once

#include <string>

namespace engine {

// What is wrong, one fault a line; "" when all agrees.
std::string faultsOfModel();

// The dimensions of the model with all that users see of them, to compare before and after.
std::string describeModel();

}  // namespace engine
