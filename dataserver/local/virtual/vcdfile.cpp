/*
 * Turns the text of a definition file into lists of cubes, categories and children for the virtual
 * cube to carry out. The text is cut into lines, the first word of a line picks a reader, and that
 * reader takes the rest apart from left to right with one cursor. A reader answers nothing for a
 * malformed line, and that becomes a failure quoting the line, so the first bad line ends the
 * parse and no partial result comes out. Names are not looked up here, but the paths of members
 * are already made fit to be opened.
 */
#include "dataserver/local/virtual/vcdfile.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "dataserver/util/sourcetype.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace local {
namespace {

constexpr std::string_view Blanks = " \t\r\n";

// Takes a line apart from left to right. Each function skips the blanks before what it reads.
class Line {
  public:
    // Holds a view, not a copy: the text must outlive the line.
    explicit Line(std::string_view text) : rest_(text) {}

    bool atEnd() {
        skipBlanks();
        return rest_.empty();
    }
    // Up to the next blank.
    std::string_view word() {
        skipBlanks();
        // Without a further blank the search gives npos, which the minimum turns into the whole
        // rest.
        return take(std::min(rest_.find_first_of(Blanks), rest_.size()));
    }
    // All that is left, without the blanks around it.
    std::string_view remainder() {
        skipBlanks();
        // On an empty rest npos + 1 wraps to 0, so nothing is taken.
        return take(rest_.find_last_not_of(Blanks) + 1);
    }
    // There is no escape sign, so the text can't hold its own quote mark. When no quoted text
    // comes next, just the blanks are passed, and the caller may try to read the same place in
    // another way.
    std::optional<std::string> quoted(char quote = '"') {
        skipBlanks();
        if (rest_.empty() || rest_.front() != quote) return std::nullopt;
        const auto end = rest_.find(quote, 1);
        if (end == rest_.npos) return std::nullopt;
        const std::string text(rest_.substr(1, end - 1));
        rest_.remove_prefix(end + 1);
        return text;
    }
    std::optional<std::uint32_t> number() {
        skipBlanks();
        std::uint32_t value = 0;
        const auto [end, error] = std::from_chars(rest_.data(), rest_.data() + rest_.size(), value);
        // A number must end at a blank or at the end of the line: "12" is read, "12x" is refused,
        // and so is a value beyond 32 bits.
        if (error != std::errc() || (end != rest_.data() + rest_.size() && Blanks.find(*end) == Blanks.npos))
            return std::nullopt;
        rest_.remove_prefix(static_cast<std::size_t>(end - rest_.data()));
        return value;
    }
    // Whether `name` comes next; then it is passed.
    bool passes(std::string_view name) {
        // Compares a beginning, not a whole word, so that "level=" can be passed with its value
        // right behind it.
        skipBlanks();
        if (!platform::equalIgnoringCase(rest_.substr(0, name.size()), name)) return false;
        rest_.remove_prefix(name.size());
        return true;
    }

  private:
    void skipBlanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(Blanks), rest_.size())); }
    std::string_view take(std::size_t size) {
        // The size must not exceed what is left, since remove_prefix doesn't check it; both
        // callers keep to that.
        const auto taken = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return taken;
    }

    std::string_view rest_;
};

std::optional<VcdFile::Cube> readCube(Line& line, std::string_view folder) {
    VcdFile::Cube cube;
    auto category = line.quoted();
    if (!category) return std::nullopt;
    cube.category = std::move(*category);
    auto quoted = line.quoted();
    // A path without quotes runs to the end of the line and may hold blanks: ./sales 2024.mdc is
    // one path. After a quoted one nothing may follow, which the next check sees to.
    const std::string path = quoted ? std::move(*quoted) : std::string(line.remainder());
    if (path.empty() || !line.atEnd()) return std::nullopt;
    cube.source = VcdFile::sourceOf(path, folder);
    return cube;
}

std::optional<VcdFile::Category> readCategory(Line& line) {
    VcdFile::Category category;
    const auto id = line.number();
    // The three reads happen in this order, as each goes on where the one before stopped.
    auto code = line.quoted(), name = line.quoted();
    if (!id || !code || !name) return std::nullopt;
    category.id = *id;
    category.code = std::move(*code);
    category.name = std::move(*name);
    // The options may come in any order; of a repeated one the last counts.
    while (!line.atEnd()) {
        if (line.passes("level=")) {
            const auto level = line.number();
            if (!level) return std::nullopt;
            category.level = *level;
        } else if (line.passes("format=")) {
            category.format = line.quoted();
            if (!category.format) return std::nullopt;
        } else if (line.passes("calc=")) {
            // Single quotes leave the double ones free for the names inside a calculation.
            category.calculation = line.quoted('\'');
            if (!category.calculation) return std::nullopt;
        } else {
            return std::nullopt;
        }
    }
    return category;
}

std::optional<VcdFile::Children> readChildren(Line& line) {
    VcdFile::Children children;
    auto parent = line.quoted();
    if (!parent) return std::nullopt;
    children.parent = std::move(*parent);
    // One of the two words is required; a line without either is refused rather than taken as a
    // rollup.
    children.rollup = line.passes("rollup");
    if (!children.rollup && !line.passes("norollup")) return std::nullopt;
    while (!line.atEnd()) {
        auto child = line.quoted();
        if (!child) return std::nullopt;
        children.children.push_back(std::move(*child));
    }
    return children;
}

// Enters what a line says into its list.
template <class Command>
Result<> enter(std::optional<Command> command, std::vector<Command>& commands, std::string_view line) {
    if (!command) return VcdFile::wrong("Unable to parse line:\n\t", line);
    // Kept without its leading blanks, for messages about failures that show up after parsing.
    command->line = line;
    commands.push_back(std::move(*command));
    return {};
}

}  // namespace

tl::unexpected<DriverFailure> VcdFile::wrong(std::string_view what, std::string_view line) {
    return fail(Error::DefinitionFileWrong, Location::VirtualCube, 0, std::string(what).append(line));
}

std::string VcdFile::sourceOf(std::string_view path, std::string_view folder) {
    const std::string prefix = "Local;";
    // A semicolon may part a source type from its path. Other types than the local one go back
    // unchanged; a text of no known type counts as a plain path.
    if (const auto* type = path.find(';') == path.npos ? nullptr : qmds::findBuiltinType(path)) {
        if (type->id != qmds::SourceLocal) return std::string(path);
        path.remove_prefix(prefix.size());
    }
    std::string member(path);
    // In folder /cubes, .\east\a.mdc becomes ./east/a.mdc, then east/a.mdc, and is joined to the
    // folder. Backslashes in paths that begin otherwise stay.
    if (member.starts_with(".\\")) std::ranges::replace(member, '\\', '/');
    if (member.starts_with("./")) member.erase(0, 2);
    if (member.starts_with('/') || folder.empty()) return prefix + member;
    return prefix + platform::joinPath(folder, member);
}

Result<VcdFile> VcdFile::parse(std::string_view text, std::string_view folder) {
    constexpr std::string_view Utf8Mark = "\xEF\xBB\xBF";  // some editors begin files with it
    if (text.starts_with(Utf8Mark)) text.remove_prefix(Utf8Mark.size());
    VcdFile file;
    while (!text.empty()) {
        const auto end = std::min(text.find('\n'), text.size());
        std::string_view line = text.substr(0, end);
        // The last line may lack its line feed; the minimum keeps the cut within the text.
        text.remove_prefix(std::min(end + 1, text.size()));
        if (line.ends_with('\r')) line.remove_suffix(1);
        // Measured in bytes before blanks and remarks are dropped, so an overlong remark fails,
        // too. The message quotes the first 1024 bytes.
        if (line.size() > LongestLine) return wrong("Unable to parse line:\n\t", line.substr(0, LongestLine));
        line.remove_prefix(std::min(line.find_first_not_of(Blanks), line.size()));
        if (line.empty() || line.starts_with("//")) continue;

        Line words(line);
        const std::string_view command = words.word();
        if (platform::equalIgnoringCase(command, "cube")) {
            TRY(enter(readCube(words, folder), file.cubes, line));
        } else if (platform::equalIgnoringCase(command, "category")) {
            TRY(enter(readCategory(words), file.categories, line));
            const auto& calculation = file.categories.back().calculation;
            // The entry was just added, so back() is this line's.
            if (calculation && calculation->size() > LongestCalculation)
                return fail(Error::PathUnusable, Location::VirtualCube, 0, std::string(line));
        } else if (platform::equalIgnoringCase(command, "children")) {
            TRY(enter(readChildren(words), file.children, line));
        } else {
            return wrong("Cannot recognize the command type (cube, category, children) in:\n\t", line);
        }
    }
    return file;
}

Result<std::optional<VcdFile>> VcdFile::read(const std::string& path) {
    std::error_code none;
    // With an error code given, exists doesn't throw; a path that can't be examined counts as
    // absent.
    if (!std::filesystem::exists(path, none)) return std::optional<VcdFile>();
    const auto text = platform::readFile(path);
    if (!text) return wrong("Cannot open VC definition file ", path);
    auto file = TRY(parse(*text, platform::splitPath(path).folder));
    return std::optional(std::move(file));
}

}  // namespace local
