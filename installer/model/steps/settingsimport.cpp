#include "installer/model/steps/settingsimport.h"

#include <charconv>

#include "installer/model/steps/kinds.h"
#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using platform::trim;
using Bytes = std::vector<std::uint8_t>;

constexpr std::string_view OldHeader = "REGEDIT4", Header = "Windows Registry Editor Version 5.00";

std::string toUtf8(std::string_view bytes, const char* codePage) {
    const Result<platform::CodePage> set = platform::CodePage::open(codePage);
    return set ? set->toUtf8(bytes) : std::string();
}

// Files have 16 bits for each character, or 8 in UTF-8 or in the characters of Western Europe.
std::string decoded(std::string_view bytes) {
    if (bytes.starts_with("\xff\xfe")) return toUtf8(bytes.substr(2), "UTF-16LE");
    if (bytes.starts_with("\xef\xbb\xbf")) bytes.remove_prefix(3);
    return platform::validUtf8(bytes) ? std::string(bytes) : toUtf8(bytes, "windows-1252");
}

// A text between quotes, in which "\" stands before quotes and itself. Takes it off `line`.
std::optional<std::string> takeQuoted(std::string_view& line) {
    if (!line.starts_with('"')) return std::nullopt;
    std::string text;
    for (std::size_t i = 1; i < line.size(); ++i) {
        if (line[i] == '"') {
            line.remove_prefix(i + 1);
            return text;
        }
        if (line[i] == '\\' && ++i == line.size()) break;
        text += line[i];
    }
    return std::nullopt;
}

std::optional<std::uint32_t> hexNumber(std::string_view digits) {
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number, 16);
    if (error != std::errc() || end != digits.data() + digits.size()) return std::nullopt;
    return number;
}

std::optional<Bytes> hexBytes(std::string_view list) {
    Bytes bytes;
    for (const std::string& each : splitString(list, ',')) {
        const std::optional<std::uint32_t> byte = hexNumber(trim(each));
        if (!byte || *byte > 0xff) return std::nullopt;
        bytes.push_back(static_cast<std::uint8_t>(*byte));
    }
    return bytes;
}

// False: it is badly written.
bool readValue(std::string_view text, bool isWide, ImportedLine& line) {
    constexpr std::string_view Number = "dword:", Binary = "hex:", Expandable = "hex(2):";
    if (text == "-") return line.deletes = true;
    if (text.starts_with('"')) {
        const std::optional<std::string> value = takeQuoted(text);
        if (value) line.value = *value;
        return value && trim(text).empty();
    }
    if (text.starts_with(Number)) {
        const std::optional<std::uint32_t> number = hexNumber(text.substr(Number.size()));
        if (number) line.value = *number;
        return number.has_value();
    }
    const bool isText = text.starts_with(Expandable);
    if (!isText && !text.starts_with(Binary)) return false;
    const std::optional<Bytes> bytes = hexBytes(text.substr(isText ? Expandable.size() : Binary.size()));
    if (!bytes) return false;
    if (isText) {
        const std::string stored(bytes->begin(), bytes->end());
        const std::string value = isWide ? toUtf8(stored, "UTF-16LE") : decoded(stored);
        line.value = value.substr(0, value.find('\0'));
    } else {
        line.value = *bytes;
    }
    return true;
}

bool readLine(std::string_view text, bool isWide, std::vector<ImportedLine>& lines) {
    ImportedLine line;
    if (text.starts_with('[')) {
        if (!text.ends_with(']')) return false;
        text = trim(text.substr(1, text.size() - 2));
        line.deletes = text.starts_with('-');
        line.key = text.substr(line.deletes);
        // Without a backslash it would be everything there is.
        if (line.key.find('\\') == std::string::npos) return false;
        lines.push_back(std::move(line));
        return true;
    }
    if (lines.empty() || (lines.back().deletes && !lines.back().name)) return false;
    line.key = lines.back().key;
    if (text.starts_with('@')) {
        line.name = "(Default)";
        text.remove_prefix(1);
    } else {
        line.name = takeQuoted(text);
    }
    text = trim(text);
    if (!line.name || !text.starts_with('=') || !readValue(trim(text.substr(1)), isWide, line)) return false;
    lines.push_back(std::move(line));
    return true;
}

bool apply(const ImportedLine& line, const StepRun& run) {
    const Settings& settings = run.machine.settings;
    if (line.deletes && !line.name) return settings.deleteKey(line.key, true, true).has_value();
    if (line.deletes) return !settings.anyValue(line.key, *line.name) || settings.deleteValue(line.key, *line.name);
    const std::size_t end = line.key.find('\\');
    SettingsStep step{.root = line.key.substr(0, end), .key = line.key.substr(end + 1)};
    if (!line.name) {
        step.code = SettingsStep::Code::CreateKey;
        return installer::apply(step, run) == StepStatus::Done;
    }
    if (!settings.setValue(line.key, *line.name, line.value)) return false;
    step.valueName = *line.name;
    step.code = SettingsStep::Code::DeleteValue;
    run.record(step);
    return true;
}

}  // namespace

std::optional<std::vector<ImportedLine>> parseSettingsFile(std::string_view bytes) {
    const std::string text = decoded(bytes);
    const std::vector<std::string_view> source = splitLines(text);
    if (source.empty()) return std::nullopt;
    const bool isWide = trim(source[0]) == Header;
    if (!isWide && trim(source[0]) != OldHeader) return std::nullopt;

    std::vector<ImportedLine> lines;
    std::string line;
    for (std::size_t i = 1; i < source.size(); ++i) {
        const std::string_view part = trim(source[i]);
        line += part;
        if (part.ends_with('\\') && !line.starts_with('[')) {
            line.pop_back();
            if (i + 1 < source.size()) continue;
        }
        if (!line.empty() && line[0] != ';' && !readLine(line, isWide, lines)) return std::nullopt;
        line.clear();
    }
    return lines;
}

bool importSettings(const std::string& file, const StepRun& run) {
    const auto failed = [&](const char* key) {
        run.machine.log.write(Unit::Others, Entry::Error, run.machine.texts.format(key, {file}));
        return false;
    };
    if (!run.machine.files.fileExists(file)) return failed("IDS_ERR_REGISTER_FROM_FILE_FIND");
    const Result<std::string> bytes = platform::readFile(file);
    if (!bytes) return failed("IDS_ERR_REGISTER_FROM_FILE_OPEN");
    const std::optional<std::vector<ImportedLine>> lines = parseSettingsFile(*bytes);
    if (!lines) return failed("IDS_ERR_REGISTER_FROM_FILE_FORMAT");
    bool succeeded = true;
    for (const ImportedLine& line : *lines) succeeded &= apply(line, run);
    return succeeded;
}

}  // namespace installer
