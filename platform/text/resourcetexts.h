// Texts of a component in the user's language, by number.
//
// They lie in the program directory in files named `component` + "Resource" + locale + ".tsv", each line a number, a
// tab and its text, in which "\n", "\t" and "\\" stand for a line break, a tab and a backslash. A locale that has no
// file takes that of its language, then any file of this language, then the one without a locale.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// A locale's name in its parts: "en", "en_US" or "en_US.traditional"; "-" stands for "_" and "." alike.
struct LocaleParts {
    std::string language, region, variant;  // all empty: this is no locale's name
    static LocaleParts of(std::string_view name);
    std::string name() const;  // "" for none
};

// A missing file or text gives "component-locale-number", so that somebody can see what is missing.
std::string resourceText(std::string_view component, std::string_view locale, unsigned number);

}  // namespace platform
