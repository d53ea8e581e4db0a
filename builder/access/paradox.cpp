// Tables of Paradox (.db).
//
//   header   0 record's size u16, 2 header's size u16, 4 kind u8 (0 or 2: a table), 5 block's size in kilobytes u8,
//            6 records u32, 14 first block u16, 33 fields u16, 37 key of its cipher u32 (FF00FF00: it stands at 92),
//            57 version u8, 106 code page u16; from 120 on (old versions: 88) type and width u8 for each field, and
//            behind some pointers the names
//   blocks   next and previous block u16, place of the last record i16, then the records. Blocks count from 1
//
// Numbers are big-endian with the highest bit the other way round, negative ones of floating point with all bits; what
// has only zeros is null. Longer texts lie in a second file (.mb).
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <optional>

#include "builder/access/bytes.h"
#include "builder/access/formats.h"
#include "platform/text/text.h"

namespace tables {
namespace {

constexpr std::int64_t DayOf1970 = 719163, MillisecondsOfDay = 86'400'000;
constexpr std::uint32_t KeyStandsBelow = 0xFF00FF00;
constexpr std::uint8_t WithLongNames = 12, WithCodePage = 5;

enum class Type : std::uint8_t {
    Alpha = 1,
    Date,
    Short,
    Long,
    Currency,
    Number,
    Logical = 9,
    Memo = 12,
    FormattedMemo = 14,
    Timestamp = 21,
    AutoIncrement,
    Decimal,
};

template <class Unsigned>
std::int64_t wholeNumber(std::string_view bytes) {
    constexpr Unsigned SignBit = Unsigned{1} << (sizeof(Unsigned) * 8 - 1);
    return static_cast<std::make_signed_t<Unsigned>>(bigEndianAt<Unsigned>(bytes, 0) ^ SignBit);
}

double realNumber(std::string_view bytes) {
    constexpr std::uint64_t SignBit = std::uint64_t{1} << 63;
    std::uint64_t bits = bigEndianAt<std::uint64_t>(bytes, 0);
    bits = bits & SignBit ? bits & ~SignBit : ~bits;
    double number;
    std::memcpy(&number, &bits, sizeof number);
    return number;
}

// Sign and decimals in the first byte, then 32 digits of half a byte; negative ones have all bits the other way round.
double decimalNumber(std::string_view bytes) {
    const auto head = valueAt<std::uint8_t>(bytes, 0);
    const bool isNegative = !(head & 0x80);
    std::string digits;
    for (std::size_t i = 2; i < 34; ++i) {
        const unsigned byte = valueAt<std::uint8_t>(bytes, i / 2);
        const unsigned digit = (i % 2 ? byte : byte >> 4) & 15;
        digits += static_cast<char>('0' + std::min(isNegative ? digit ^ 15 : digit, 9u));
    }
    digits.insert(digits.size() - std::min<std::size_t>(head & 0x3F, digits.size()), ".");
    const double number = numberIn(digits);
    return isNegative ? -number : number;
}

class Paradox : public TableRows {
  public:
    static RowsResult open(const std::string& path) {
        std::unique_ptr<Paradox> table(new Paradox(path));
        std::string reason;
        if (!table->readHeader(reason)) return platform::fail(reason);
        const auto isMemo = [](const Column& column) {
            return column.type == Type::Memo || column.type == Type::FormattedMemo;
        };
        if (std::ranges::any_of(table->columns_, isMemo) && !table->openMemos())
            return longTextsMissing(std::filesystem::path(path).replace_extension(".mb"));
        return table;
    }

    Result<bool> next() override {
        while (at_ + recordSize_ > end_) {
            if (nextBlock_ == 0 || blocksLeft_ == 0) return false;
            --blocksLeft_;  // a chain that runs in a circle ends, too
            block_.resize(blockSize_);
            file_.clear();
            file_.seekg(static_cast<std::streamoff>(headerSize_ + std::size_t{nextBlock_ - 1u} * blockSize_));
            file_.read(block_.data(), static_cast<std::streamsize>(blockSize_));
            block_.resize(static_cast<std::size_t>(std::max<std::streamsize>(file_.gcount(), 0)));
            if (block_.size() < BlockHead) return platform::fail(std::string("A block of the table is missing."));
            nextBlock_ = valueAt<std::uint16_t>(block_, 0);
            const auto last = valueAt<std::int16_t>(block_, 4);
            at_ = BlockHead;
            end_ = last < 0 ? 0 : BlockHead + static_cast<std::size_t>(last) + recordSize_;
            if (end_ > block_.size()) return platform::fail(std::string("The table ends before its last record."));
        }
        record_ = std::string_view(block_).substr(at_, recordSize_);
        at_ += recordSize_;
        return true;
    }
    Value value(std::size_t field) override;

  private:
    static constexpr std::size_t BlockHead = 6;
    struct Column {
        Type type;
        std::size_t place, width;
    };

    explicit Paradox(const std::string& path) : path_(path), file_(path, std::ios::binary) {}
    bool readHeader(std::string& reason);
    bool openMemos() {
        for (const char* extension : {".mb", ".MB"})
            if (std::filesystem::path path = path_; !memoFile_.is_open())
                memoFile_.open(path.replace_extension(extension), std::ios::binary);
        return memoFile_.is_open();
    }
    std::string memo(std::string_view stored);

    Value text(std::string_view bytes) const {
        bytes = withoutBlanksBehind(bytes.substr(0, bytes.find('\0')));
        if (bytes.empty()) return {};
        return page_ ? page_->toUtf8(bytes) : std::string(bytes);
    }

    std::filesystem::path path_;
    std::ifstream file_, memoFile_;
    std::size_t recordSize_ = 0, headerSize_ = 0, blockSize_ = 0, blocksLeft_ = 0;
    std::uint16_t nextBlock_ = 0;
    std::vector<Column> columns_;
    std::string block_;
    std::string_view record_;
    std::size_t at_ = 0, end_ = 0;
    std::optional<platform::CodePage> page_;
};

bool Paradox::readHeader(std::string& reason) {
    constexpr std::size_t Least = 88, OldFields = 88, Fields = 120, DecimalWidth = 17;
    std::string header(Least, '\0');
    if (!file_.read(header.data(), Least)) return false;
    recordSize_ = valueAt<std::uint16_t>(header, 0);
    headerSize_ = valueAt<std::uint16_t>(header, 2);
    const auto kind = valueAt<std::uint8_t>(header, 4), version = valueAt<std::uint8_t>(header, 57);
    blockSize_ = std::size_t{valueAt<std::uint8_t>(header, 5)} * 1024;
    nextBlock_ = valueAt<std::uint32_t>(header, 6) > 0 ? valueAt<std::uint16_t>(header, 14) : 0;
    if ((kind != 0 && kind != 2) || recordSize_ == 0 || blockSize_ == 0 || headerSize_ < Least) return false;
    header.resize(headerSize_);
    if (!file_.read(header.data() + Least, static_cast<std::streamsize>(headerSize_ - Least))) return false;
    const auto key = valueAt<std::uint32_t>(header, 37);
    if ((key == KeyStandsBelow ? valueAt<std::uint32_t>(header, 92) : key) != 0) {
        reason = "The table is protected by a password.";
        return false;
    }
    std::error_code error;
    blocksLeft_ = std::filesystem::file_size(path_, error) / blockSize_ + 1;
    auto page = platform::CodePage::open(version >= WithCodePage ? valueAt<std::uint16_t>(header, 106) : 850u);
    if (!page) page = platform::CodePage::open(850);
    if (page) page_ = std::move(*page);

    const std::size_t count = valueAt<std::uint16_t>(header, 33);
    std::size_t at = version >= WithCodePage ? Fields : OldFields, place = 0;
    for (std::size_t i = 0; i < count; ++i, at += 2) {
        const Type type{valueAt<std::uint8_t>(header, at)};
        const std::size_t width = type == Type::Decimal ? DecimalWidth : valueAt<std::uint8_t>(header, at + 1);
        columns_.push_back({type, place, width});
        place += width;
    }
    at += 4 + count * 4 + (version >= WithLongNames ? 261 : 79);
    for (std::size_t i = 0; i < count; ++i) {
        const std::string_view name = textAt(header, at, header.size());
        fields_.push_back(textOf(text(name)));
        at += name.size() + 1;
    }
    return count > 0 && place <= recordSize_;
}

// A field holds the beginning of its text, then where the rest is: place u32, whose last byte is an index, length u32,
// and a stamp u16. There stands a head of 9 bytes and the text; or, for several small texts, an entry for each:
// place and length by 16 u8, stamp u16, rest of the length u8.
std::string Paradox::memo(std::string_view stored) {
    constexpr std::size_t Reference = 10, Head = 9, EntriesPlace = 12, EntrySize = 5, Longest = 1 << 16;
    if (stored.size() < Reference) return {};
    const std::size_t leader = stored.size() - Reference;
    const auto reference = valueAt<std::uint32_t>(stored, leader);
    const std::size_t length = std::min<std::size_t>(valueAt<std::uint32_t>(stored, leader + 4), Longest);
    if (length <= leader) return std::string(stored.substr(0, length));
    const auto read = [this](std::size_t place, std::size_t size) {
        std::string bytes(size, '\0');
        memoFile_.clear();
        memoFile_.seekg(static_cast<std::streamoff>(place));
        memoFile_.read(bytes.data(), static_cast<std::streamsize>(size));
        bytes.resize(static_cast<std::size_t>(std::max<std::streamsize>(memoFile_.gcount(), 0)));
        return bytes;
    };
    const std::size_t block = reference & 0xFFFFFF00, index = reference & 0xFF;
    if (index == 0xFF) return read(block + Head, length);
    const std::string entry = read(block + EntriesPlace + index * EntrySize, EntrySize);
    return read(block + std::size_t{valueAt<std::uint8_t>(entry, 0)} * 16, length);
}

Value Paradox::value(std::size_t index) {
    const Column& column = columns_[index];
    const std::string_view bytes = part(record_, column.place, column.width);
    if (bytes.find_first_not_of('\0') == bytes.npos) return {};
    switch (column.type) {
        case Type::Alpha:
            return text(bytes);
        case Type::Short:
            return wholeNumber<std::uint16_t>(bytes);
        case Type::Long:
        case Type::AutoIncrement:
            return wholeNumber<std::uint32_t>(bytes);
        case Type::Date:
            return dateOfDay(wholeNumber<std::uint32_t>(bytes) - DayOf1970);
        case Type::Currency:
        case Type::Number:
            return realNumber(bytes);
        case Type::Timestamp: {
            const double moment = realNumber(bytes);
            if (!(moment >= 0 && moment < 1e15)) return NoDate;
            return dateOfDay(static_cast<std::int64_t>(moment) / MillisecondsOfDay - DayOf1970);
        }
        case Type::Logical:
            return std::int64_t{bytes[0] & 1 ? -1 : 0};
        case Type::Decimal:
            return decimalNumber(bytes);
        case Type::Memo:
        case Type::FormattedMemo:
            return text(memo(bytes));
    }
    return {};  // pictures and programs
}

}  // namespace

RowsResult openParadox(const std::string& path) {
    return Paradox::open(path);
}

}  // namespace tables
