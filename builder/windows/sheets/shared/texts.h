// Texts and lists of the builder, as controls take them.
#pragma once

#include <string>
#include <vector>

#include "builder/language/messages.h"
#include "desktop/sheets/form.h"

namespace windows {

using language::MessageId;

inline std::string textOf(MessageId id) {
    return language::LoadStringT(id);
}

// The entries of a list such as "None\tCalendar year\tLunar year". They stand for the values from `first` on.
std::vector<std::string> entries(MessageId list);
std::vector<desktop::Option> options(MessageId list, int first = 1);

}  // namespace windows
