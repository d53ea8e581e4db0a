// Settings that outlive a process: a tree of keys with named values, and ini files.
//
// Both lie in the settings folders: /etc/mirvane for the machine and the user's `mirvane` folder below
// XDG_CONFIG_HOME. MIRVANE_SETTINGS names one folder that takes the place of both. Writers of several processes may
// work at once: each write locks, reads, changes and replaces the file, so nothing is lost and a killed writer leaves
// the old or the new file whole.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "platform/result.h"

namespace platform {

// The folder into which this process writes the user's settings; created on first use.
Result<std::string> userSettingsFolder();
// The folders that are searched for settings, first match wins.
std::vector<std::string> settingsFolders();

// Machine and Classes lie in the machine's folder, which only an administrator may change.
enum class SettingsRoot { Machine, User, Classes };

using SettingsValue = std::variant<std::string, std::uint32_t, std::vector<std::uint8_t>>;

// Keys are paths with "\" or "/" between their parts; keys and value names ignore case. The value without a name is
// the key's default value. Removing what isn't there fails with ENOENT.
class SettingsTree {
  public:
    explicit SettingsTree(SettingsRoot root) : root_(root) {}

    std::optional<SettingsValue> read(std::string_view key, std::string_view name) const;
    std::optional<std::string> text(std::string_view key, std::string_view name) const;
    std::optional<std::uint32_t> number(std::string_view key, std::string_view name) const;

    bool exists(std::string_view key) const;
    std::vector<std::string> keys(std::string_view key) const;    // names of the keys directly below
    std::vector<std::string> values(std::string_view key) const;  // names of its values

    Result<void> write(std::string_view key, std::string_view name, const SettingsValue& value);
    Result<void> create(std::string_view key);
    Result<void> removeValue(std::string_view key, std::string_view name);
    Result<void> removeKey(std::string_view key);   // only without keys below it
    Result<void> removeTree(std::string_view key);  // with all below it

  private:
    Result<void> removeSections(std::string_view key, bool withKeysBelow);
    SettingsRoot root_;
};

// An ini file. A bare name means a file in the settings folders, in lower case, the user's first; writes go to the
// user's. Sections and keys ignore case and keep their order; comments and unknown lines survive a write.
class IniFile {
  public:
    explicit IniFile(std::string_view path) : name_(path) {}

    std::optional<std::string> get(std::string_view section, std::string_view key) const;
    // The number at the start of the value, as the programs have always read it; `fallback` when there is none.
    std::int64_t number(std::string_view section, std::string_view key, std::int64_t fallback = 0) const;
    std::vector<std::string> sections() const;
    std::vector<std::string> keys(std::string_view section) const;

    Result<void> set(std::string_view section, std::string_view key, std::string_view value);
    Result<void> remove(std::string_view section, std::string_view key);
    Result<void> removeSection(std::string_view section);

    // The file that is read at present.
    std::string path() const;

  private:
    std::string name_;
};

}  // namespace platform
