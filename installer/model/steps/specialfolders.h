// Folders that steps and conditions name by what they are for, such as "PROGRAMS".
#pragma once

#include <string>
#include <string_view>

namespace installer {

struct Machine;

// The names of the second group are only known where the caller allows folders of the system.
enum class SystemFolders : bool { Refused, Allowed };
bool isSpecialFolder(std::string_view name, SystemFolders system = SystemFolders::Allowed);

// Without "/" at the end; "" for those that this system doesn't have. Some have one for the user and one for everybody.
std::string folderOf(Machine& machine, std::string_view name);
std::string folderOf(Machine& machine, std::string_view name, bool forAllUsers);

// The folders in which programs look for shared data of everybody, and of this user.
std::string machineDataFolder(Machine& machine);
std::string userDataFolder(Machine& machine);

}  // namespace installer
