// Results of formulas, as Excel computed them last.
//
//   FORMULA   row u16, column u16, style u16, result 8 bytes, then the formula. The result is a number, or its last two
//             bytes are FF FF: then the first one says 0 a text, in the next STRING record; 1 truth, in the third byte;
//             2 an error; 3 nothing
#include <cmath>
#include <set>

#include "builder/access/excelrecords.h"
#include "platform/text/text.h"

namespace tables {
namespace {

// Both count days: 25569 is 1 January 1970 in the count from 1900, and 1462 is added to days
// counted from 1904.
constexpr std::int64_t DayOf1970 = 25569, DaysFrom1900To1904 = 1462;

std::string utf8Of(std::string_view wide) {
    static const auto page = platform::CodePage::open("utf-16le");
    return page ? page->toUtf8(wide) : std::string();
}
std::string utf8OfAnsi(std::string_view bytes) {
    static const auto page = platform::CodePage::open(1252);
    return page ? page->toUtf8(bytes) : std::string(bytes);
}

// Whether a format shows a day. What stands in quotes or brackets doesn't count.
bool showsDay(std::string_view format) {
    // The sign that closes the skipped part, or 0 outside of one. So the "d" in "[Red]0.00"
    // doesn't make it a date.
    char end = 0;
    for (const char byte : format) {
        if (end) {
            if (byte == end) end = 0;
        } else if (byte == '"' || byte == '[') {
            end = byte == '[' ? ']' : '"';
        } else if (byte == 'd' || byte == 'D' || byte == 'y' || byte == 'Y') {
            return true;
        }
    }
    return false;
}
bool isBuiltInDate(std::uint16_t format) {
    return (format >= 14 && format <= 17) || format == 22;
}

class FormulaReader {
  public:
    FormulaReader(std::string_view stream, std::vector<Sheet>& sheets) : stream_(stream), sheets_(sheets) {}

    void read() {
        std::vector<std::uint32_t> places;
        std::string_view rest = stream_;
        // This pass reads only the records up to the first end, those of the whole workbook. The
        // sheets come after it, since their cells need all styles and date formats.
        for (Record record; nextRecord(rest, record) && record.type != EndRecord;) {
            if (record.type == BeginRecord) isExcel97_ = record.at<std::uint16_t>(0) == Excel97;
            if (record.type == DateModeRecord && record.at<std::uint16_t>(0) == 1) firstDay_ = DaysFrom1900To1904;
            if (record.type == SheetRecord) places.push_back(record.at<std::uint32_t>(0));
            // A cell names its style by position, so each style record has to add an entry, in
            // order.
            if (record.type == CellStyleRecord) styles_.push_back(record.at<std::uint16_t>(2));
            if (record.type == FormatRecord && showsDay(formatOf(record))) dates_.insert(record.at<std::uint16_t>(0));
        }
        // Sheets and places are matched by index, so the caller's sheets must be in the order of
        // the sheet records. The smaller count keeps both within range.
        for (std::size_t i = 0; i < std::min(places.size(), sheets_.size()); ++i)
            readSheet(part(stream_, places[i], stream_.size()), sheets_[i]);
    }

  private:
    std::string formatOf(const Record& record) const {
        const std::size_t length = isExcel97_ ? record.at<std::uint16_t>(2) : record.at<std::uint8_t>(2);
        return excelText(part(record.bytes, isExcel97_ ? 4 : 3, record.bytes.size()), length, isExcel97_);
    }

    // Charts within a sheet are parts of their own.
    void readSheet(std::string_view rest, Sheet& sheet) const {
        // 1 within the sheet itself, 2 or more within a chart. The chart's end brings it back to
        // 1, and the sheet's own end stops the reading.
        int depth = 0;
        std::pair<std::uint16_t, std::uint16_t> last;
        for (Record record; nextRecord(rest, record);) {
            if (record.type == BeginRecord) ++depth;
            if (record.type == EndRecord && --depth <= 0) return;
            if (depth != 1) continue;
            if (record.type == FormulaRecord) {
                last = {record.at<std::uint16_t>(0), record.at<std::uint16_t>(2)};
                // A text result is set as empty here; the STRING record that follows fills in the
                // same cell through last.
                sheet.set(last.first, last.second, resultOf(record));
            } else if (record.type == StringRecord) {
                const std::string text =
                    excelText(part(record.bytes, 2, record.bytes.size()), record.at<std::uint16_t>(0), isExcel97_);
                if (!text.empty()) sheet.set(last.first, last.second, text);
            }
        }
    }
    Value resultOf(const Record& record) const {
        constexpr std::uint8_t Truth = 1;
        // Bytes 6 to 13 hold the result. As the upper end of a double, FF FF could only be a NaN,
        // so no ordinary number is mistaken for a mark.
        if (record.at<std::uint16_t>(12) == 0xFFFF) {
            if (record.at<std::uint8_t>(6) != Truth) return {};
            return std::int64_t{record.at<std::uint8_t>(8) ? -1 : 0};
        }
        const auto number = record.at<double>(6);
        const std::size_t style = record.at<std::uint16_t>(4);
        // A style that isn't listed falls back to format 0, which is no built-in date.
        const std::uint16_t format = style < styles_.size() ? styles_[style] : 0;
        // NaN and numbers from 1e7 up stay numbers, which keeps the cast below within range.
        if (!(isBuiltInDate(format) || dates_.contains(format)) || !(std::fabs(number) < 1e7)) return number;
        // The time of day is dropped: 25570.5 from 1900 becomes 25570, then day 1 after 1 January
        // 1970.
        return dateOfDay(static_cast<std::int64_t>(std::floor(number)) + firstDay_ - DayOf1970);
    }

    std::string_view stream_;
    // The caller's own sheets, changed in place, so they must outlive the reader.
    std::vector<Sheet>& sheets_;
    std::vector<std::uint16_t> styles_;  // formats of the cell styles
    std::set<std::uint16_t> dates_;      // formats that show a day
    std::int64_t firstDay_ = 0;
    bool isExcel97_ = true;
};

}  // namespace

// The length counts characters, not bytes. From 97 on a flags byte comes first, and its lowest bit
// means two bytes for each character: a length of 3 then takes 6 bytes from the second one on.
std::string excelText(std::string_view bytes, std::size_t length, bool isExcel97) {
    if (!isExcel97) return utf8OfAnsi(part(bytes, 0, length));
    const bool isWide = valueAt<std::uint8_t>(bytes, 0) & 1;
    return isWide ? utf8Of(part(bytes, 1, length * 2)) : utf8OfAnsi(part(bytes, 1, length));
}

void addFormulaResults(std::string_view stream, std::vector<Sheet>& sheets) {
    FormulaReader(stream, sheets).read();
}

}  // namespace tables
