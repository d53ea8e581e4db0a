// Tables of dBase III to IV, Clipper and FoxPro.
//
//   header    version u8, date of change 3 bytes, records u32, header's size u16, record's size u16, ..., code page
//             at 29
//   fields    from 32 on, 32 bytes each: name 11 bytes, type, place u32, width u8, decimals u8, flags at 18; 0D ends
//             them
//   records   ' ' or '*' (deleted), then the fields, side by side: texts and numbers as text
//
// Longer texts lie in a second file, in blocks that the record names by number.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <filesystem>
#include <fstream>
#include <optional>

#include "builder/access/bytes.h"
#include "builder/access/formats.h"
#include "platform/text/text.h"

namespace tables {
namespace {

constexpr std::size_t HeaderSize = 32, FieldSize = 32, CodePagePlace = 29, BufferSize = 1 << 18;
constexpr char FieldsEnd = '\r', Deleted = '*', FileEnd = '\x1A';
constexpr std::uint8_t DBase7 = 4, VersionBits = 7, SystemField = 1, NullableField = 2;
constexpr std::int64_t JulianDayOf1970 = 2440588;

// Ids that the table lacks, 0 among them, fall back to 1252 for Visual FoxPro and to 850 for the
// rest.
unsigned codePage(std::uint8_t id, bool isVisualFoxPro) {
    constexpr struct {
        std::uint8_t id;
        std::uint16_t page;
    } Pages[] = {{0x01, 437},  {0x02, 850},  {0x03, 1252}, {0x08, 865},  {0x09, 437}, {0x0A, 850}, {0x0B, 437},
                 {0x0D, 437},  {0x0E, 850},  {0x0F, 437},  {0x10, 850},  {0x11, 437}, {0x12, 850}, {0x13, 932},
                 {0x14, 850},  {0x15, 437},  {0x16, 850},  {0x17, 865},  {0x18, 437}, {0x19, 437}, {0x1A, 850},
                 {0x1B, 437},  {0x1C, 863},  {0x1D, 850},  {0x1F, 852},  {0x22, 852}, {0x23, 852}, {0x24, 860},
                 {0x25, 850},  {0x26, 866},  {0x37, 850},  {0x40, 852},  {0x4D, 936}, {0x4E, 949}, {0x4F, 950},
                 {0x50, 874},  {0x57, 1252}, {0x58, 1252}, {0x59, 1252}, {0x64, 852}, {0x65, 866}, {0x66, 865},
                 {0x67, 861},  {0x6A, 737},  {0x6B, 857},  {0x78, 950},  {0x79, 949}, {0x7A, 936}, {0x7B, 932},
                 {0x7C, 874},  {0x7D, 1255}, {0x7E, 1256}, {0x86, 737},  {0x87, 852}, {0x88, 857}, {0xC8, 1250},
                 {0xC9, 1251}, {0xCA, 1254}, {0xCB, 1253}, {0xCC, 1257}};
    for (const auto& row : Pages)
        if (row.id == id) return row.page;
    return isVisualFoxPro ? 1252 : 850;
}

// The second file: blocks of texts.
//   .dbt of dBase III   512 bytes each; a text goes on to its 1A. The file's head has 3 at 16
//   .dbt of dBase IV    FF FF 08 00, the text's length with these 8 bytes u32; the head has the block's size at 20
//   .fpt                type and length u32 big-endian; the file's head has the block's size at 6
class Memo {
  public:
    // Takes the first file that opens, trying capitals too for file systems that tell them apart.
    // If none does, isThere() stays false.
    explicit Memo(const std::filesystem::path& table) {
        for (const char* extension : {".fpt", ".FPT", ".dbt", ".DBT"}) {
            std::filesystem::path path = table;
            file_.open(path.replace_extension(extension), std::ios::binary);
            if (!file_) {
                file_.clear();
                continue;
            }
            isFoxPro_ = extension[1] == 'f' || extension[1] == 'F';
            const std::string head = read(0, HeaderSize);
            const bool isDBase3 = !isFoxPro_ && valueAt<std::uint8_t>(head, 16) == 3;
            blockSize_ = isFoxPro_ ? bigEndianAt<std::uint16_t>(head, 6) : valueAt<std::uint16_t>(head, 20);
            // Files of dBase III have a fixed block size, so what stands at 20 is ignored for
            // them. A size of 0 in an .fpt makes block numbers plain byte places.
            if (blockSize_ == 0 || isDBase3) blockSize_ = isFoxPro_ ? 1 : 512;
            return;
        }
    }

    bool isThere() const { return file_.is_open(); }
    std::string text(std::uint32_t block) {
        // Blocks count from the start of the file, its head included: block 3 of 512 bytes begins
        // at 1536.
        const std::size_t place = std::size_t{block} * blockSize_;
        const std::string head = read(place, 8);
        if (isFoxPro_) return read(place + 8, std::min<std::size_t>(bigEndianAt<std::uint32_t>(head, 4), Longest));
        if (valueAt<std::uint32_t>(head, 0) == 0x0008FFFF) {
            const std::uint32_t length = valueAt<std::uint32_t>(head, 4);
            // The length covers its own 8 bytes, so 108 means 100 bytes of text. Below 8 it counts
            // as empty, as the subtraction would wrap round to a huge number.
            return read(place + 8, std::min<std::size_t>(length > 8 ? length - 8 : 0, Longest));
        }
        // No length is stored here, so as much as allowed is read and cut at the end mark; without
        // a mark all of it is kept.
        const std::string text = read(place, Longest);
        return text.substr(0, text.find(FileEnd));
    }

  private:
    // Caps every text at 65536 bytes, so a damaged length can't ask for gigabytes.
    static constexpr std::size_t Longest = 1 << 16;

    std::string read(std::size_t place, std::size_t size) {
        std::string bytes(size, '\0');
        // An earlier read past the end leaves the stream in a failed state, in which seeking and
        // reading would do nothing.
        file_.clear();
        file_.seekg(static_cast<std::streamoff>(place));
        file_.read(bytes.data(), static_cast<std::streamsize>(size));
        // Cut to what was really read. Callers get by with less, since valueAt() gives 0 behind
        // the end.
        bytes.resize(static_cast<std::size_t>(std::max<std::streamsize>(file_.gcount(), 0)));
        return bytes;
    }

    std::ifstream file_;
    bool isFoxPro_ = false;
    std::size_t blockSize_ = 512;
};

// `place` counts from the start of the record, whose first byte is the deletion mark. A nullBit of
// -1 means that the field has no null flag.
struct Field {
    char type = 'C';
    std::size_t place = 0, width = 0;
    int nullBit = -1;
};

std::string_view trimmed(std::string_view text) {
    // Whatever follows a zero is left over and must go before the blanks, or blanks in front of
    // the zero would stay.
    text = text.substr(0, text.find('\0'));
    while (!text.empty() && text.front() == ' ') text.remove_prefix(1);
    return withoutBlanksBehind(text);
}

Value numberOf(std::string_view text) {
    text = trimmed(text);
    // from_chars() takes a minus but no plus.
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    // The number must fill the whole text: "12x" gives no value rather than 12.
    if (text.empty() || error != std::errc{} || end != text.end()) return {};  // "***": it didn't fit
    return number;
}

// Blank and all-zero dates are no value, while text that isn't a number gives NoDate. "20240131"
// is split by division into 2024, 1 and 31.
Value dateFrom(std::string_view text) {
    if (trimmed(text).empty()) return {};
    int number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc{} || end != text.end()) return NoDate;
    if (number == 0) return {};
    return dateOf(number / 10000, number / 100 % 100, number % 100);
}

// Gives the records in file order. next() finds the next one that isn't deleted, and value()
// decodes its fields on demand. record_ is a view into buffer_, which fill() moves, so it holds
// until the following next().
class Dbf : public TableRows {
  public:
    static RowsResult open(const std::string& path) {
        std::unique_ptr<Dbf> table(new Dbf(path));
        // An empty message, unlike the one for missing texts: the header isn't one that can be
        // read here.
        if (!table->readHeader()) return platform::fail(std::string());
        // The second file is opened just for tables with a field of type M. value() relies on this
        // when it uses memo_ without asking.
        if (std::ranges::find(table->columns_, 'M', &Field::type) != table->columns_.end()) {
            if (!table->memo_.emplace(path).isThere())
                return longTextsMissing(std::filesystem::path(path).replace_extension(".dbt"));
        }
        return table;
    }

    Result<bool> next() override {
        // Deleted records count as well, since the header's number includes them.
        while (records_-- > 0) {
            if (at_ + recordSize_ > buffer_.size() && !fill()) {
                // Some programs count a record too many, but mark the end.
                if (buffer_.starts_with(FileEnd)) break;
                return platform::fail(std::string("The table ends before its last record."));
            }
            record_ = std::string_view(buffer_).substr(at_, recordSize_);
            at_ += recordSize_;
            // The end mark in place of a record's first byte ends the table, even if the header
            // promises more.
            if (record_[0] == FileEnd) break;
            if (record_[0] != Deleted) return true;
        }
        // The count is -1 after the loop has run out, or still positive after a break; 0 makes
        // further calls return false again.
        records_ = 0;
        return false;
    }
    Value value(std::size_t field) override;

  private:
    explicit Dbf(const std::string& path) : file_(path, std::ios::binary) {}

    bool readHeader();
    void addField(std::string_view descriptor, std::size_t& place, int& nullBits);

    // Moves the unread rest to the front and reads on behind it, so a record cut by the buffer's
    // end becomes whole. With records of 100 bytes the first 262144 bytes hold 2621 of them, and
    // the 44 bytes left over are kept. False when less than one record remains.
    bool fill() {
        buffer_.erase(0, at_);
        at_ = 0;
        const std::size_t kept = buffer_.size();
        buffer_.resize(kept + std::max(BufferSize, recordSize_));
        file_.read(buffer_.data() + kept, static_cast<std::streamsize>(buffer_.size() - kept));
        buffer_.resize(kept + static_cast<std::size_t>(std::max<std::streamsize>(file_.gcount(), 0)));
        return buffer_.size() >= recordSize_;
    }
    // Bit 10 is bit 2 of the second flag byte. Without a field of flags in the table nothing is
    // null.
    bool isNull(const Field& field) const {
        return field.nullBit >= 0 && nullFlags_ &&
               valueAt<std::uint8_t>(record_, *nullFlags_ + static_cast<std::size_t>(field.nullBit / 8)) >>
                       (field.nullBit % 8) &
                   1;
    }
    Value text(std::string_view bytes) const {
        if (bytes.empty()) return {};
        // Bytes that are valid UTF-8 are taken as they are, whatever page the header names. Others
        // are converted, or left unchanged if the page couldn't be opened.
        return platform::validUtf8(bytes) || !page_ ? std::string(bytes) : page_->toUtf8(bytes);
    }

    std::ifstream file_;
    std::vector<Field> columns_;
    std::string buffer_;
    std::string_view record_;
    std::size_t at_ = 0, recordSize_ = 0;
    std::int64_t records_ = 0;
    bool isVisualFoxPro_ = false;
    // Place in the record of the bytes with the null flags, set by addField() when it meets their
    // field.
    std::optional<std::size_t> nullFlags_;
    std::optional<platform::CodePage> page_;
    std::optional<Memo> memo_;
};

bool Dbf::readHeader() {
    std::string header(HeaderSize, '\0');
    if (!file_.read(header.data(), HeaderSize)) return false;
    const auto version = valueAt<std::uint8_t>(header, 0);
    const std::size_t size = valueAt<std::uint16_t>(header, 8);
    recordSize_ = valueAt<std::uint16_t>(header, 10);
    records_ = valueAt<std::uint32_t>(header, 4);
    isVisualFoxPro_ = version >= 0x30 && version <= 0x32;
    // The check of the size also keeps the subtraction below from wrapping round. A record needs
    // its deletion mark and at least one byte of data.
    if ((version & VersionBits) == DBase7 || size < HeaderSize + FieldSize || recordSize_ < 2) return false;
    header.resize(size);
    if (!file_.read(header.data() + HeaderSize, static_cast<std::streamsize>(size - HeaderSize))) return false;
    if (auto page = platform::CodePage::open(codePage(valueAt<std::uint8_t>(header, CodePagePlace), isVisualFoxPro_)))
        page_ = std::move(*page);

    // Byte 0 of a record is the deletion mark, so the fields start at 1.
    std::size_t place = 1;
    int nullBits = 0;
    for (std::size_t at = HeaderSize; at + FieldSize <= size && header[at] != FieldsEnd; at += FieldSize)
        addField(std::string_view(header).substr(at, FieldSize), place, nullBits);
    // Fields that together are wider than the record mean a damaged header, or a file of another
    // kind.
    return !columns_.empty() && place <= recordSize_;
}

void Dbf::addField(std::string_view descriptor, std::size_t& place, int& nullBits) {
    Field field{descriptor[11], place, valueAt<std::uint8_t>(descriptor, 16)};
    const auto decimals = valueAt<std::uint8_t>(descriptor, 17), flags = valueAt<std::uint8_t>(descriptor, 18);
    // For texts the decimals are the high byte of the width: 44 with decimals 1 is 256 + 44 = 300.
    if (field.type == 'C') field.width += std::size_t{decimals} << 8;  // Clipper's and FoxPro's long texts
    // Places are summed up from the widths, so this must happen for system fields too, before the
    // return below.
    place += field.width;
    if (isVisualFoxPro_) {
        // These types take a flag bit of their own ahead of the one for null: if the first field
        // is a nullable V, its null bit is 1 and the next free one is 2.
        if (field.type == 'V' || field.type == 'Q') ++nullBits;
        if (flags & NullableField) field.nullBit = nullBits++;
        if (flags & SystemField) {
            if (field.type == '0') nullFlags_ = field.place;
            return;
        }
    }
    // Names and columns are appended together, so that one index serves both.
    const Value name = text(textAt(descriptor, 0, 11));
    fields_.push_back(textOf(name));
    columns_.push_back(field);
}

Value Dbf::value(std::size_t index) {
    const Field& field = columns_[index];
    const std::string_view bytes = part(record_, field.place, field.width);
    // Comes before the types, as the bytes of a null field can still look like a value.
    if (isNull(field)) return {};
    switch (field.type) {
        case 'C':
        case 'V':
            return text(withoutBlanksBehind(bytes.substr(0, bytes.find('\0'))));
        case 'N':
        case 'F':
            return numberOf(bytes);
        case 'D':
            return dateFrom(bytes);
        case 'L':
            // True is -1, as in Access. Other marks, such as a question mark or a blank, mean not
            // filled in.
            if (bytes.find_first_of("TtYy") != bytes.npos) return std::int64_t{-1};
            return bytes.find_first_of("FfNn") != bytes.npos ? Value(std::int64_t{0}) : Value();
        case 'I':
            return std::int64_t{valueAt<std::int32_t>(bytes, 0)};
        case 'Y':
            // Stored as a whole number of ten-thousandths: 123400 is 12.34.
            return static_cast<double>(valueAt<std::int64_t>(bytes, 0)) / 10000;
        case 'T': {
            // Just the day is read from the first four bytes; the time behind it is left out. Day
            // 2440589 becomes day 1 from 1970 on, and 0 is an empty field.
            const auto day = valueAt<std::int32_t>(bytes, 0);
            return day == 0 ? Value() : dateOfDay(day - JulianDayOf1970);
        }
        case 'B':
            return isVisualFoxPro_ ? Value(valueAt<double>(bytes, 0)) : Value();
        case 'M': {
            // The block number is binary in fields of 4 bytes and digits in wider ones. Blank or 0
            // means no text, and the upper limit keeps the cast within 32 bits.
            const Value block = bytes.size() == 4 ? Value(double(valueAt<std::uint32_t>(bytes, 0))) : numberOf(bytes);
            const double* number = std::get_if<double>(&block);
            return number && *number > 0 && *number < 4e9 ? text(memo_->text(static_cast<std::uint32_t>(*number)))
                                                          : Value();
        }
        default:
            return {};  // pictures and programs
    }
}

}  // namespace

RowsResult openDbf(const std::string& path) {
    return Dbf::open(path);
}

}  // namespace tables
