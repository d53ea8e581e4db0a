// The text of an ini file: sections in brackets, lines of key=value, comments behind ";". Changing one value leaves
// every other byte as it was. Names ignore case; a value loses the blanks and the one pair of quotes around it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

class IniText {
  public:
    explicit IniText(std::string text) : text_(std::move(text)) {}
    const std::string& text() const { return text_; }

    std::optional<std::string_view> get(std::string_view section, std::string_view key) const;
    // As written; a section that stands twice is told once.
    std::vector<std::string> sections() const;
    std::vector<std::string> keys(std::string_view section) const;

    void addSection(std::string_view section);
    void set(std::string_view section, std::string_view key, std::string_view value);
    bool remove(std::string_view section, std::string_view key);
    bool removeSection(std::string_view section);

    // Whether a name or value comes back as it went in; others would change the lines around them.
    static bool storableSection(std::string_view name);
    static bool storableKey(std::string_view name);
    static bool storableValue(std::string_view value);

  private:
    std::string text_;
};

}  // namespace platform
