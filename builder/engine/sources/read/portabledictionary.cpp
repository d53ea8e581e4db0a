#include "builder/engine/sources/read/portabledictionary.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::size_t LongestName = 16, LongestHeading = 60;
constexpr std::uint32_t LongestRecord = 65535;

std::vector<std::string_view> wordsOf(std::string_view line) {
    constexpr std::string_view Between = " \t\r\"";
    std::vector<std::string_view> words;
    for (std::size_t at = 0; (at = line.find_first_not_of(Between, at)) != line.npos;) {
        const std::size_t end = std::min(line.find_first_of(Between, at), line.size());
        words.push_back(line.substr(at, end - at));
        at = end;
    }
    return words;
}

class Dictionary {
  public:
    explicit Dictionary(std::vector<FieldDescription>& elements) : elements_(elements) {}

    // False when a keyword lacks what belongs to it.
    bool readLine(std::string_view line) {
        words_ = wordsOf(line);
        for (at_ = 0; at_ < words_.size();) {
            const std::string_view word = words_[at_++];
            const auto keyword = std::ranges::find_if(
                Keywords, [word](const Keyword& known) { return platform::equalIgnoringCase(known.word, word); });
            if (keyword != std::end(Keywords) && !(this->*keyword->read)()) return false;
        }
        return true;
    }

  private:
    struct Keyword {
        std::string_view word;
        bool (Dictionary::*read)();
    };
    static const Keyword Keywords[7];

    std::optional<std::string_view> word() { return at_ < words_.size() ? std::optional(words_[at_++]) : std::nullopt; }
    // The next word, or the one behind it.
    std::optional<int> number() {
        for (int tries = 0; tries < 2; ++tries) {
            const auto text = word();
            if (!text) break;
            int value = 0;
            const auto [stop, failure] = std::from_chars(text->begin(), text->end(), value);
            if (failure == std::errc{} && stop == text->end()) return value;
        }
        return {};
    }

    bool element() {
        const auto name = word();
        if (name) elements_.push_back({.name = std::string(platform::cutAtCharacter(*name, LongestName))});
        return name.has_value();
    }
    bool heading() {
        std::string heading;
        for (; at_ < words_.size() && !words_[at_].starts_with('&'); ++at_)
            heading.append(heading.empty() ? "" : " ").append(words_[at_]);
        std::ranges::replace(heading, '^', ' ');
        if (!elements_.empty()) elements_.back().label = platform::cutAtCharacter(heading, LongestHeading);
        return true;
    }
    bool inputScale() {
        const auto scale = number();
        if (scale && !elements_.empty()) elements_.back().inputScale = *scale;
        return scale.has_value();
    }
    bool unusedNumber() { return number().has_value(); }
    bool record() {
        next_ = 0;
        offset_ = 0;
        return true;
    }
    bool datatype() {
        const auto type = word();
        if (!type) return false;
        FieldDescription layout{.storage = ColumnStorage::Text};
        if (platform::equalIgnoringCase(*type, "Portable")) {
            const auto kind = word();
            if (!kind) return false;
            const auto is = [&kind](std::string_view name) { return platform::equalIgnoringCase(*kind, name); };
            layout.storage = is("Zoned")   ? ColumnStorage::Int32
                             : is("Float") ? ColumnStorage::Float64
                                           : ColumnStorage::Default;
            if (is("Date")) layout.dataClass = DataClass::Date;
        }
        const auto size = number();
        if (!size || *size < 0 || offset_ + static_cast<std::uint32_t>(*size) > LongestRecord) return false;
        if (next_ == elements_.size()) return true;
        FieldDescription& element = elements_[next_++];
        element.storage = layout.storage;
        element.dataClass = layout.dataClass;
        element.offset = offset_;
        element.width = static_cast<std::uint32_t>(*size);
        offset_ += element.width;
        return true;
    }

    std::vector<FieldDescription>& elements_;
    std::vector<std::string_view> words_;
    std::size_t at_ = 0, next_ = 0;
    std::uint32_t offset_ = 0;
};

const Dictionary::Keyword Dictionary::Keywords[] = {
    {"Element", &Dictionary::element},     {"Heading", &Dictionary::heading},      {"Input", &Dictionary::inputScale},
    {"Output", &Dictionary::unusedNumber}, {"Decimal", &Dictionary::unusedNumber}, {"Record", &Dictionary::record},
    {"Datatype", &Dictionary::datatype},
};

}  // namespace

std::string dictionaryPath(const std::string& sourcePath) {
    const platform::PathParts parts = platform::splitPath(sourcePath);
    return platform::joinPath(parts.folder, parts.name + ".psd");
}

Outcome readPortableDictionary(const std::string& path, std::vector<FieldDescription>& elements) {
    const auto text = platform::readFile(path);
    if (!text) return MessageId::PortableDictionaryInvalid;
    Dictionary dictionary(elements);
    for (std::string_view rest = *text; !rest.empty();) {
        const std::size_t end = std::min(rest.find('\n'), rest.size());
        if (!dictionary.readLine(rest.substr(0, end))) return MessageId::PortableDictionaryInvalid;
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return MessageId::None;
}

}  // namespace engine
