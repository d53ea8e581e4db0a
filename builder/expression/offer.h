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
    std::string text{};  // to be inserted; none for what only groups others
    std::string tip{};
    const char* icon = "";
    // What is selected of the text once it stands there, in bytes, so that typing replaces it; else the caret is behind
    // it. With a length of 0 the caret stands there.
    std::size_t selectFrom = std::string::npos, selectLength = 0;
    modelaccess::LwObject object{};                 // that it names,
    modelaccess::LwObject holder{};                 // and the set that this is a member of
    std::function<Offer()> make{};                  // its object is made when it is chosen: gives what takes its place
    std::function<std::vector<Offer>()> members{};  // asked when it opens
    std::function<void()> run{};                    // done in place of an insertion
    std::uint32_t membersFor = 0;                   // tells folders apart whose members are others

    bool isFolder() const { return members && text.empty(); }
    bool canInsert() const { return !text.empty() || make; }
    bool selects() const { return selectFrom != std::string::npos; }
    bool operator==(const Offer& other) const {
        return label == other.label && text == other.text && object == other.object && membersFor == other.membersFor;
    }
};

}  // namespace expressions
