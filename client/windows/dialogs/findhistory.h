// What was looked for last, from one run to the next: section "Find" of quellmark.ini.
#pragma once

#include <string>
#include <vector>

#include "client/page/actions/finder.h"

namespace windows {

struct FindHistory {
    actions::FindSettings settings;
    std::vector<std::string> texts;  // the newest first
    bool showsOptions = false;
    int dimension = 0, name = 0;  // of a search in the cube

    // Missing and damaged entries count as none.
    static FindHistory read();
    // The settings' text becomes the newest.
    void write();
};

}  // namespace windows
