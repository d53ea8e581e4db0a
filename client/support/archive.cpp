/*
 * Writes and reads a stream of texts, counts, schemas and objects in which a shared object is
 * stored once and then referred to by number. Classes and objects draw their numbers from one
 * running list, and the data itself never states a new number. The reader must therefore add its
 * entries in the same order in which putTag() counts them, or later references point to the wrong
 * entry. Data that can't be right ends in fail(), which throws.
 */
#include "client/support/archive.h"

namespace support {

namespace {

constexpr std::uint8_t LongText = 0xFF;
// FFFE is neither a length nor a mark, and getText() refuses it. A text of 65,534 bytes therefore
// already takes the 4-byte length.
constexpr std::uint16_t LongerText = 0xFFFF, LargestShortText = 0xFFFD;
constexpr std::uint16_t LongCount = 0xFFFF;
constexpr std::uint32_t SchemaMagic = 0x44303551;  // "Q50D"

// Class 7FFF with its class bit would read as FFFF, the mark of a new class, so short numbers end
// at 7FFE.
constexpr std::uint16_t NoObject = 0, NewClass = 0xFFFF, LongTag = 0x7FFF, ClassBit = 0x8000;
constexpr std::uint32_t LongClassBit = 0x80000000;

constexpr int MostLevels = 100;

}  // namespace

// ---- Writing

void ArchiveWriter::putText(std::string_view text) {
    if (text.size() < LongText) {
        put<std::uint8_t>(static_cast<std::uint8_t>(text.size()));
    } else {
        put<std::uint8_t>(LongText);
        const bool isShort = text.size() <= LargestShortText;
        put<std::uint16_t>(isShort ? static_cast<std::uint16_t>(text.size()) : LongerText);
        if (!isShort) put<std::uint32_t>(static_cast<std::uint32_t>(text.size()));
    }
    putBytes({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
}

void ArchiveWriter::putCount(std::uint32_t count) {
    const bool isShort = count < LongCount;
    put<std::uint16_t>(isShort ? static_cast<std::uint16_t>(count) : LongCount);
    if (!isShort) put<std::uint32_t>(count);
}

void ArchiveWriter::putSchema(std::int32_t schema) {
    put<std::uint32_t>(SchemaMagic);
    put<std::int32_t>(schema);
}

void ArchiveWriter::putNumber(std::uint32_t number, bool isClass) {
    if (number < LongTag) {
        put<std::uint16_t>(static_cast<std::uint16_t>(number | (isClass ? ClassBit : 0)));
    } else {
        put<std::uint16_t>(LongTag);
        put<std::uint32_t>(number | (isClass ? LongClassBit : 0));
    }
}

// Whether the contents must follow.
bool ArchiveWriter::putTag(const void* object, const std::string& className, std::uint16_t schema) {
    if (object == nullptr) {
        put<std::uint16_t>(NoObject);
        return false;
    }
    if (const auto known = objects_.find({object, className}); known != objects_.end()) {
        putNumber(known->second, false);
        return false;
    }
    // The first object of a class takes two numbers, say class 1 and object 2. The next one is
    // written as 8001 and becomes object 3; object 2 once more is just 0002.
    const auto [known, isNew] = classes_.try_emplace(className, entries_ + 1);
    if (isNew) {
        ++entries_;
        put<std::uint16_t>(NewClass);
        put<std::uint16_t>(schema);
        put<std::uint16_t>(static_cast<std::uint16_t>(className.size()));
        putBytes({reinterpret_cast<const std::uint8_t*>(className.data()), className.size()});
    } else {
        putNumber(known->second, true);
    }
    // Entered before the contents are written, so contents that lead back to this object find it
    // known instead of writing it without end.
    objects_[{object, className}] = ++entries_;
    return true;
}

// ---- Reading

std::string ArchiveReader::getText() {
    std::size_t size = get<std::uint8_t>();
    if (size == LongText) {
        size = get<std::uint16_t>();
        if (size == LongerText)
            size = get<std::uint32_t>();
        else if (size > LargestShortText)
            fail("A text has no length");
    }
    const auto bytes = getBytes(size);
    return {bytes.begin(), bytes.end()};
}

std::uint32_t ArchiveReader::getCount(std::size_t smallest) {
    std::uint32_t count = get<std::uint16_t>();
    if (count == LongCount) count = get<std::uint32_t>();
    // Dividing avoids the overflow that count * smallest could have; `smallest` must not be 0.
    // With 10 bytes left and items of 4, a count of 3 fails.
    if (count > left() / smallest) fail("A list of " + std::to_string(count) + " is longer than the data");
    return count;
}

std::int32_t ArchiveReader::getSchema() {
    const std::size_t start = position();
    // The size is tested first because get() would throw near the end of the data, where a missing
    // schema is no error.
    if (left() >= sizeof SchemaMagic && get<std::uint32_t>() == SchemaMagic) return get<std::int32_t>();
    moveTo(start);
    return NoSchema;
}

std::uint32_t ArchiveReader::addClass() {
    Entry entry;
    entry.schema = get<std::uint16_t>();
    const auto name = getBytes(get<std::uint16_t>());
    entry.className.assign(name.begin(), name.end());
    // An empty name is what marks an entry as an object, so a class can't go without one.
    if (entry.className.empty()) fail("A class has no name");
    entries_.push_back(std::move(entry));
    return static_cast<std::uint32_t>(entries_.size() - 1);
}

ArchiveReader::Tag ArchiveReader::getTag() {
    const std::uint16_t tag = get<std::uint16_t>();
    if (tag == NoObject) return {};
    std::uint32_t number = tag & ~std::uint32_t{ClassBit};
    bool isClass = (tag & ClassBit) != 0;
    // FFFF contains the class bit, so isClass is already true here.
    if (tag == NewClass) {
        number = addClass();
    } else if (tag == LongTag) {
        number = get<std::uint32_t>();
        isClass = (number & LongClassBit) != 0;
        number &= ~LongClassBit;
    }
    // Entry 0 only fills the place of "none". The last test catches a class tag that names an
    // object, and the reverse.
    if (number == 0 || number >= entries_.size() || entries_[number].className.empty() == isClass)
        fail("There is no " + std::string(isClass ? "class " : "object ") + std::to_string(number));
    if (!isClass) return {number, 0};
    // The object gets its entry before its contents are read, as in putTag(), so that objects
    // inside it receive the numbers that follow.
    entries_.emplace_back();
    return {static_cast<std::uint32_t>(entries_.size() - 1), number};
}

ArchiveReader::Level::Level(ArchiveReader& reader) : reader_(reader) {
    // Tested before counting: if this constructor throws, no destructor runs to take the level
    // back.
    if (reader.depth_ == MostLevels) reader.fail("Objects hold one another more than 100 levels deep");
    ++reader.depth_;
}

}  // namespace support
