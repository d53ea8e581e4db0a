// The kinds of data sources: a data-source string is a type's name, ";" and the rest. Each kind names the driver that
// serves it.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "dataserver/messages/messages.h"

namespace qmds {

enum SourceFlag : std::uint32_t {
    SourceIsLocalFile = 0x02,
    SourceIsUpdatable = 0x04,  // its driver writes cubes
    SourceMarksDriver = 0x08,  // carried into driver and connection
    SourceHasFileType = 0x10,  // offered by the open dialogs ...
    SourceIsServer = 0x20,     // ... as a server, not as a file
    SourceSplitsFiles = 0x40,
};

enum SourceId : std::uint16_t {
    SourceOther = 0,
    SourceLocal = 3,
    SourceEssbase = 6,
    SourceProvider = 16,
    SourceRemote = 31,
    SourceNone = 36,
};

struct SourceType {
    std::string name;
    std::string library;  // two letters: the driver is QMDS..32.DLL
    std::string symbols;  // two letters: its functions are qmds..Open and so on
    std::uint32_t flags = 0;
    std::uint16_t id = SourceOther;
    std::uint16_t message = 0;  // the type's description in the messages; 0: none

    bool isLocalFile() const { return (flags & SourceIsLocalFile) != 0; }
    bool isUpdatable() const { return (flags & SourceIsUpdatable) != 0; }
    // The settings section of this type, and a value in it.
    std::string section() const;
    std::optional<std::string> setting(Message key) const;
    // The driver's file name: "QMDSDV32.DLL"; with `storage` the local driver's storage library: "QMDBDV32.DLL".
    std::string libraryName(bool storage = false) const;
};

// The type name in a data-source string: all before the first ";".
std::string_view typeName(std::string_view source);
// The built-in type that a data-source string names, or null.
const SourceType* findBuiltinType(std::string_view source);
// All built-in types, in the order in which they are searched.
std::span<const SourceType> builtinTypes();
// Oracle, Sybase and the other relational databases.
bool isRelational(std::string_view source);

// The built-in types and those that this process met: a name that is in neither makes a new one, whose driver's letters
// are the first two of the name.
class SourceTypes {
  public:
    // Null for a string that names no type. Types stay where they are.
    const SourceType* find(std::string_view source);

  private:
    std::deque<SourceType> added_;
};

// A data-source string taken apart. Items before the type name hold "=": "Key=value;Local;/cubes/sales.mdc". A
// backslash before ";" or "=" takes its meaning.
struct SourceText {
    static std::optional<std::string_view> fromTypeOn(std::string_view source);
    // For traces: the values of passwords and tickets are starred.
    static std::string withoutSecrets(std::string_view source);
};

}  // namespace qmds
