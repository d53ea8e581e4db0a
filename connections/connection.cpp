/*
 * Turns the text of a connection into fields and back. The type at the start of the text picks a
 * row of Types, whose field list says in which order, with which keys and with which usual values
 * the parts stand. parse() creates a Connection with the usual values and overwrites them with
 * what it reads, and written() goes through the same list to write, so changing a list changes the
 * format in both directions. Cube files are an exception, with a form of their own in text().
 */
#include "connections/connection.h"

#include <algorithm>

#include "dataserver/util/sourcetype.h"
#include "platform/text/text.h"

namespace connections {

namespace {

using enum Field;
using Place = FieldRow::Place;
using qmds::Message;

constexpr std::string_view LocalType = "Local", FileProviderType = "MS SSOS ODBO", FileProvider = "MSOLAP",
                           FileEnding = ".cub", LocationKey = "LOCATION=", NameKey = "CubeName=";
constexpr std::uint16_t SettingsProviderId = 16, RemoteId = 31;

// isFile() knows this list by its length of one, so no other list may have a single field.
constexpr FieldRow File[] = {{.field = Cube, .isNeeded = true}};
// The database keeps its place even when it is empty: server S and cube C are written as S;;C. In
// the list below it comes last and is left out instead, which gives S;C.
constexpr FieldRow DatabaseAndCube[] = {
    {.field = Server, .isNeeded = true}, {.field = Database}, {.field = Cube, .isNeeded = true}};
constexpr FieldRow CubeAndDatabase[] = {
    {.field = Server, .isNeeded = true}, {.field = Cube, .isNeeded = true}, {.field = Database, .omitsUsual = true}};
// The port must stay second, where readServer() looks for it. Port 8010 and time-out 60 aren't
// written: srv;Sales stands for both, and port 9000 gives srv:9000;Sales.
constexpr FieldRow Remote[] = {{.field = Server, .isNeeded = true},
                               {.field = Port, .place = Place::BehindColon, .usual = "8010", .omitsUsual = true},
                               {.field = Cube, .isNeeded = true},
                               {.field = TimeOut, .usual = "60", .omitsUsual = true}};
// Client and language are written even when they are the usual ones, as in S;D;C;800;E.
constexpr FieldRow Bapi[] = {{.field = Server, .isNeeded = true},
                             {.field = Database, .isNeeded = true},
                             {.field = Cube, .isNeeded = true},
                             {.field = Client, .usual = "800", .isNeeded = true},
                             {.field = Language, .usual = "E"}};
constexpr FieldRow Plain[] = {{.field = Server, .isNeeded = true}, {.field = Cube, .isNeeded = true}};

// Providers differ in their names and in what they are told.
#define PROVIDER_FIELDS(provider)                                                \
    {.field = Server, .isNeeded = true}, {.field = Provider, .usual = provider}, \
        {.field = Catalog, .place = Place::Keyed, .key = "CATALOG="}, {          \
        .field = Cube, .place = Place::Keyed, .key = "CUBE=", .isNeeded = true   \
    }
// The provider's string comes last because it may hold semicolons itself and is read to the end of
// the text.
constexpr FieldRow Services[] = {
    PROVIDER_FIELDS("MSOLAP"),
    {.field = LogPath, .place = Place::Keyed, .key = "LOG_PATH="},
    {.field = TimeOut, .place = Place::Keyed, .key = "TIMEOUT="},
    {.field = ProviderString, .place = Place::Rest, .key = "PROVIDER_STRING="},
};
constexpr FieldRow Warehouse[] = {
    PROVIDER_FIELDS("MDRMSAP"),
    {.field = ProviderString, .place = Place::Rest, .key = "PROVIDER_STRING=", .usual = "SFC_CLIENT=800"},
};
constexpr FieldRow AnyProvider[] = {
    PROVIDER_FIELDS("MSOLAP"),
    {.field = ProviderString, .place = Place::Rest, .key = "PROVIDER_STRING="},
};
#undef PROVIDER_FIELDS

// The last row stands for all types that aren't named.
constexpr TypeRow Types[] = {
    {3, File, Message::LocalFolder, Message::LocalFile},
    {31, Remote, Message::RemoteServer, Message::RemoteCube},
    {12, Services, Message::OtherServer, Message::ProviderCatalog},
    {14, Warehouse, Message::BwServer, Message::BwCube},
    {15, AnyProvider, Message::CubFolder, Message::CubFile},
    {16, AnyProvider, Message::OtherServer, Message::ProviderCatalog},
    {17, Bapi, Message::BapiServer, Message::BapiCube},
    {6, DatabaseAndCube, Message::EssbaseServer, Message::EssbaseDatabase},
    {13, DatabaseAndCube, Message::EssbaseServer, Message::EssbaseDatabase},
    {33, CubeAndDatabase, Message::ForecasterServer, Message::ForecasterDatabase},
    {34, Plain, Message::AssayerServer, Message::AssayerDatabase},
    {32, Plain, Message::TallybookServer, Message::TallybookDatabase, false},
    {35, Plain, Message::TallybookServer, Message::TallybookDatabase, false},
    {11, DatabaseAndCube, Message::TarnbaseServer, Message::TarnbaseDatabase, false},
    {1, Plain, Message::OracleServer, Message::OracleCube, false},
    {2, Plain, Message::SybaseServer, Message::SybaseDatabase, false},
    {4, Plain, Message::ExpressServer, Message::ExpressDatabase, false},
    {7, Plain, Message::SqlServer, Message::SqlDatabase, false},
    {8, Plain, Message::SqlServer, Message::SqlDatabase, false},
    {0, Plain, Message::OtherServer, Message::OtherDatabase, false},
};

// Unknown types look for 0 and find the last row; known types without a row fall back to it too.
// There is always a row to refer to.
const TypeRow& rowOf(std::string_view type) {
    const qmds::SourceType* known = qmds::findBuiltinType(type);
    const auto* row = std::ranges::find(Types, known ? known->id : 0, &TypeRow::id);
    return row == std::end(Types) ? std::end(Types)[-1] : *row;
}

// The cut copes with a text shorter than the prefix, which simply compares as different.
bool begins(std::string_view text, std::string_view with) {
    return platform::equalIgnoringCase(text.substr(0, with.size()), with);
}

// A server in brackets may hold any sign.
std::string_view takePart(std::string_view& rest) {
    // From "[a;b]:1;x" this takes "[a;b]:1" and leaves "x", as the search for the semicolon starts
    // at the closing bracket. Without a closing bracket the text is cut at its first semicolon.
    // The last part has no semicolon behind it, so the step is limited to what is left.
    const std::size_t bracket = rest.starts_with('[') ? rest.find(']') : rest.npos;
    const std::size_t end = std::min(rest.find(';', bracket == rest.npos ? 0 : bracket), rest.size());
    const std::string_view part = rest.substr(0, end);
    rest.remove_prefix(std::min(end + 1, rest.size()));
    return part;
}

// What the brackets hold; all of it without any.
std::string_view unbracketed(std::string_view part) {
    return part.starts_with('[') && part.ends_with(']') ? part.substr(1, part.size() - 2) : part;
}

bool isNumber(std::string_view text) {
    return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

// Only these drivers know brackets.
bool takesBrackets(const TypeRow& row) {
    return std::ranges::any_of(
        row.fields, [](const FieldRow& each) { return each.place == Place::BehindColon || each.field == Provider; });
}

bool isCubFile(std::string_view path) {
    return platform::toLower(path).ends_with(FileEnding);
}

}  // namespace

// Fields that a text doesn't mention keep these usual values. For type 16 the provider from the
// type's settings replaces the usual one; the type is known there, since an unknown one has row 0.
Connection::Connection(std::string_view type) : type_(type) {
    for (const FieldRow& each : row().fields) (*this)[each.field] = each.usual;
    if (row().id != SettingsProviderId) return;
    const auto provider = qmds::findBuiltinType(type_)->setting(Message::ProviderKey);
    if (provider && !provider->empty()) (*this)[Provider] = *provider;
}

const TypeRow& Connection::row() const {
    return rowOf(type_);
}

// A provider without a server counts as a file too. That holds for any provider connection just
// created, which is why parse() asks for more than this.
bool Connection::isFile() const {
    const bool isProvider = !(*this)[Provider].empty();
    return row().fields.size() == std::size(File) || (isProvider && (*this)[Server].empty());
}

std::string Connection::text() const {
    const std::string start = type_ + ';', &cube = (*this)[Cube];
    if (!isFile()) return start + written(Until::Cube);
    if ((*this)[Provider].empty()) return start + cube;
    // The path stands twice, first in the place of the server: T;a.cub;MSOLAP;LOCATION=a.cub. When
    // that is read, readKeyed() moves the path to the cube and empties the server, so it is a file
    // again.
    return start + cube + ';' + std::string(FileProvider) + ';' + std::string(LocationKey) + cube;
}

std::string Connection::serverText() const {
    return isFile() ? type_ : type_ + ';' + written(Until::Server);
}

// Where brackets are known, the port or the provider and catalog belong to the address. Other
// types give the bare server, without a database that serverText() would include.
std::string Connection::address() const {
    return takesBrackets(row()) ? written(Until::Server) : (*this)[Server];
}

std::string Connection::written(Until end) const {
    std::string text;
    for (const FieldRow& each : row().fields) {
        const std::string& value = (*this)[each.field];
        // Stops at the cube and not behind the server, so whatever the list has before the cube is
        // included: S;D where the database comes first, S where it comes after.
        if (end == Until::Server && each.field == Cube) break;
        if (each.omitsUsual && (value.empty() || value == each.usual)) continue;
        if (each.place == Place::BehindColon) {
            text += ':' + value;
        } else if (each.place != Place::Own) {
            // Parts with a key are found by it and can be left out when empty. Those without one
            // are read by position, so below they keep their semicolon even when empty.
            if (!value.empty()) text += ';' + std::string(each.key) + value;
        } else if (each.field == Server) {
            // A colon in the name would be read as the start of the port. Server a:b with port
            // 9000 becomes [a:b]:9000.
            const bool needsBrackets = takesBrackets(row()) && value.find_first_of(":;") != value.npos;
            text += needsBrackets ? '[' + value + ']' : value;
        } else {
            text += ';' + value;
        }
    }
    return text;
}

std::string Connection::shown() const {
    return qmds::SourceText::withoutSecrets(text());
}

bool Connection::isComplete() const {
    // A file has no server, which the lists of the providers demand, so the cube alone decides.
    if (isFile()) return !(*this)[Cube].empty();
    return std::ranges::all_of(row().fields,
                               [&](const FieldRow& each) { return !each.isNeeded || !(*this)[each.field].empty(); });
}

// ---- Reading

void Connection::readServer(std::string_view part) {
    // The test for brackets must come first: the list of a file has one field, and fields[1] would
    // be past its end.
    if (!takesBrackets(row()) || row().fields[1].place != Place::BehindColon) {
        (*this)[Server] = takesBrackets(row()) ? unbracketed(part) : part;
        return;
    }
    const std::size_t bracket = part.starts_with('[') ? part.find(']') : part.npos;
    // In "[a:b]:9000" the search starts at the closing bracket, so the server is a:b and the port
    // 9000. Without a colon the port keeps its usual value.
    const std::size_t colon = part.find(':', bracket == part.npos ? 0 : bracket);
    (*this)[Server] = unbracketed(part.substr(0, colon));
    if (colon != part.npos) (*this)[Port] = part.substr(colon + 1);
}

// The provider's own string goes on to the end, but for what drivers look for behind it.
void Connection::readRest(std::string_view text) {
    // Takes parts off the end until none is known: "A=1;B=2;TIMEOUT=30" gives the time-out 30 and
    // leaves "A=1;B=2" to the provider. Another round is needed after each find, because the log
    // path and the time-out may stand in either order. Types without these two fields keep the
    // text whole.
    for (bool again = true; again;) {
        again = false;
        for (const FieldRow& each : row().fields) {
            const std::size_t last = text.rfind(';');
            if (last == text.npos || (each.field != LogPath && each.field != TimeOut)) continue;
            if (!begins(text.substr(last + 1), each.key)) continue;
            (*this)[each.field] = text.substr(last + 1 + each.key.size());
            text = text.substr(0, last);
            again = true;
        }
    }
    (*this)[ProviderString] = text;
}

// The provider's string is emptied first, so that its usual value doesn't appear in a connection
// whose text has none. Parts with an unknown key are passed over.
void Connection::readKeyed(std::string_view rest) {
    (*this)[ProviderString].clear();
    while (!rest.empty()) {
        // Looks at the whole rest before a part is cut off, since the provider's string must not
        // end at its first semicolon. Fields without a key are skipped, because an empty key would
        // match anything.
        const auto row = std::ranges::find_if(
            this->row().fields, [&](const FieldRow& each) { return !each.key.empty() && begins(rest, each.key); });
        if (row != this->row().fields.end() && row->place == Place::Rest) return readRest(rest.substr(row->key.size()));
        const std::string_view part = takePart(rest);
        if (begins(part, LocationKey)) {
            (*this)[Cube] = part.substr(LocationKey.size());
            (*this)[Server].clear();
        } else if (row != this->row().fields.end()) {
            (*this)[row->field] = part.substr(row->key.size());
        }
    }
}

Connection parse(std::string_view text) {
    std::string name;
    std::string_view rest = qmds::SourceText::fromTypeOn(text).value_or(text);
    // What stands before the type is searched for the name of the cube; if it is given more than
    // once, the last one counts.
    for (std::string_view before = text.substr(0, text.size() - rest.size()); !before.empty();)
        if (const std::string_view item = takePart(before); begins(item, NameKey)) name = item.substr(NameKey.size());

    // A text without a semicolon or without a known type is taken as a path, and its ending
    // decides between the two file types.
    const bool isPath = rest.find(';') == rest.npos || qmds::findBuiltinType(rest) == nullptr;
    Connection found(!isPath ? takePart(rest) : isCubFile(rest) ? FileProviderType : LocalType);
    found.name = name;
    // The whole rest is the path, semicolons included. Provider connections count as files at this
    // point, so unless the text is a bare path they go on to the server below.
    if (found.isFile() && (isPath || found[Provider].empty())) {
        found[Cube] = rest;
        return found;
    }
    // A port may stand before its server.
    std::string_view port = rest, server = takePart(rest);
    // In "8010;srv;Sales" the number is the port. In "8010;Sales" only one part follows, so the
    // number is the server. The port is set after readServer() and wins over one behind a colon.
    if (found.row().id == RemoteId && isNumber(server) && rest.find(';') != rest.npos) {
        port = server;
        server = takePart(rest);
        found.readServer(server);
        found[Port] = port;
    } else {
        found.readServer(server);
    }
    // Parts without a key are taken in the order of the list; the first field with a key hands all
    // that is left to readKeyed().
    for (const FieldRow& each : found.row().fields) {
        if (each.place == Place::Keyed || each.place == Place::Rest) {
            found.readKeyed(rest);
            break;
        }
        if (each.place != Place::Own || each.field == Server) continue;
        // Fields behind the end of the text keep their usual values: S;D;C leaves the client at
        // 800. An empty part between two semicolons does empty its field.
        if (rest.empty()) break;
        found[each.field] = takePart(rest);
    }
    return found;
}

}  // namespace connections
