// The types of data sources that this process knows, and the drivers that it has loaded for them. A driver is bound
// whole or not at all: one that lacks a required operation leaves nothing loaded.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/api/driver.h"
#include "dataserver/messages/messages.h"
#include "dataserver/util/sourcetype.h"
#include "platform/loader/loader.h"
#include "platform/result.h"

namespace qmds::api {

// One loaded driver with its context, which it ends when it goes.
struct Driver {
    ~Driver();

    std::string type;
    bool writesCubes = false;  // the update table is filled
    platform::Library library;
    QmdsDriverOps query;
    QmdsDriverUpdateOps update;
    QmdsDriverManyOps many;
    void* context = nullptr;
};

// What went wrong outside of a connection. A driver's failure is kept with its number and text at once, since the
// driver's next operation replaces them.
struct CallFailure {
    CallFailure(Error detail = Error::None) : detail(detail) {}
    static CallFailure of(const Driver& driver, QmdsConnection driverNumber = 0);

    Error detail;
    std::uint32_t driverError = 0;  // of a DriverFailed
    std::string text;
};

// What the process falls back on: opens begin with its look at the cube file's header.
enum class DefaultDriver : std::uint32_t { None, Local, Remote };

class DriverRegistry {
  public:
    // To be called first: the local driver, or the remote one where there is no local one.
    platform::Result<Driver*, Error> loadDefault();
    // The driver for a data-source string, loaded when needed. Cube databases are served by the local driver.
    platform::Result<Driver*, Error> load(std::string_view source);

    Driver* defaultDriver() const { return default_ == DefaultDriver::None ? nullptr : loaded_.front().get(); }
    DefaultDriver defaultKind() const { return default_; }
    const SourceType* findType(std::string_view source) { return types_.find(source); }
    const std::vector<std::unique_ptr<Driver>>& loaded() const { return loaded_; }

  private:
    platform::Result<Driver*, Error> bind(const SourceType& type, platform::Library library);

    SourceTypes types_;
    std::vector<std::unique_ptr<Driver>> loaded_;  // the default driver first
    DefaultDriver default_ = DefaultDriver::None;
};

}  // namespace qmds::api
