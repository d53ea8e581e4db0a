// How the categories of a date level are labelled: the formats that the user may choose from, and the dialog for it.
#pragma once

#include <string>
#include <vector>

#include "builder/modelaccess/codes.h"

class QWidget;

namespace windows {

// Up to nine formats of the user's own for each kind of period. While there are none, those that fit the period.
std::vector<std::string> offeredFormats(modelaccess::DateFunction function);
void storeFormats(modelaccess::DateFunction function, const std::vector<std::string>& formats);

// False: cancelled.
bool editDateFormat(modelaccess::DateFunction function, std::string& format, QWidget& parent);

}  // namespace windows
