/*
 * Finds out how a file is to be read: its kind from the extension, its encoding and separator from
 * the first bytes, its digit signs from the first rows. For a text the separator must be settled
 * first, since the engine's reader needs it to part the fields whose digits are then weighed. For
 * a table of a spreadsheet only the digits are weighed. Where the file is silent or contradicts
 * itself, the preferred signs stay.
 */
#include "builder/modelaccess/textsigns.h"

#include <algorithm>
#include <charconv>
#include <fstream>
#include <sstream>
#include <vector>

#include "builder/engine/expr/calc/values.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/sources/desktopreader.h"
#include "builder/engine/sources/read/reader.h"
#include "builder/engine/sources/read/sourcefile.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace modelaccess {
namespace {

using engine::MessageId;
using Row = std::vector<std::string>;

// Their texts alone: numbers and dates of spreadsheets say nothing of signs.
std::vector<Row> firstRows(const engine::SourceSpec& spec, std::size_t count) {
    const auto reader = engine::makeReader(spec.kind);
    std::vector<Row> rows;
    // No rows is the answer for a file that can't be opened; the callers then keep the preferred
    // signs or find no titles.
    if (reader->open(spec) != MessageId::None) return rows;
    engine::RowBlock block;
    // A block can hold fewer rows than asked for, so the rest is asked for again. An empty block
    // ends the loop, which might otherwise never end.
    while (rows.size() < count && reader->next(block, {.rows = count - rows.size()}) == MessageId::None && block.rows())
        for (std::size_t row = 0; row < block.rows(); ++row) {
            // A row is added even if it has no texts. Other fields are left out, so a place in a
            // Row is not the number of a column.
            Row& texts = rows.emplace_back();
            for (std::size_t field = 0; field < block.fields(row); ++field)
                if (block.field(row, field).kind == engine::FieldKind::Text)
                    texts.emplace_back(block.field(row, field).view());
        }
    reader->close();
    return rows;
}

std::string beginningOf(const std::string& path) {
    constexpr std::size_t Longest = 65536;
    std::ifstream file(path, std::ios::binary);
    std::string text(Longest, '\0');
    file.read(text.data(), Longest);
    // Cut to what was read: a short file gives its own length, one that can't be opened an empty
    // text. A longer file may end here in the middle of a line.
    text.resize(static_cast<std::size_t>(file.gcount()));
    return text;
}

// Separators between quotes part nothing. The flag turns at each quote: the opening one and what
// follows go, the closing one stays, so "a;b","c;d",e|f keeps two commas, one bar and no
// semicolon. With an odd number of quotes it can't be told what is inside, and the line stays
// whole.
std::string withoutQuoted(std::string line) {
    if (std::ranges::count(line, '"') % 2 != 0) return line;
    bool quoted = false;
    std::erase_if(line, [&](char sign) { return quoted ^= sign == '"'; });
    return line;
}

// Those that hold something.
std::vector<std::string> firstLines(const std::string& path) {
    constexpr std::size_t Most = 50;
    std::istringstream text(beginningOf(path));
    std::vector<std::string> lines;
    // The file is read as binary, so an empty line of a Windows text still holds its '\r' and is
    // skipped by this test.
    for (std::string line; lines.size() < Most && std::getline(text, line);)
        if (line.find_first_not_of('\r') != line.npos) lines.push_back(withoutQuoted(line));
    return lines;
}

char separatorOf(const std::string& path, char preferred) {
    const std::vector<std::string> lines = firstLines(path);
    // One preferred sign in the first line is enough, even if another sign is there more often.
    if (lines.empty() || lines[0].find(preferred) != std::string::npos) return preferred;
    // Among equal counts the first in this list wins. If none of them is in the line, that is the
    // comma with a count of 0, which is why the next line looks for it again.
    const auto most =
        std::ranges::max({',', ';', '\t', '|'}, {}, [&](char sign) { return std::ranges::count(lines[0], sign); });
    if (lines[0].find(most) != std::string::npos) return most;
    // A title above the table has none. The table begins where two lines have equally many.
    constexpr int Fewest = 2;
    // The first line has no signs here, so the first pair compared is the second and third. With
    // "Report", "a;b;c", "1;2;3" both hold two semicolons, and ';' is returned. A single sign in
    // each line is not enough, as a comma in two sentences would do.
    for (std::size_t i = 2; i < lines.size(); ++i)
        for (const char sign : {preferred, ',', ';', '\t', '|'})
            if (const auto count = std::ranges::count(lines[i], sign);
                count >= Fewest && count == std::ranges::count(lines[i - 1], sign))
                return sign;
    return preferred;
}

// Three digits behind each thousands sign: "10.0.0.123" is an address.
bool isGrouped(std::string_view text, char thousands) {
    constexpr std::size_t Group = 3;
    for (std::size_t at = text.find(thousands); at != text.npos; at = text.find(thousands, at + 1)) {
        const std::string_view behind = text.substr(at + 1);
        // Behind the last sign no other character is found, and min() turns npos into the number
        // of digits left. "1,234,567" has 3 behind both signs; a text without the sign passes.
        if (std::min(behind.find_first_not_of("0123456789"), behind.size()) != Group) return false;
    }
    return true;
}

// "12.2023" is a month of a year, and says nothing of decimals.
bool isMonth(std::string_view text) {
    constexpr std::size_t YearDigits = 4;
    const std::size_t sign = text.find_first_of(".,");
    if (sign == text.npos || sign > 2 || text.size() != sign + 1 + YearDigits) return false;
    unsigned month = 0, year = 0;
    const char* const end = text.data() + text.size();
    // Both parts must be digits to their very end. A text that begins with the sign leaves month
    // at 0 and fails, as "13.2023" does by its range.
    return std::from_chars(text.data(), text.data() + sign, month).ptr == text.data() + sign &&
           std::from_chars(text.data() + sign + 1, end, year).ptr == end && month >= 1 && month <= 12 && year >= 1900 &&
           year < 2100;
}

bool isNumber(std::string_view text, const TextSigns& signs) {
    calc::Status status{};
    calc::ParseSourceNumber(text, 0, status, {signs.thousands, signs.decimal});
    // That the parser takes a text is not enough: wrong groups and months are no numbers here, so
    // they speak for no sign.
    return status == calc::Status::Ok && isGrouped(text, signs.thousands) && !isMonth(text);
}

// The preferred ones, unless texts plainly have others.
TextSigns signsIn(const engine::SourceSpec& spec, const TextSigns& preferred) {
    constexpr std::size_t Rows = 100;
    std::vector<std::string> texts;
    for (Row& row : firstRows(spec, Rows)) std::ranges::move(row, std::back_inserter(texts));

    // Each sign before the decimals with all that can part thousands beside it.
    const auto with = [&preferred](char decimal, char thousands) {
        // Copies of the preferred signs, so the separator goes through unchanged. The usual
        // thousands sign comes first, which decides ties at the end.
        std::vector<TextSigns> all(3, preferred);
        for (TextSigns& signs : all) signs.decimal = decimal;
        all[0].thousands = thousands;
        all[1].thousands = ' ';
        all[2].thousands = '\'';
        return all;
    };
    // With '.' for thousands and ',' for decimals preferred, the usual ones all have ',' before
    // the decimals, and the turned ones '.', with ',' as their first thousands sign.
    const std::vector<TextSigns> usual = with(preferred.decimal, preferred.thousands),
                                 turned = with(preferred.decimal == ',' ? '.' : ',', preferred.decimal);
    const auto readBy = [](const std::string& text, const std::vector<TextSigns>& all) {
        return std::ranges::any_of(all, [&text](const TextSigns& signs) { return isNumber(text, signs); });
    };
    // Only a text that one side reads and the other can't is a proof. "1.000" is a thousand to one
    // and 1 to the other, and proves nothing; "47.90" can't be grouped by points and speaks for
    // the decimal point.
    const auto readOnlyBy = [&](const std::vector<TextSigns>& one, const std::vector<TextSigns>& other) {
        return std::ranges::any_of(texts,
                                   [&](const std::string& text) { return readBy(text, one) && !readBy(text, other); });
    };
    // Turning needs a proof for it and none against: "1,5" and "2.5" in one file leave the usual
    // signs.
    const auto& found = readOnlyBy(turned, usual) && !readOnlyBy(usual, turned) ? turned : usual;
    // The signs that read the most texts win, the first of them when equal. With "1 234,50" and
    // "99,90" the space reads both and the point only one.
    return std::ranges::max(found, {}, [&texts](const TextSigns& signs) {
        return std::ranges::count_if(texts, [&signs](const std::string& text) { return isNumber(text, signs); });
    });
}

}  // namespace

std::vector<std::string> sheetsOf(const std::string& path, SourceType type) {
    return engine::sheetNames(engine::SetFullSourcePathName(path), type);
}

SourceType sourceTypeOf(const std::string& path) {
    constexpr std::pair<std::string_view, SourceType> Types[] = {
        {".rqd", SourceType::DataSource},     {".dbf", SourceType::DBase},         {".mdb", SourceType::Access},
        {".db", SourceType::Paradox},         {".xls", SourceType::ExcelDatabase}, {".wk1", SourceType::LotusDatabase},
        {".wk3", SourceType::LotusDatabase},  {".wk4", SourceType::LotusDatabase}, {".psd", SourceType::PortableFile},
        {".xlsx", SourceType::ExcelDatabase},
    };
    const std::string extension = platform::splitPath(path).extension;
    // The whole extension is compared, in capitals or not, so ".db" does not catch a ".dbf".
    for (const auto& [known, type] : Types)
        if (platform::equalIgnoringCase(extension, known)) return type;
    return SourceType::DelimitedWithNames;
}

bool isPlainText(const std::string& path) {
    // One zero byte in the beginning is enough; UTF-16 has one in every Latin letter.
    return beginningOf(path).find('\0') == std::string::npos;
}

bool isWideText(const std::string& path) {
    return engine::isUtf16(beginningOf(path));
}

std::string titlesBelow(const std::string& path, char separator) {
    constexpr std::size_t MostTitles = 50;
    if (!isPlainText(path)) return {};
    const std::vector<Row> rows =
        firstRows({.kind = SourceType::Delimited, .path = path, .separator = separator}, MostTitles);
    const auto filled = [](const Row& row) {
        return std::ranges::count_if(row, [](const std::string& text) { return !text.empty(); });
    };
    if (rows.empty()) return {};
    const auto most = filled(std::ranges::max(rows, {}, filled));
    // The first row with more than half as many filled fields as the fullest one is taken for the
    // titles. Below a lone "Report", with at most 3 filled, 2 * 1 is not more than 3, but a row of
    // three gives 6.
    const auto titles = std::ranges::find_if(rows, [&](const Row& row) { return 2 * filled(row) > most; });
    // If all fields are empty no row is found, and front() must not be called.
    return titles == rows.begin() || titles == rows.end() ? std::string() : titles->front();
}

TextSigns signsFor(const std::string& path, TextSigns preferred) {
    // The new separator has to be in place before signsIn, which passes it to the reader and also
    // returns it.
    preferred.separator = separatorOf(path, preferred.separator);
    return signsIn({.kind = SourceType::Delimited, .path = path, .separator = preferred.separator}, preferred);
}

TextSigns signsFor(const SourceSettings& table, TextSigns preferred) {
    // The cells are parted already, so the preferred separator comes back as it was given.
    return signsIn({.kind = table.type,
                    .path = engine::SetFullSourcePathName(table.path),
                    .columnsRange = table.columnsRange,
                    .dataRange = table.dataRange},
                   preferred);
}

}  // namespace modelaccess
