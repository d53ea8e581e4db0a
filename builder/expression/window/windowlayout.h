// Which areas of the window are open, and how large they are.
#pragma once

#include <string>

namespace expressions {

struct WindowLayout {
    bool optionsClosed = true, componentsClosed = false, tipsClosed = false;
    int horizontal = 220, vertical = 110;  // width of the components, height of what lies below the text
    int width = 700, height = 500;

    // It is kept under the name that the caller of the window gives, from one run to the next. Without a name each
    // window opens with what its kind needs.
    void read(const std::string& name);
    void write(const std::string& name) const;
};

}  // namespace expressions
