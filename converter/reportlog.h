// The converter's lines in the log: who wrote them, their category and the text, apart by tabs.
#pragma once

#include <string>

namespace converter {

void logReport(const std::string& text);

}  // namespace converter
