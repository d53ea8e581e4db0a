/*
 * Turns the type name at the front of a data-source string into a record that says which driver
 * serves it. A lookup tries the fixed table first, then the types that a SourceTypes object has
 * collected, and at last makes and keeps a new one from the name. The ini file can replace the
 * driver's file name for any type, and the symbol letters for a new one. The SourceText functions
 * work on the whole string: one skips the items before the type name, the other stars credentials.
 */
#include "dataserver/util/sourcetype.h"

#include <algorithm>
#include <array>
#include <span>

#include "dataserver/util/configuration.h"
#include "dataserver/util/multibyte.h"
#include "platform/text/text.h"

namespace qmds {

using platform::equalIgnoringCase;
using platform::toLower;

// The table is built at the first call and stays for the life of the process, so callers may keep
// pointers to its entries.
std::span<const SourceType> builtinTypes() {
    // Columns follow the fields of SourceType. Flags are sums: 0x56 is 0x40 + 0x10 + 0x04 + 0x02,
    // a local file that can be updated, split and opened from the dialogs. Names are unique but
    // ids are not: 32 stands in two rows, so an id can't be turned back into one name.
    static const SourceType types[] = {
        {"Dimvault", "dv", "mv", 0x15, 3, 729},
        {"Local", "dv", "mv", 0x56, 3, 729},
        {"QMDSRemote", "rm", "rm", 0x39, 31, 730},
        {"Tarnbase OLAP", "tb", "eb", 0x39, 13, 734},
        {"Essbase", "eb", "eb", 0x39, 6, 733},
        {"ODBC", "od", "ms", 0x04, 7, 0},
        {"MS SQL Server", "od", "ms", 0x04, 8, 0},
        {"MS SSOS ODBO", "pl", "pl", 0x39, 12, 735},
        {"MS CUB ODBO", "pl", "pl", 0x19, 15, 732},
        {"ODBO", "pl", "pl", 0x31, 16, 0},
        {"SAP BW ODBO", "bw", "pl", 0x39, 14, 736},
        {"WhiteLight ODBO", "wl", "pl", 0x39, 18, 750},
        {"Veridb", "vd", "vd", 0x04, 10, 0},
        {"Qor", "qr", "qr", 0x31, 32, 761},
        {"Mirvane Tallybook", "qr", "qr", 0x31, 32, 761},
        {"Aggregant", "qr", "qr", 0x31, 35, 760},
        {"SAP BW BAPI", "ob", "go", 0x39, 17, 749},
        {"Oracle", "or", "or", 0x04, 1, 0},
        {"Sybase", "sy", "sy", 0x04, 2, 0},
        {"Tarnbase", "td", "td", 0x04, 11, 0},
        {"Mirvane Forecaster", "fc", "fc", 0x31, 33, 753},
        {"Tributary", "fc", "fc", 0x31, 33, 753},
        {"Assayer", "fc", "as", 0x31, 34, 756},
        {"Pilot", "li", "li", 0x00, 5, 0},
        {"Hexarray", "hx", "hx", 0x00, 9, 0},
        {"Express", "xp", "xp", 0x09, 4, 0},
    };
    return types;
}

// Without a ";" find gives npos and the whole string is the name.
std::string_view typeName(std::string_view source) {
    return source.substr(0, source.find(';'));
}

const SourceType* findBuiltinType(std::string_view source) {
    const auto types = builtinTypes();
    // The whole name must match, whatever its case: "odbo;x" finds ODBO, not MS CUB ODBO.
    const auto found = std::find_if(types.begin(), types.end(), [name = typeName(source)](const SourceType& type) {
        return equalIgnoringCase(type.name, name);
    });
    return found == types.end() ? nullptr : &*found;
}

// Compares the table's spelling of the name, not the caller's, so "oracle;..." matches although
// this comparison minds case. Unknown types and ODBC give false.
bool isRelational(std::string_view source) {
    const auto* type = findBuiltinType(source);
    if (type == nullptr) return false;
    constexpr std::array<std::string_view, 5> relational{"Oracle", "Sybase", "Veridb", "MS SQL Server", "Tarnbase"};
    return std::find(relational.begin(), relational.end(), type->name) != relational.end();
}

std::string SourceType::section() const {
    return std::string(messageText(Message::TypeSection)) + name;
}

std::optional<std::string> SourceType::setting(Message key) const {
    return iniFile().get(section(), messageText(key));
}

std::string SourceType::libraryName(bool storage) const {
    // An empty setting counts as none; the name is then built from the letters.
    if (auto name = setting(Message::LibraryKey); name && !name->empty()) return *name;
    return (storage ? "QMDB" : "QMDS") + library + "32.DLL";
}

// A lookup can add to the list, and the next one for the same name returns the same pointer.
const SourceType* SourceTypes::find(std::string_view source) {
    if (const auto* type = findBuiltinType(source)) return type;
    const auto name = typeName(source);
    if (name.empty()) return nullptr;
    for (const auto& type : added_)
        if (equalIgnoringCase(type.name, name)) return &type;

    SourceType type;
    type.name = name;
    type.library = toLower(platform::cutAtCharacter(name, 2));
    type.symbols = type.library;
    // The capitals must match here. Such a type gets flags 0x39 and the id of the built-in ODBO,
    // but keeps the letters of its own name.
    if (name.find("ODBO") != name.npos) {
        type.flags = SourceHasFileType | SourceIsServer | SourceMarksDriver | 0x1;
        type.id = SourceProvider;
    }
    // Needs type.name to be set, since the settings section is built from it.
    if (auto symbols = type.setting(Message::SymbolsKey); symbols && !symbols->empty())
        type.symbols = toLower(symbols->substr(0, 2));
    // A deque doesn't move its elements when it grows at the end, so pointers returned earlier
    // stay valid. A vector would break them.
    return &added_.emplace_back(std::move(type));
}

// Drops leading items that hold an unescaped "=": "Key=value;Local;/cubes/sales.mdc" becomes
// "Local;/cubes/sales.mdc". The type name needs a ";" after it, else there is no result.
std::optional<std::string_view> SourceText::fromTypeOn(std::string_view source) {
    for (;;) {
        const auto end = findUnescaped(source, ';');
        if (end == source.npos) return std::nullopt;
        if (findUnescaped(source.substr(0, end), '=') == source.npos) return source;
        source.remove_prefix(end + 1);
    }
}

std::string SourceText::withoutSecrets(std::string_view source) {
    constexpr std::string_view stars = "*****";
    std::string shown;
    while (!source.empty()) {
        // The last item has no ";": npos is cut down to the length that is left.
        const auto end = std::min(findUnescaped(source, ';'), source.size());
        const auto item = source.substr(0, end);
        const auto equals = item.find('=');
        const auto key = toLower(item.substr(0, equals));
        const auto at = item.rfind('@');
        const auto slash = item.find('/');
        const auto holds = [&](std::string_view word) { return key.find(word) != key.npos; };
        if (equals != item.npos && (holds("password") || holds("pwd") || holds("passwd") || holds("ticket")))
            shown.append(item.substr(0, equals + 1)).append(stars);
        else if (at != item.npos && slash != item.npos && slash != 0 && slash < at)  // user/password@database
            shown.append(item.substr(0, slash + 1)).append(stars).append(item.substr(at));
        else
            shown.append(item);
        // Leaves before a ";" is added, so the shown text has as many separators as the source.
        if (end == source.size()) break;
        shown += ';';
        source.remove_prefix(end + 1);
    }
    return shown;
}

}  // namespace qmds
