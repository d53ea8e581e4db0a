// What stands in the texts that databases are connected with. They also come in files from strangers, so they can name
// installed drivers and databases, but neither load code nor write to files; who needs more sets it in his own odbc.ini
// and names that data source with "DSN=".
#pragma once

#include <string>

#include "platform/sql/sql.h"

namespace platform::sql {

// The text as the driver is to get it, or what it must not say.
Result<std::string> soundConnection(const std::string& text);

}  // namespace platform::sql
