/*
 * Splits a tab-separated message text into entries and numbers them for list controls, so that
 * three entries counted from 1 get the values 1, 2 and 3.
 */
#include "builder/windows/sheets/shared/texts.h"

#include <sstream>

namespace windows {

std::vector<std::string> entries(MessageId list) {
    std::vector<std::string> found;
    std::istringstream all(textOf(list));
    for (std::string entry; std::getline(all, entry, '\t');) found.push_back(entry);
    return found;
}

std::vector<desktop::Option> options(MessageId list, int first) {
    std::vector<desktop::Option> options;
    for (std::string& entry : entries(list)) options.push_back({std::move(entry), first++});
    return options;
}

}  // namespace windows
