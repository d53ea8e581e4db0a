// Settings of the machine and the user: keys with named values.
//
//     machine.settings.setValue("HKEY_LOCAL_MACHINE\\Software\\Mirvane\\Suite", "Location", "/opt/mirvane");
//
// A key's path begins with HKEY_LOCAL_MACHINE, HKEY_CLASSES_ROOT or HKEY_CURRENT_USER, in any case; no other root can
// be opened. "(Default)" is the value without a name. Only root may write the first two.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "installer/services/format.h"
#include "installer/services/log.h"
#include "platform/settings/settings.h"

namespace installer {

struct Machine;
using platform::Result;

class Settings {
  public:
    explicit Settings(Machine& machine) : machine_(machine) {}
    Settings(const Settings&) = delete;

    bool keyExists(const std::string& key) const;  // logs nothing when it doesn't
    Result<void> createKey(const std::string& key) const;

    // Nothing, and no entry in the log, when the value is missing or of the other type.
    std::optional<std::string> value(const std::string& key, const std::string& name) const;
    std::optional<std::uint32_t> numberValue(const std::string& key, const std::string& name) const;
    // The same, but a missing key isn't worth an entry in the log either.
    std::string valueIfAny(const std::string& key, const std::string& name) const;
    // Of any type, to put it back later.
    std::optional<platform::SettingsValue> anyValue(const std::string& key, const std::string& name) const;

    // The key must exist.
    Result<void> setValue(const std::string& key, const std::string& name, const platform::SettingsValue& value) const;
    Result<void> deleteValue(const std::string& key, const std::string& name) const;

    std::vector<std::string> keys(const std::string& key, bool namesOnly = true) const;
    std::vector<std::string> values(const std::string& key) const;

    // A missing key counts as deleted. `force`: also with values and empty keys below it; `recursive`: with all below.
    Result<void> deleteKey(const std::string& key, bool force = false, bool recursive = false) const;
    // The key, if nothing is in it, and those above it that are empty then. Tells which went.
    std::vector<std::string> deleteEmptyKeys(std::string key) const;
    // Always fails here: a single key can't be given to others.
    Result<void> grantKey(const std::string& key) const;

  private:
    void log(Entry entry, std::initializer_list<const char*> keys, Values values, Detail detail = Detail::No) const;
    bool opens(const std::string& key) const;
    bool emptyKey(const std::string& key, bool force, bool recursive) const;

    Machine& machine_;
};

}  // namespace installer
