// Numbers, times and versions as people read them.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>
#include <string_view>
#include <vector>

namespace installer {

struct Machine;

std::string sizeText(const Machine& machine, std::int64_t bytes);  // "1.50 MB"
std::string numberText(std::string_view number);  // "1234.5" as the user's region writes it, "1,234.50"
// As strftime does, in the language of the installer's texts. A time without a year is the present one.
std::string timeText(const Machine& machine, std::string_view format, const std::tm& time);
// What went wrong, by the number that the system gave.
std::string errorText(const Machine& machine, int number);

// Versions are written as "name-8.3.1-22".
bool isVersionString(std::string_view text);
int majorVersion(std::string_view text);                        // 0 when there is none
bool sameMajorVersion(std::string_view a, std::string_view b);  // also when one of them is empty
std::vector<int> parseVersionNumbers(std::string_view text);    // 8, 3, 1, 22

}  // namespace installer
