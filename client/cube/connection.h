// The calls of an open cube to the data server. Each failure is looked at once, here: a server that went away is told
// to the host and ends the connection; all else becomes an exception, or an empty answer where one is due.
//
//     connection.call(qmdsSetDisplayCurrency, measure, currency);             // throws CubeError
//     if (connection.ask(qmdsFindCategory, dimension, code, &record)) ...     // no: there is none
//     connection.query(qmdsVQuery, lists, values);                            // the user may end it
#pragma once

#include <memory>
#include <string>
#include <utility>

#include "client/cube/cubeerror.h"
#include "client/cube/cubehost.h"
#include "dataserver/api/qmds.h"

namespace cube {

// What the data server says about its last failure: of a connection, or of what ran without one.
struct ServerError {
    std::uint32_t number = 0;
    std::string text;

    static ServerError last(QmdsConnection connection);
};

class Connection {
  public:
    // name: the cube, as messages show it.
    Connection(QmdsClient client, QmdsConnection number, std::string name, bool isRemote, CubeHost& host)
        : client_(client), number_(number), name_(std::move(name)), isRemote_(isRemote), host_(host) {}
    ~Connection() {
        if (!staysOpen) close();
    }
    Connection(const Connection&) = delete;
    Connection& operator=(const Connection&) = delete;

    template <class... Parameters, class... Arguments>
    void call(QmdsStatus (*function)(QmdsConnection, Parameters...), Arguments... arguments) const {
        if (function(number_, arguments...) != qmds::StatusOk) throw failure();
    }
    template <class... Parameters, class... Arguments>
    bool ask(QmdsStatus (*function)(QmdsConnection, Parameters...), Arguments... arguments) const {
        if (function(number_, arguments...) == qmds::StatusOk) return true;
        look();
        return false;
    }
    template <class... Parameters, class... Arguments>
    void query(QmdsStatus (*function)(QmdsConnection, Parameters...), Arguments... arguments) const {
        const Interruptible guard(*this);
        call(function, arguments...);
    }

    QmdsClient client() const { return client_; }
    QmdsConnection number() const { return number_; }
    bool isRemote() const { return isRemote_; }
    CubeHost& host() const { return host_; }
    void close() const;

    bool staysOpen = false;  // when this object goes

  private:
    // While it lives, the data server asks the host whether to go on.
    class Interruptible {
      public:
        explicit Interruptible(const Connection& connection);
        ~Interruptible();
        Interruptible(const Interruptible&) = delete;
        Interruptible& operator=(const Interruptible&) = delete;

      private:
        const Connection& connection_;
        const Connection* before_;
    };

    CubeError failure() const;
    void look() const;  // at a failure that gives an empty answer: throws when the server went away
    CubeError lost(const ServerError& error) const;

    QmdsClient client_;
    mutable QmdsConnection number_;  // 0: closed, or lost
    std::string name_;
    bool isRemote_;
    CubeHost& host_;
    mutable bool isCancelled_ = false;
    static const Connection* asking;  // the data server's callback has no argument for its owner
};

// A result whose blocks the data server allocates, and which gives them back.
template <class Record>
inline constexpr std::uint16_t allocatedKind = 0;
template <>
inline constexpr std::uint16_t allocatedKind<QmdsCategorySet> = 1;
template <>
inline constexpr std::uint16_t allocatedKind<QmdsQueryExResult> = 2;
template <>
inline constexpr std::uint16_t allocatedKind<QmdsOpenInfo> = 3;
template <>
inline constexpr std::uint16_t allocatedKind<QmdsFilterResult> = 4;

template <class Record>
struct Allocated {
    explicit Allocated(QmdsConnection connection) : connection(connection) {}
    explicit Allocated(const Connection& connection) : Allocated(connection.number()) {}
    ~Allocated() { qmdsDestroyAllocatedObject(connection, allocatedKind<Record>, &value); }
    Allocated(const Allocated&) = delete;
    Allocated& operator=(const Allocated&) = delete;

    Record value{};
    QmdsConnection connection;
};

}  // namespace cube
