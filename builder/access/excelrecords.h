// The records that an Excel workbook consists of.
//
//   record   type u16, length u16, then that many bytes
//
// The records of the workbook come first, then those of each sheet; each part ends with one of type 0A.
#pragma once

#include <string_view>

#include "builder/access/bytes.h"
#include "builder/access/workbook.h"

namespace tables {

enum RecordType : std::uint16_t {
    FormulaRecord = 0x06,
    EndRecord = 0x0A,
    ExternSheetRecord = 0x17,
    NameRecord = 0x18,
    DateModeRecord = 0x22,
    CipherRecord = 0x2F,
    ContinueRecord = 0x3C,
    SheetRecord = 0x85,
    PackedNumbersRecord = 0xBD,
    RichTextRecord = 0xD6,
    CellStyleRecord = 0xE0,
    TextsRecord = 0xFC,
    SharedTextRecord = 0xFD,
    SupBookRecord = 0x1AE,
    NumberRecord = 0x203,
    TextRecord = 0x204,
    TruthRecord = 0x205,
    StringRecord = 0x207,
    PackedNumberRecord = 0x27E,
    FormatRecord = 0x41E,
    BeginRecord = 0x809,
};
inline constexpr std::uint16_t Excel97 = 0x600;

struct Record {
    std::uint16_t type = 0;
    std::string_view bytes;
    template <class T>
    T at(std::size_t place) const {
        return valueAt<T>(bytes, place);
    }
};
inline bool nextRecord(std::string_view& stream, Record& record) {
    if (stream.size() < 4) return false;
    const std::size_t length = valueAt<std::uint16_t>(stream, 2);
    record = {valueAt<std::uint16_t>(stream, 0), part(stream, 4, length)};
    stream.remove_prefix(std::min(stream.size(), 4 + length));
    return true;
}
// A text of `length` characters: from Excel 97 on behind a byte that says whether each has two bytes.
std::string excelText(std::string_view bytes, std::size_t length, bool isExcel97);

// With all their cells.
Result<std::vector<Sheet>> sheetsOf(std::string_view stream);
std::vector<Range> namedRanges(std::string_view stream);

}  // namespace tables
