// One conversion of a report, and what all conversions of a process share.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "client/cube/cubehost.h"
#include "client/cube/dataserver.h"
#include "client/support/region.h"
#include "converter/converter.h"

namespace converter {

enum class Result : int { ServerFailed = -1, Failed = 0, Converted = 1 };

struct Conversion {
    std::string source, target;
    std::string cube = {};  // in place of the report's own
    std::string mode = {};  // "reporter" or "explorer"; anything else: the mode that the report doesn't have
    cube::SignOn signOn = {};
    support::Region region = support::Region::user();  // in which values are written
};

cube::SignOn signOnOf(const Credentials& credentials);

// The data server, from the first conversion until the last owner goes.
class Engine {
  public:
    static std::shared_ptr<Engine> ofProcess();

    // `connection`: an open cube to go on with; 0: the report's is opened, and left here for the next one. What goes
    // wrong is told on standard error and in the log. The target is then as it was.
    Result convert(const Conversion& conversion, std::uint16_t& connection);

  private:
    void run(const Conversion& conversion, std::uint16_t& connection);

    std::optional<cube::DataServer> server_;
    std::map<std::uint16_t, std::string> opened_;  // the cubes of connections that were opened here
};

}  // namespace converter
