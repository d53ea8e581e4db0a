// The data server in this process. It runs while at least one of these objects lives; cubes need one.
#pragma once

#include <cstdint>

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

  private:
    std::uint32_t client_ = 0;
    bool remoteOnly_ = false;
};

}  // namespace cube
