// A cube opened by the local driver itself, for operations that the data-server API only offers as part of others.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace bench {

class DriverCube {
  public:
    explicit DriverCube(const std::string& path)
        : driver_(qmdsmvInitial("Local")),
          connection_(
              qmdsmvOpen(driver_, nullptr, 1, ("Local;" + path).c_str(), "", "", "", "", "", nullptr, nullptr, 0)) {
        check(connection_ == 0);
    }
    ~DriverCube() { qmdsmvFinal(driver_); }

    template <class Operation, class... Arguments>
    void call(Operation operation, Arguments... arguments) {
        check(operation(driver_, connection_, arguments...));
    }

  private:
    void check(QmdsStatus status) {
        if (status == 0) return;
        char text[512] = "";
        qmdsmvExplain(driver_, connection_, text, sizeof text);
        std::fprintf(stderr, "%s\n", text);
        std::exit(1);
    }
    void* driver_;
    QmdsConnection connection_;
};

}  // namespace bench
