// Archives: the form in which `.qmr` reports keep their parts, one behind the other.
//
//   text     its length, then its bytes. Length: 1 byte; from 255 on FF and 2; from 65,534 on FF FF FF and 4
//   count    2 bytes; from 65,535 on FF FF and 4
//   schema   "Q50D" and 4 bytes: in which form its owner wrote what follows
//   object   0000 for none; else a tag of 2 bytes, and its contents when it appears for the first time:
//            FFFF       the first of its class. Behind it: schema (2), length of the class name (2), class name
//            8000 + n   another one of class n
//            n          object n once more
//            Both count from 1 in one list. From 7FFF on: 7FFF and 4 bytes, of which the highest bit marks a class
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "client/support/bytes.h"

namespace support {

class ArchiveWriter : public ByteWriter {
  public:
    void putText(std::string_view text);
    void putCount(std::uint32_t count);
    void putSchema(std::int32_t schema);

    // `writeContents()` is called unless the same object stands in the archive already. Null is none.
    template <class WriteContents>
    void putObject(const void* object, const std::string& className, std::uint16_t schema,
                   WriteContents&& writeContents) {
        if (putTag(object, className, schema)) writeContents();
    }

  private:
    bool putTag(const void* object, const std::string& className, std::uint16_t schema);
    void putNumber(std::uint32_t number, bool isClass);

    std::map<std::string, std::uint32_t> classes_;
    std::map<std::pair<const void*, std::string>, std::uint32_t> objects_;  // one address can begin several objects
    std::uint32_t entries_ = 0;
};

// Throws BytesError for archives that are cut or damaged.
class ArchiveReader : public ByteReader {
  public:
    using ByteReader::ByteReader;

    std::string getText();
    // Fails when not even items of `smallest` bytes could follow so many times: callers may make room for all.
    std::uint32_t getCount(std::size_t smallest = 1);
    static constexpr std::int32_t NoSchema = -1;
    std::int32_t getSchema();  // NoSchema, and nothing read, when there is none

    // The object's number in the archive, 0 for none. `readContents(className, schema)` is called when it appears for
    // the first time; one that appears again is known by its number.
    template <class ReadContents>
    std::uint32_t getObject(ReadContents&& readContents) {
        const auto [number, ofClass] = getTag();
        if (ofClass == 0) return number;
        const Level level(*this);
        const auto [className, schema] = entries_[ofClass];
        readContents(std::string_view(className), schema);
        return number;
    }

  private:
    struct Entry {
        std::string className;  // empty for objects
        std::uint16_t schema = 0;
    };
    struct Tag {
        std::uint32_t number = 0;
        std::uint32_t ofClass = 0;  // 0: no contents follow
    };
    // Objects may hold others, but no file makes a reader go deeper than any report needs.
    class Level {
      public:
        explicit Level(ArchiveReader& reader);
        ~Level() { --reader_.depth_; }
        Level(const Level&) = delete;
        Level& operator=(const Level&) = delete;

      private:
        ArchiveReader& reader_;
    };
    Tag getTag();
    std::uint32_t addClass();

    std::vector<Entry> entries_{1};  // by number
    int depth_ = 0;
};

}  // namespace support
