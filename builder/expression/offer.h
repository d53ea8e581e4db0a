// Something that can stand at a place of an expression, as lists show it and texts take it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "builder/modelaccess/object.h"

namespace expressions {

struct Offer {
    std::string label{};
    std::string text{};  // to be inserted; none for a folder
    std::string tip{};
    const char* icon = "";
    // What is selected of the text once it stands there, in bytes, so that typing replaces it; else the caret is behind
    // it. With a length of 0 the caret stands there.
    std::size_t selectFrom = std::string::npos, selectLength = 0;
    modelaccess::LwObject object{};                 // that it names
    std::function<std::vector<Offer>()> members{};  // of a folder; asked when it opens
    std::uint32_t membersFor = 0;                   // tells folders apart whose members are others

    bool isFolder() const { return bool(members); }
    bool selects() const { return selectFrom != std::string::npos; }
    bool operator==(const Offer& other) const {
        return label == other.label && text == other.text && object == other.object && membersFor == other.membersFor;
    }
};

}  // namespace expressions
