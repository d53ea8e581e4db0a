/*
 * Silences the caller's callback while a query runs, for the connection as well as the driver, and
 * puts it back at the end. Runs may nest: an inner one finds the null that the outer one pushed
 * and so reports nothing. They share the tree, and the last run to end decides whether it is kept.
 */
#include "dataserver/api/query/queryrun.h"

namespace qmds::api {

namespace {

constexpr std::size_t MostKept = 1'000'000;  // categories

}  // namespace

QueryRun::QueryRun(Connection& connection, QmdsCancelCallback cancel)
    : connection(connection),
      tree(connection.state<CategoryTree>()),
      cancel(cancel),
      progress_(connection.callbacks.empty() ? nullptr : connection.callbacks.back()) {
    ++tree.runs;
    if (progress_ == nullptr) return;
    connection.callbacks.push_back(nullptr);
    connection.offer(&QmdsDriverOps::RegisterCallback, nullptr);
}

Error QueryRun::driverFailure() const {
    const auto& driver = *connection.driver;
    const auto error = driver.query.GetError(driver.context, connection.driverNumber);
    return static_cast<Error>(error) == Error::Interrupted ? Error::Interrupted : Error::DriverFailed;
}

QueryRun::~QueryRun() {
    if (progress_ != nullptr) {
        // Kept aside, so that taking back the registration can't replace the error that the query
        // left.
        const Error error = connection.error;
        connection.callbacks.pop_back();
        connection.offer(&QmdsDriverOps::DeregisterCallback);
        connection.error = error;
    }
    if (--tree.runs > 0) return;
    // Whoever writes through the connection may change any category.
    if (connection.exclusive) connection.forget(Feature::Relations);
    if (connection.exclusive || tree.size() > MostKept) tree.clear();
}

}  // namespace qmds::api
