// What a file tells of how it is to be read: of which kind it is, and which signs part the fields and digits of a text.
// Preferences tell the usual ones; a file that came from elsewhere can have others, and would be read as one long
// field, or its numbers as none.
#pragma once

#include <string>
#include <vector>

#include "builder/modelaccess/settings.h"

namespace modelaccess {

// By its extension; all unknown ones are texts with names above their columns.
SourceType sourceTypeOf(const std::string& path);
// The sheets of a spreadsheet; it may have no other tables.
std::vector<std::string> sheetsOf(const std::string& path, SourceType type);

// Exports can have lines above their table. What the line begins with that seems to name the columns; empty when that
// is the first one.
std::string titlesBelow(const std::string& path, char separator);

struct TextSigns {
    char separator = ',', thousands = ',', decimal = '.';
    friend bool operator==(const TextSigns&, const TextSigns&) = default;
};

// False: the file holds something else, or UTF-16, and would be read as nonsense.
bool isPlainText(const std::string& path);
bool isWideText(const std::string& path);  // UTF-16

// `preferred`, unless the first rows of the file plainly have others. One that can't be read has the preferred ones.
TextSigns signsFor(const std::string& path, TextSigns preferred);
// The same for a table of a spreadsheet, where numbers can be texts, too.
TextSigns signsFor(const SourceSettings& table, TextSigns preferred);

}  // namespace modelaccess
