// Ini files, which are read and changed line by line: every line that a change isn't about stays as it was.
//
//     TRY(machine.ini.write(listFile, "Component List", "QUELLMARK", "1"));
//
// Names of sections and keys differ by case. Only the first section of a name counts, and in it the first line of a
// key. Quotes around a value are taken off. A value in brackets begins a section of that name. A new version is written
// beside the file and renamed.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "installer/services/format.h"
#include "installer/services/log.h"
#include "platform/result.h"

namespace installer {

class IniText;
struct Machine;
using platform::Result;

class IniFiles {
  public:
    explicit IniFiles(Machine& machine) : machine_(machine) {}
    IniFiles(const IniFiles&) = delete;

    std::string read(const std::string& file, std::string_view section, std::string_view key,
                     std::string_view fallback = {}) const;
    int readNumber(const std::string& file, std::string_view section, std::string_view key, int fallback = 0) const;
    // All lines of a section as they are, with comments and empty ones.
    std::vector<std::string> readSection(const std::string& file, std::string_view section) const;
    std::vector<std::string> readKeys(const std::string& file, std::string_view section, bool withEmpty = true) const;

    // An empty value removes the key, an empty key the whole section.
    Result<void> write(const std::string& file, std::string_view section, std::string_view key,
                       std::string_view value) const;
    // For files that are lines of keys only. A missing one stays missing.
    Result<void> writeNoSection(const std::string& file, std::string_view key, std::string_view value) const;
    // Behind the key's line, or without a key behind the section's header.
    Result<void> writeComment(const std::string& file, std::string_view section, std::string_view key,
                              std::string_view comment) const;
    Result<void> writeSection(const std::string& file, std::string_view section,
                              std::span<const std::string> lines) const;

  private:
    void log(Entry entry, std::initializer_list<const char*> keys, Values values, Detail detail = Detail::No) const;
    static const char* obstacle(int reason);
    void logFailure(const std::string& file, const platform::Failure& reason, const char* undone, Values values) const;
    Result<void> change(const std::string& file, const std::function<void(IniText&)>& edit) const;
    void makeFolderOf(const std::string& file) const;

    Machine& machine_;
};

}  // namespace installer
