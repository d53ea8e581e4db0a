// Named ranges of an Excel workbook.
//
//   NAME   flags u16, key u8, the name's length u8, the formula's length u16, 8 bytes, then the name and the formula
#include <optional>

#include "builder/access/excelrecords.h"

namespace tables {
namespace {

// Either bit, 0 or 5, is enough to drop a name.
constexpr std::uint16_t HiddenOrBuiltIn = 0x21, OwnBook = 0x401;
// The fixed fields add up to 2 + 1 + 1 + 2 + 8 = 14 bytes; the name starts right behind them.
constexpr std::size_t NameHead = 14;

// Formulas that are nothing but a cell or a range.
enum Token : std::uint8_t { Cell = 0x3A, Area = 0x3B };
// A token comes in several classes that differ only in the bits above the low five. 0x5A & 0x1F is
// 0x1A, and with 0x20 it becomes 0x3A, so it counts as Cell like 0x3A itself.
constexpr std::uint8_t TokenBits = 0x1F, TokenBase = 0x20;

// Good for one stream: the state that read() gathers isn't cleared between calls.
class NameReader {
  public:
    std::vector<Range> read(std::string_view stream) {
        // Names wait here until the loop is over, because rangeOf() needs the complete ownBooks_
        // and references_, wherever their records stand among the names.
        std::vector<Record> names;
        for (Record record; nextRecord(stream, record) && record.type != EndRecord;) {
            if (record.type == BeginRecord) isExcel97_ = record.at<std::uint16_t>(0) == Excel97;
            // Other books get an entry too, a false one, since references point to books by their
            // position in this list.
            if (record.type == SupBookRecord)
                ownBooks_.push_back(record.bytes.size() == 4 && record.at<std::uint16_t>(2) == OwnBook);
            if (record.type == ExternSheetRecord && isExcel97_) references_ = record;
            if (record.type == NameRecord) names.push_back(record);
        }
        std::vector<Range> ranges;
        for (const Record& name : names)
            if (auto range = rangeOf(name)) ranges.push_back(std::move(*range));
        return ranges;
    }

  private:
    std::optional<Range> rangeOf(const Record& record) const {
        const std::size_t length = record.at<std::uint8_t>(3);
        if ((record.at<std::uint16_t>(0) & HiddenOrBuiltIn) || length == 0) return {};
        const bool isWide = isExcel97_ && record.at<std::uint8_t>(NameHead) & 1;
        // In Excel 97 the byte that tells the width counts as part of the name. A wide name of 5
        // characters takes 1 + 10 bytes, so its formula starts at 14 + 11 = 25.
        const std::size_t nameSize = (isExcel97_ ? 1 : 0) + (isWide ? length * 2 : length);
        Range range;
        range.name = excelText(part(record.bytes, NameHead, nameSize), length, isExcel97_);
        const std::string_view formula = part(record.bytes, NameHead + nameSize, record.at<std::uint16_t>(4));
        const bool isRange = isExcel97_ ? readRange97(formula, range) : readRange95(formula, range);
        return isRange ? std::optional(std::move(range)) : std::nullopt;
    }

    static std::uint8_t token(std::string_view formula) {
        return (valueAt<std::uint8_t>(formula, 0) & TokenBits) | TokenBase;
    }
    // Token, index of the sheet's reference u16, rows and columns u16.
    bool readRange97(std::string_view formula, Range& range) const {
        const auto word = [formula](std::size_t i) { return valueAt<std::uint16_t>(formula, 1 + i * 2); };
        // A u16 precedes the references, which take 6 bytes each: book, first sheet and one more
        // u16. Index 2 lies at 2 + 2 * 6 = 14.
        const std::size_t reference = 2 + std::size_t{word(0)} * 6;
        const std::size_t book = references_.at<std::uint16_t>(reference);
        if (reference + 6 > references_.bytes.size() || book >= ownBooks_.size() || !ownBooks_[book]) return false;
        range.sheet = references_.at<std::uint16_t>(reference + 2);
        // The exact size rules out formulas that go on after the reference: 1 + 3 * 2 = 7 bytes
        // for a cell, 1 + 5 * 2 = 11 for an area.
        const bool isCell = token(formula) == Cell && formula.size() == 7;
        range.firstRow = word(1);
        range.lastRow = isCell ? word(1) : word(2);
        // The high bits of the column's word are flags for relative references, not part of its
        // number.
        range.firstColumn = (isCell ? word(2) : word(3)) & 0xFF;
        range.lastColumn = (isCell ? word(2) : word(4)) & 0xFF;
        // The range is already filled in here, even when this is false; rangeOf() then discards
        // it.
        return isCell || (token(formula) == Area && formula.size() == 11);
    }
    // Token, reference i16 (negative: this book), 8 bytes, first and last sheet u16, rows u16, columns u8.
    static bool readRange95(std::string_view formula, Range& range) {
        // The two highest bits of a row are flags: 0xC004 stands for row 4.
        constexpr std::uint16_t RowBits = 0x3FFF;
        const bool isCell = token(formula) == Cell && formula.size() == 18;
        if (valueAt<std::int16_t>(formula, 1) >= 0) return false;
        range.sheet = valueAt<std::uint16_t>(formula, 11);
        range.firstRow = valueAt<std::uint16_t>(formula, 15) & RowBits;
        range.lastRow = isCell ? range.firstRow : valueAt<std::uint16_t>(formula, 17) & RowBits;
        range.firstColumn = valueAt<std::uint8_t>(formula, isCell ? 17 : 19);
        range.lastColumn = valueAt<std::uint8_t>(formula, isCell ? 17 : 20);
        return isCell || (token(formula) == Area && formula.size() == 21);
    }

    Record references_;
    std::vector<bool> ownBooks_;
    bool isExcel97_ = true;
};

}  // namespace

std::vector<Range> namedRanges(std::string_view stream) {
    return NameReader().read(stream);
}

}  // namespace tables
