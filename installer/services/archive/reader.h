// Reads an archive from its start to its end, packed or not.
//
//     Reader reader = TRY(Reader::open(path, Sums::Checked));
//     while (const std::optional<Entry> entry = TRY(reader.next())) ...
#pragma once

#include <optional>
#include <string>

#include "installer/services/archive/gzip.h"
#include "installer/services/archive/header.h"
#include "installer/services/archive/message.h"

namespace installer::archive {

// Why an archive can't be read on.
struct Damage {
    Code code;
    int reason = 0;
};
template <class T>
using Read = platform::Result<T, Damage>;

enum class Sums { Checked, Ignored };

class Reader {
  public:
    static Read<Reader> open(const std::string& path, Sums sums);
    // The next entry with its long names; nothing at the end.
    Read<std::optional<Entry>> next();
    // Data of the present entry; 0 when it has no more.
    Read<std::size_t> read(char* bytes, std::size_t size);
    // Where the header of the present entry begins in the unpacked archive, or the end that was found.
    std::uint64_t start() const { return start_; }

  private:
    Reader(Unpacker file, Sums sums) : file_(std::move(file)), sums_(sums) {}
    Read<std::optional<Entry>> nextHeader();
    Read<std::string> readName(std::uint64_t size);
    Read<void> skipRest();

    Unpacker file_;
    Sums sums_;
    std::uint64_t position_ = 0, start_ = 0;
    std::uint64_t left_ = 0, padding_ = 0;  // of the present entry
};

}  // namespace installer::archive
