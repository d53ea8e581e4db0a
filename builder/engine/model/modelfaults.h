// What a store can't know of its records: whether they make a model that the engine can walk through. Each list must be
// that of its owner, and who follows parents or next levels must come to an end.
#pragma once

#include <string>

namespace engine {

// Names an object that doesn't fit the others; "" when all do.
std::string faultOfRecords();

}  // namespace engine
