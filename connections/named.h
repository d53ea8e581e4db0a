// The connections that the user has given names, as his settings keep them: a name, and the data-source string of a
// server. Every program of the suite opens cubes by these names.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "connections/connection.h"
#include "platform/result.h"

namespace connections {

// In the order of their names.
std::vector<Connection> namedConnections();
// What the settings hold for a name.
std::optional<std::string> namedSource(std::string_view name);
std::optional<Connection> findNamed(std::string_view name);
// Brings the settings from `before` to `after`. What another program has added in the meantime stays.
platform::Result<void> changeNamed(const std::vector<Connection>& before, const std::vector<Connection>& after);

}  // namespace connections
