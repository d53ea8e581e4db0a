// The form in which a definition file holds its records. Each record lists its fields once, in the order of the file,
// for both directions:
//
//     template <class Stream>
//     void fields(Stream& stream, FileEntry& entry) {
//         stream(entry.name, entry.size, entry.isArchive);
//         stream.since(25, entry.packedSize);      // older files lack it; it keeps its first value
//     }
//     std::string file = RecordWriter::file(package);
//     RecordReader reader(file);
//     if (reader(package); reader.failed()) ...
//
//     2 bytes  "DW"
//     4 bytes  version of the format
//     then the records, without marks between them. Numbers begin with their lowest byte:
//       number   4 bytes, also for codes and bits. Sizes have 64 bits in memory; a larger one is written as the largest
//       bool     1 byte
//       text     4 bytes: its length + 1; its bytes; 0
//       list     4 bytes: the count; its elements
//       map      4 bytes: the count; for each key in ascending order the text of the key and its value
//       record   its fields
//
// Whatever the bytes are, the reader takes only what they hold: counts and lengths are checked against what is left.
#pragma once

#include <algorithm>
#include <concepts>
#include <cstdint>
#include <limits>
#include <map>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace installer {

inline constexpr std::string_view DefinitionMark = "DW";
inline constexpr std::uint32_t DefinitionVersion = 44;

// One stored number: a count, a code, bits, or a size.
template <class T>
concept StoredNumber = (std::integral<T> || std::is_enum_v<T>)&&!std::same_as<T, bool>;

class RecordWriter {
  public:
    // A whole file that holds these records.
    template <class... Records>
    static std::string file(const Records&... records) {
        RecordWriter writer;
        writer.bytes_ = DefinitionMark;
        writer(DefinitionVersion, records...);
        return std::move(writer.bytes_);
    }

    template <class... Values>
    void operator()(const Values&... values) {
        (write(values), ...);
    }
    template <class... Values>
    void since(std::uint32_t, const Values&... values) {
        (*this)(values...);
    }

  private:
    void write(bool value) { bytes_ += value ? '\1' : '\0'; }
    void write(const std::string& text);
    void number(std::uint32_t value);

    template <StoredNumber T>
    void write(const T& value) {
        if constexpr (sizeof(T) > 4)
            number(static_cast<std::uint32_t>(std::clamp<T>(value, 0, std::numeric_limits<std::int32_t>::max())));
        else
            number(static_cast<std::uint32_t>(value));
    }
    template <class T>
    void write(const std::vector<T>& list) {
        number(static_cast<std::uint32_t>(list.size()));
        for (const T& element : list) write(element);
    }
    template <class T>
    void write(const std::map<std::string, T>& map) {
        number(static_cast<std::uint32_t>(map.size()));
        for (const auto& [key, value] : map) (*this)(key, value);
    }
    // The one list of a record's fields serves both directions, so it takes records that can be changed.
    template <class Record>
    requires std::is_class_v<Record>
    void write(const Record& record) { fields(*this, const_cast<Record&>(record)); }

    std::string bytes_;
};

class RecordReader {
  public:
    // `file` must stay while it is read. A foreign one has failed at once.
    explicit RecordReader(std::string_view file);

    bool failed() const { return failed_; }
    bool isAtEnd() const { return rest_.empty(); }
    std::uint32_t version() const { return version_; }

    // After a failure all values stay as they are.
    template <class... Values>
    void operator()(Values&... values) {
        (read(values), ...);
    }
    template <class... Values>
    void since(std::uint32_t version, Values&... values) {
        if (version_ >= version) (*this)(values...);
    }

  private:
    // Records stand in one another, conditions without end; no real file comes near this.
    static constexpr int MostNested = 200;

    bool take(std::size_t count, std::string_view& bytes);
    bool number(std::uint32_t& value);
    void read(bool& value);
    void read(std::string& text);

    template <StoredNumber T>
    void read(T& value) {
        if (std::uint32_t stored; number(stored)) value = static_cast<T>(static_cast<std::int32_t>(stored));
    }
    // Texts replace those that the list had, records stand behind them.
    template <class T>
    void read(std::vector<T>& list) {
        std::uint32_t count;
        if (!number(count)) return;
        if constexpr (std::same_as<T, std::string>) list.clear();
        for (; count && !failed_; --count) read(list.emplace_back());
    }
    // Of a key that comes twice the first value stays.
    template <class T>
    void read(std::map<std::string, T>& map) {
        std::uint32_t count;
        if (!number(count)) return;
        for (map.clear(); count && !failed_; --count) {
            std::string key;
            T value;
            (*this)(key, value);
            map.emplace(std::move(key), std::move(value));
        }
    }
    template <class Record>
    requires std::is_class_v<Record>
    void read(Record& record) {
        if (++nested_ > MostNested) failed_ = true;
        if (!failed_) fields(*this, record);
        --nested_;
    }

    std::string_view rest_;
    std::uint32_t version_ = DefinitionVersion;
    int nested_ = 0;
    bool failed_ = false;
};

}  // namespace installer
