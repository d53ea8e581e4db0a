// The data server in this process. It runs while at least one of these objects lives; cubes need one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "client/cube/source.h"

namespace cube {

class DataServer {
  public:
    DataServer();
    ~DataServer();
    DataServer(const DataServer&) = delete;
    DataServer& operator=(const DataServer&) = delete;

    std::uint32_t client() const { return client_; }
    // Whether this installation reaches cubes on servers only.
    bool isRemoteOnly() const { return remoteOnly_; }
    // The cubes on the server that a source names; nothing when it doesn't answer.
    std::optional<std::vector<std::string>> cubes(const Source& source) const;

  private:
    std::uint32_t client_ = 0;
    bool remoteOnly_ = false;
};

}  // namespace cube
