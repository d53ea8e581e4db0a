/*
 * Scans the raw characters of a model for ids, without parsing a statement. An IdSearch gathers
 * the result in its ids member: read cuts a file into overlapping blocks, look examines a block,
 * and follow sends the files named in it back through read. Since ids only grows and known_
 * remembers the paths already followed, meeting the same characters twice changes nothing.
 */
#include "builder/engine/text/givenids.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <memory>
#include <set>

#include "builder/engine/session/modelfiles.h"
#include "builder/engine/text/scanner.h"

namespace engine {
namespace {

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

constexpr std::size_t IdDigits = 10;

// One digit of each such number lies at a multiple of ten, so only these places need a look.
std::uint32_t highestOfTenDigitsIn(std::string_view text) {
    std::uint32_t highest = 0;
    // The run of digits is measured both ways from the place that hit it. A number at places 13 to
    // 22 is met at 20; its end, 23, is rounded down to 20 again, and the loop goes on at 30.
    for (std::size_t at = 0; at < text.size(); at += IdDigits) {
        if (!isDigit(text[at])) continue;
        std::size_t begin = at, end = at;
        while (begin > 0 && isDigit(text[begin - 1])) --begin;
        while (end < text.size() && isDigit(text[end])) ++end;
        std::uint32_t number = 0;
        const bool stamp = text.substr(0, begin).ends_with("tamp ");
        // A run of another length leaves 0. So does one above 4294967295, because from_chars
        // doesn't touch the number when it is out of range.
        if (end - begin == IdDigits && !stamp) std::from_chars(text.data() + begin, text.data() + end, number);
        highest = std::max(highest, number);
        at = end / IdDigits * IdDigits;
    }
    return highest;
}

// Whether something like 105 "Name" stands in a text.
bool tellsIds(std::string_view text) {
    for (std::size_t quote = 0; (quote = text.find_first_of("\"'", quote)) != std::string_view::npos; ++quote) {
        // In 105 "Name" the quote is at 4 and the last digit at 2, which counts. 105"Name"
        // doesn't, as at least one blank must stand between.
        const std::size_t before = text.substr(0, quote).find_last_not_of(" \t\r\n");
        if (before != std::string_view::npos && before + 1 < quote && isDigit(text[before])) return true;
    }
    return false;
}

// The ids in a text model and in the files that it uses.
class IdSearch {
  public:
    GivenIds ids;

    void read(std::FILE* file) {
        constexpr std::size_t Large = 1 << 16, Kept = 2 * Scanner::LongestText;
        std::string text;
        // A block that isn't full is the last one, so a file of exactly 65536 bytes takes a
        // second, empty read.
        for (std::size_t read = Large; read == Large;) {
            // A number or a name may go on in the next block.
            const std::size_t kept = std::min(text.size(), Kept);
            text.erase(0, text.size() - kept);
            text.resize(kept + Large);
            read = std::fread(text.data() + kept, 1, Large, file);
            text.resize(kept + read);
            look(text);
        }
    }
    void look(std::string_view text) {
        ids.any = ids.any || tellsIds(text);
        ids.highest = std::max(ids.highest, highestOfTenDigitsIn(text));
        // The place is that of the middle letter. Longer words with the same ending match too;
        // what decides is the double quote behind them.
        for (std::size_t at = 1; at + 1 < text.size(); ++at) {
            // The last three letters of "Use" and "OpenMDL".
            const auto lower = [&](std::size_t place) { return text[place] | 0x20; };
            const bool use = lower(at) == 's' && lower(at - 1) == 'u' && lower(at + 1) == 'e';
            const bool open = lower(at) == 'd' && lower(at - 1) == 'm' && lower(at + 1) == 'l';
            if (!use && !open) continue;
            const std::size_t begin = text.find_first_not_of(" \t\r\n", at + 2);
            if (begin == std::string_view::npos || text[begin] != '"') continue;
            const std::size_t end = text.find('"', begin + 1);
            if (end != std::string_view::npos && end - begin <= Scanner::LongestText)
                follow(text.substr(begin + 1, end - begin - 1));
        }
    }

  private:
    void follow(std::string_view name) {
        const std::string path = includedPath(std::string(name));
        // Anything may stand in a comment, also what never ends.
        std::error_code unreadable;
        // The path is entered before the file is read, or files that name each other would be read
        // without end.
        if (!std::filesystem::is_regular_file(path, unreadable) || !known_.insert(path).second) return;
        const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"), std::fclose);
        if (file) read(file.get());
    }
    std::set<std::string> known_;
};

}  // namespace

GivenIds idsIn(std::FILE* file) {
    const long begin = std::ftell(file);
    IdSearch search;
    search.read(file);
    std::fseek(file, begin, SEEK_SET);
    return search.ids;
}
GivenIds idsIn(std::string_view text) {
    IdSearch search;
    search.look(text);
    return search.ids;
}

// "parts\a.mdl" becomes "parts/a.mdl" and stays relative; only a bare "a.mdl" goes through
// MakeFullyQualifiedName.
std::string includedPath(std::string name) {
    const bool bare = name.find_first_of("/\\") == std::string::npos;
    std::ranges::replace(name, '\\', '/');
    return bare ? MakeFullyQualifiedName(name) : name;
}

}  // namespace engine
