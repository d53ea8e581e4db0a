#include "installer/model/contentsscript.h"

#include <algorithm>

#include "installer/model/package.h"
#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using platform::trim;

constexpr std::string_view Declarations = "var docList = new Array();\nvar docInfo = new Array();";

// What stands between the first and the last quote, if there are two.
std::string_view unquoted(std::string_view text) {
    const std::size_t first = text.find('\''), last = text.rfind('\'');
    return first == last ? text : text.substr(first + 1, last - first - 1);
}

// The id that a line sets, as in docInfo['id'] = 'loomwright';
std::optional<std::string> idOf(std::string_view line) {
    const std::size_t equals = line.find('=');
    if (equals == std::string_view::npos) return std::nullopt;
    const std::string_view target = line.substr(0, equals);
    const std::size_t open = target.find('['), close = target.find(']');
    if (open == std::string_view::npos || close == std::string_view::npos || close < open) return std::nullopt;
    if (unquoted(trim(target.substr(open + 1, close - open - 1))) != "id") return std::nullopt;
    const std::string_view value = line.substr(equals + 1);
    return std::string(unquoted(trim(value.substr(0, value.find(';')))));
}

// Blocks are parted by empty lines. One without an id belongs to the one before it.
std::string withoutEntry(std::string_view script, std::string_view id) {
    std::string kept, block;
    bool drops = false;
    const auto closeBlock = [&] {
        if (!block.empty() && !drops) kept += block + "\n";
        block.clear();
    };
    for (const std::string_view line : splitLines(script)) {
        if (trim(line).empty()) {
            closeBlock();
            continue;
        }
        if (const std::optional<std::string> found = idOf(line)) drops = *found == id;
        block += std::string(line) + "\n";
    }
    closeBlock();
    return kept;
}

}  // namespace

std::string entryId(std::string_view text) {
    for (const std::string_view line : splitLines(text))
        if (const std::optional<std::string> id = idOf(line)) return *id;
    return {};
}

ContentsScript ContentsScript::of(Package& package, const std::string& fragment) {
    const Files& files = package.machine.files;
    const std::string name = files.fileNamePart(package.machine.macros.expandPath(package.contentsScript));
    if (name.empty()) return {package.machine, ""};
    return {package.machine, files.pathPart(fragment) + name.substr(0, name.find('.')) + ".js"};
}

bool ContentsScript::hasEntries() const {
    const std::string script = platform::readFile(path_).value_or("");
    return std::ranges::any_of(splitLines(script), [](std::string_view line) { return idOf(line).has_value(); });
}

bool ContentsScript::containsEntry(std::string_view id) const {
    const std::string script = platform::readFile(path_).value_or("");
    return std::ranges::any_of(splitLines(script), [&](std::string_view line) { return idOf(line) == id; });
}

bool ContentsScript::addFragment(const std::string& fragment) {
    const auto tell = [&](Entry entry, const char* key, Values values) {
        machine_.log.write(Unit::Others, entry, machine_.texts.format(key, values));
    };
    const Result<std::string> added = platform::readFile(fragment);
    if (!added) {
        tell(Entry::Error, "IDS_DYNAMIC_TOC_UPDATE_ERROR", {fragment});
        return false;
    }
    tell(Entry::Message, "IDS_DYNAMIC_TOC_FILE", {fragment, path_});
    std::string script(Declarations);
    if (machine_.files.fileExists(path_)) {
        const Result<std::string> old = platform::readFile(path_);
        if (!old) return false;
        const std::string id = entryId(*added);
        script = id.empty() ? *old : withoutEntry(*old, id);
    }
    while (script.ends_with('\n')) script.pop_back();
    script += "\n\n";
    for (const std::string_view line : splitLines(*added))
        if (!trim(line).empty()) script += std::string(line) + "\n";
    return machine_.files.write(path_, script).has_value();
}

bool ContentsScript::removeEntry(std::string_view id) {
    if (!machine_.files.fileExists(path_)) return true;
    machine_.log.write(Unit::Others, Entry::Message,
                       machine_.texts.format("IDS_DYNAMIC_TOC_UNINSTALL", {path_, std::string(id)}));
    const Result<std::string> script = platform::readFile(path_);
    if (!script || !machine_.files.write(path_, withoutEntry(*script, id))) return false;
    machine_.log.write(Unit::Others, Entry::Message, machine_.texts.format("IDS_DYNAMIC_TOC_UPDATE_SUCCESS", {path_}));
    return true;
}

}  // namespace installer
