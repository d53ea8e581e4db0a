// Macros and symbols: the values that texts name as "$(NAME)".
//
//     macros.setMacro("APPPATH", "/opt/mirvane");
//     macros.expandMacros("$(apppath)/bin")       // "/opt/mirvane/bin"
//
// Names ignore the case of "a" to "z". A value may name others, which are found when it is used. A reference to nothing
// stays as it is written; one that is badly written makes the whole text "invalid macro". Every function can be called
// from any thread.
#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace installer {

struct Machine;

// A typed value, such as whether an option was ticked. Only boolean ones are seen by texts, as "1" or "0".
struct Symbol {
    enum class Kind : std::int32_t { Unknown, Text, Boolean, Integer, Long, Unsigned, UnsignedLong };
    Kind kind = Kind::Unknown;
    bool isSet = false;
    bool boolean = false;
    std::int32_t integer = 0, longInteger = 0;
    std::uint32_t unsignedInteger = 0, unsignedLong = 0;

    static Symbol of(bool value) { return {.kind = Kind::Boolean, .isSet = true, .boolean = value}; }
    bool setValueFromText(const std::string& text);  // false for kinds without a value
    std::string kindName() const;
    bool operator==(const Symbol&) const = default;
};

class Macros {
  public:
    explicit Macros(Machine& machine) : machine_(machine) {}
    Macros(const Macros&) = delete;

    // Reserved names are refused unless `force` is given.
    bool setMacro(std::string_view name, std::string_view value, bool force = false);
    std::optional<std::string> macro(std::string_view name) const;  // as it was set
    bool isMacroDefined(std::string_view name) const;
    void removeMacro(std::string_view name);
    static bool isReservedName(std::string_view name);

    std::optional<std::string> macroValue(std::string_view name) const;  // also of what the system tells
    std::string expandMacros(std::string_view text) const;
    std::string expandPath(std::string_view path) const;  // and resolves the dots in it
    // Writes a copy in which every line is expanded; both may be the same file.
    bool expandMacrosInFile(const std::string& source, const std::string& target) const;

    bool setSymbol(std::string_view name, const Symbol& symbol, bool force = false);
    std::optional<Symbol> symbol(std::string_view name) const;
    bool isSymbolDefined(std::string_view name) const;
    int removeSymbol(const std::string& name);  // how many went; here the name is taken as it is
    std::map<std::string, Symbol> symbols() const;
    void setSymbols(std::map<std::string, Symbol> symbols);

  private:
    std::string withLanguage(std::string name) const;
    std::string findSource(const std::string& source) const;
    bool expand(std::string_view text, std::vector<std::string>& within, std::string& result) const;

    Machine& machine_;
    mutable std::mutex mutex_;
    std::map<std::string, std::string> macros_;
    std::map<std::string, Symbol> symbols_;
};

}  // namespace installer
