// One query of a caller, from its begin to its end. The callback that the caller registered last hears how it goes on
// and may stop it; calls within the query are silent.
#pragma once

#include "dataserver/api/query/categorytree.h"

namespace qmds::api {

class QueryRun {
  public:
    explicit QueryRun(Connection& connection, QmdsCancelCallback cancel = nullptr);
    ~QueryRun();
    QueryRun(const QueryRun&) = delete;
    QueryRun& operator=(const QueryRun&) = delete;

    Connection& connection;
    CategoryTree& tree;
    const QmdsCancelCallback cancel;  // may be null

    // To be asked before each step: Interrupted when the caller wants the work to end.
    Result<> goOn() {
        if (progress_ != nullptr && progress_(++steps_, nullptr) == 0) return fail(Error::Interrupted);
        if (cancel != nullptr && cancel() != 0) return fail(Error::Interrupted);
        return {};
    }

    // After a call to the driver that failed. A driver that was stopped says so itself.
    Error driverFailure() const;

  private:
    QmdsCallback progress_;
    std::uint32_t steps_ = 0;
};

}  // namespace qmds::api
