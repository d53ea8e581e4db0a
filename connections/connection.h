// A cube as people name it, and the data-source string by which programs open it:
//
//     auto sales = connections::parse("QMDSRemote;[fe80::1]:9000;Sales");
//     sales[Field::Server];            // "fe80::1"
//     sales[Field::TimeOut] = "120";
//     sales.text();                    // "QMDSRemote;[fe80::1]:9000;Sales;120"
//
// A plain value. What each type of data source consists of stands in one table, which writing, reading, checking and
// the forms of all windows share.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "dataserver/messages/messages.h"

namespace connections {

enum class Field : std::uint8_t {
    Server,
    Port,
    Database,
    Provider,
    Catalog,
    Client,
    Language,
    Cube,  // on its server, or the file
    TimeOut,
    LogPath,
    ProviderString,
};
inline constexpr std::size_t FieldCount = 11;

struct FieldRow {
    enum class Place : std::uint8_t {
        Own,          // between two ";"
        BehindColon,  // of the field before it
        Keyed,        // "CATALOG=...", left out when it is empty
        Rest,         // the same, and all that follows belongs to it
    };

    Field field;
    Place place = Place::Own;
    std::string_view key = {};
    std::string_view usual = {};  // what a new connection has
    bool isNeeded = false;
    bool omitsUsual = false;  // from the string, where nothing follows it
};

struct TypeRow {
    std::uint16_t id;
    std::span<const FieldRow> fields;
    qmds::Message serverLabel, cubeLabel;
    bool hasCubes = true;
};

class Connection {
  public:
    Connection() = default;
    // Of a type's name, such as "QMDSRemote", with what is usual there.
    explicit Connection(std::string_view type);

    std::string& operator[](Field field) { return fields_[static_cast<std::size_t>(field)]; }
    const std::string& operator[](Field field) const { return fields_[static_cast<std::size_t>(field)]; }

    const std::string& type() const { return type_; }
    const TypeRow& row() const;
    bool isFile() const;

    // The data-source string; without the cube: that of its server, by which cubes are listed.
    std::string text() const;
    std::string serverText() const;
    // How a driver wants to hear of the server when it is asked for its cubes.
    std::string address() const;
    // For messages: without passwords.
    std::string shown() const;
    // Whether all that the type needs is there.
    bool isComplete() const;

    std::string name;  // that somebody gave it

    bool operator==(const Connection&) const = default;

  private:
    friend Connection parse(std::string_view);
    enum class Until : std::uint8_t { Server, Cube };
    std::string written(Until end) const;
    void readServer(std::string_view part);
    void readKeyed(std::string_view rest);
    void readRest(std::string_view text);

    std::string type_;
    std::array<std::string, FieldCount> fields_;
};

// Whatever is no data-source string is the path of a cube file.
Connection parse(std::string_view text);

}  // namespace connections
