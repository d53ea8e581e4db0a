// Packed bytes and packed files.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include <zlib.h>

#include "installer/services/archive/message.h"
#include "platform/result.h"

namespace installer::archive {

using platform::Result;
using Write = std::function<Result<void>(std::string_view)>;

inline constexpr int StandardLevel = 6;
inline constexpr int BestLevel = 9;

// Packs what it is given into one stream. Several of them, one behind the other, unpack to all that went in.
class Packer {
  public:
    Packer(Write write, int level);
    ~Packer();
    Packer(const Packer&) = delete;

    Result<void> add(std::string_view bytes) { return pack(bytes, Z_NO_FLUSH); }
    Result<void> finish() { return pack({}, Z_FINISH); }

  private:
    Result<void> pack(std::string_view bytes, int flush);
    Write write_;
    std::unique_ptr<char[]> buffer_;
    z_stream stream_{};
};

// Reads a packed file, or any other as it is.
class Unpacker {
  public:
    static Result<Unpacker> open(const std::string& path);
    // Fewer bytes than asked for only at the end. A file that was cut off fails.
    Result<std::size_t> read(char* bytes, std::size_t size);
    Result<void> skip(std::uint64_t size);
    bool isPacked() { return !gzdirect(file_.get()); }

  private:
    explicit Unpacker(gzFile file) : file_(file, gzclose_r) {}
    std::unique_ptr<gzFile_s, int (*)(gzFile)> file_;
};

// "a.txt" becomes "a.txt.gz", in its folder or another one, and is deleted when that was written.
bool packFile(const std::string& path, const std::string& folder, const Tell& tell);
bool unpackFile(const std::string& path, const std::string& folder, bool removesPacked, const Tell& tell);

}  // namespace installer::archive
