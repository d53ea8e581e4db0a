// Paths of the engine, and small texts from the user's region.
#pragma once

#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// Puts the environment's values into a path when the preferences say so: $NAME and ${NAME}; "\$" is a plain "$".
Outcome expandPath(std::string_view source, std::string& path);

std::string fileNameOf(std::string_view path);   // with extension
std::string directoryOf(std::string_view path);  // with a separator at the end
// A relative path below the directory of `base`; a full one as it is.
std::string completePath(std::string_view base, std::string_view path);
// The same below the directory for data sources.
std::string SetFullSourcePathName(std::string_view path);
std::string GetDataWorkDefaultPath();
std::string moduleLocation(std::string_view path = {});  // of the program, without a path

char SystemDefaultDecimalPoint();
char SystemDefaultThousandSep();
int GetPrefEnablePCOptimizer();
// Kept in sound bounds.
std::uint32_t workFileMemoryLimit();

// When a file was changed, in seconds since 1970; NoTimestamp when it isn't there.
inline constexpr std::int64_t NoTimestamp = -1;
std::int64_t getFileTimestamp(const std::string& path);

// "14:05" or "2:05 PM"; hours from 0 to 23.
std::string GenerateTimeString(int hour, int minute);
std::string GenerateDateString(int year, int month, int day);
// Digits with a decimal point before the last `decimals` of them: "5" with 2 is "0.05".
std::string insertDecimalPoint(std::string_view digits, std::size_t decimals);
// At most size - 1 bytes, without blanks at the end and never with half a character.
std::string trimToLength(std::string_view text, std::size_t size);
// A text with the products' names in it.
std::string LoadStringRepl(MessageId id);
// Tells that a file can't be opened, for the system's last error. The answers are Quit, Retry and Ignore.
Answer promptForFileError(const std::string& path);

}  // namespace engine
