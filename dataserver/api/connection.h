// One open cube: the driver that serves it, what the API keeps for it, and its last error. Everything a connection owns
// goes with it.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "dataserver/api/driverregistry.h"
#include "dataserver/api/records.h"

namespace qmds::api {

class Process;
class Connection;

// Objects that the API itself adds to a cube. Each read asks here before the driver: an answer is its status, none
// sends it on to the driver.
class ReadExtension {
  public:
    using Answer = std::optional<QmdsStatus>;

    virtual ~ReadExtension() = default;
    virtual Answer getCategory(QmdsId, QmdsCategory&) { return {}; }
    virtual Answer findCategory(QmdsId /*dimension*/, const char* /*code*/, QmdsCategory&) { return {}; }
    virtual Answer getCategoryClass(QmdsId, std::uint32_t&) { return {}; }
    virtual Answer getText(QmdsId, std::uint16_t /*kind*/, char* /*buffer*/, std::uint16_t /*size*/) { return {}; }
    virtual Answer getTextLength(QmdsId, std::uint16_t /*kind*/, std::uint16_t&) { return {}; }
    virtual Answer getChildren(QmdsId, QmdsId* /*ids*/, std::uint16_t /*capacity*/, Link, std::uint16_t&) { return {}; }
    virtual Answer getParents(QmdsId, QmdsId* /*ids*/, std::uint16_t /*capacity*/, Link, std::uint16_t&) { return {}; }
    virtual Answer setQueryContext(const QmdsId* /*categories*/) { return {}; }
    virtual Answer query(const QmdsId* /*categories*/, QmdsValue&) { return {}; }
    virtual Answer getCellFormat(const QmdsId* /*context*/, const QmdsId* /*cell*/, QmdsId* /*format*/) { return {}; }
    // While it holds objects, records of categories change under the cache and aren't kept there.
    virtual bool changesCategories() const { return false; }
};

// A feature's own state on a connection. The feature derives from this and names its place:
//
//     struct FilterCells : ConnectionState { static constexpr Feature feature = Feature::FilterQuery; ... };
//     connection.state<FilterCells>().cells = ...;
enum class Feature { DimensionNames, FilterQuery, CategoryTree, NamedSets, RollupGroups, Relations, Search, Count };
struct ConnectionState {
    virtual ~ConnectionState() = default;
};

class Connection {
  public:
    Connection(Process& process, Driver& driver, QmdsConnection driverNumber)
        : process(process), driver(&driver), driverNumber(driverNumber) {}

    Process& process;
    Driver* driver;  // never null
    QmdsConnection driverNumber;
    QmdsConnection number = 0;
    QmdsClient client = 0;
    std::uint32_t serial = 0;  // the owner of its records in the object cache
    std::uint16_t sourceId = 0;
    bool exclusive = false;  // open for update: nothing else may be open
    bool noCache = false;
    std::string source;
    std::string pointerFile;  // the cube file that only points to another data source, when the cube was opened by one
    Error error = Error::None;
    std::vector<QmdsCallback> callbacks;
    std::uint32_t kindFlags = 0;  // what the cube can do, as its last GetInfo said
    std::unique_ptr<ReadExtension> extension;
    std::vector<QmdsId> queryContext;  // as the caller set it last

    QmdsStatus fail(Error detail) {
        error = detail;
        return StatusFailed;
    }

    // Its error, to be kept when the connection goes.
    CallFailure failure() const {
        return error == Error::DriverFailed ? CallFailure::of(*driver, driverNumber) : CallFailure(error);
    }

    // Calls the driver's operation with its context and connection number in front. The driver's own status comes back;
    // an operation that it lacks gives StatusNotSupported. Updates of a driver that doesn't write cubes fail like a bad
    // connection. Records and values to be written can't be null; texts and lists can.
    template <class Table, class... Parameters, class... Arguments>
    QmdsStatus ask(QmdsStatus (*Table::*operation)(void*, QmdsConnection, Parameters...), Arguments&&... arguments) {
        const auto function = table<Table>().*operation;
        if (function == nullptr) {
            if constexpr (std::is_same_v<Table, QmdsDriverUpdateOps>) return fail(Error::BadConnection);
            error = Error::NotSupported;
            return StatusNotSupported;
        }
        if constexpr (std::is_same_v<Table, QmdsDriverUpdateOps>)
            if ((lacksRecord<Parameters>(arguments) || ...)) return fail(Error::InvalidArgument);
        const DriverClock clock(process);
        const QmdsStatus status = function(driver->context, driverNumber, std::forward<Arguments>(arguments)...);
        if (status != StatusOk) error = Error::DriverFailed;
        return status;
    }
    // The same, with every failure but a missing operation as StatusFailed.
    template <class Operation, class... Arguments>
    QmdsStatus forward(Operation operation, Arguments&&... arguments) {
        const QmdsStatus status = ask(operation, std::forward<Arguments>(arguments)...);
        return status == StatusOk || error == Error::NotSupported ? status : QmdsStatus{StatusFailed};
    }

    // For work that the API can do itself: nothing when the driver lacks the operation or declines it.
    template <class Operation, class... Arguments>
    std::optional<QmdsStatus> offer(Operation operation, Arguments&&... arguments) {
        const QmdsStatus status = ask(operation, std::forward<Arguments>(arguments)...);
        if (status == StatusNotSupported) return std::nullopt;
        return status == StatusOk ? status : QmdsStatus{StatusFailed};
    }

    template <class State>
    State& state() {
        auto& slot = states_[static_cast<std::size_t>(State::feature)];
        if (!slot) {
            if constexpr (std::is_constructible_v<State, Connection&>)
                slot = std::make_unique<State>(*this);
            else
                slot = std::make_unique<State>();
        }
        return static_cast<State&>(*slot);
    }
    void forget(Feature feature) { states_[static_cast<std::size_t>(feature)].reset(); }

  private:
    template <class Parameter, class Argument>
    static bool lacksRecord([[maybe_unused]] const Argument& argument) {
        using Target = std::remove_pointer_t<Parameter>;
        if constexpr (std::is_pointer_v<Parameter> && std::is_const_v<Target> && std::is_class_v<Target>)
            return argument == nullptr;
        else
            return false;
    }

    template <class Table>
    const Table& table() const {
        if constexpr (std::is_same_v<Table, QmdsDriverUpdateOps>)
            return driver->update;
        else if constexpr (std::is_same_v<Table, QmdsDriverManyOps>)
            return driver->many;
        else
            return driver->query;
    }

    // Adds the driver's time to the trace when that asks for it.
    class DriverClock {
      public:
        explicit DriverClock(Process& process);
        ~DriverClock();

      private:
        Process* process_ = nullptr;
        std::chrono::steady_clock::time_point start_;
    };

    std::array<std::unique_ptr<ConnectionState>, static_cast<std::size_t>(Feature::Count)> states_;
};

}  // namespace qmds::api
