// Spreadsheets of Lotus 1-2-3: .wk1 and .wk3.
//
//   record   type u16, length u16, then that many bytes
//
// Cells begin with their place: in .wk1 format u8, column u16, row u16; in .wk3 row u16, sheet u8, column u8. There the
// formats come in records of their own, one for each row.
#include <cmath>
#include <map>

#include "builder/access/bytes.h"
#include "builder/access/formats.h"
#include "builder/access/workbook.h"
#include "platform/text/text.h"

namespace tables {
namespace {

// Values that aren't given count on from the one before: Number is 0x0E, Label 0x0F, Formula 0x10.
enum class Wk1 : std::uint16_t { Name = 0x0B, Integer = 0x0D, Number, Label, Formula, String = 0x33 };
enum class Wk3 : std::uint16_t {
    RangeName = 0x09,
    Format = 0x13,
    Label = 0x16,
    Number,
    SmallNumber,
    Formula,
    FormulaString,
    SheetName = 0x23,
    PackedNumber = 0x25,
    Number8 = 0x27,
    Formula8 = 0x28,
};
constexpr std::uint16_t Begin = 0, End = 1;
// The first word of the opening record decides between the two layouts; from this value on it is
// .wk3.
constexpr std::uint16_t FirstWk3 = 0x1000;

// Special formats (type 7 in bits 4 to 6) that show a number as a date.
bool isDateFormat(std::uint8_t format) {
    constexpr std::uint8_t Special = 7;
    const unsigned kind = format & 15;
    // Bit 7 is ignored, so 0x72 and 0xF2 are both dates: type 7, kind 2. 0x75 is not, as kind 5
    // isn't listed.
    return (format >> 4 & 7) == Special && ((kind >= 2 && kind <= 4) || kind == 9 || kind == 10);
}

Value dated(const Value& value, std::uint8_t format) {
    const double* number = std::get_if<double>(&value);
    // Written as a negated "less than" so that NaN fails as well. The limit also keeps the cast to
    // an integer below within range.
    if (!number || !isDateFormat(format) || !(std::fabs(*number) < 1e7)) return value;
    // The fraction is the time of day and is dropped: 45000.75 becomes day 45000.
    return dateOfCell(static_cast<std::int64_t>(std::floor(*number)));
}

// What is no number is an error or a text that follows.
Value finite(double number) {
    if (!std::isfinite(number)) return {};
    return number;
}

// An even value is an integer times two: 14 gives 7. In an odd one, bits 1 to 3 choose the factor
// and the upper 12 bits are a signed number: 0x0197 has factor 3, which is 1/200, and 0x19 = 25,
// so it gives 0.125.
double smallNumber(std::int16_t packed) {
    constexpr double Factors[] = {5000, 500, 1 / 20.0, 1 / 200.0, 1 / 2000.0, 1 / 20000.0, 1 / 16.0, 1 / 64.0};
    return packed & 1 ? (packed >> 4) * Factors[packed >> 1 & 7] : packed >> 1;
}

// 80 bits: mantissa u64, sign and exponent u16. What is no number is an error or a text that follows.
Value longNumber(std::string_view bytes) {
    constexpr int Bias = 16383, MantissaBits = 63;
    const auto mantissa = valueAt<std::uint64_t>(bytes, 0);
    const auto head = valueAt<std::uint16_t>(bytes, 8);
    if (head == 0xFFFF || bytes.size() < 10) return {};
    // The mantissa's highest bit stands for 1, hence the extra 63 in the exponent. Mantissa 2^63
    // with head 0x4000 gives 2^63 * 2^(16384 - 16383 - 63) = 2.
    const double number = std::ldexp(static_cast<double>(mantissa), (head & 0x7FFF) - Bias - MantissaBits);
    return head & 0x8000 ? -number : number;
}

// Call read() once and take() after it succeeded. Cells go into the workbook as their records
// come; only the dates of .wk3 wait until the end.
class LotusReader {
  public:
    explicit LotusReader(std::string_view content) : rest_(content) {
        // Without this code page, decoded() hands on the bytes as they are.
        if (auto page = platform::CodePage::open(850)) page_.emplace(std::move(*page));
        workbook_.sheetMark = ':';
    }

    bool read() {
        std::uint16_t type;
        std::string_view record;
        if (!next(type, record) || type != Begin || record.size() < 2) return false;
        isWk3_ = valueAt<std::uint16_t>(record, 0) >= FirstWk3;
        // A .wk1 file has a single sheet, which exists even when no cell follows.
        if (!isWk3_) sheet(0);
        // Only an End record makes the file whole. One that breaks off earlier is refused, though
        // its cells so far have been read.
        bool isWhole = false;
        while (!isWhole && next(type, record))
            if (type == End)
                isWhole = true;
            else if (isWk3_)
                readWk3(static_cast<Wk3>(type), record);
            else
                readWk1(static_cast<Wk1>(type), record);
        // Has to follow the loop, so that it doesn't matter whether a row's formats come before or
        // after its cells. For .wk1 it changes nothing, as formats_ stays empty.
        showDates();
        return isWhole;
    }
    Workbook take() { return std::move(workbook_); }

  private:
    bool next(std::uint16_t& type, std::string_view& record) {
        if (rest_.size() < 4) return false;
        type = valueAt<std::uint16_t>(rest_, 0);
        const std::size_t length = valueAt<std::uint16_t>(rest_, 2);
        // A record that is cut off counts as none, which ends the loop in read() without an End.
        if (rest_.size() - 4 < length) return false;
        record = rest_.substr(4, length);
        rest_.remove_prefix(4 + length);
        return true;
    }

    // Texts begin with how they are aligned.
    Value text(std::string_view bytes) const {
        bytes = bytes.substr(0, bytes.find('\0'));
        // Just one mark is removed: '^Total' becomes 'Total', while a second mark belongs to the
        // text. A text that is only a mark gives an empty value.
        if (!bytes.empty() && std::string_view("'\"^|\\").find(bytes[0]) != bytes.npos) bytes.remove_prefix(1);
        return bytes.empty() ? Value() : Value(decoded(bytes));
    }
    // Bytes below 32 announce a character of another set; that of the code page itself needs no more.
    std::string decoded(std::string_view bytes) const {
        std::string plain;
        for (const char byte : bytes)
            if (static_cast<unsigned char>(byte) >= ' ') plain += byte;
        return page_ ? page_->toUtf8(plain) : plain;
    }

    // Adds the sheets up to `index`, so gaps get empty ones. The reference holds only until a
    // later call adds a sheet.
    Sheet& sheet(std::size_t index) {
        while (workbook_.sheets.size() <= index)
            workbook_.sheets.emplace_back(sheetName(static_cast<unsigned>(workbook_.sheets.size())));
        return workbook_.sheets[index];
    }
    static std::string sheetName(unsigned index) {
        std::string name(1, static_cast<char>('A' + index % 26));
        // After Z come two letters: 26 gives AA, and 255 gives 255 / 26 - 1 = 8 and 255 % 26 = 21,
        // which is IV.
        return index < 26 ? name : static_cast<char>('A' + index / 26 - 1) + name;
    }

    void readWk1(Wk1 type, std::string_view record) {
        const auto format = valueAt<std::uint8_t>(record, 0);
        const auto column = valueAt<std::uint16_t>(record, 1), row = valueAt<std::uint16_t>(record, 3);
        const std::string_view content = part(record, 5, record.size());
        const auto set = [&](const Value& value) { sheet(0).set(row, column, dated(value, format)); };
        switch (type) {
            case Wk1::Name: {
                // Four words follow the 16 bytes of the name, column before row in both corners,
                // so each pair is swapped below.
                const auto word = [record](std::size_t i) { return valueAt<std::uint16_t>(record, 16 + i * 2); };
                addRange({decoded(textAt(record, 0, 16)), 0, word(1), word(0), word(3), word(2)});
                break;
            }
            case Wk1::Integer:
                // Has to be a double, since dated() leaves other types alone and an integer cell
                // can show a date too.
                return set(static_cast<double>(valueAt<std::int16_t>(content, 0)));
            case Wk1::Number:
            case Wk1::Formula:
                // A formula that gives a text has no finite number here. Its cell stays empty
                // until the String record sets it.
                return set(finite(valueAt<double>(content, 0)));
            case Wk1::Label:
            case Wk1::String:  // what the formula before it gives
                return set(text(content));
        }
    }

    void readWk3(Wk3 type, std::string_view record) {
        const auto row = valueAt<std::uint16_t>(record, 0);
        const auto index = valueAt<std::uint8_t>(record, 2), column = valueAt<std::uint8_t>(record, 3);
        const std::string_view content = part(record, 4, record.size());
        // Dates aren't applied here as in readWk1(), because the cell's record has no format.
        const auto set = [&](const Value& value) { sheet(index).set(row, column, value); };
        switch (type) {
            case Wk3::RangeName: {
                const auto place = [record](std::size_t at) { return valueAt<std::uint16_t>(record, at); };
                const auto byte = [record](std::size_t at) { return valueAt<std::uint8_t>(record, at); };
                // Here a corner is row u16, sheet u8, column u8: the first at 16, the second at
                // 20. The sheet is taken from the first.
                addRange({decoded(textAt(record, 0, 16)), byte(18), place(16), byte(19), place(20), byte(23)});
                break;
            }
            case Wk3::Format:
                return readFormats(record);
            case Wk3::Label:
            case Wk3::FormulaString:
                return set(text(content));
            case Wk3::Number:
            case Wk3::Formula:
                return set(longNumber(content));
            case Wk3::SmallNumber:
                return set(smallNumber(valueAt<std::int16_t>(content, 0)));
            case Wk3::Number8:
            case Wk3::Formula8:
                return set(finite(valueAt<double>(content, 0)));
            case Wk3::PackedNumber:
            case Wk3::SheetName:
                break;
        }
    }

    // A row's formats from its first column on, each u32 with the format in its first byte; the highest bit says that
    // a byte follows with how often it comes again. A row can have those of another one.
    void readFormats(std::string_view record) {
        constexpr std::uint32_t Repeated = 0x80000000;
        const auto index = valueAt<std::uint8_t>(record, 0), kind = valueAt<std::uint8_t>(record, 1);
        std::vector<std::uint8_t>& formats = formats_[{index, valueAt<std::uint16_t>(record, 2)}];
        if (kind == 2) {
            // Copies what the other row has at this moment, so that row's record has to come
            // earlier; otherwise the list ends up empty. The reference `formats` survives the
            // second lookup, as a map doesn't move its entries when it adds one.
            formats = std::vector(formats_[{valueAt<std::uint16_t>(record, 4), valueAt<std::uint16_t>(record, 6)}]);
            return;
        }
        if (kind != 0) return;
        formats.clear();
        // Columns are u8, so nothing is needed once 256 formats are there.
        for (std::size_t at = 4; at + 4 <= record.size() && formats.size() < 256; at += 4) {
            const auto format = valueAt<std::uint32_t>(record, at);
            // The bytes F2 00 00 80 03 give format 0xF2 four times, once plus three repeats, and
            // take five bytes instead of four.
            const bool again = (format & Repeated) && at + 4 < record.size();
            formats.insert(formats.end(), again ? 1u + valueAt<std::uint8_t>(record, at + 4) : 1u,
                           static_cast<std::uint8_t>(format));
            if (again) ++at;
        }
    }
    void showDates() {
        for (std::size_t index = 0; index < workbook_.sheets.size(); ++index)
            workbook_.sheets[index].forEach([&](Sheet::Cell& cell) {
                const auto formats = formats_.find({index, cell.row});
                // Cells in rows without formats, or beyond the last one listed, keep their number.
                if (formats == formats_.end() || cell.column >= formats->second.size()) return;
                const std::uint8_t format = formats->second[cell.column];
                if (isDateFormat(format)) cell.value = dated(cell.value, format);
            });
    }

    void addRange(Range range) {
        if (!range.name.empty()) workbook_.ranges.push_back(std::move(range));
    }

    // Points into the content given to the constructor, which must outlive read().
    std::string_view rest_;
    Workbook workbook_;
    std::optional<platform::CodePage> page_;
    bool isWk3_ = false;
    std::map<std::pair<std::uint32_t, std::uint32_t>, std::vector<std::uint8_t>> formats_;  // by sheet and row
};

}  // namespace

FileResult openLotus(const std::string& path) {
    std::string content;
    if (!readFile(path, content)) return platform::fail(std::string());
    // `content` has to stay alive while the reader works, since the reader only holds a view of
    // it.
    LotusReader reader(content);
    if (!reader.read()) return platform::fail(std::string());
    return tablesOf(reader.take());
}

}  // namespace tables
