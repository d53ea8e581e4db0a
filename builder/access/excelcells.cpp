// The cells of an Excel workbook.
//
//   SHEET      place of its records u32, 2 bytes, the name's length u8, the name
//   TEXTS      2 counts u32, then the texts that cells share: length u16, flags u8 (1 two bytes for each character,
//              4 and 8 more follows it), the characters. They go on in CONTINUE records; one that is cut has its flags
//              again there
//   cells      row u16, column u16, style u16, then what they hold. A FORMULA has its result in 8 bytes: a number, or
//              the last two are FF FF, and the first one says 0 a text, in the next STRING record; 1 truth, in the
//              third byte; 2 an error; 3 nothing
//   RK         a number in 4 bytes: bit 0 a hundredth of it, bit 1 a whole number in the other 30, else the first 30
//              bits of a double
#include <map>

#include "builder/access/excelformats.h"
#include "builder/access/excelrecords.h"
#include "platform/text/text.h"

namespace tables {
namespace {

std::string utf8Of(std::string_view wide) {
    static const auto page = platform::CodePage::open("utf-16le");
    return page ? page->toUtf8(wide) : std::string();
}
std::string utf8OfAnsi(std::string_view bytes) {
    static const auto page = platform::CodePage::open(1252);
    return page ? page->toUtf8(bytes) : std::string(bytes);
}

double packedNumber(std::uint32_t packed) {
    double number = static_cast<double>(static_cast<std::int32_t>(packed) >> 2);
    if (!(packed & 2)) {
        const std::uint64_t bits = std::uint64_t{packed & ~3u} << 32;
        std::memcpy(&number, &bits, sizeof number);
    }
    return packed & 1 ? number / 100 : number;
}

// ---- Shared texts

class SharedTexts {
  public:
    // The record and those that continue it.
    explicit SharedTexts(std::vector<std::string_view> parts) : parts_(std::move(parts)) {}

    std::vector<std::string> read() {
        std::vector<std::string> texts;
        skip(8);
        while (!atEnd()) texts.push_back(text());
        return texts;
    }

  private:
    bool atEnd() {
        while (part_ < parts_.size() && parts_[part_].empty()) ++part_;
        return part_ == parts_.size();
    }
    std::uint32_t number(unsigned bytes) {
        std::uint32_t value = 0;
        for (unsigned i = 0; i < bytes && !atEnd(); ++i)
            value |= std::uint32_t{static_cast<std::uint8_t>(take(1)[0])} << (8 * i);
        return value;
    }
    std::string_view take(std::size_t bytes) {  // of this part
        const std::string_view taken = parts_[part_].substr(0, bytes);
        parts_[part_].remove_prefix(taken.size());
        return taken;
    }
    void skip(std::size_t bytes) {
        while (bytes > 0 && !atEnd()) bytes -= take(bytes).size();
    }

    std::string text() {
        enum Flag { Wide = 1, WithSound = 4, WithFonts = 8 };
        std::size_t length = number(2);
        std::uint32_t flags = number(1);
        const std::size_t fonts = flags & WithFonts ? number(2) : 0, sound = flags & WithSound ? number(4) : 0;
        std::string text;
        while (!atEnd()) {
            const std::size_t size = flags & Wide ? 2 : 1;
            const std::string_view bytes = take(length * size);
            text += flags & Wide ? utf8Of(bytes) : utf8OfAnsi(bytes);
            length -= std::min(length, (bytes.size() + size - 1) / size);
            if (length == 0 || atEnd()) break;
            flags = number(1);
        }
        skip(fonts * 4 + sound);
        return text;
    }

    std::vector<std::string_view> parts_;
    std::size_t part_ = 0;
};

// ---- The workbook

class WorkbookReader {
  public:
    explicit WorkbookReader(std::string_view stream) : stream_(stream) {}

    Result<std::vector<Sheet>> read() {
        std::vector<Sheet> sheets;
        std::vector<std::uint32_t> places;
        std::vector<std::string_view> texts;
        std::uint16_t before = 0;
        std::string_view rest = stream_;
        for (Record record; nextRecord(rest, record) && record.type != EndRecord; before = record.type) {
            if (record.type == ContinueRecord && before == TextsRecord) {
                texts.push_back(record.bytes);
                record.type = TextsRecord;
            }
            switch (record.type) {
                case BeginRecord:
                    isExcel97_ = record.at<std::uint16_t>(0) == Excel97;
                    break;
                case CipherRecord:
                    return platform::fail(std::string("The workbook is protected by a password."));
                case DateModeRecord:
                    isFrom1904_ = record.at<std::uint16_t>(0) == 1;
                    break;
                case CellStyleRecord:
                    styles_.push_back(record.at<std::uint16_t>(2));
                    break;
                case FormatRecord:
                    formats_[record.at<std::uint16_t>(0)] = shownBy(formatOf(record));
                    break;
                case SheetRecord:
                    places.push_back(record.at<std::uint32_t>(0));
                    sheets.emplace_back(
                        excelText(part(record.bytes, 7, record.bytes.size()), record.at<std::uint8_t>(6), isExcel97_));
                    break;
                case TextsRecord:
                    if (before != TextsRecord) texts = {record.bytes};
                    break;
                default:
                    break;
            }
        }
        texts_ = SharedTexts(std::move(texts)).read();
        for (std::size_t i = 0; i < sheets.size(); ++i)
            if (!readSheet(part(stream_, places[i], stream_.size()), sheets[i]))
                return platform::fail("Sheet \"" + sheets[i].name() + "\" can't be read.");
        return sheets;
    }

  private:
    std::string formatOf(const Record& record) const {
        const std::size_t length = isExcel97_ ? record.at<std::uint16_t>(2) : record.at<std::uint8_t>(2);
        return excelText(part(record.bytes, isExcel97_ ? 4 : 3, record.bytes.size()), length, isExcel97_);
    }

    // Charts within a sheet are parts of their own. False when the sheet has no end.
    bool readSheet(std::string_view rest, Sheet& sheet) const {
        int depth = 0;
        std::pair<std::uint16_t, std::uint16_t> formula;
        for (Record record; nextRecord(rest, record);) {
            if (record.type == BeginRecord) ++depth;
            if (record.type == EndRecord && --depth <= 0) return depth == 0;
            if (depth != 1) continue;
            if (record.type == FormulaRecord) formula = {record.at<std::uint16_t>(0), record.at<std::uint16_t>(2)};
            if (record.type == StringRecord)
                sheet.set(formula.first, formula.second, textIn(record, 0));
            else if (record.type == PackedNumbersRecord)
                readNumbers(record, sheet);
            else
                sheet.set(record.at<std::uint16_t>(0), record.at<std::uint16_t>(2), cellOf(record));
        }
        return false;
    }
    // A row's neighbours: row and first column u16, then style u16 and number for each, and the last column.
    void readNumbers(const Record& record, Sheet& sheet) const {
        std::uint32_t column = record.at<std::uint16_t>(2);
        for (std::size_t at = 4; at + 6 < record.bytes.size(); at += 6)
            sheet.set(record.at<std::uint16_t>(0), column++,
                      shown(packedNumber(record.at<std::uint32_t>(at + 2)), record.at<std::uint16_t>(at)));
    }

    Value cellOf(const Record& record) const {
        constexpr std::size_t Content = 6;
        const auto style = record.at<std::uint16_t>(4);
        switch (record.type) {
            case NumberRecord:
                return shown(record.at<double>(Content), style);
            case PackedNumberRecord:
                return shown(packedNumber(record.at<std::uint32_t>(Content)), style);
            case SharedTextRecord: {
                const auto index = record.at<std::uint32_t>(Content);
                return index < texts_.size() && !texts_[index].empty() ? Value(texts_[index]) : Value();
            }
            case TextRecord:
            case RichTextRecord:
                return textIn(record, Content);
            case TruthRecord:
                return record.at<std::uint8_t>(Content + 1) ? Value() : truth(record.at<std::uint8_t>(Content));
            case FormulaRecord: {
                constexpr std::uint8_t Truth = 1;
                if (record.at<std::uint16_t>(Content + 6) != 0xFFFF) return shown(record.at<double>(Content), style);
                return record.at<std::uint8_t>(Content) == Truth ? truth(record.at<std::uint8_t>(Content + 2))
                                                                 : Value();
            }
            default:
                return {};
        }
    }
    static Value truth(std::uint8_t value) { return std::int64_t{value ? -1 : 0}; }
    Value textIn(const Record& record, std::size_t place) const {
        std::string text =
            excelText(part(record.bytes, place + 2, record.bytes.size()), record.at<std::uint16_t>(place), isExcel97_);
        return text.empty() ? Value() : Value(std::move(text));
    }
    Value shown(double number, std::size_t style) const {
        const std::uint16_t format = style < styles_.size() ? styles_[style] : 0;
        const auto own = formats_.find(format);
        return shownAs(own == formats_.end() ? shownByBuiltIn(format) : own->second, number, isFrom1904_);
    }

    std::string_view stream_;
    bool isExcel97_ = true, isFrom1904_ = false;
    std::vector<std::uint16_t> styles_;       // formats of the cell styles
    std::map<std::uint16_t, Shows> formats_;  // the workbook's own
    std::vector<std::string> texts_;
};

}  // namespace

std::string excelText(std::string_view bytes, std::size_t length, bool isExcel97) {
    if (!isExcel97) return utf8OfAnsi(part(bytes, 0, length));
    const bool isWide = valueAt<std::uint8_t>(bytes, 0) & 1;
    return isWide ? utf8Of(part(bytes, 1, length * 2)) : utf8OfAnsi(part(bytes, 1, length));
}

Result<std::vector<Sheet>> sheetsOf(std::string_view stream) {
    return WorkbookReader(stream).read();
}

}  // namespace tables
