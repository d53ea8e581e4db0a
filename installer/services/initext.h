// The lines of an ini file, in the installer's own reading of it (inifiles.h). Lines keep their ends.
#pragma once

#include <cstddef>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace installer {

class IniText {
  public:
    explicit IniText(std::string_view text);
    std::string text() const;

    // The lines below a header: up to the next one.
    struct Section {
        std::size_t header, end;
        std::size_t begin() const { return header + 1; }
    };
    std::optional<Section> section(std::string_view name) const;
    Section wholeFile() const { return {static_cast<std::size_t>(-1), lines_.size()}; }
    std::vector<std::string> lines(const Section& section) const;
    std::optional<std::string> value(const Section& section, std::string_view key) const;

    // An empty value removes the key.
    void set(const Section& section, std::string_view key, std::string_view value);
    void remove(const Section& section);
    void replace(const Section& section, std::span<const std::string> lines);
    void append(std::string_view section, std::span<const std::string> lines);
    // Behind the key and the comments that stand there, unless it's one of them; without a key behind the header.
    void comment(const Section& section, std::string_view key, std::string_view comment);

  private:
    std::size_t find(const Section& section, std::string_view key) const;  // section.end when it isn't there
    void insert(std::size_t at, std::string_view line);
    std::vector<std::string> lines_;
};

// The key of a line, and what stands behind the first "="; no key for headers and lines without one.
std::optional<std::string_view> iniKey(std::string_view line);

}  // namespace installer
