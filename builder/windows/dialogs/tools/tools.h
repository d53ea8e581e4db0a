// The suite's other programs, started from the builder.
#pragma once

#include <string>
#include <vector>

namespace windows {

enum class Tool { QueryTool, Client, Cronwell, DirectoryTool, Modeller, ConnectionTest };

// Where its program lies: beside this one, or where the settings say; empty when it isn't installed.
std::string findTool(Tool tool);
// With these arguments, which no shell ever reads. Tells the user when it can't be started.
void startTool(Tool tool, const std::vector<std::string>& arguments = {});
// Opens a cube's file in the client, with figures from the start.
void explore(const std::string& cube);

}  // namespace windows
