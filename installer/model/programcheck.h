// What conditions ask of other programs: whether they run and would be in the way, and functions of libraries.
#pragma once

#include <string>
#include <string_view>

namespace installer {

struct Machine;
struct Package;

// `list` has names of programs between bars, each perhaps with "=" and the name that is shown, or with "=service:" and
// a service. When some of them run, the user chooses whether to go on; beside a critical one nobody can. Throws
// RunEnded when the installer has to end.
void checkPrograms(Package& package, std::string_view list, bool isCritical);

// "function|library|argument". Calls int(char* buffer, int size, const char* argument, const char* folder), where the
// folder is that of the library, and answers whether the result is true.
bool callLibrary(Machine& machine, std::string_view call);

}  // namespace installer
